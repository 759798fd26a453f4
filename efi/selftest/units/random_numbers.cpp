/*
 * Draws random numbers from the firmware's generator and fails if two draws in a row are equal.
 * execute asks for the list of algorithms in two calls, first for its size and then for its
 * contents, and hands the first entry to check_numbers, which compares a draw by the default
 * algorithm with one by that entry.
 */
#include <cstring>

#include "efi/api/rng.h"
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

int check_numbers(efi_rng_protocol *rng, efi_guid_t *algorithm) {
  // The numbers are stored from the second byte on, because an application's buffer needn't be aligned.
  u8 first[9]{}, second[9]{};
  if (rng->get_rng(rng, nullptr, 8, first + 1) || rng->get_rng(rng, algorithm, 8, second + 1))
    return efi_st_error("Could not get random value\n");
  // Byte 0 is zero in both arrays, so a difference can only come from the 8 random bytes.
  return memcmp(first, second, sizeof first) ? 0 : efi_st_error("Two equal consecutive random numbers\n");
}

int execute() {
  auto *rng = efi_st_locate<efi_rng_protocol>(efi_guid_rng_protocol);
  if (!rng) return efi_st_error("Random number generator protocol not available\n");
  size_t size = 0;
  // With no buffer, the call is expected to fail and to leave the required number of bytes in
  // `size`, which then serves for the allocation.
  if (rng->get_info(rng, &size, nullptr) != EFI_BUFFER_TOO_SMALL)
    return efi_st_error("Could not retrieve alorithm list size\n");
  if (size < sizeof(efi_guid_t)) return efi_st_error("Empty alorithm list\n");
  auto *algorithms = efi_st_allocate<efi_guid_t>(size);
  if (!algorithms) return efi_st_error("Could not allocate pool memory\n");
  if (rng->get_info(rng, &size, algorithms)) return efi_st_error("Could not get info\n");
  if (size < sizeof(efi_guid_t)) return efi_st_error("Empty alorithm list\n");
  if (check_numbers(rng, algorithms)) return 1;
  return efi_st.boot->free_pool(algorithms) ? efi_st_error("Could not free pool memory\n") : 0;
}

}  // namespace

EFI_UNIT_TEST(rng) = {.name = "random number generator", .setup = efi_st_nothing_to_do, .execute = execute};

}  // namespace tarn
