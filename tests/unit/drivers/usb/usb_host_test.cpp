// The USB host stack, with simulated devices that work or misbehave.
#include "drivers/usb/host/usb_host.h"

#include <algorithm>
#include <random>

#include "common/console/console.h"
#include "driver_model.h"
#include "drivers/block/blk.h"
#include "drivers/usb/host/usb_storage.h"
#include "env/env.h"
#include "fake_bus.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "shell/command.h"

namespace tarn {
namespace {

// Each test plugs its devices into the simulated root hub, then starts USB through the shell
// command and looks at the console output, the blocks read and what the devices have recorded.
// Time is simulated too, so waits of many seconds cost little.
class UsbHost : public DriverModelTest {
 protected:
  UsbHost() {
    clock_step_us = 100;
    start("bus { compatible = \"test,usb-bus\"; };");
  }
  ~UsbHost() override {
    // USB has to stop while `bus` still exists; members are destroyed only after this body.
    usb_stop();
    clock_step_us = 1;
  }

  // Ports count from 1, so the state of port 1 is in states[0]. The caller shares the disk with
  // the hub and can change its behavior while USB is running.
  std::shared_ptr<FakeUsbDisk> plug_disk(int port, u32 blocks = 4096, u32 block_size = 512) {
    auto disk = std::make_shared<FakeUsbDisk>(blocks, block_size);
    bus.root.plug(port, disk);
    return disk;
  }
  // `words` is a copy because the command gets writable strings. It must not change once argv
  // points into it. The null at the end isn't counted in argc.
  int run(std::vector<std::string> words) {
    std::vector<char *> argv;
    for (std::string &word : words) argv.push_back(word.data());
    argv.push_back(nullptr);
    return find_cmd("usb")->cmd(find_cmd("usb"), 0, int(words.size()), argv.data());
  }
  // The blocks read, or nothing.
  Bytes read(int device, lbaint_t start, lbaint_t count, ulong block_size = 512) {
    Bytes buffer(count * block_size);
    blk_desc *desc = blk_get_devnum_by_uclass_id(UCLASS_USB, device);
    // An empty result stands for a missing device, an unexpected block size and an incomplete read
    // alike, so a partly filled buffer is never compared.
    if (!desc || desc->blksz != block_size || blk_dread(desc, start, count, buffer.data()) != count) return {};
    return buffer;
  }

