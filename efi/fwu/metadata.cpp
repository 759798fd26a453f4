// Reads, checks, repairs and changes the metadata. Every change is written to one copy after the other, so that one
// copy is valid even if the power fails.
#include "efi/fwu/metadata.h"

#include <algorithm>

#include "board/board.h"
#include "common/console/log.h"
#include "common/hash/checksum.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "drivers/fwu_mdata/fwu_mdata.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u32 kVersion = 2, kLargestMetadata = 64 * KiB;
constexpr size_t kHeader = offsetof(fwu_mdata, fw_desc);

constinit fwu_data g_fwu_data{};
udevice *g_dev;

// Both copies share one allocation, the primary first. With a size of 120 the secondary starts at
// byte 120.
fwu_mdata *copy_of(bool primary) {
  return reinterpret_cast<fwu_mdata *>(g_fwu_data.fwu_mdata + (primary ? 0 : g_fwu_data.metadata_size));
}

// The checksum leaves out its own field and covers everything from `version` up to `size`, so
// `size` must be the stated size of the metadata, not that of the structure.
u32 mdata_crc(const fwu_mdata *mdata, u32 size) {
  return crc32(0, reinterpret_cast<const u8 *>(&mdata->version), size - sizeof mdata->crc32);
}
bool mdata_crc_check(const fwu_mdata *mdata) { return mdata->crc32 == mdata_crc(mdata, g_fwu_data.metadata_size); }

// Returns the size that is stated in a copy, or 0 if the copy is invalid. Sets `*readable` if it could be read at all.
u32 size_of_copy(bool primary, bool *readable) {
  // The header is read alone first, because the full size is only known from it.
  alignas(8) u8 header[kHeader];
  if (fwu_read_mdata(g_dev, header, primary, sizeof header)) return 0;
  *readable = true;
  u32 size = reinterpret_cast<fwu_mdata *>(header)->metadata_size;
  // The size comes from storage and isn't covered by a check yet, so it is limited before it is
  // used for an allocation and a read.
  if (size < sizeof(fwu_mdata) || size > kLargestMetadata) return 0;
  auto whole = HeapPtr<u8>::zeroed(size);
  if (!whole || fwu_read_mdata(g_dev, whole.get(), primary, size)) return 0;
  auto *mdata = reinterpret_cast<fwu_mdata *>(whole.get());
  return mdata->crc32 == mdata_crc(mdata, size) ? size : 0;
}

int fwu_get_mdata_size(u32 *mdata_size) {
  bool readable = false;
  *mdata_size = size_of_copy(true, &readable);
  // The secondary is consulted only if the primary is invalid. `readable` stays set if either
  // header could be read, which tells a failing device from bad contents.
  if (!*mdata_size) *mdata_size = size_of_copy(false, &readable);
  if (!readable) log_err(LOGC_NONE, "FWU metadata read failed\n");
  else if (!*mdata_size) log_err(LOGC_NONE, "No valid FWU metadata of version %u\n", kVersion);
  return *mdata_size ? 0 : -EINVAL;
}

int fwu_mdata_copies_allocate(u32 mdata_size) {
  // Allows fwu_init() to run again. Pointers from an earlier fwu_get_mdata() become invalid here.
  free(g_fwu_data.fwu_mdata);
  // The global data owns the memory from here on. The zeroed copies fail the CRC check, which
  // makes the next fwu_get_mdata() read the device.
  g_fwu_data.fwu_mdata = HeapPtr<u8>::zeroed(2 * size_t{mdata_size}).release();
  g_fwu_data.metadata_size = mdata_size;
  if (g_fwu_data.fwu_mdata) return 0;
  log_err(LOGC_NONE, "Unable to allocate space for FWU metadata\n");
  return -ENOMEM;
}

// Only the first mismatch is reported. A valid CRC isn't enough, since the code accesses the
// metadata through the fixed layout of `fwu_mdata`.
int check_mdata(const fwu_mdata &mdata) {
  const fwu_fw_store_desc &desc = mdata.fw_desc;
  if (mdata.version != kVersion) {
    log_err(LOGC_NONE, "FWU metadata version %u. Expected value of %u\n", u32{mdata.version}, kVersion);
  } else if (!mdata.desc_offset) {
    log_err(LOGC_NONE, "No image information provided with the Metadata. ");
    log_err(LOGC_NONE, "Image information expected in the metadata\n");
  } else if (mdata.desc_offset != kHeader) {
    log_err(LOGC_NONE, "Descriptor Offset(0x%x) in the FWU Metadata not equal to 0x20\n", u32{mdata.desc_offset});
  } else if (desc.num_banks != kFwuBanks) {
    log_err(LOGC_NONE, "Number of Banks(%u) in FWU Metadata different from the configured value(%d)", desc.num_banks,
            kFwuBanks);
  } else if (desc.num_images != kFwuImages) {
    log_err(LOGC_NONE, "Number of Images(%u) in FWU Metadata different from the configured value(%d)",
            u32{desc.num_images}, kFwuImages);
  } else {
    return 0;
  }
  return -EINVAL;
}

}  // namespace

