// Fake storage for the metadata of two firmware banks, which can lose its power and its contents. Its device is in the
// tree `kBankTree`.
#pragma once

#include <vector>

#include "efi/fwu/metadata.h"

namespace tarn {

inline constexpr char kBankTree[] = "fwu-mdata { compatible = \"test,fwu-mdata\"; };";
inline constexpr efi_guid_t kBankImage = "19d5df83-11b0-457b-be2c-7559c13142a5"_guid;

struct FakeBanks {
  std::vector<u8> copies[2];  // primary, secondary
  int writes_left = 1000;
  uint started = 0;                 // the bank that the previous boot stage has started
  efi_status_t uefi = EFI_SUCCESS;  // the result of starting UEFI

  void fill();                              // bank 0 is active, both are accepted
  static void seal(std::vector<u8> &copy);  // updates the checksum
  fwu_mdata &mdata(int copy) { return *reinterpret_cast<fwu_mdata *>(copies[copy].data()); }
  // Simulates a restart of the board, which forgets everything in memory. Returns whether capsules are accepted: those
  // with new firmware or, during a trial, the empty ones that end it.
  static bool restart();
};
extern FakeBanks fake_banks;

}  // namespace tarn
