// A card with an EFI system partition.
#pragma once

#include <gtest/gtest.h>

#include "drivers/core/device.h"
#include "fs/fat/fat_card.h"

namespace tarn {

class SystemCard : public FatCard {
 public:
  SystemCard() : FatCard{"-F 16 -s 1", 5000} {
    disk.data[450] = 0xef;
    insert();
  }
  // Inserts a card with the contents of `disk`, after removing the present one.
  void insert() {
    take_out();
    EXPECT_EQ(blk_probe(disk.device.bdev), 0);
  }
  void take_out() { EXPECT_EQ(device_remove(disk.device.bdev, DM_REMOVE_NORMAL), 0); }
};

}  // namespace tarn
