// The firewall that protects the peripherals, with its registers in ordinary memory.
#include "driver_model.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr udevice_id peripheral_ids[] = {{"test,peripheral"}, {}};

}  // namespace

UCLASS_DRIVER(test_peripheral) = {.name = "peripheral", .id = UCLASS_TEST_PROBE};
DRIVER(test_peripheral) = {.name = "test_peripheral", .id = UCLASS_TEST_PROBE, .of_match = peripheral_ids};

namespace {

// Above 31, so that the word index counts too: 40 / 32 = 1 and 40 % 32 = 8 select bit 8 of the
// second word of secure bits.
constexpr u32 kId = 40;
// The owner's number stands from bit 4 on, 1 for us and 2 for the other processor. Sharing has one
// permission bit for each processor from bit 16 on, so ours is 16 + 1 = 17.
constexpr u32 kFiltered = 1, kShared = 2, kOwnedByUs = 1 << 4, kOwnedByOther = 2 << 4, kSharedWithUs = 1 << 17;
// Bit 0 says that the semaphore is taken, and the bits from 4 on say by whom.
constexpr u32 kSemaphoreOfUs = 0x11, kSemaphoreOfOther = 0x21;

class Firewall : public DriverModelTest {
 protected:
  // 0x400 words are the 0x1000 bytes that the tree declares. The accessors below turn byte offsets
  // into indices: for id 40 the rules are at 0x100 + 320 = 0x240 and the semaphore at 0x244.
  u32 registers_[0x400] = {};
  u32 &secure() { return registers_[0x10 / 4 + kId / 32]; }
  u32 &rules() { return registers_[(0x100 + 8 * kId) / 4]; }
  u32 &semaphore() { return registers_[(0x104 + 8 * kId) / 4]; }

  // The address is split into two cells of 32 bits. Besides the peripheral under test, the bus has
  // one without an access controller and one with the id 178. Neither may be bound, or find()
  // would return it in the cases that expect no device.
  std::string tree() {
    char text[400];
    ulong base = reinterpret_cast<ulong>(registers_);
    snprintf(text, sizeof(text),
             "#address-cells = <2>; #size-cells = <1>; wall: bus { compatible = \"zq,vexor25-rifsc\"; "
             "reg = <0x%lx 0x%lx 0x1000>; #access-controller-cells = <1>; "
             "device { compatible = \"test,peripheral\"; access-controllers = <&wall %u>; }; "
             "unnamed { compatible = \"test,peripheral\"; }; "
             "beyond { compatible = \"test,peripheral\"; access-controllers = <&wall 178>; }; };",
             base >> 32, base & 0xffffffff, kId);
    return text;
  }
  // Finding doesn't probe the device, so the semaphore isn't touched here. The pointer stays null
  // if nothing was bound.
  udevice *find() {
    udevice *dev = nullptr;
    uclass_find_first_device(UCLASS_TEST_PROBE, &dev);
    return dev;
  }
};

TEST_F(Firewall, OnlyAccessiblePeripheralsAreBound) {
  // Being secure or having another static owner excludes the peripheral. A shared one needs our
  // permission bit, and its semaphore must be free or ours: 0x11 passes, but 0x21 and 1, which is
  // taken by number 0, don't.
  struct {
    u32 secure, rules, semaphore;
    bool bound;
  } cases[] = {
      {0, 0, 0, true},
      {1 << kId % 32, 0, 0, false},
      {0, kFiltered | kOwnedByUs, 0, true},
      {0, kFiltered | kOwnedByOther, 0, false},
      {0, kFiltered | kShared, 0, false},
      {0, kFiltered | kShared | kSharedWithUs, 0, true},
      {0, kFiltered | kShared | kSharedWithUs, kSemaphoreOfUs, true},
      {0, kFiltered | kShared | kSharedWithUs, kSemaphoreOfOther, false},
      {0, kFiltered | kShared | kSharedWithUs, 1, false},
  };
  for (auto &c : cases) {
    // The registers must be set before start(), since access is decided while the tree is being
    // bound.
    secure() = c.secure;
    rules() = c.rules;
    semaphore() = c.semaphore;
    start(tree());
    udevice *dev = find();
    EXPECT_EQ(dev != nullptr, c.bound) << std::hex << c.secure << " " << c.rules << " " << c.semaphore;
    if (dev) {
      EXPECT_STREQ(dev->name, "device");
    }
    stop();
  }
}

TEST_F(Firewall, ASharedPeripheralIsLockedOnlyWhileInUse) {
  rules() = kFiltered | kShared | kSharedWithUs;
  start(tree());
  udevice *dev = find();
  ASSERT_TRUE(dev);
  // Binding checks the access but must not leave the semaphore taken.
  EXPECT_EQ(semaphore(), 0u);
  // The semaphore is free. Real hardware enters the number of the processor that takes it. Memory doesn't, so our
  // number is set here.
  semaphore() = 0x10;
  EXPECT_EQ(device_probe(dev), 0);
  // Probing set bit 0, which makes 0x11 of 0x10. Removal clears it again and leaves the number.
  EXPECT_EQ(semaphore(), kSemaphoreOfUs);
  EXPECT_EQ(device_remove(dev, DM_REMOVE_NORMAL), 0);
  EXPECT_EQ(semaphore(), 0x10u);

  // Another processor has taken the semaphore meanwhile.
  semaphore() = kSemaphoreOfOther;
  EXPECT_EQ(device_probe(dev), -EACCES);
  // The failed probe must leave the other processor's entry as it was.
  EXPECT_EQ(semaphore(), kSemaphoreOfOther);

  // A semaphore that now belongs to another processor must not be released.
  semaphore() = 0x10;
  EXPECT_EQ(device_probe(dev), 0);
  semaphore() = kSemaphoreOfOther;
  // Removal still succeeds, but without writing to the semaphore.
  EXPECT_EQ(device_remove(dev, DM_REMOVE_NORMAL), 0);
  EXPECT_EQ(semaphore(), kSemaphoreOfOther);
}

}  // namespace
}  // namespace tarn
