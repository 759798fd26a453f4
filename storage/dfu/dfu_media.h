// Functions that fill in an alternate, one for each kind of medium. `arguments` are the words that follow the
// alternate's name in its description, such as "part 0 1".
#pragma once

#include "storage/dfu/dfu.h"

namespace tarn {

using DfuArguments = std::span<char *const>;

[[nodiscard]] int dfu_fill_entity_mmc(dfu_entity *dfu, const char *devstr, DfuArguments arguments);
[[nodiscard]] int dfu_fill_entity_mtd(dfu_entity *dfu, const char *devstr, DfuArguments arguments);
[[nodiscard]] int dfu_fill_entity_ram(dfu_entity *dfu, const char *devstr, DfuArguments arguments);
[[nodiscard]] int dfu_fill_entity_virt(dfu_entity *dfu, const char *devstr, DfuArguments arguments);

const dfu_service &dfu_get_service();
void dfu_free_buf();  // frees the staging buffer

// The list of alternates, and the state that all transfers share.
struct dfu_session {
  dfu_entity *entities;
  int count, room;
  u8 *buffer;  // the staging buffer, one for all alternates
  ulong buffer_size;
  bool hashing;
};
extern dfu_session dfu_current;

// If "dfu_alt_info" is not set, sets it to a list of all media of the board.
void set_dfu_alt_info(const char *interface, const char *devstr);

}  // namespace tarn
