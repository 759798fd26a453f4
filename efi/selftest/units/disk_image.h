// A small disk with one FAT partition.
#pragma once

#include "efi/api/types.h"

namespace tarn {

constexpr size_t kDiskBlock = 512, kDiskBlocks = 128, kDiskSize = kDiskBlocks * kDiskBlock;
constexpr u32 kPartitionBlocks = 127;
// The only file is "hello.txt". These are its contents and its first block, counted from the start of the partition.
constexpr char kHelloText[] = "Hello world!\n";
constexpr u64 kHelloBlock = 39;

// Returns pool memory, or null if there isn't enough.
u8 *efi_st_create_disk_image();

}  // namespace tarn
