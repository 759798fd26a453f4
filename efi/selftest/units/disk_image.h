// A small disk with one FAT partition.
#pragma once

#include "efi/api/types.h"

namespace tarn {

constexpr size_t kDiskBlock = 512, kDiskBlocks = 128, kDiskSize = kDiskBlocks * kDiskBlock;
constexpr u32 kPartitionBlocks = 127;
// The only file is "hello.txt"; its text begins here, in blocks of the partition.
constexpr char kHelloText[] = "Hello world!\n";
constexpr u64 kHelloBlock = 39;

// Pool memory; null when there is none.
u8 *efi_st_create_disk_image();

}  // namespace tarn
