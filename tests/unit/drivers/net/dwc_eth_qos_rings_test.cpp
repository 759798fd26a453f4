// The descriptor rings that the Ethernet controller and the processor share. The test does the controller's part.
#include "drivers/net/dwc_eth_qos_rings.h"

#include <gtest/gtest.h>

#include "lib/error_codes.h"

namespace tarn {
namespace {

// While this bit is set, the descriptor belongs to the controller. The tests hand one over to the
// processor by writing a value without it.
constexpr u32 kOwn = 1u << 31;

struct Rings : testing::Test {
  void start(uint bus_width) {
    slot_size = eqos_rings::slot_size(bus_width);
    rings.start(slot_size);
  }
  // Slots are slot_size bytes apart, which may be more than a descriptor needs.
  eqos_desc &receive_desc(uint i) { return *reinterpret_cast<eqos_desc *>(rings.receive_ring() + i * slot_size); }

  eqos_rings rings;
  uint slot_size = 0;
};

TEST_F(Rings, DescriptorsInOneCacheLineAreReturnedTogether) {
  start(4);
  ASSERT_EQ(slot_size, 32u);
  for (uint round = 0; round < 10; round++) {
    const uint slot = round % 4;
    u8 *packet = nullptr;
    EXPECT_EQ(rings.receive(&packet), -EAGAIN);
    ASSERT_EQ(receive_desc(slot).des3, kOwn | 1 << 24);
    // Plays the controller: stores the packet's length and clears the ownership bit.
    receive_desc(slot).des3 = 100 + round;
    ASSERT_EQ(rings.receive(&packet), int(100 + round));
    EXPECT_TRUE(rings.is_oldest(packet));
    ulong tail = rings.give_back(100 + round);
    // Two slots of 32 bytes share a cache line. Giving back slot 0 returns 0 and leaves the
    // descriptor with the processor. Giving back slot 1 hands over both and returns the address of
    // slot 1.
    EXPECT_EQ(tail, slot % 2 ? ulong(&receive_desc(slot)) : 0);
    EXPECT_EQ(receive_desc(slot & ~1u).des3 & kOwn, slot % 2 ? kOwn : 0);
    EXPECT_FALSE(rings.is_oldest(packet));
  }
}

TEST_F(Rings, OnAWideBusEachDescriptorHasItsOwnCacheLine) {
  start(8);
  ASSERT_EQ(slot_size, 64u);
  u8 *packet = nullptr;
  receive_desc(0).des3 = 1601;  // longer than a buffer
  // A length that no buffer can hold is reported as 0. The packet still occupies its slot and has
  // to be given back.
  EXPECT_EQ(rings.receive(&packet), 0);
  EXPECT_TRUE(rings.is_oldest(packet));
  EXPECT_EQ(rings.give_back(0), ulong(&receive_desc(0)));
  EXPECT_EQ(receive_desc(0).des3, kOwn | 1 << 24);
}

TEST_F(Rings, SentFrameIsCompleteWhenItIsHandedOver) {
  start(8);
  for (uint round = 0; round < 5; round++) {
    auto *desc = reinterpret_cast<eqos_desc *>(rings.transmit_ring() + round % 4 * slot_size);
    // The result is the address of the slot after the one just filled. In round 3 it wraps around
    // to slot 0.
    EXPECT_EQ(rings.send("frame", 5), rings.transmit_ring() + (round + 1) % 4 * slot_size);
    EXPECT_EQ(desc->des2, 5u);
    // The length 5 with the ownership bit and bits 28 and 29, all in the word that hands over the
    // frame.
    EXPECT_EQ(desc->des3, 0xb0000005);
    EXPECT_FALSE(rings.is_sent());
    desc->des3 = 0;
    EXPECT_TRUE(rings.is_sent());
  }
}

}  // namespace
}  // namespace tarn
