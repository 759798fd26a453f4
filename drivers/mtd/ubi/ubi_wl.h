// Shared by the parts of wear levelling that erase and move PEBs.
#pragma once

#include "ubi_device.h"

namespace tarn {

// Removes the PEB from its current tree or list, and adds it to that of `place`.
void ubi_wl_place(ubi_device *ubi, ubi_wl_entry *e, WlPlace place);
ubi_wl_entry *ubi_wl_first(const rb_root *root);
// Returns the most worn PEB whose erase counter exceeds that of the least worn one by less than `diff`; null if there
// is none.
ubi_wl_entry *ubi_wl_find(const rb_root *root, int diff);

// Requests a move if there is a reason for one. It is done after the queued erasures.
void ubi_ensure_wear_leveling(ubi_device *ubi);
[[nodiscard]] int ubi_wear_leveling_worker(ubi_device *ubi);
[[nodiscard]] int ubi_erase_worker(ubi_device *ubi, ubi_wl_entry *e);

}  // namespace tarn
