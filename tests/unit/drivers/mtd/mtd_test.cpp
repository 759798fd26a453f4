// Flash memories as the rest of the loader sees them: numbers and names, guarded access, partitions.
#include <algorithm>
#include <deque>
#include <sstream>

#include "arch/global_data.h"
#include "devicetree/ofnode.h"
#include "driver_model.h"
#include "drivers/mtd/mtd_partitions.h"
#include "env/env.h"
#include "env/env_table.h"
#include "fake_flash.h"
#include "lib/error_codes.h"
#include "shell/command.h"

namespace tarn {
namespace {

// Runs the flash layer on FakeFlash objects, with partitions that come from the variables mtdparts
// and mtdids or from a device tree. A test describes the partitions, calls mtd_probe_devices to
// apply the description, and compares the table of partitions, the captured output or the bytes of
// the flash. The fixtures build on each other: one adds running shell commands, the next cleans up
// after the mtdparts command. Devices and environment are global, so what a test leaves behind
// must be removed before the next one.
class Mtd : public DriverModelTest {
 protected:
  Mtd() {
    start("");
    (void)himport_r(&env_htab, "", 1, 0, 0, 0, 0, nullptr);
    gd->flags |= GD_FLG_ENV_READY;
    describe("", "");
  }
  // The order matters: probing with an empty description removes partitions that are left, and it
  // needs the environment, so the table is destroyed after that.
  ~Mtd() override {
    describe("", "");
    mtd_probe_devices();
    take_output();
    hdestroy_r(&env_htab);
    gd->flags &= ~GD_FLG_ENV_READY;
  }
  static void describe(const std::string &parts, const std::string &ids = "") {
    env_set("mtdparts", parts.c_str());
    env_set("mtdids", ids.c_str());
  }
  // "name offset+size" of each partition, in units of 64 KiB; "ro" when it can't be written.
  static std::string table(const FakeFlash &flash) {
    std::string text;
    // Shifting by 16 turns 1 MiB into 16, so 1 MiB at 2 MiB reads "32+16". Partitions inside
    // partitions aren't visited.
    for (const mtd_info &part : list_range<&mtd_info::node>(&flash.mtd.partitions))
      text += std::string(part.name) + " " + std::to_string(part.offset >> 16) + "+" + std::to_string(part.size >> 16) +
              (part.flags & MTDF_WRITABLE ? "" : "ro") + "; ";
    return text;
  }
};

TEST_F(Mtd, DeviceNumbersAreReusedAndLimited) {
  std::deque<FakeFlash> flashes;
  // A deque doesn't move its elements when it grows at the end, so the addresses of registered
  // devices stay valid. These 64 take all the numbers, and the next device gets none.
  for (int i = 0; i < 64; i++) flashes.emplace_back("f" + std::to_string(i), FakeFlash::Geometry{.blocks = 1});
  {
    FakeFlash further("further", {.blocks = 1});
    EXPECT_TRUE(is_error(get_mtd_device_nm("further")));
  }
  EXPECT_EQ(del_mtd_device(&flashes[5].mtd), 0);
  EXPECT_EQ(__mtd_next_device(5), &flashes[6].mtd);
  EXPECT_EQ(add_mtd_device(&flashes[5].mtd), 0);
  EXPECT_EQ(flashes[5].mtd.index, 5);
}

TEST_F(Mtd, InvalidAccessesAreRejected) {
  FakeFlash flash("nand0", {});
  std::vector<u8> page(2048, 0x12);
  size_t length;
  EXPECT_EQ(mtd_read(&flash.mtd, flash.mtd.size, 0, &length, page.data()), 0);
  EXPECT_EQ(mtd_read(&flash.mtd, flash.mtd.size + 1, 0, &length, page.data()), -EINVAL);
  // The end of this range wraps around: 2048 plus the largest size_t is 2047, which looks like a
  // valid end. So the plain sum is not enough to check a range.
  EXPECT_EQ(mtd_read(&flash.mtd, 2048, ~size_t(0), &length, page.data()), -EINVAL);
  mtd_oob_ops wrapping = {.len = ~size_t(0), .datbuf = page.data()};
  EXPECT_EQ(mtd_read_oob(&flash.mtd, 2048, &wrapping), -EINVAL);
  EXPECT_EQ(mtd_block_markbad(&flash.mtd, flash.mtd.size), -EINVAL);

  flash.bitflips = 3;
  EXPECT_EQ(mtd_read(&flash.mtd, 0, 2048, &length, page.data()), 0);
  flash.bitflips = 4;
  EXPECT_EQ(mtd_read(&flash.mtd, 0, 2048, &length, page.data()), -EUCLEAN);

  flash.mtd.flags = 0;
  // Write protection takes precedence over length and range: a write of 0 bytes is refused too,
  // and the oversized request gives -EROFS, not -EINVAL.
  EXPECT_EQ(mtd_write(&flash.mtd, 0, 0, &length, page.data()), -EROFS);
  EXPECT_EQ(mtd_write_oob(&flash.mtd, 0, &wrapping), -EROFS);
  erase_info erase = {.len = flash.mtd.erasesize};
  EXPECT_EQ(mtd_erase(&flash.mtd, &erase), -EROFS);
}

TEST_F(Mtd, PartitionsFromText) {
  // The flash has 128 units of 64 KiB, so "-" after 1 MiB gets 112. An empty message is found in
  // any output, so those cases check just the table. A partition without a name is called by its
  // size and offset, with 0xffffffff if no offset was given.
  constexpr struct {
    const char *parts, *ids, *table, *message;
  } kCases[] = {
      {"mtdparts=nand0:1m(a),-(b)", "", "a 0+16; b 16+112; ", ""},
      {"nand0:512k(u),1m@2m(k),-(r)", "", "u 0+8; k 32+16; r 24+104; ", ""},
      {"chip:1m(a)ro,1m", "nand0=chip", "a 0+16ro; 0x00100000@0xffffffff 16+16; ", ""},
      {"nand0:64k(a),128k(b)", "", "a 0+1ro; b 1+2ro; ", "boundary -- force read-only"},
      {"nand0:1m@64m(far),1m(a)", "", "far 0+0; a 16+16; ", "out of reach"},
      {"nand0:2m@7m(a)", "", "a 112+16; ", "size truncated to 0x100000"},
      {"nand0:6m@0(a),6m@0(b),-@1m(c)", "", "", "Partition size must be a multiple of 2048"},
      {"nand0:1m(a),2m", "", "a 0+16; 0x00200000@0xffffffff 16+32; ", ""},
      {"nand0:4000(x)", "", "", "Minimum partition size 4kiB, 4000B requested"},
      {"nand0:-(a),1m(b)", "", "", "No partitions allowed after a fill-up"},
      {"nand0:1m(a", "", "", "No closing ')' found"},
      {"nand0:1m(a)x", "", "", "Unexpected character 'x'"},
      {"nand7:1m(a);nand0:1m(b)", "", "b 0+16; ", "Could not find a valid device for nand7"},
      {"nand0", "", "", "Wrong mtdparts: nand0"},
  };
  FakeFlash flash("nand0", {});
  for (auto &[parts, ids, expected, message] : kCases) {
    // The cases share one flash, so each probe must also remove the partitions of the case before.
    // This is why a string that can't be parsed leaves an empty table.
    describe(parts, ids);
    take_output();
    mtd_probe_devices();
    EXPECT_EQ(table(flash), expected) << parts;
    EXPECT_NE(take_output().find(message), std::string::npos) << parts;
  }
}

TEST_F(Mtd, APartitionStaysWhileOneInsideItIsInUse) {
  FakeFlash flash("flash", {.blocks = 4});
  char outer[] = "outer", inner[] = "inner";
  const mtd_partition whole{.name = outer, .size = flash.mtd.size}, half{.name = inner, .size = flash.mtd.size / 2};
  ASSERT_EQ(add_mtd_partitions(&flash.mtd, &whole, 1), 0);
  mtd_info *parent = get_mtd_device_nm("outer");
  put_mtd_device(parent);
  ASSERT_EQ(add_mtd_partitions(parent, &half, 1), 0);
  mtd_info *held = get_mtd_device_nm("inner");
  // The inner partition is in use and can't go, so the outer one that contains it must stay
  // registered as well.
  EXPECT_NE(del_mtd_partitions(&flash.mtd), 0);
  EXPECT_FALSE(list_empty(&flash.mtd.partitions));
  put_mtd_device(held);
  EXPECT_EQ(del_mtd_partitions(&flash.mtd), 0);
  EXPECT_TRUE(list_empty(&flash.mtd.partitions));
}

// A partition's label in the device tree may also be the name of another flash memory.
TEST_F(Mtd, AmbiguousNamesPreferWholeMemories) {
  FakeFlash first("nand0", {}), second("nor0", {});
  describe("nor0:1m(a),1m(b);nand0:1m(a),1m(nor0),1m(b)");
  mtd_probe_devices();
  auto memory_of = [](const char *name) {
    mtd_info *mtd = get_mtd_device_nm(name);
    put_mtd_device(mtd);
    return std::string{mtd_place_of(mtd).flash->name};
  };
  EXPECT_EQ(memory_of("nor0"), "nor0") << "memories take precedence over partitions";
  EXPECT_EQ(memory_of("a"), "nand0") << "the last partition with this name";
  EXPECT_NE(take_output().find("\nWarning: MTD name \"a\" is not unique!\n\n"), std::string::npos);
}

TEST_F(Mtd, UnchangedOrUsedPartitionsAreNotRecreated) {
  FakeFlash flash("nand0", {});
  flash.bad_blocks = {9, 10, 40};
  describe("nand0:1m(a),1m(b),-(c)");
  mtd_probe_devices();
  mtd_info *b = get_mtd_device_nm("b");
  ASSERT_FALSE(is_error(b));
  // Partition b covers blocks 8 to 15 of 128 KiB, so 9 and 10 count and 40 doesn't.
  EXPECT_EQ(b->ecc_stats.badblocks, 2u);
  mtd_probe_devices();
  // The same address shows that the second probe kept the partition. This call takes another
  // reference, which is returned at once; the first one is still held.
  EXPECT_EQ(get_mtd_device(b, -1), b);
  put_mtd_device(b);

  // While b is held, a new description changes nothing, not even the unused partitions a and c.
  // After the last put, the next probe applies it.
  describe("nand0:-(all)");
  mtd_probe_devices();
  EXPECT_NE(take_output().find("\"nand0\" partitions still in use, can't delete them"), std::string::npos);
  EXPECT_EQ(table(flash), "a 0+16; b 16+16; c 32+96; ");
  put_mtd_device(b);
  mtd_probe_devices();
  EXPECT_EQ(table(flash), "all 0+128; ");
}

TEST_F(Mtd, APartitionAccessesOnlyItsOwnRange) {
  FakeFlash flash("nand0", {});
  describe("nand0:1m(a),1m(b),1m(c)");
  mtd_probe_devices();
  mtd_info *b = get_mtd_device_nm("b");
  ASSERT_FALSE(is_error(b));
  std::vector<u8> page(2048, 0);
  size_t length;
  EXPECT_EQ(mtd_write(b, 0, 2048, &length, page.data()), 0);
  EXPECT_EQ(flash.data[1 << 20], 0);
  // The address just behind b belongs to c and is valid for the flash, so the partition's own size
  // has to stop the write.
  EXPECT_EQ(mtd_write(b, 1 << 20, 2048, &length, page.data()), -EINVAL);

  // Block 11 of the flash is block 3 of b. The failure must be reported relative to b, at 0x60000,
  // and block 0 of b is erased before it occurs.
  flash.worn_blocks = {8 + 3};
  erase_info erase = {.addr = 0, .len = 1 << 20};
  EXPECT_EQ(mtd_erase(b, &erase), -EIO);
  EXPECT_EQ(erase.addr, 0u);
  EXPECT_EQ(erase.fail_addr, 3u * flash.mtd.erasesize);
  EXPECT_EQ(flash.data[1 << 20], 0xff);
  put_mtd_device(b);
}

// The "mtd" command. Subcommands that need the board's memory are tested on the simulated board.
class MtdCommand : public Mtd {
 protected:
  // The words are complete before pointers to them are taken, because a growing vector would move
  // them. As for main, a null pointer ends the arguments.
  static int run(const std::string &line) {
    std::vector<std::string> words;
    std::istringstream text(line);
    for (std::string word; text >> word;) words.push_back(word);
    std::vector<char *> arguments;
    for (std::string &word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    int repeatable;
    const cmd_tbl *command = find_cmd(arguments[0]);
    return command->cmd_rep(command, 0, int(words.size()), arguments.data(), &repeatable);
  }
};

TEST_F(MtdCommand, ErasesAroundBadAndWornBlocks) {
  FakeFlash flash("nand0", {.blocks = 8});
  std::ranges::fill(flash.data, 0);
  flash.bad_blocks = {2};
  flash.worn_blocks = {3};
  // Numbers are hexadecimal, and without a size the erase runs to the end: from 0x20000 to 1 MiB
  // there are 7 blocks. The command succeeds despite the bad and the worn block because others
  // were erased.
  EXPECT_EQ(run("mtd erase nand0 20000"), 0);
  EXPECT_EQ(take_output(),
            "Erasing 0x00020000 ... 0x000fffff (7 eraseblock(s))\nSkipping bad block at 0x00040000\n"
            "Failure while erasing at offset 0x60000\n");
  std::string erased;
  for (int block = 0; block < 8; block++) erased += flash.data[block << 17] ? 'e' : '-';
  EXPECT_EQ(erased, "-e--eeee");
  EXPECT_EQ(run("mtd erase nand0 60000 20000"), 1) << "nothing was erased";
  EXPECT_EQ(run("mtd erase nand0 60000 0"), 1);
  EXPECT_EQ(run("mtd erase nand0 100 20000"), 1);
  EXPECT_EQ(run("mtd erase nand0 0 200000"), 1);
  take_output();
  EXPECT_EQ(run("mtd bad nand0"), 0);
  EXPECT_EQ(take_output(), "MTD device nand0 bad blocks list:\n\t0x00040000\n");
}

TEST_F(MtdCommand, DumpsPagesAndLists) {
  FakeFlash nand("nand0", {.blocks = 4}), nor("nor1", {.type = MTD_NORFLASH, .block = 65536, .page = 1, .blocks = 2});
  nand.data[2048 + 16] = 0x5a;
  EXPECT_EQ(run("mtd dump nand0 800"), 0);
  EXPECT_NE(take_output().find("0x00000010:\t5a ff ff ff ff ff ff ff  ff"), std::string::npos);
  // A page of 1 byte allows any length, here 0x12: one full row and one of two bytes.
  EXPECT_EQ(run("mtd dump nor1 0 12"), 0);
  EXPECT_NE(take_output().find("0x00000010:\tff ff \n"), std::string::npos);
  EXPECT_EQ(run("mtd dump nand0 801"), 1);
  EXPECT_EQ(run("mtd dump nand0 80000"), 1);
  // This length is a multiple of the page size, and added to 0x40000 it wraps around to 0x3f800,
  // inside the flash. A check of the sum alone would accept it.
  EXPECT_EQ(run("mtd dump nand0 40000 fffffffffffff800"), 1);
  EXPECT_EQ(run("mtd dump nand7"), 1);
  EXPECT_EQ(run("mtd list"), 0);
  EXPECT_NE(take_output().find("* nor1\n  - type: NOR flash\n  - block size: 0x10000 bytes\n"), std::string::npos);

  char words[][5] = {"mtd", "read", "no"}, *typed[] = {words[0], words[1], words[2]}, *offered[8];
  EXPECT_EQ(find_cmd("mtd")->complete(3, typed, 'o', int(std::size(offered)), offered), 1);
  EXPECT_STREQ(offered[0], "nor1");
}

// The table of "mtdparts" and the partitions of the "mtd" command are made from the same string and must agree.
class MtdParts : public MtdCommand {
 protected:
  ~MtdParts() override {
    run("mtdparts delall");
    env_set("mtdids", nullptr);
  }
  static std::string value(const char *name) {
    const char *text = env_get(name);
    return text ? text : "(unset)";
  }
};

TEST_F(MtdParts, EditingMovesNoOtherPartition) {
  FakeFlash flash("nand0", {});
  describe("mtdparts=chip:1m(boot),2m@4m(env),-(rest)", "nand0=chip");
  EXPECT_EQ(run("chpart env"), 0);
  EXPECT_EQ(value("partition"), "nand0,1");
  EXPECT_EQ(value("mtddevname"), "env");
  EXPECT_EQ(run("mtdparts add nand0 0x100000@0x200000 extra ro"), 0);
  // The partition given as "-" has become a fixed 2m@6m, 8 MiB minus 6. Explicit offsets keep the
  // others in place when one is added or removed.
  EXPECT_EQ(value("mtdparts"), "chip:1m(boot),1m@2m(extra)ro,2m@4m(env),2m@6m(rest)");
  // The active partition is stored by number. Inserting extra before env moves env from 1 to 2,
  // deleting boot moves it back to 1, and deleting env itself makes the first one active.
  EXPECT_EQ(value("partition"), "nand0,2");
  mtd_probe_devices();
  EXPECT_EQ(table(flash), "boot 0+16; extra 32+16ro; env 64+32; rest 96+32; ");

  EXPECT_EQ(run("mtdparts del nand0,0"), 0);
  EXPECT_EQ(value("partition"), "nand0,1");
  EXPECT_EQ(run("mtdparts del env"), 0);
  EXPECT_EQ(value("partition"), "nand0,0");
  EXPECT_EQ(value("mtdparts"), "chip:1m@2m(extra)ro,2m@6m(rest)");
  env_set("partition", "nand0,1");
  EXPECT_EQ(run("mtdparts"), 0);
  EXPECT_NE(take_output().find("active partition: nand0,1 - (rest) 0x00200000 @ 0x00600000"), std::string::npos);
  for (const char *part : {"extra", "rest"}) EXPECT_EQ(run(std::string{"mtdparts del "} + part), 0);
  EXPECT_EQ(value("partition"), "(unset)");
}

TEST_F(MtdParts, ShowingPartitionsKeepsThoseOfTheDeviceTree) {
  // A gap, a read-only partition, and one without a label, which is named after its node.
  start(
      "#address-cells = <1>; #size-cells = <1>; flash { partitions { compatible = \"fixed-partitions\";"
      " #address-cells = <1>; #size-cells = <1>;"
      " a@0 { label = \"a\"; reg = <0 0x100000>; read-only; };"
      " b@200000 { reg = <0x200000 0x100000>; }; }; };");
  FakeFlash flash("nand0", {});
  flash.mtd.flash_node = ofnode_path("/flash");
  env_set("mtdparts", nullptr);
  env_set("mtdids", nullptr);
  mtd_probe_devices();
  ASSERT_EQ(table(flash), "a 0+16ro; b@200000 32+16; ");
  env_set("mtdparts", nullptr);
  env_set("mtdids", nullptr);
  // This turns the partitions into a string in mtdparts. Probing then works from the string, so
  // the gap, the read-only mark and the name b@200000 have to survive the conversion.
  run("mtdparts default");
  mtd_probe_devices();
  EXPECT_EQ(table(flash), "a 0+16ro; b@200000 32+16; ") << value("mtdparts");
}

TEST_F(MtdParts, CommandsFailSilentlyWithoutPartitions) {
  FakeFlash flash("nand0", {});
  run("mtdparts default");
  take_output();
  EXPECT_EQ(run("mtdparts"), 1);
  EXPECT_EQ(run("chpart nand0,0"), 1);
  EXPECT_EQ(take_output(), "");
}

TEST_F(MtdParts, DefaultsAreSetOnlyIfTheyCanBeParsed) {
  // In the first case b starts at 0x70000000, far beyond the 8 MiB of the flash, and is left out.
  // In the second the ')' in the label would end the name too early, so the variable stays unset.
  const struct { const char *label, *expected; } kCases[] = {{"b", "nand0:1m(a)"}, {"b)", "(unset)"}};
  for (auto &[label, expected] : kCases) {
    start(
        "#address-cells = <1>; #size-cells = <1>; flash { partitions { compatible = \"fixed-partitions\";"
        " #address-cells = <1>; #size-cells = <1>;"
        " a@0 { label = \"a\"; reg = <0 0x100000>; };" +
        (*expected == 'n' ? " b@0 { label = \"b\"; reg = <0x70000000 0x100000>; }; }; };"
                          : std::string{" b@0 { label = \""} + label + "\"; reg = <0x200000 0x100000>; }; }; };"));
    FakeFlash flash("nand0", {});
    flash.mtd.flash_node = ofnode_path("/flash");
    env_set("mtdparts", nullptr);
    env_set("mtdids", nullptr);
    mtd_probe_devices();
    run("mtdparts default");
    run("mtdparts");
    EXPECT_EQ(value("mtdparts"), expected);
  }
}

TEST_F(MtdParts, InvalidPartitionStringsAreRejected) {
  FakeFlash flash("nand0", {});
  // Erase blocks of 128 KiB make an offset of 64k and a size of 100k invalid, and 9m exceeds the 8
  // MiB of the flash.
  constexpr struct {
    const char *ids, *parts, *message;
  } kCases[] = {
      {"flash0=x", "x:1m(a)", "incorrect device type in flash0=x"},
      {"nand0=x,nand0=y", "x:1m(a)", "device id nand0 redefined"},
      {"nand3=x", "x:1m(a)", "Device nand3 not found!"},
      {"nand0", "x:1m(a)", "mtdids: incorrect <dev-num>"},
      {"nand0=x", "y:1m(a)", "invalid mtd device 'y'"},
      {"nand0=x", "x:1m@64k(a)", "start offsetalignment incorrect"},
      {"nand0=x", "x:100k(a)", "size alignment incorrect"},
      {"nand0=x", "x:9m(a)", "partitioning exceeds flash size"},
      {"nand0=x", "x:1m@0(a),1m@0(b)", "cannot add second partition at offset 0"},
      {"nand0=x", "x:1m(a);x:1m(b)", "device nand0 redefined"},
  };
  for (auto &[ids, parts, message] : kCases) {
    describe(parts, ids);
    take_output();
    EXPECT_EQ(run("mtdparts"), 1) << parts;
    EXPECT_NE(take_output().find(message), std::string::npos) << parts;
  }
}

}  // namespace
}  // namespace tarn
