// What a factory puts onto the eMMC of a new board, and how one sees that it has arrived.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "simboard/media/cards/emmc.h"
#include "tests/board/session.h"

namespace tarn {

struct Product {
  std::string layout;
  std::map<int, std::string> images;  // by the phases of the layout
};
// Small enough for a serial line; the system in it starts.
const Product &product();

std::shared_ptr<simboard::Emmc> blank_emmc();

// By the ordinary tools, and then by switching a board on with it.
void expect_programmed(const std::shared_ptr<simboard::Emmc> &emmc);

}  // namespace tarn
