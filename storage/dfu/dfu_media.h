// The media behind the alternates. Each function fills an alternate from the words behind its name.
#pragma once

#include "storage/dfu/dfu.h"

namespace tarn {

using DfuArguments = std::span<char *const>;

[[nodiscard]] int dfu_fill_entity_mmc(dfu_entity *dfu, const char *devstr, DfuArguments arguments);
[[nodiscard]] int dfu_fill_entity_mtd(dfu_entity *dfu, const char *devstr, DfuArguments arguments);
[[nodiscard]] int dfu_fill_entity_ram(dfu_entity *dfu, const char *devstr, DfuArguments arguments);
[[nodiscard]] int dfu_fill_entity_virt(dfu_entity *dfu, const char *devstr, DfuArguments arguments);

const dfu_service &dfu_get_service();
void dfu_free_buf();  // what the transfers gather in

// The list and the transfer from or to one of its alternates.
struct dfu_session {
  dfu_entity *entities;
  int count, room;
  u8 *buffer;  // one for all alternates
  ulong buffer_size;
  bool hashing;
};
extern dfu_session dfu_current;

// Fills "dfu_alt_info" with all media of the board when nobody has set it.
void set_dfu_alt_info(const char *interface, const char *devstr);

}  // namespace tarn
