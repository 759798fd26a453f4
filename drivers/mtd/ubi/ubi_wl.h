// What erasing and moving share inside wear levelling.
#pragma once

#include "ubi_device.h"

namespace tarn {

// Takes the PEB out of where it is and puts it there.
void ubi_wl_place(ubi_device *ubi, ubi_wl_entry *e, WlPlace place);
ubi_wl_entry *ubi_wl_first(const rb_root *root);
// The most worn PEB whose counter is less than `diff` above that of the least worn.
ubi_wl_entry *ubi_wl_find(const rb_root *root, int diff);

// Asks for a move when there is reason for one. It runs with the queue.
void ubi_ensure_wear_leveling(ubi_device *ubi);
[[nodiscard]] int ubi_wear_leveling_worker(ubi_device *ubi);
[[nodiscard]] int ubi_erase_worker(ubi_device *ubi, ubi_wl_entry *e);

}  // namespace tarn
