// USB disks at the board's ports, on the controllers and hubs of an independent emulator.
#include <filesystem>
#include <fstream>
#include <unistd.h>

#include "tests/board/session.h"

namespace tarn {
namespace {

namespace fs = std::filesystem;
using Port = simboard::UsbDisk::Port;

// Boots the board with simulated USB disks, types loader commands, and checks the printed text and
// the bytes that reach memory or the disk's image file. The fixture builds images with host tools,
// and Plugged ties a disk to a session. Files go into the FAT volume of partition 1, while raw
// writes to block 0x7000 land in partition 2 and leave that volume alone. Images are compared only
// after `usb stop`. The commands spell this address as 90000000, so both must change together.
constexpr uint64_t kTarget = 0x90000000;

// A device tree that makes the dual-role port a host.
const Bytes &host_tree() {
  static const Bytes tree = board_tree_with(R"(soc@0 { bus@42080000 { usb@48300000 {
    dr_mode = "host"; usb@48300000 { dr_mode = "host"; }; }; }; };)");
  return tree;
}

// A device tree without the wrapper around the controller: the controller's own node has the clocks and the reset.
Bytes bare_tree(const std::string &role) {
  return board_tree_with(R"(soc@0 { bus@42080000 { usb@48300000 {
    compatible = "simple-bus"; usb@48300000 { dr_mode = ")" +
                         role + R"(";
      clocks = <&{/soc@0/clock-controller@44200000} 321>, <&{/soc@0/clock-controller@44200000} 252>;
      resets = <&{/soc@0/clock-controller@44200000} 65>; }; }; }; };)");
}
const Bytes &bare_host_tree() {
  static const Bytes tree = bare_tree("host");
  return tree;
}

class UsbStick : public testing::Test {
 protected:
  UsbStick() { fs::create_directories(folder_); }
  ~UsbStick() override { fs::remove_all(folder_); }

  // A session at the prompt, with one disk in a port. Unplugs the disk at the end, because it would stay there for
  // later sessions.
  struct Plugged {
    // The port decides the boot: the host port needs no special tree, so `dual_role_tree` is
    // ignored there. The session must exist before the body runs, because the disk is plugged into
    // that session's board.
    explicit Plugged(simboard::UsbDisk disk, const Bytes &dual_role_tree = host_tree())
        : session{disk.port == Port::kHost ? Session::booted() : Session::booted({.tree = dual_role_tree})} {
      number = session.board().usb.plug_in(disk);
    }
    // Removes every disk, not just `number`, because tests also plug in a second disk or replace
    // the first. This body runs before the session member is destroyed, so the board can still be
    // reached.
    ~Plugged() { session.board().usb.unplug_all(); }
    Session session;
    unsigned number;
  };

  // Returns the image of a disk with a partition table and a FAT volume.
  fs::path stick(const std::string &name, const std::string &contents = "true") {
    fs::path file = folder_ / name;
    // Partition 1 starts at sector 2048, which is 1 MiB, so the mtools commands address the volume
    // as @@1M. Its 12 MiB are the 12288 KiB given to mkfs.vfat. Partition 2 takes the rest from 13
    // MiB, which is block 0x6800. Attribute bit 2 marks partition 1 as bootable. `contents` runs
    // in the same shell and folder, so it can use bare file names, and it runs only if the steps
    // before it succeeded.
    output_of("cd " + folder_.string() + " && export PATH=$PATH:/usr/sbin && truncate -s 16M " + name +
              " && sgdisk --new=1:2048:+12M --new=2:0:0 --attributes=1:set:2 " + name + " && mkfs.vfat --offset 2048 " +
              name + " 12288 && " + contents);
    return file;
  }
  static std::string printed_until_power_off(Session &session) {
    EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff) << session.transcript();
    std::string output = session.transcript();
    // The serial output ends lines with "\r\n". Without the carriage returns, callers can search
    // for text that ends in a plain "\n".
    std::erase(output, '\r');
    return output;
  }

  // The process number keeps test processes that run at the same time out of each other's folders.
  // The constructor's body can already use this member, although it is declared last.
  const fs::path folder_ = fs::path{testing::TempDir()} / ("usb-" + std::to_string(getpid()));
};