  // As a member, this is constructed before the fixture's constructor body starts the device tree.
  FakeUsbBus bus;
};

// Counts in blocks of the disk's own size, and copies them, so that later writes to the disk don't
// change the expected contents.
Bytes part_of(const FakeUsbDisk &disk, u64 start, u64 count) {
  return Bytes(&disk.data[start * disk.block_size], &disk.data[start * disk.block_size] + count * disk.block_size);
}

TEST_F(UsbHost, FindsDisksOnPortsAndBehindHubs) {
  auto hub = std::make_shared<FakeUsbHub>(4);
  auto behind = std::make_shared<FakeUsbDisk>(100, 4096, USB_SPEED_FULL);
  hub->plug(3, behind);
  bus.root.plug(1, hub);
  auto direct = plug_disk(2);
  EXPECT_EQ(run({"usb", "start"}), 0);
  // The four devices are the root hub, the other hub and the two disks.
  EXPECT_NE(take_output().find("scanning bus bus for devices... 4 USB Device(s) found\n"
                               "       scanning usb for storage devices... 2 Storage Device(s) found\n"),
            std::string::npos);
  EXPECT_EQ(run({"usb", "start"}), 0);
  EXPECT_EQ(take_output(), "") << "already started";

  EXPECT_EQ(run({"usb", "tree"}), 0);
  EXPECT_EQ(take_output(),
            "USB device tree:\n"
            "  1  Hub (12 Mb/s, 0mA)\n"
            "  |\n"
            "  |\b+-2  Hub (480 Mb/s, 0mA)\n"
            "  | |\n"
            "  | |\b+-4  Mass Storage (12 Mb/s, 100mA)\n"
            "  |      Maker Stick 0815\n"
            "  |    \n"
            "  |\b+-3  Mass Storage (480 Mb/s, 100mA)\n"
            "       Maker Stick 0815\n"
            "     \n");
  // Transfers to the slower disk are translated by its hub.
  u8 hub_address, hub_port;
  usb_find_usb2_hub_address_port(usb_device_of(blk_get_devnum_by_uclass_id(UCLASS_USB, 1)->bdev->parent), &hub_address,
                                 &hub_port);
  EXPECT_EQ(hub_address, 2);
  EXPECT_EQ(hub_port, 3);

  // The disk at the root hub is number 0, although the hub is on a lower port: the tree above
  // shows that both root ports were scanned before the ports of the second hub.
  EXPECT_EQ(read(0, 0, 500), part_of(*direct, 0, 500));
  behind->commands.clear();
  EXPECT_EQ(read(1, 10, 50, 4096), part_of(*behind, 10, 50));
  // A command moves at most 30 of these blocks here: 30 * 4096 = 122,880 bytes, the same amount as
  // 240 blocks of 512 bytes. The other 20 blocks need a second command.
  EXPECT_EQ(behind->commands, (std::vector<std::string>{"28 10+30", "28 40+20"}));
}

TEST_F(UsbHost, ShowsAndTestsASingleDevice) {
  auto keyboard = plug_disk(1);
  // One configuration of 9 + 9 + 7 = 25 bytes: header, interface and endpoint. The interface has
  // class 3, subclass 1 and protocol 1, a boot keyboard; endpoint 0x81 is an interrupt endpoint
  // with packets of 8 bytes.
  keyboard->configuration = {9, 2, 25, 0, 1, 1, 0, 0xa0, 50, 9, 4, 0, 0, 1, 3, 1, 1, 0, 7, 5, 0x81, 3, 8, 0, 10};
  keyboard->strings[3] = std::string(100, '9');
  run({"usb", "start"});
  take_output();
  EXPECT_EQ(run({"usb", "info", "1"}), 0);
  std::string output = take_output();
  EXPECT_NE(output.find("     - Class Human Interface, Subclass: Boot Keyboard\n"
                        "     - Endpoint 1 In Interrupt MaxPacket 8 Interval 10ms\n"),
            std::string::npos)
      << output;
  EXPECT_EQ(std::ranges::count(output, '9'), 31) << "longer serial numbers are cut\n" << output;
  run({"usb", "info", "7"});
  EXPECT_EQ(take_output(), "config for device 7\n*** No device available ***\n");

  // Port 0 means the device itself; other numbers select a port of a hub, which the keyboard
  // isn't.
  EXPECT_EQ(run({"usb", "test", "1", "0", "k"}), 0);
  // The test selector is in the upper byte: Test_K is number 2.
  EXPECT_EQ(keyboard->test_mode, 0x200);
  EXPECT_EQ(take_output(),
            "Setting Test_K mode on upstream facing port...\n"
            "Test mode successfully set. Use 'usb start' to return to normal operation.\n");
  EXPECT_EQ(run({"usb", "test", "1", "1", "k"}), 1);
  EXPECT_EQ(take_output(), "Device is no hub or does not have 1 ports.\n");
}

// The reported block size is untrusted, and the loader allocates buffers of that size.
TEST_F(UsbHost, InvalidBlockSizesAreReplacedByTheDefault) {
  // Zero, a power of two that is too small, a size that is no power of two, and 1 GiB. Only the
  // reported size changes; the disk's contents were allocated for blocks of 512 bytes.
  for (u32 size : {0u, 256u, 1000u, 0x40000000u}) {
    auto disk = plug_disk(1);
    disk->block_size = size;
    run({"usb", "start"});
    EXPECT_NE(take_output().find("READ_CAP ERROR\n"), std::string::npos) << size;
    blk_desc *desc = blk_get_devnum_by_uclass_id(UCLASS_USB, 0);
    ASSERT_TRUE(desc);
    EXPECT_EQ(desc->blksz, 512u);
    // Without this, the next "usb start" would find USB already started and not scan the new disk.
    run({"usb", "stop"});
  }
}

TEST_F(UsbHost, BlocksThatCommandsCannotAddressAreRejected) {
  auto disk = plug_disk(1);
  // The size is one more than the last block: 0x1ffffffff + 1 = 2^33.
  disk->last_block = 0x1'ffff'ffff;
  run({"usb", "start"});
  blk_desc *desc = blk_get_devnum_by_uclass_id(UCLASS_USB, 0);
  ASSERT_TRUE(desc);
  EXPECT_EQ(desc->lba, lbaint_t{1} << 33) << "else the disk's partition table would be rejected";
  disk->commands.clear();
  Bytes block(1024, 0xee);
  // Block 2^32 doesn't fit into the 32-bit address of the commands. The next write starts at the
  // last block that fits but ends behind it, and has to be refused as a whole, before anything is
  // sent.
  EXPECT_EQ(blk_dwrite(desc, lbaint_t{1} << 32, 1, block.data()), 0u);
  EXPECT_EQ(blk_dwrite(desc, (lbaint_t{1} << 32) - 1, 2, block.data()), 0u);
  EXPECT_EQ(disk->commands, std::vector<std::string>{});
  EXPECT_EQ(blk_dwrite(desc, 7, 2, block.data()), 2u);
  EXPECT_EQ(part_of(*disk, 7, 2), block);
}

TEST_F(UsbHost, ALargeDiskMayRejectTheLongCommandForItsSize) {
  auto disk = plug_disk(1);
  // In the answer to the short command, this value means that the size has to be requested with
  // the 16-byte command, which this disk rejects. It must stay usable nevertheless.
  disk->last_block = 0xffffffff;
  disk->rejects_long_commands = true;
  run({"usb", "start"});
  EXPECT_EQ(read(0, 3, 300), part_of(*disk, 3, 300));
}

TEST_F(UsbHost, LongTransfersAreSplitForTheController) {
  auto disk = plug_disk(1);
  // 19 blocks are 9,728 bytes and fit, 20 would be 10,240. So 40 blocks become 19 + 19 + 2.
  bus.most_bytes = 10'000;
  run({"usb", "start"});
  disk->commands.clear();
  EXPECT_EQ(read(0, 0, 40), part_of(*disk, 0, 40));
  EXPECT_EQ(disk->commands, (std::vector<std::string>{"28 0+19", "28 19+19", "28 38+2"}));
}

// Common USB-to-SATA bridges have an alternate setting for a second kind of transport, with endpoints of its own.
TEST_F(UsbHost, UsesTheEndpointsOfTheActiveSetting) {
  auto disk = plug_disk(1);
  // Setting 0 has the endpoints 0x81 and 2, on which the simulated disk works. Setting 1 of the
  // same interface follows with 0x83 and 4. If its endpoints replaced the first ones, no transfer
  // would reach the disk.
  disk->configuration = {9, 2, 62,   0, 1, 1, 0, 0x80, 50, 9, 4, 0,    0, 2, 8, 6, 0x50, 0,  //
                         7, 5, 0x81, 2, 0, 2, 0, 7,    5,  2, 2, 0,    2, 0,                 //
                         9, 4, 0,    1, 2, 8, 6, 0x62, 0,  7, 5, 0x83, 2, 0, 2, 0, 7,    5, 4, 2, 0, 2, 0};
  // The total length in the header has to match the bytes above: 9 + 9 + 7 + 7 + 9 + 7 + 7 = 55.
  disk->configuration[2] = u8(disk->configuration.size());
  run({"usb", "start"});
  EXPECT_EQ(read(0, 3, 9), part_of(*disk, 3, 9));
}

// Floppy drives and other old devices receive their commands as control requests.
TEST_F(UsbHost, SupportsTheOlderTransports) {
  for (u8 protocol : {US_PR_CBI, US_PR_CB}) {
    SCOPED_TRACE(int{protocol});
    auto disk = plug_disk(1);
    disk->speak(protocol);
    run({"usb", "start"});
    EXPECT_EQ(read(0, 3, 300), part_of(*disk, 3, 300));
    blk_desc *desc = blk_get_devnum_by_uclass_id(UCLASS_USB, 0);
    ASSERT_TRUE(desc);
    Bytes blocks(1024, 0xee);
    EXPECT_EQ(blk_dwrite(desc, 7, 2, blocks.data()), 2u);
    EXPECT_EQ(part_of(*disk, 7, 2), blocks);
    // These transfers fail although the device itself reports no error afterwards.
    for (Fault fault : {Fault::kShort, Fault::kStall}) {
      bool first = true;
      // Strikes once, and not before the disk has recorded a command. `first` is changed only when
      // that condition holds, because && stops at a false left side.
      bus.fault = [&](int) { return !disk->commands.empty() && std::exchange(first, false) ? fault : Fault::kNone; };
      disk->commands.clear();
      // The second round reads the same blocks as the first. They have to come from the disk, not
      // from the block cache.
      blkcache_invalidate(-1, 0);
      EXPECT_EQ(read(0, 100, 20), part_of(*disk, 100, 20)) << "tried again";
      // The failed command and its repetition.
      EXPECT_EQ(disk->commands.size(), 2u);
      // The function refers to `first`, so it has to be gone before that variable is.
      bus.fault = nullptr;
    }
    disk->exchange(Bytes(disk->data.size(), 0xcc));
    // A write must not be repeated on the new card as a read would be, since it could destroy what
    // is there. The read afterwards shows the card's own contents and that the disk is usable
    // again.
    EXPECT_EQ(blk_dwrite(desc, 7, 2, blocks.data()), 0u) << "meant for another medium";
    EXPECT_EQ(read(0, 7, 2), Bytes(1024, 0xcc));
    run({"usb", "stop"});
  }
}

TEST_F(UsbHost, EmptySlotsOfAReaderAreNoDisks) {
  auto reader = plug_disk(1);
  // Nothing is added to `more`, so the second and third units are empty. They answer with sense
  // key 2 and code 3A, no medium.
  reader->units = 3;
  auto stick = plug_disk(2);
  run({"usb", "start"});
  std::string output = take_output();
  EXPECT_NE(output.find("Device NOT ready\n   Request Sense returned 02 3A 00\n"), std::string::npos);
  EXPECT_NE(output.find(" 2 Storage Device(s) found"), std::string::npos);
  // The stick is number 1, directly after the reader's first unit, as the empty slots take no
  // numbers.
  EXPECT_EQ(read(1, 5, 5), part_of(*stick, 5, 5));
}

TEST_F(UsbHost, HardDisksAreGivenTimeToStart) {
  constexpr u64 kSecond = 1'000'000, kNever = ~u64{0};
  auto disk = plug_disk(1);
  auto seconds_to_start = [&] {
    const u64 start = clock_us;
    run({"usb", "start"});
    return (clock_us - start) / kSecond;
  };
  disk->turns_at_us = clock_us + 15 * kSecond;
  // The scan itself has to wait for the disk, or it would end long before the 15 seconds are over.
  EXPECT_GE(seconds_to_start(), 13u);
  EXPECT_EQ(read(0, 5, 5), part_of(*disk, 5, 5));
  disk->turns_at_us = clock_us + 7 * kSecond;  // after standby
  EXPECT_EQ(read(0, 50, 5), part_of(*disk, 50, 5));
  // A disk that doesn't wake up is waited for only once, not at each access.
  disk->turns_at_us = kNever;
  const u64 start = clock_us;
  // If each of the five reads waited as long as the first, they would exceed the limit together.
  // They start at different blocks, from 500 to 2500.
  for (int i = 0; i < 5; i++) EXPECT_TRUE(read(0, 500 * (i + 1), 5).empty());
  EXPECT_LT((clock_us - start) / kSecond, 25u);
  run({"usb", "stop"});

  EXPECT_LT(seconds_to_start(), 25u);
  // Sense key 2 with code 04 01: the unit is still becoming ready.
  EXPECT_NE(take_output().find("Device NOT ready\n   Request Sense returned 02 04 01\n"), std::string::npos);
  run({"usb", "stop"});

  // Ctrl-C ends the wait for a disk that would never start.
  console_input = "\x03";
  EXPECT_LT(seconds_to_start(), 4u);
  EXPECT_TRUE(had_ctrlc());
}

TEST_F(UsbHost, DisksThatHaveStoppedAreStarted) {
  auto disk = plug_disk(1);
  disk->stopped = true;
  run({"usb", "start"});
  EXPECT_EQ(read(0, 5, 5), part_of(*disk, 5, 5));
  disk->stopped = true;  // because it wasn't used for a while
  // The start command isn't only sent during the scan, but also when a later access finds the disk
  // stopped.
  EXPECT_EQ(read(0, 50, 5), part_of(*disk, 50, 5));
}

// Until they have started, some sticks report a new medium.
TEST_F(UsbHost, SlowSticksAreWaitedFor) {
  auto stick = plug_disk(1);
  stick->new_until_us = clock_us + 5'000'000;
  console_input = "ls usb 0:1";
  run({"usb", "start"});
  // Waiting must not swallow input, even though Ctrl-C can interrupt it.
  EXPECT_EQ(console_input, "ls usb 0:1") << "typed ahead";
  EXPECT_EQ(read(0, 5, 5), part_of(*stick, 5, 5));

  // But not for long, and a new medium can be used afterwards.
  const u64 begin = clock_us;
  stick->new_until_us = ~0ull;
  EXPECT_EQ(read(0, 5, 5), Bytes{});
  EXPECT_LT(clock_us - begin, 8'000'000u);
  stick->new_until_us = 0;
  // The same contents again, so only the report of a new medium is different. It must not make the
  // read fail.
  stick->exchange(Bytes(stick->data));
  EXPECT_EQ(read(0, 5, 5), part_of(*stick, 5, 5));
}

// Stopping USB may switch the disk off.
TEST_F(UsbHost, DisksEmptyTheirCacheBeforeUsbStops) {
  for (bool removable : {false, true}) {
    auto disk = plug_disk(1);
    disk->removable = removable;
    run({"usb", "start"});
    EXPECT_EQ(blk_dwrite(blk_get_devnum_by_uclass_id(UCLASS_USB, 0), 7, 1, Bytes(512).data()), 1u);
    run({"usb", "stop"});
    // The write sets `cached`. A fixed disk has to be told to empty its cache, which clears the
    // flag; a removable one isn't, so the flag stays.
    EXPECT_EQ(disk->cached, removable) << "sticks and cards have no cache";
  }

  // A disk that has died doesn't hold up the end.
  auto disk = plug_disk(1);
  disk->removable = false;
  run({"usb", "start"});
  blk_desc *desc = blk_get_devnum_by_uclass_id(UCLASS_USB, 0);
  disk->hangs = true;
  EXPECT_EQ(blk_dwrite(desc, 7, 1, Bytes(512).data()), 0u);
  const u64 begin = clock_us;
  run({"usb", "stop"});
  // The failed write has already shown that the disk is dead, so stopping doesn't wait for its
  // cache as well.
  EXPECT_LT(clock_us - begin, 1'000'000u);
}

TEST_F(UsbHost, RejectsTheStatusOfAnotherCommand) {
  for (auto field : {&umass_bbb_csw::dCSWSignature, &umass_bbb_csw::dCSWTag}) {
    auto disk = plug_disk(1);
    run({"usb", "start"});
    blk_desc *desc = blk_get_devnum_by_uclass_id(UCLASS_USB, 0);
    ASSERT_TRUE(desc);
    // Set after the scan, so that only the write is affected. One less than the right value makes
    // either the signature or the tag wrong, while the rest of the status remains good.
    disk->spoil = [=](umass_bbb_csw &status) { status.*field = status.*field - 1; };
    EXPECT_EQ(blk_dwrite(desc, 7, 1, Bytes(512).data()), 0u);
    run({"usb", "stop"});
  }
}

TEST_F(UsbHost, AnEmptyPacketMayPrecedeTheStatus) {
  auto disk = plug_disk(1);
  disk->sends_empty_packets = true;
  run({"usb", "start"});
  EXPECT_EQ(read(0, 3, 300), part_of(*disk, 3, 300));
}

// A stick that is busy internally misses some transfers.
TEST_F(UsbHost, MissedTransfersAreRepeated) {
  constexpr int kMissed = 3, kBlocks = 300;
  auto disk = plug_disk(1);
  run({"usb", "start"});
  int transfers = bus.transfers;
  EXPECT_EQ(read(0, 0, kBlocks), part_of(*disk, 0, kBlocks));
  // First the counter's value before the read, now the number of transfers that an undisturbed
  // read takes. 300 blocks exceed one command's 240, so the loop covers a second command too.
  transfers = bus.transfers - transfers;
  for (int first = 0; first < transfers; first++) {
    SCOPED_TRACE(first);
    blkcache_invalidate(-1, 0);
    // The counter is never reset in this test, so the position within the read is added to its
    // current value.
    const int begin = bus.transfers + first;
    bus.fault = [=](int transfer) {
      return transfer >= begin && transfer < begin + kMissed ? Fault::kNoAnswer : Fault::kNone;
    };
    // EXPECT_EQ would print both buffers of 153,600 bytes on a failure.
    EXPECT_TRUE(read(0, 0, kBlocks) == part_of(*disk, 0, kBlocks));
  }
}

// A drive bay starts its disks one after another, to spare its power supply.
TEST_F(UsbHost, ADeadDiskDoesNotShortenTheWaitForAnother) {
  constexpr u64 kSecond = 1'000'000;
  auto bay = plug_disk(1);
  bay->units = 2;
  bay->more = {Bytes(bay->data.size(), 0xee)};
  bay->turns_at_us = ~u64{0};
  // Later than the 25 seconds within which a single dead disk is given up in
  // HardDisksAreGivenTimeToStart, so the second unit needs waiting time of its own.
  bay->others_turn_at_us = clock_us + 30 * kSecond;
  run({"usb", "start"});
  // The first unit never becomes ready and gets no number, so number 0 is the second unit.
  EXPECT_EQ(read(0, 5, 1), Bytes(512, 0xee));
}

TEST_F(UsbHost, EachUnitHasItsOwnBlocks) {
  auto bay = plug_disk(1);
  bay->units = 12;
  // Each unit is filled with its own number. As the same blocks are used on all of them, a command
  // or a cached block that goes to the wrong unit shows up.
  for (u8 unit = 1; unit < 12; unit++) bay->more.push_back(Bytes(bay->data.size(), unit));
  const Bytes first = bay->data, block(512, 0xee);
  run({"usb", "start"});
  for (int unit = 1; unit < 12; unit++) {
    EXPECT_EQ(read(unit, 5, 1), Bytes(512, u8(unit)));
    EXPECT_EQ(blk_dwrite(blk_get_devnum_by_uclass_id(UCLASS_USB, unit), 7, 1, block.data()), 1u);
    EXPECT_EQ(read(unit, 7, 1), block);
  }
  EXPECT_TRUE(bay->data == first);
}

TEST_F(UsbHost, SlowPortResetsAreWaitedFor) {
  plug_disk(1);
  // Two resets leave the port disabled and the third one enables it. With 100, the driver has to
  // give up and report the port.
  bus.root.slow_resets = 2;
  run({"usb", "start"});
  EXPECT_NE(take_output().find(" 1 Storage Device(s) found"), std::string::npos);
  run({"usb", "stop"});
  plug_disk(1);
  bus.root.slow_resets = 100;
  run({"usb", "start"});
  std::string output = take_output();
  EXPECT_NE(output.find("cannot reset port 1!?\n"), std::string::npos);
  EXPECT_NE(output.find(" 0 Storage Device(s) found"), std::string::npos);
}

TEST_F(UsbHost, DevicesThatMissTheFirstRequestsAreResetAgain) {
  auto disk = plug_disk(1);
  // The device answers only once `resets` exceeds this, so after its third reset.
  disk->missed_resets = 2;
  run({"usb", "start"});
  EXPECT_EQ(read(0, 5, 5), part_of(*disk, 5, 5));
  // Attempts that failed must not leave devices behind in the controller.
  EXPECT_EQ(bus.devices, 2) << "the root hub and the disk";

  run({"usb", "stop"});
  disk = plug_disk(1);
  disk->hangs = true;
  run({"usb", "start"});
  // A device that accepts requests but doesn't answer has used up its time, and further resets
  // would only multiply the wait.
  EXPECT_EQ(disk->resets, 1) << "it had seconds to answer";
}

TEST_F(UsbHost, DevicesMayLeaveTheBusWhileTheyStart) {
  auto disk = plug_disk(1);
  // The port has power but no connection, and reports that this has changed. It replaces the state
  // that plugging the disk has set. The disk comes back after 2.5 seconds.
  bus.root.states[0] = {USB_PORT_STAT_POWER, USB_PORT_STAT_C_CONNECTION};
  bus.root.reconnects_at_us = clock_us + 2'500'000;
  run({"usb", "start"});
  EXPECT_EQ(read(0, 5, 5), part_of(*disk, 5, 5));
}

// A large disk needs much current at first, which may trip its hub's protection.
TEST_F(UsbHost, PortsThatAnOvercurrentHasSwitchedOffAreSwitchedOn) {
  auto disk = plug_disk(1);
  bus.root.trips = 2;
  run({"usb", "start"});
  EXPECT_EQ(read(0, 5, 5), part_of(*disk, 5, 5));
}

// After a short over-current, the port works again. Its device must not be found a second time.
TEST_F(UsbHost, ADeviceIsNotFoundTwiceAfterAnOvercurrent) {
  plug_disk(1);
  // Both changes are reported at once, and each alone could be a reason to scan the port.
  bus.root.states[0].wPortChange = USB_PORT_STAT_C_CONNECTION | USB_PORT_STAT_C_OVERCURRENT;
  run({"usb", "start"});
  EXPECT_NE(take_output().find("... 2 USB Device(s) found"), std::string::npos);
}

TEST_F(UsbHost, AShortCircuitDoesNotHoldUpTheBoard) {
  plug_disk(1);
  bus.root.short_circuit = true;
  // Keeps the port from being enabled, so that the repeated over-currents are all the scan gets to
  // see, and it has to end by itself.
  bus.root.slow_resets = 1000;
  run({"usb", "start"});
  EXPECT_NE(take_output().find("Port 1 over-current occurred 4 times\n"), std::string::npos);
}

TEST_F(UsbHost, ConfigurationsAreReadOnlyUpToTheirEnd) {
  Bytes interface = {9, 4, 0, 0, 1, 8, 6, 0x50, 0}, endpoint = {7, 5, 0x81, 2, 0, 2, 0};
  auto join = [](std::vector<Bytes> parts) {
    // The header claims 0xffff bytes, far more than there are, so the parser has to rely on the
    // size of the span.
    Bytes all = {9, 2, 0xff, 0xff, 1, 1, 0, 0, 0};
    for (Bytes &part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
  };
  // One more than is kept in each case: 9 interfaces for 8 places, and 17 endpoints for 16.
  std::vector<Bytes> many_interfaces, many_endpoints = {interface};
  for (u8 i = 0; i < 9; i++) many_interfaces.push_back({9, 4, i, 0, 1, 8, 6, 0x50, 0});
  for (int i = 0; i < 17; i++) many_endpoints.push_back(endpoint);
  // Among these, the repeated interface counts once and keeps the endpoint that follows, and the
  // 8-byte interface is skipped in favor of the valid one after it. A descriptor of length 0 ends
  // the parsing, as there is no way to step over it.
  struct {
    Bytes data;
    int interfaces, endpoints;
    const char *message;
  } cases[] = {
      {join({interface, endpoint}), 1, 1, ""},
      {join({interface, interface, endpoint}), 1, 1, ""},
      {join({endpoint, interface}), 1, 0, "Endpoint descriptor out of order!\n"},
      {join({interface, {6, 48, 1, 0, 0, 0}}), 1, 0, "EPC descriptor out of order!\n"},
      {join({interface, {7, 5, 0x81}}), 1, 0, "USB EP descriptor overflowed buffer!\n"},
      {join({{8, 4, 0, 0, 1, 8, 6, 0x50}, interface}), 1, 0, "ERROR: Invalid USB IF length (8)\n"},
      {join({{0, 4}, interface}), 0, 0, ""},
      {join(many_interfaces), 8, 0, "Too many USB interfaces!\n"},
      {join(many_endpoints), 1, 16, "Interface 0 has too many endpoints!\n"},
      {{9, 3, 9, 0, 1, 1, 0, 0, 0}, 0, 0, " ERROR: NOT USB_CONFIG_DESC 3\n"},
  };
  for (auto &[data, interfaces, endpoints, message] : cases) {
    usb_device udev{};
    take_output();
    usb_parse_config(&udev, std::as_bytes(std::span{data}));
    EXPECT_EQ(udev.config.no_of_if, interfaces) << message;
    EXPECT_EQ(udev.config.if_desc[0].no_of_ep, endpoints) << message;
    EXPECT_EQ(take_output(), message);
  }
}

TEST_F(UsbHost, DevicesWithShortDescriptorsAreRejected) {
  // `device` and `configuration` are how many bytes the disk really sends, `announced` is the
  // total length that its configuration claims.
  struct {
    size_t device, configuration;
    u8 announced;
    const char *message;
  } cases[] = {
      {7, 32, 32, "USB device descriptor short read (expected 18, got 7)\n"},
      {18, 8, 32, "config descriptor too short (expected 9, got 8)\n"},
      {18, 32, 0, "config descriptor too short (expected 9, got 0)\n"},
      {18, 32, 8, "config descriptor too short (expected 9, got 8)\n"},
  };
  for (auto &[device, configuration, announced, message] : cases) {
    auto disk = plug_disk(1);
    disk->device_descriptor.resize(device);
    disk->configuration[2] = announced;
    disk->configuration.resize(configuration);
    run({"usb", "start"});
    std::string output = take_output();
    EXPECT_NE(output.find(message), std::string::npos) << output;
    // Only the root hub remains.
    EXPECT_NE(output.find("\n1 USB Device(s) found"), std::string::npos) << output;
    run({"usb", "stop"});
  }
}

// A fault at any transfer can at most make the disk unavailable. Blocks that weren't read must never be reported as
// good.
TEST_F(UsbHost, SurvivesAFaultAtEveryTransfer) {
  bus.root.ports.resize(1);  // so that the scan doesn't wait for an empty port
  auto disk = std::make_shared<FakeUsbDisk>(300);
  const Bytes contents = part_of(*disk, 2, 250);
  // Plugs the same disk in behind a new hub, and returns the number of transfers if at least one
  // read worked, or else 0. Restarting the counter makes the numbers of all sessions comparable,
  // so `bad` means the same step each time.
  auto session = [&] {
    auto hub = std::make_shared<FakeUsbHub>(1);
    hub->plug(1, disk);
    bus.root.plug(1, hub);
    bus.transfers = 0;
    run({"usb", "start"});
    bool readable = false;
    // The second read shows whether the disk recovers from a fault in the first. Failing is
    // allowed, but wrong contents are not.
    for (int i = 0; i < 2; i++) {
      Bytes blocks = read(0, 2, 250);
      if (blocks.empty()) continue;
      readable = true;
      EXPECT_TRUE(blocks == contents);
    }
    run({"usb", "tree"});
    run({"usb", "info"});
    int transfers = bus.transfers;
    // The count was taken before, and stopping works without faults, so that each session starts
    // from the same state.
    bus.fault = nullptr;
    run({"usb", "stop"});
    take_output();
    return readable ? transfers : 0;
  };
  int transfers = session();
  ASSERT_GT(transfers, 60);
  for (Fault fault : {Fault::kStall, Fault::kNoAnswer, Fault::kShort, Fault::kUnplugged}) {
    int survivors = 0;
    // An unplugged device is tried at every fifth transfer only, the other faults at each one.
    for (int bad = 0; bad < transfers; bad += 1 + (fault == Fault::kUnplugged) * 4) {
      SCOPED_TRACE(testing::Message() << "fault " << int(fault) << " at transfer " << bad);
      bus.fault = [=](int transfer) { return transfer == bad ? fault : Fault::kNone; };
      survivors += session() > 0;
    }
    // After unplugging, the disk is gone for the rest of the session, so it suffices that a late
    // fault leaves an earlier read valid.
    EXPECT_GT(survivors, fault == Fault::kUnplugged ? 0 : 20);
  }
}

TEST_F(UsbHost, SurvivesGarbledDescriptors) {
  // The fixed seed gives the same sequence in each run, so a failing round can be repeated.
  std::mt19937 random{19};
  for (int round = 0; round < 100; round++) {
    SCOPED_TRACE(round);
    auto disk = plug_disk(1);
    for (Bytes *descriptor : {&disk->device_descriptor, &disk->configuration})
      for (int changes = int(random() % 3); changes >= 0; changes--)
        (*descriptor)[random() % descriptor->size()] = u8(random());
    if (random() % 4 == 0) disk->configuration.resize(random() % 40);
    // More units than the bulk-only transport can address, which is 16.
    if (round % 10 == 0) disk->units = 200;
    auto hub = std::make_shared<FakeUsbHub>(int(random() % 20));
    hub->configuration[random() % hub->configuration.size()] = u8(random());
    // From 9 to 108 bytes. There are no expectations on the results; each round only has to come
    // to an end without a crash.
    hub->descriptor_length = u8(9 + round);
    bus.root.plug(2, hub);
    run({"usb", "start"});
    run({"usb", "info"});
    read(0, 0, 10);
    run({"usb", "stop"});
    take_output();
  }
}

}  // namespace
}  // namespace tarn
