#include "efi/selftest/units/disk_image.h"

#include <string_view>

#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

using namespace std::string_view_literals;

// A part of the disk's contents. Everything between these parts is zero.
struct Piece {
  size_t address;
  std::string_view content;
};

constexpr Piece kPieces[] = {
    // Partition table: signature of the disk, and one FAT12 partition from block 1 on
    {440, "\x21\x5d\x53\xd1"sv},
    {446, "\0\0\x02\0\x01\x02\x03\0\x01\0\0\0\x7f\0\0\0"sv},
    {510, "\x55\xaa"sv},
    // Boot sector: 4 sectors per cluster, 1 reserved, 2 FATs of one sector, 512 files in the root directory
    {512, "\xeb\x3c\x90mkfs.fat\0\x02\x04\x01\0\x02\0\x02\x7f\0\xf8\x01\0\x20\0\x40\0\0\0\0\0\0\0\0\0"sv},
    {548, "\x80\0\x29\xc4\xc4\x88\x11Q-TARN TESTFAT12   "sv},
    {603,
     "This is not a bootable disk.  Please insert a bootable floppy and\r\n"
     "press any key to try again ... \r\n"sv},
    {1022, "\x55\xaa"sv},
    {1024, "\xf8\xff\xff\0\xf0\xff"sv},
    {1536, "\xf8\xff\xff\0\xf0\xff"sv},
    // Root directory: the volume's label, the long name and the file
    {2048, "Q-TARN TEST\x08"sv},
    {2080, "\x41h\0e\0l\0l\0o\0\x0f\0\xf1.\0t\0x\0t\0\0\0\xff\xff\0\0\xff\xff\xff\xff"sv},
    {2112, "HELLO   TXT\x20"sv},
    {2138, "\x03\0\x0d\0\0\0"sv},
    {(1 + kHelloBlock) * kDiskBlock, kHelloText},
};

}  // namespace

u8 *efi_st_create_disk_image() {
  u8 *image = efi_st_allocate<u8>(kDiskSize);
  if (!image) return nullptr;
  efi_st.boot->set_mem(image, kDiskSize, 0);
  for (const Piece &piece : kPieces)
    efi_st.boot->copy_mem(image + piece.address, piece.content.data(), piece.content.size());
  return image;
}

}  // namespace tarn
