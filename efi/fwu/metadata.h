// The two banks of firmware, and the metadata that tells which one is active, which one was active before, and whether
// the new firmware was accepted.
#pragma once

#include "common/events/event.h"
#include "efi/api/types.h"
#include "lib/bytes.h"

namespace tarn {

struct udevice;

constexpr uint kFwuBanks = 2, kFwuImages = 1;
constexpr u8 FWU_BANK_ACCEPTED = 0xfc, FWU_BANK_VALID = 0xfe, FWU_BANK_INVALID = 0xff;  // "valid" means on trial

struct fwu_image_bank_info {
  efi_guid_t image_guid;
  le32 accepted;  // bit 0
  le32 reserved;
};
struct fwu_image_entry {
  efi_guid_t image_type_guid, location_guid;
  fwu_image_bank_info img_bank_info[kFwuBanks];
};
struct fwu_fw_store_desc {
  u8 num_banks, reserved;
  le16 num_images, img_entry_size, bank_info_entry_size;
  fwu_image_entry img_entry[kFwuImages];
};
struct fwu_mdata {
  le32 crc32;  // of everything after it
  le32 version, active_index, previous_active_index, metadata_size;
  le16 desc_offset, reserved1;
  u8 bank_state[4];
  le32 reserved2;
  fwu_fw_store_desc fw_desc;
};
static_assert(offsetof(fwu_mdata, fw_desc) == 32 && sizeof(fwu_mdata) == 120);

struct fwu_data {
  u32 crc32, version, active_index, previous_active_index, metadata_size;
  u32 boot_index;  // the bank that the previous boot stage has started
  u32 num_banks, num_images;
  u8 bank_state[4];
  bool trial_state;
  u8 *fwu_mdata;  // both copies as they are stored, the primary one first
  fwu_image_entry fwu_images[kFwuImages];
};

// --- The metadata ---

// Reads the device's metadata, and updates what fwu_get_data() returns. Returns 0 or a negative error, like the
// functions below.
[[nodiscard]] int fwu_init(udevice *dev);
fwu_data *fwu_get_data();
udevice *fwu_get_dev();
// Returns a valid copy. If one of the two copies is damaged, it is restored from the other.
[[nodiscard]] int fwu_get_mdata(fwu_mdata **mdata);
enum fwu_copies : int { PRIMARY_PART = 1, SECONDARY_PART = 2, BOTH_PARTS = 3 };
// Updates the checksum, and writes the metadata to the copies that `part` selects.
[[nodiscard]] int fwu_sync_mdata(fwu_mdata *mdata, int part);
// Updates what fwu_get_data() returns.
void fwu_remember(const fwu_mdata &mdata);

[[nodiscard]] int fwu_get_active_index(uint *active_idx);
[[nodiscard]] int fwu_set_active_index(uint active_idx);
[[nodiscard]] int fwu_revert_boot_index();
[[nodiscard]] int fwu_accept_image(const efi_guid_t *img_type_id, u32 bank);
[[nodiscard]] int fwu_clear_accept_image(const efi_guid_t *img_type_id, u32 bank);
// The bank that an update goes to.
[[nodiscard]] int fwu_plat_get_update_index(uint *update_idx);

// --- Trials ---

// Call this after updating a bank, with `trial_state` if its firmware is on trial, or after accepting its firmware.
[[nodiscard]] int fwu_state_machine_updates(bool trial_state, uint update_index);
[[nodiscard]] int fwu_boottime_checks(void *ctx, event *event);
// Capsules with firmware are only applied while nothing is on trial. Empty capsules, which end a trial, are only
// applied during one.
bool fwu_update_checks_pass();
bool fwu_empty_capsule_checks_pass();

}  // namespace tarn
