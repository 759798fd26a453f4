#include <gtest/gtest.h>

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
  EXPECT_FALSE(in.take<be16>());
  EXPECT_FALSE(in.take_string()) << "the text has no end";
  EXPECT_EQ(in.left(), 1u);
}

struct Item {
  int value;
  list_head link;
};

TEST(List, RecordsMayLeaveWhileWalking) {
  Item items[] = {{1, {}}, {2, {}}, {3, {}}};
  list_head head;
  INIT_LIST_HEAD(&head);
  for (Item &item : items) list_add_tail(&item.link, &head);
  int sum = 0;
  for (Item &item : list_range<&Item::link>(&head)) {
    sum = sum * 10 + item.value;
    list_del(&item.link);
  }
  EXPECT_EQ(sum, 123);
  EXPECT_TRUE(list_empty(&head));
  list_head never_initialised{};
  for (Item &item : list_range<&Item::link>(&never_initialised)) FAIL() << item.value;
}

struct Block {
  static constexpr Reg32 control{4};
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