TEST_F(UsbStick, FilesArriveAtEverySpeed) {
  std::string contents(150'001, 'x');
  // i * 7 alone repeats every 256 bytes, so all blocks would look alike. Adding i / 512 makes
  // neighbouring blocks differ: block 0 starts with 0, block 1 with 1. A block that is lost,
  // repeated or swapped with its neighbour therefore shows up in the comparison.
  for (size_t i = 0; i < contents.size(); i++) contents[i] = char(i * 7 + i / 512);
  std::ofstream(folder_ / "file") << contents;
  const fs::path image = stick("stick", "mcopy -i stick@@1M file ::");
  struct {
    Port port;
    bool hub;
    const char *speed;
    const Bytes &(*tree)();
  } cases[] = {
      {Port::kHost, false, "480 Mb/s", host_tree},        {Port::kHost, true, "12 Mb/s", host_tree},
      {Port::kDualRole, false, "5 Gb/s", host_tree},      {Port::kDualRole, true, "12 Mb/s", host_tree},
      {Port::kDualRole, false, "5 Gb/s", bare_host_tree},
  };
  for (auto &[port, hub, speed, tree] : cases) {
    SCOPED_TRACE(testing::Message() << (port == Port::kHost ? "host" : "dual-role") << " port, hub " << hub);
    Plugged plugged{{.image = image, .port = port, .behind_hub = hub}, tree()};
    Session &session = plugged.session;
    session.run_ok("usb start");
    EXPECT_NE(session.run_ok("usb tree").find("Mass Storage (" + std::string(speed)), std::string::npos);
    // The device must still work after it has rejected a request.
    EXPECT_NE(session.run_command("usb test 1 0 k").find("Error during SET_FEATURE."), std::string::npos);
    EXPECT_NE(session.run_ok("load usb 0:1 90000000 file").find("150001 bytes read"), std::string::npos);
    std::span<std::byte> loaded = session.memory(kTarget, contents.size());
    EXPECT_EQ(memcmp(loaded.data(), contents.data(), contents.size()), 0);
    // Debian 13's emulator gives up if an OHCI endpoint has over 32 packets in a frame.
    const int blocks = hub ? 4 : 33;
    session.run_ok(std::string{"usb write 90000200 7000 "} + (hub ? "4" : "21"));
    session.run_ok("usb stop");
    std::string written(blocks * 512, 0);
    // The write started 0x200 bytes into the loaded file, so block 0x7000 must hold the contents
    // from byte 512 on. If the read fails, `written` stays zero and the comparison fails too.
    std::ifstream(image).seekg(0x7000 * 512).read(written.data(), written.size());
    EXPECT_EQ(written, contents.substr(512, written.size()));
  }
}

TEST_F(UsbStick, APortForBothRolesIsNoHost) {
  // The command itself succeeds even though the port is left out, so the test looks for the
  // message instead of a failure.
  Session session = Session::booted({.tree = bare_tree("otg")});
  EXPECT_NE(session.run_ok("usb start").find("usb@48300000: Port not available."), std::string::npos);
}

// The controllers can only read RAM.
TEST_F(UsbStick, FlashMemoryCanBeWrittenToAStick) {
  const fs::path image = stick("stick");
  Session session = Session::booted({.hyperflash = true});
  std::string contents(70'000, 'x');
  for (size_t i = 0; i < contents.size(); i++) contents[i] = char(i * 7 + i / 512);
  // Offset 0x800000 in the flash is address 60800000 for the commands below.
  session.board().octal1.hyperflash()->image().write(0x800000, std::as_bytes(std::span(contents)));
  session.board().usb.plug_in({.image = image});
  // Covers both ways to the disk with flash as the source: 0x11170 is the 70000 bytes of the file,
  // and the raw write takes 33 blocks from its byte 512. The file is written through the file
  // system, so mcopy can fetch it for the last comparison.
  session.run_ok("usb start; fatwrite usb 0:1 60800000 file 11170; usb write 60800200 7000 21; usb stop");
  session.board().usb.unplug_all();
  std::string written(0x21 * 512, 0);
  std::ifstream(image).seekg(0x7000 * 512).read(written.data(), written.size());
  EXPECT_EQ(written, contents.substr(512, written.size()));
  output_of("mcopy -i " + image.string() + "@@1M ::file " + (folder_ / "copy").string());
  std::ifstream copy{folder_ / "copy"};
  EXPECT_EQ((std::string{std::istreambuf_iterator<char>{copy}, {}}), contents);
}

TEST_F(UsbStick, LargeDisksAndLargeBlocks) {
  const fs::path large = folder_ / "large";
  // One byte creates the file, and resizing then gives it 3 TiB without writing them, which relies
  // on a temporary folder that supports sparse files.
  std::ofstream(large).put(0);
  fs::resize_file(large, 3ull << 40);
  Plugged plugged{{.image = large, .block_size = 4096}};
  Session &session = plugged.session;
  session.run_ok("usb start");
  const std::string description = session.run_ok("usb storage");
  EXPECT_NE(description.find("(805306368 x 4096)"), std::string::npos) << description;
  session.write_memory(kTarget, std::string_view("the last block"));
  // 3 TiB in blocks of 4096 bytes are 805306368, or 0x30000000, blocks, so 2fffffff is the last
  // one.
  session.run_ok("usb write 90000000 2fffffff 1");
  // Block 0x100000000 needs 33 bits. Cut to 32 bits it would be block 0, and the write would
  // wrongly succeed there.
  EXPECT_NE(session.run_command("usb write 90000000 100000000 1").find("ERROR"), std::string::npos);
  // Reads to a different address, because at 90000000 the comparison would find the original text
  // even if nothing had arrived.
  session.run_ok("usb read 91000000 2fffffff 1");
  EXPECT_EQ(memcmp(session.memory(0x91000000, 14).data(), "the last block", 14), 0);
  session.run_ok("usb stop");
  std::string end(4096, 0);
  std::ifstream(large).seekg(-4096, std::ios::end).read(end.data(), end.size());
  EXPECT_EQ(end.substr(0, 15), std::string("the last block") + '\0');
}

TEST_F(UsbStick, UnpluggingDuringAReadCausesOnlyAnError) {
  const fs::path image = stick("stick");
  for (Port port : {Port::kHost, Port::kDualRole}) {
    Plugged plugged{{.image = image, .port = port}};
    Session &session = plugged.session;
    session.run_ok("usb start");
    // Typed without waiting for the prompt, since the disk has to vanish while the command is
    // still running. 0x7000 blocks are 14 MiB, which take over 20 ms even at 5 Gb/s, so one
    // millisecond after the message the read is still under way.
    session.type("usb read 90000000 0 7000\r");
    session.expect("block # 0, count 28672");
    session.run_for(simboard::kMillisecond);
    session.board().usb.unplug(plugged.number);
    session.expect("ERROR", 8 * kSecond);
    session.expect(Session::kPrompt);
    // A second read must also fail and give the prompt back, not wait for the missing disk.
    EXPECT_NE(session.run_command("usb read 90000000 0 100", kSecond).find("ERROR"), std::string::npos);
    session.board().usb.plug_in({.image = image, .port = port});
    // The reset searches the ports again, which finds the disk that has just been plugged in.
    session.run_ok("usb reset; usb read 90000000 0 100");
  }
}

TEST_F(UsbStick, AFailedReadOrWriteCausesOnlyAnError) {
  const std::string contents(150'001, 'x');
  std::ofstream(folder_ / "file") << contents;
  const fs::path image = stick("stick", "mcopy -i stick@@1M file ::");
  int failed = 0;
  // The rounds use 1, 5, 9 and 13. Of these, 1 and 9 leave the remainder 1 when divided by 8, so
  // their failures are lasting, and those of 5 and 13 are not.
  for (unsigned at = 1; at <= 13; at += 4) {
    SCOPED_TRACE(at);
    Plugged plugged{{.image = image, .failure = {.at = at, .lasting = at % 8 == 1}}};
    Session &session = plugged.session;
    session.run_command("usb start");
    // `run_command` is used because failure is allowed here. The echoed status tells the outcome:
    // 0 on a line of its own means success, and only then must the memory match.
    bool loaded = session.run_command("load usb 0:1 90000000 file; echo $?").ends_with("\n0\n");
    if (loaded) {
      EXPECT_EQ(memcmp(session.memory(kTarget, contents.size()).data(), contents.data(), contents.size()), 0);
    }
    bool written = session.run_command("fatwrite usb 0:1 90000000 copy 20000; echo $?").ends_with("\n0\n");
    failed += !loaded || !written;
    session.run_command("usb stop");
    // Whatever failed, the file that was there before must be intact. cmp prints nothing for equal
    // input, so an empty output means equality.
    EXPECT_EQ(output_of("mcopy -n -i " + image.string() + "@@1M ::file - | cmp - " + (folder_ / "file").string()), "");
    if (written) {
      // The 0x20000 bytes of the command are 131072, so only that much of the longer original is
      // compared.
      EXPECT_EQ(
          output_of("mcopy -n -i " + image.string() + "@@1M ::copy - | cmp -n 131072 - " + (folder_ / "file").string()),
          "");
    }
  }
  // At least two of the four rounds must have hit a command. Otherwise the failures came at points
  // where they tested nothing.
  EXPECT_GT(failed, 1);
}

TEST_F(UsbStick, StartsASystemWithoutUserInput) {
  std::ofstream(folder_ / "extlinux.conf") << "default one\nlabel one\nlinux /Image\nfdt /board.dtb\nappend root=usb\n";
  const fs::path image = stick("stick",
                               "mmd -i stick@@1M ::/extlinux && mcopy -i stick@@1M extlinux.conf ::/extlinux/ && "
                               "mcopy -i stick@@1M " GUEST_PROGRAMS
                               "/kernel.bin ::/Image && "
                               "mcopy -i stick@@1M " BUILD_DIRECTORY "/vexor-board.dtb ::/board.dtb");
  {
    // The disk is plugged in through the constructor's callback and nothing is typed, so the
    // loader has to find the system by itself.
    Session session{{}, [&](Board &board) { board.usb.plug_in({image}); }};
    EXPECT_NE(printed_until_power_off(session).find("append: root=usb\n"), std::string::npos) << session.transcript();
  }
  Plugged plugged{{image}};
  Session &session = plugged.session;
  session.run_command("setenv boot_targets");
  // The system powers the board off, so no prompt follows. That is why the command is typed and
  // the session then runs to its end.
  session.type("bootflow scan\r");
  EXPECT_NE(printed_until_power_off(session).find("append: root=usb\n"), std::string::npos) << session.transcript();
}

// Starting a system stops USB, which removes the disks. If the system doesn't start, the scan must go on with the next
// one.
TEST_F(UsbStick, TheScanContinuesIfASystemFailsToStart) {
  auto bootable = [&](const std::string &name, const std::string &label) {
    std::ofstream(folder_ / (name + ".conf")) << "label one\nlinux /Image\nfdt /board.dtb\n" << label;
    return stick(name, "mmd -i " + name + "@@1M ::/extlinux && mcopy -i " + name + "@@1M " + name +
                           ".conf ::/extlinux/extlinux.conf && mcopy -i " + name +
                           "@@1M " GUEST_PROGRAMS "/kernel.bin ::/Image && mcopy -i " + name +
                           "@@1M " BUILD_DIRECTORY "/vexor-board.dtb ::/board.dtb");
  };
  // The labels are tried in order. One and two can't start because their ramdisk finds no space,
  // and three runs the command in `localcmd`. `bootable` supplies the first lines of label one.
  const fs::path broken =
      bootable("broken",
               "initrd /extlinux/extlinux.conf\nappend root=first\n"
               "label two\nlinux /Image\nfdt /board.dtb\ninitrd /extlinux/extlinux.conf\nappend root=other\n"
               "label three\nlocalboot 1\n");
  const fs::path good = bootable("good", "append root=second\n");
  for (const char *targets : {"", "usb0 usb1"}) {
    SCOPED_TRACE(targets);
    Plugged plugged{{broken}};
    Session &session = plugged.session;
    session.board().usb.plug_in({good});
    session.run_command(std::string("setenv boot_targets '") + targets + "'");
    // The secure firmware owns the memory that these variables allow, so there is no space for a ramdisk. The last
    // label runs another scan, once.
    session.run_ok("setenv bootm_low 82000000; setenv bootm_mapsize 100000; setenv fdt_high 0");
    // The inner scan is limited to mmc0. Before it starts, `localcmd` replaces itself with a plain
    // echo, so reaching it again can't start scans without end.
    session.run_ok("setenv localcmd 'setenv localcmd echo once; setenv boot_targets mmc0; bootflow scan'");
    session.type("bootflow scan\r");
    const std::string output = printed_until_power_off(session);
    // All three lines are needed: the first two show that both labels of the broken disk were
    // tried, the last that the scan then reached the good disk.
    for (const char *root : {"first", "other", "second"})
      EXPECT_NE(output.find(std::string("append: root=") + root + "\n"), std::string::npos) << output;
  }
}

TEST_F(UsbStick, RawImagesAreLoadedWhole) {
  std::ofstream(folder_ / "image.its") << R"(/dts-v1/; / { description = "raw"; images { data { description = "data";
    type = "firmware"; data = /incbin/(")" GUEST_PROGRAMS R"(/kernel.bin"); }; }; configurations { }; };)";
  const fs::path image =
      stick("stick", "dtc -q -O dtb -o image image.its && dd if=image of=stick bs=1M seek=13 conv=notrunc");
  const Bytes expected = simboard::read_file(folder_ / "image");
  Plugged plugged{{image}};
  plugged.session.run_command("setenv boot_targets usb; bootflow scan");
  EXPECT_NE(plugged.session.run_ok("usb dev").find("device 0"), std::string::npos) << "the scan has started USB";
  std::string output = plugged.session.run_command("usbboot 90000000 0:2");
  EXPECT_NE(output.find("Fit image detected...\n"), std::string::npos) << output;
  EXPECT_TRUE(std::ranges::equal(plugged.session.memory(kTarget, expected.size()), expected));

  // An image whose header gives a size that exceeds the free memory.
  plugged.session.run_ok("mw.b 90000004 2e; usb write 90000000 6800 1");
  output = plugged.session.run_command("usbboot 90000000 0:2");
  EXPECT_NE(output.find("There is no free memory"), std::string::npos) << output;
}

}  // namespace
}  // namespace tarn
