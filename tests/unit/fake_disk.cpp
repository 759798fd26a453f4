#include "fake_disk.h"

#include <algorithm>
#include <cstring>

namespace tarn {

static std::vector<FakeDisk *> disks;

FakeDisk::FakeDisk(std::string interface_name, int number, lbaint_t blocks, ulong block_size)
    : data(blocks * block_size), good_blocks{blocks}, interface_name{std::move(interface_name)} {
  device.devnum = number;
  device.lba = blocks;
  device.blksz = block_size;
  disks.push_back(this);
}

FakeDisk::~FakeDisk() { std::erase(disks, this); }

blk_desc *blk_get_dev(const char *ifname, int devnum) {
  for (FakeDisk *disk : disks) {
    if (disk->interface_name == ifname && disk->device.devnum == devnum) return &disk->device;
  }
  return nullptr;
}

// Calls `copy` with the place of the blocks that can be transferred.
template <class Copy>
static ulong transfer(blk_desc *desc, lbaint_t start, lbaint_t count, Copy copy) {
  FakeDisk &disk = **std::ranges::find(disks, desc, [](FakeDisk *disk) { return &disk->device; });
  if (disk.error) return disk.error;
  lbaint_t done = start < disk.good_blocks ? std::min(count, disk.good_blocks - start) : 0;
  if (done) copy(&disk.data[start * desc->blksz], done * desc->blksz);
  return done;
}

ulong blk_dread(blk_desc *desc, lbaint_t start, lbaint_t count, void *buffer) {
  return transfer(desc, start, count, [&](u8 *blocks, size_t size) { memcpy(buffer, blocks, size); });
}

ulong blk_dwrite(blk_desc *desc, lbaint_t start, lbaint_t count, const void *buffer) {
  return transfer(desc, start, count, [&](u8 *blocks, size_t size) { memcpy(blocks, buffer, size); });
}

}  // namespace tarn
