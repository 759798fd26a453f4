// What a factory writes to the eMMC of a new board, and a check that it has arrived.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "simboard/media/cards/emmc.h"
#include "tests/board/session.h"

namespace tarn {

struct Product {
  std::string layout;
  std::map<int, std::string> images;  // by phase, the second column of the layout
};
// Returns a product that is small enough for a serial line, and whose system starts.
const Product &product();

std::shared_ptr<simboard::Emmc> blank_emmc();

// Checks the eMMC with ordinary tools, then by starting a board from it.
void expect_programmed(const std::shared_ptr<simboard::Emmc> &emmc);

}  // namespace tarn
