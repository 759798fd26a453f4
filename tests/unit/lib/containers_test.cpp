/*
 * Checks the containers and the typed access to bytes and registers where they are easiest to
 * break: at the end of a buffer, when memory moves, and while items disappear. The objects are
 * driven directly, without a platform. Several steps build on the state that the steps before them
 * left, so their order matters.
 */
#include <gtest/gtest.h>

#include "common/heap/growing_array.h"
#include "lib/bytes.h"
#include "lib/containers/list.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

TEST(Reader, RefusesToPassTheEnd) {
  const u8 data[] = {0x12, 0x34, 'a', 'b', 0, 'c'};
  Reader in{bytes_at(data, sizeof data)};
  EXPECT_EQ(*in.take<be16>(), 0x1234);
  EXPECT_EQ(*in.take_string(), "ab");
  // Five of the six bytes are used up. A refused read must consume nothing, so the last byte is
  // still left after both attempts.
  EXPECT_FALSE(in.take<be16>());
  EXPECT_FALSE(in.take_string()) << "the string isn't terminated";
  EXPECT_EQ(in.left(), 1u);
}

TEST(Writer, LeavesOutWhatDoesNotFitAndCountsIt) {
  u8 room[8] = {9, 9, 9, 9, 9, 9, 9, 9};
  Writer out{bytes_at(room, 7)};
  EXPECT_TRUE(out.put(be16{0x1234}) && out.put_string("ab") && out.fill(1, 5));
  EXPECT_EQ(out.left(), 1u);
  EXPECT_EQ(out.written().size(), 6u);
  EXPECT_FALSE(out.put(be32{1}));
  EXPECT_FALSE(out.put(u8{7})) << "nothing may be added after a gap";
  EXPECT_TRUE(out.overflowed() && out.written().empty());
  // The position goes on counting what was refused: 6 bytes written, 4 of the be32 and 1 of the u8
  // make 11.
  EXPECT_EQ(out.position(), 11u);
  EXPECT_FALSE(out.fill(SIZE_MAX));
  EXPECT_TRUE(out.overflowed()) << "the count must not wrap around";
  // The seventh byte was free but stays 9, since no part of the be32 may be written. The eighth
  // lies outside the writer's room.
  const u8 expected[] = {0x12, 0x34, 'a', 'b', 0, 5, 9, 9};
  EXPECT_FALSE(memcmp(room, expected, sizeof room));
}

TEST(GrowingArray, CanAppendItselfAndBeMoved) {
  GrowingArray<int> array;
  for (int i = 0; i < 100; i++) ASSERT_TRUE(array.add(i));
  while (array.size() < 1000) ASSERT_TRUE(array.append({array.begin(), array.size()}));
  array.remove(0);
  EXPECT_EQ(array[0], 1);
  EXPECT_EQ(array.back(), 99);
  GrowingArray<int> moved = std::move(array);
  EXPECT_TRUE(array.empty());
  // A failed reservation must leave the items as they are.
  EXPECT_FALSE(moved.reserve(SIZE_MAX / 2));
  EXPECT_EQ(moved.size(), 1599u);
  moved.cut(3);
  // After release() the storage belongs to the caller, who has to free it.
  std::span<int> items = moved.release();
  EXPECT_EQ(items[2], 3);
  tarn::free(items.data());
}

struct Item {
  int value;
  list_head link;
};

TEST(List, ItemsCanBeRemovedWhileIterating) {
  Item items[] = {{1, {}}, {2, {}}, {3, {}}};
  list_head head;
  INIT_LIST_HEAD(&head);
  for (Item &item : items) list_add_tail(&item.link, &head);
  int sum = 0;
  for (Item &item : list_range<&Item::link>(&head)) {
    // The digits record the order of the visits: 1, 12, 123.
    sum = sum * 10 + item.value;
    list_del(&item.link);
  }
  EXPECT_EQ(sum, 123);
  EXPECT_TRUE(list_empty(&head));
  // A zeroed head, whose pointers are null, must count as an empty list.
  list_head never_initialised{};
  for (Item &item : list_range<&Item::link>(&never_initialised)) FAIL() << item.value;
}

struct Block {
  static constexpr Reg32 control{4};
  // The field covers bits 11 down to 4, so storing 0x5a in a register full of ones gives
  // 0xfffff5af.
  static constexpr Field speed{control, 11, 4};
  static constexpr Bit enable{control, 31};
};

TEST(Mmio, FieldsLeaveTheirNeighboursAlone) {
  u32 registers[2] = {0, 0xffffffff};
  Mmio regs{ulong(registers)};
  regs.set(Block::speed, 0x5a);
  EXPECT_EQ(registers[1], 0xfffff5afu);
  EXPECT_EQ(regs.get(Block::speed), 0x5au);
  regs.set(Block::enable, false);
  EXPECT_EQ(registers[1], 0x7ffff5afu);
}

}  // namespace
}  // namespace tarn
