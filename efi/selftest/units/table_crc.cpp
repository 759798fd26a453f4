/*
 * Checks the headers of the system, runtime and boot tables, including their checksums. set_up
 * first tries the CRC function on a known string and then examines all three tables while boot
 * services exist. The execute step repeats the check for the system and runtime tables only,
 * because the boot table is gone after the boot services end.
 */
#include "efi/selftest/units/table_crc.h"

#include <utility>

#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

int check_table(efi_table_hdr &header, const char *checking) {
  int result;
  if (!header.signature) result = efi_st_error("Missing header signature\n");
  else if (!header.revision) result = efi_st_error("Missing header revision\n");
  else if (header.headersize <= sizeof header) result = efi_st_error("Incorrect headersize value\n");
  else if (header.reserved) result = efi_st_error("Reserved header field is not zero\n");
  else result = efi_st_check_crc(header);
  return result ? efi_st_error("%s", checking) : 0;
}

int check_lasting_tables() {
  return check_table(efi_st.system->hdr, "Checking system table\n") ||
         check_table(efi_st.runtime->hdr, "Checking runtime table\n");
}

int set_up() {
  u32 crc;
  if (efi_st.calculate_crc32("Q-Tarn", 6, &crc)) return efi_st_error("CalculateCrc32 failed\n");
  // Expected checksum of the 6 characters, without the terminating zero.
  if (crc != 0xf538ff8d) return efi_st_error("Incorrect CRC32\n");
  return check_lasting_tables() || check_table(efi_st.boot->hdr, "Checking boottime table\n");
}

}  // namespace

// The checksum is defined with its own field taken as zero, so the field is cleared for the
// calculation. It is restored before the status is looked at, so that the table stays valid even
// after an error.
int efi_st_check_crc(efi_table_hdr &header) {
  u32 crc, expected = std::exchange(header.crc32, 0);
  efi_status_t status = efi_st.calculate_crc32(&header, header.headersize, &crc);
  header.crc32 = expected;
  if (status) return efi_st_error("CalculateCrc32 failed\n");
  return crc == expected ? 0 : efi_st_error("Incorrect CRC32\n");
}

EFI_UNIT_TEST(crc32) = {
    .name = "crc32", .phase = EFI_SETUP_BEFORE_BOOTTIME_EXIT, .setup = set_up, .execute = check_lasting_tables};

}  // namespace tarn
