// A place for the metadata of two firmware banks that can lose its power and its contents. It is the device of the tree
// in `kBankTree`.
#pragma once

#include <vector>

#include "efi/fwu/metadata.h"

namespace tarn {

inline constexpr char kBankTree[] = "fwu-mdata { compatible = \"test,fwu-mdata\"; };";
inline constexpr efi_guid_t kBankImage = "19d5df83-11b0-457b-be2c-7559c13142a5"_guid;

struct FakeBanks {
  std::vector<u8> copies[2];  // primary, secondary
  int writes_left = 1000;
  uint started = 0;
  efi_status_t uefi = EFI_SUCCESS;  // how its start ends

  void fill();  // bank 0 is used, both are accepted
  static void seal(std::vector<u8> &copy);
  fwu_mdata &mdata(int copy) { return *reinterpret_cast<fwu_mdata *>(copies[copy].data()); }
  // Like a start of the board, which begins with empty memory. Whether updates are possible afterwards.
  static bool restart();
};
extern FakeBanks fake_banks;

}  // namespace tarn
