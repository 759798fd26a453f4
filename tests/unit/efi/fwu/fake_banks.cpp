/*
 * Keeps two copies of the metadata in memory behind a small driver, and supplies the functions
 * that tell the started bank and the result of starting UEFI. All of these work on the global
 * `fake_banks`, so a test controls them by changing that object. fill() has to come first, as the
 * copies are empty until then.
 */
#include "efi/fwu/fake_banks.h"

#include <cstring>

#include "board/board.h"
#include "common/hash/checksum.h"
#include "drivers/core/device.h"
#include "drivers/fwu_mdata/fwu_mdata.h"
#include "efi/setup/setup.h"
#include "lib/error_codes.h"

namespace tarn {

FakeBanks fake_banks;

void fwu_plat_get_bootidx(uint *boot_idx) { *boot_idx = fake_banks.started; }
efi_status_t efi_init_obj_list() { return fake_banks.uefi; }

namespace {

int read_store(udevice *, void *mdata, bool primary, u32 size) {
  // The primary copy has index 0, the secondary one index 1.
  const auto &copy = fake_banks.copies[!primary];
  if (size > copy.size()) return -ERANGE;
  memcpy(mdata, copy.data(), size);
  return 0;
}
int write_store(udevice *, const void *mdata, bool primary, u32 size) {
  // A budget of 2 allows two writes. Each later one fails and leaves the copy as it was.
  if (fake_banks.writes_left-- <= 0) return -EIO;
  memcpy(fake_banks.copies[!primary].data(), mdata, size);
  return 0;
}
constexpr fwu_mdata_ops kOps{read_store, write_store};
constexpr udevice_id kIds[] = {{"test,fwu-mdata"}, {}};

}  // namespace

DRIVER(test_fwu_mdata) = {.name = "test-fwu-mdata", .id = UCLASS_FWU_MDATA, .of_match = kIds, .ops = &kOps};

void FakeBanks::fill() {
  writes_left = 1000;
  started = 0;
  for (auto &copy : copies) {
    copy.assign(4096, 0xff);
    auto &mdata = *reinterpret_cast<fwu_mdata *>(copy.data());
    mdata = {.version = 2,
             .active_index = 0,
             .previous_active_index = 1,
             .metadata_size = sizeof mdata,
             .desc_offset = 32,
             .bank_state = {FWU_BANK_ACCEPTED, FWU_BANK_ACCEPTED, 0xff, 0xff},
             .fw_desc = {.num_banks = 2, .num_images = 1, .img_entry = {{.image_type_guid = kBankImage}}}};
    seal(copy);
  }
}

void FakeBanks::seal(std::vector<u8> &copy) {
  // The checksum is in the first 4 bytes and covers the rest of the structure, so it has to be
  // renewed after every intended change.
  reinterpret_cast<fwu_mdata *>(copy.data())->crc32 = crc32(0, copy.data() + 4, sizeof(fwu_mdata) - 4);
}

// Clears the firmware's data except for the pointer to its metadata buffer, then runs the checks
// of a start, which read the copies again.
bool FakeBanks::restart() {
  *fwu_get_data() = {.fwu_mdata = fwu_get_data()->fwu_mdata};
  (void)fwu_boottime_checks(nullptr, nullptr);
  return fwu_update_checks_pass() || fwu_empty_capsule_checks_pass();
}

}  // namespace tarn