fwu_data *fwu_get_data() { return &g_fwu_data; }
udevice *fwu_get_dev() { return g_dev; }

// The order matters: the reads need `g_dev`, fwu_get_mdata() needs the buffer and its size, and
// nothing is remembered before it has been checked.
int fwu_init(udevice *dev) {
  g_dev = dev;
  u32 size;
  if (int error = fwu_get_mdata_size(&size)) return error;
  if (int error = fwu_mdata_copies_allocate(size)) return error;
  fwu_mdata *mdata;
  if (int error = fwu_get_mdata(&mdata)) return error;
  if (int error = check_mdata(*mdata)) return error;
  fwu_remember(*mdata);
  fwu_plat_get_bootidx(&g_fwu_data.boot_index);
  // Uses the bank states that fwu_remember() has just stored. The range check comes first, so that
  // an unknown boot index counts as no trial instead of reading past the states.
  g_fwu_data.trial_state =
      g_fwu_data.boot_index < kFwuBanks && g_fwu_data.bank_state[g_fwu_data.boot_index] == FWU_BANK_VALID;
  return 0;
}

// Needs the buffer from fwu_init(). The result points to the primary copy in memory, which must
// not be changed directly: change_metadata() works on its own copy.
int fwu_get_mdata(fwu_mdata **mdata) {
  if (!g_fwu_data.fwu_mdata) return -ENODATA;
  fwu_mdata *primary = copy_of(true), *secondary = copy_of(false);
  *mdata = primary;
  // Usually the copy in memory is still valid and the device isn't read.
  if (mdata_crc_check(primary)) return 0;
  u32 size = g_fwu_data.metadata_size;
  auto load = [&](fwu_mdata *copy, bool is_primary) {
    return !fwu_read_mdata(g_dev, copy, is_primary, size) && mdata_crc_check(copy);
  };
  // Both are loaded even if the primary is valid, because they are compared below.
  bool primary_valid = load(primary, true), secondary_valid = load(secondary, false);
  if (!primary_valid && !secondary_valid) return -EINVAL;
  if (!primary_valid) {
    memcpy(static_cast<void *>(primary), secondary, size);
    return fwu_sync_mdata(primary, PRIMARY_PART);
  }
  // If both are valid but differ, the primary wins. That happens when the power fails after the
  // secondary was written but before the primary was begun: the change is then undone. If it fails
  // during the write of the primary, that copy is invalid and the new secondary is used instead.
  if (secondary_valid) {
    if (!memcmp(primary, secondary, size)) return 0;
    log_info(LOGC_NONE, "Both FWU metadata copies are valid but do not match.");
    log_info(LOGC_NONE, " Restoring the secondary partition from the primary\n");
  }
  return fwu_sync_mdata(primary, SECONDARY_PART);
}

// `part` is a mask of the copies to write. The checksum is renewed in the caller's metadata, so
// callers may change fields without updating it.
int fwu_sync_mdata(fwu_mdata *mdata, int part) {
  u32 size = g_fwu_data.metadata_size;
  mdata->crc32 = mdata_crc(mdata, size);
  // The secondary comes first, and an error ends the loop, so the primary is left alone unless the
  // secondary was written.
  for (auto [bit, name] : {std::pair{SECONDARY_PART, "secondary"}, {PRIMARY_PART, "primary"}}) {
    if (!(part & bit)) continue;
    if (int error = fwu_write_mdata(g_dev, mdata, bit == PRIMARY_PART, size)) {
      log_err(LOGC_NONE, "Unable to write %s mdata\n", name);
      return error;
    }
    // The copy in memory follows only after a successful write. fwu_get_mdata() passes the primary
    // copy itself, so source and target may be the same, which memcpy() doesn't allow.
    memmove(static_cast<void *>(copy_of(bit == PRIMARY_PART)), mdata, size);
  }
  g_fwu_data.crc32 = mdata->crc32;
  return 0;
}

// Called after fwu_sync_mdata() when something has changed, so that the new checksum is taken
// over. `boot_index` and `trial_state` aren't part of the metadata and are set elsewhere.
void fwu_remember(const fwu_mdata &mdata) {
  fwu_data &data = g_fwu_data;
  data.crc32 = mdata.crc32;
  data.version = mdata.version;
  data.active_index = mdata.active_index;
  data.previous_active_index = mdata.previous_active_index;
  data.num_banks = mdata.fw_desc.num_banks;
  data.num_images = mdata.fw_desc.num_images;
  std::ranges::copy(mdata.bank_state, data.bank_state);
  std::ranges::copy(mdata.fw_desc.img_entry, data.fwu_images);
}

}  // namespace tarn
