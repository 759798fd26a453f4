// Changes of the metadata: which bank is active, and which images are accepted.
#include <algorithm>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "efi/fwu/bank_state.h"
#include "efi/fwu/metadata.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Changes a copy, so that the metadata in memory always matches what is stored, even if something fails.
template <class Change>
int change_metadata(Change change) {
  fwu_mdata *current;
  if (int error = fwu_get_mdata(&current)) return error;
  u32 size = fwu_get_data()->metadata_size;
  auto block = HeapPtr<u8>::zeroed(size);
  if (!block) return -ENOMEM;
  memcpy(block.get(), current, size);
  auto *mdata = reinterpret_cast<fwu_mdata *>(block.get());
  if (int error = change(*mdata)) return error;
  if (fwu_sync_mdata(mdata, BOTH_PARTS)) return -EIO;
  fwu_remember(*mdata);
  return 0;
}

// Whether a bank has bootable firmware. The factory may have written a bank without setting its state, which is then
// still FWU_BANK_INVALID, and only have accepted its images.
bool is_known_to_start(const fwu_mdata &mdata, u32 bank) {
  return mdata.bank_state[bank] != FWU_BANK_INVALID ||
         std::ranges::all_of(mdata.fw_desc.img_entry,
                             [bank](const fwu_image_entry &image) { return image.img_bank_info[bank].accepted & 1; });
}

int fwu_clrset_image_accept(const efi_guid_t *img_type_id, u32 bank, bool accept) {
  return change_metadata([&](fwu_mdata &mdata) {
    for (fwu_image_entry &entry : mdata.fw_desc.img_entry) {
      if (entry.image_type_guid != *img_type_id || bank >= kFwuBanks) continue;
      le32 &accepted = entry.img_bank_info[bank].accepted;
      accepted = accept ? accepted | 1 : 0;
      return 0;
    }
    return -ENOENT;
  });
}

}  // namespace

int fwu_get_active_index(uint *active_idx) {
  *active_idx = fwu_get_data()->active_index;
  return *active_idx < kFwuBanks ? 0 : -EINVAL;
}

int fwu_set_active_index(uint active_idx) {
  if (active_idx >= kFwuBanks) return -EINVAL;
  return change_metadata([&](fwu_mdata &mdata) {
    mdata.previous_active_index = mdata.active_index;
    mdata.active_index = active_idx;
    return 0;
  });
}

int fwu_revert_boot_index() {
  // The trial limit and a request of the operating system may both cause a revert in the same boot. The second one must
  // not undo the first.
  if (fwu_get_data()->active_index != fwu_get_data()->boot_index) return 0;
  return change_metadata([](fwu_mdata &mdata) {
    const u32 previous = mdata.previous_active_index;
    if (previous >= kFwuBanks || !is_known_to_start(mdata, previous)) return -ENOENT;
    std::swap(mdata.active_index, mdata.previous_active_index);
    return 0;
  });
}

int fwu_accept_image(const efi_guid_t *img_type_id, u32 bank) {
  return fwu_clrset_image_accept(img_type_id, bank, true);
}
int fwu_clear_accept_image(const efi_guid_t *img_type_id, u32 bank) {
  return fwu_clrset_image_accept(img_type_id, bank, false);
}

int fwu_plat_get_update_index(uint *update_idx) {
  uint active;
  if (fwu_get_active_index(&active)) return -1;
  *update_idx = ~active & 1;
  return 0;
}

int fwu_bank_state_update(bool trial_state, uint bank) {
  int error = change_metadata([&](fwu_mdata &mdata) {
    if (bank >= kFwuBanks) return -EINVAL;
    // The running bank is obviously bootable, even if the factory hasn't set its state. It is marked as accepted,
    // because a failed trial goes back to it.
    const u32 running = fwu_get_data()->boot_index;
    if (trial_state && running < kFwuBanks && !is_known_to_start(mdata, running))
      mdata.bank_state[running] = FWU_BANK_ACCEPTED;
    mdata.bank_state[bank] = trial_state ? FWU_BANK_VALID : FWU_BANK_ACCEPTED;
    return 0;
  });
  if (error) log_err(LOGC_NONE, "Unable to set bank_state for bank %u\n", bank);
  else fwu_get_data()->trial_state = trial_state;
  return error;
}

}  // namespace tarn
