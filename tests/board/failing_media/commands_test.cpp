// Commands that change a medium must not report success if they failed. Otherwise, a script with
// "mmc write ... && reset" would restart a board whose new system wasn't written.
//
// Each test has a table of commands for one medium, which try_with_faults() runs one by one:
// - First, the command runs without faults. This gives the number of operations that change the medium, and the
//   contents to expect.
// - Then it runs again and again from the same saved state, with a simulated fault in the first, the middle or the last
//   of these operations. The fault affects either only this operation, or all later ones, too.
// With a fault, the command must either fail and print the message in the table, or leave the expected contents on the
// medium, for example because it tried again.
#include <filesystem>
#include <functional>
#include <set>

#include "simboard/media/cards/emmc.h"
#include "simboard/media/cards/sd_card.h"
#include "simboard/media/flash/spi_nor.h"
#include "simboard/soc/system/tamp.h"
#include "tests/board/session.h"
#include "tests/board/usb/usb_host.h"

namespace tarn {
namespace {

using namespace std::string_literals;
using simboard::Bsec, simboard::Emmc, simboard::FlashFaults, simboard::Image, simboard::SdCard, simboard::SpiNor,
    simboard::Tamp;
using simboard::kErases, simboard::kSwitches, simboard::kWrites;

struct Command {
  std::string line;
  const char *message;          // part of the output if the command fails
  const char *before = "true";  // commands that prepare the medium
  // Commands that show the result after a restart, for data without a fixed location on the medium. If there are none,
  // the medium's contents are compared.
  const char *result = nullptr;
};

struct Outcome {
  bool done;
  std::string said;
};
// Runs a command, at the console or from a host at the USB port.
using Perform = std::function<Outcome(Session &, const std::string &line)>;

Outcome type_command(Session &session, const std::string &line) {
  std::string output = session.run_command(line + "; echo status $?", 1000 * kSecond);
  return {output.ends_with("status 0\n"), output};
}

Bytes contents(Image &image) {
  constexpr uint64_t kReach = 16 << 20;  // compare only the start of large media
  Bytes bytes(std::min(image.size(), kReach));
  image.read(0, bytes);
  return bytes;
}
Bytes contents(Bsec &fuses) { return fuses.image(); }
Bytes contents(Emmc &card) {
  Bytes bytes = contents(card.image());
  for (size_t i = 0; i < Emmc::kSettings; i++) bytes.push_back(std::byte(card.setting(i)));
  return bytes;
}
Bytes contents(auto &medium) { return contents(medium.image()); }

template <class Medium>
using FaultsOf = std::remove_cvref_t<decltype(std::declval<Medium &>().faults())>;

// `kinds` are the faults to try. A medium that stays busy is tried as well, if the simulation supports it. `among` are
// the types of operations that count and can fail.
template <class Medium>
void try_with_faults(Session &session, Medium &medium, const std::vector<FaultsOf<Medium>> &kinds,
                     const std::vector<Command> &commands, unsigned among = kWrites | kErases,
                     const Perform &perform = type_command) {
  using Faults = FaultsOf<Medium>;
  const auto start = session.board().save();
  for (const Command &command : commands) {
    SCOPED_TRACE(command.line);
    session.board().restore(*start);
    session.run_ok(command.before);
    const auto before = session.board().save();

    auto run = [&](const simboard::PlannedFaults<Faults> &planned) {
      session.board().restore(*before);
      medium.planned_faults() = planned;
      return perform(session, command.line);
    };
    auto stored = [&] {
      if (!command.result) return contents(medium);
      medium.faults() = {};
      session.cycle_power();
      session.boot_to_prompt();
      const std::string shown = session.run_command(command.result);
      auto bytes = std::as_bytes(std::span(shown));
      return Bytes(bytes.begin(), bytes.end());
    };

    constexpr uint64_t kNever = 1'000'000;
    const Outcome good = run({.at = kNever, .among = among});
    EXPECT_TRUE(good.done) << good.said;
    if (!good.done) continue;
    const uint64_t operations = kNever - medium.planned_faults().at, middle = (operations + 1) / 2;
    medium.planned_faults() = {};
    const Bytes wanted = stored();

    std::vector<simboard::PlannedFaults<Faults>> trials;
    for (const Faults &kind : kinds)
      for (uint64_t at : std::set{uint64_t(1), middle, operations})
        trials.push_back({.at = at, .faults = kind, .lasting = trials.size() % 2 == 1, .among = among});
    // Only one trial with a medium that stays busy: waiting for the loader's time-outs is slow even in the simulation.
    if constexpr (requires(Faults faults) { faults.stays_busy; })
      trials.push_back({.at = middle, .faults = {.stays_busy = true}, .lasting = true, .among = among});

    unsigned failures = 0;
    for (const auto &trial : trials) {
      SCOPED_TRACE(testing::Message() << "trial " << &trial - trials.data() << ", fault "
                                      << (trial.lasting ? "from operation " : "at operation ") << trial.at << " of "
                                      << operations);
      const Outcome outcome = run(trial);
      failures += !outcome.done;
      if (outcome.done) EXPECT_TRUE(stored() == wanted) << "reported success:\n" << outcome.said;
      else EXPECT_TRUE(outcome.said.contains(command.message)) << outcome.said;
    }
    EXPECT_GT(failures, 0u);
  }
  session.board().restore(*start);
}

// --- Cards ---

// Three partitions: FAT and ext4, each with a file, and one for the environment.
Image card_with_files() {
  char name[] = "/tmp/cardXXXXXX";
  const std::string folder = mkdtemp(name);
  output_of(
      "cd " + folder + " && export PATH=$PATH:/usr/sbin && truncate -s 16M card && truncate -s 4M part &&" +
      " sgdisk --new=1:2048:+8M --new=2:20480:+4M --new=3:0:0 card" +
      " --typecode=3:3de21764-95bd-54bd-a5c3-4abe786f38a8 && mkdir root && seq 2000 > root/old &&" +
      " mkfs.vfat --offset 2048 card 8192 && mcopy -i card@@1M root/old :: &&" +
      " mke2fs -q -t ext4 -O ^metadata_csum -d root part && dd if=part of=card bs=1M seek=10 conv=notrunc status=none");
  Image image(folder + "/card", Image::Changes::kKeptInMemory);
  std::filesystem::remove_all(folder);
  return image;
}

// A board that was started from the medium that `boot_context` selects. The loader keeps its environment there.
BoardOptions started_from(uint32_t boot_context, BoardOptions options = {}) {
  options.presets = {{Tamp::kBase + Tamp::kBootContext, boot_context}};
  return options;
}

TEST(FailingMedia, Card) {
  Session session = Session::booted(started_from(0x1100));
  auto card = std::make_shared<SdCard>(card_with_files());
  session.board().sd_slot().insert(card);
  session.run_ok("mmc dev 0; random 90000000 10000 1");
  const std::string packed = output_of("seq 9999 | gzip -9");
  session.write_memory(0x91000000, packed);
  char gzwrite[60];
  snprintf(gzwrite, sizeof gzwrite, "gzwrite mmc 0 91000000 %zx", packed.size());
  try_with_faults(session, *card, {{.write_protected = true}, {.reports_errors = true}},
                  {
                      {"mmc write 90000000 1000 1", "0 blocks written: ERROR\n"},
                      {"mmc write 90000000 1000 40", "0 blocks written: ERROR\n"},
                      {"mmc erase 1000 40", "blocks erased: ERROR\n", "mmc write 90000000 1000 40"},
                      {"gpt write mmc 0 'name=all,size=-'", "error!\n"},
                      {"gpt repair mmc 0", "error!\n", "mmc write 90000000 1 1"},
                      {"save mmc 0:1 90000000 new 9000", ""},
                      {"save mmc 0:2 90000000 /new 9000", ""},
                      {"fatwrite mmc 0:1 90000000 old 9000", ""},
                      {"ext4write mmc 0:2 90000000 /old 9000", ""},
                      {"fatmkdir mmc 0:1 folder", ""},
                      {"fatrm mmc 0:1 old", ""},
                      {"ln mmc 0:2 old /new", ""},
                      {gzwrite, "uncompressed "},
                      {"saveenv", "Failed", "saveenv; setenv a b"},
                      {"eraseenv", "Failed", "saveenv; saveenv"},
                  });
}

TEST(FailingMedia, SettingsOfAnEmmc) {
  Session session = Session::booted();
  auto card = std::make_shared<Emmc>(Image(64 << 20));
  session.board().emmc_slot().insert(card);
  session.run_ok("mmc dev 1");
  try_with_faults(session, *card, {{.silent = true}, {.reports_errors = true}},
                  {
                      {"mmc wp", ""},
                      {"mmc wp 0", ""},
                      {"mmc bootbus 1 2 0 0", "BOOT_BUS_WIDTH is failed to change.\n"},
                      {"mmc bootpart-resize 1 8 4", "EMMC boot partition Size change Failed.\n"},
                      {"mmc partconf 1 1 1 0", ""},
                      {"mmc rst-function 1 1", ""},
                      {"mmc hwpartition gp1 16384 gp2 16384 wrrel off complete", "Failed"},
                  },
                  kSwitches);
}

// An external emulator simulates USB disks and their faults. Saved states of the board don't include them, so this test
// can't use try_with_faults(): each run needs a new session and a new image file.
TEST(FailingMedia, UsbDisk) {
  const std::string file = testing::TempDir() + "failing-disk-" + std::to_string(getpid());
  const Image stick = card_with_files();
  for (const Command &command : std::initializer_list<Command>{
           {"usb write 90000000 1000 400", "blocks written: ERROR\n"},
           {"save usb 0:1 90000000 new 9000", ""},
           {"gpt write usb 0 'name=all,size=-'", "error!\n"},
       }) {
    SCOPED_TRACE(command.line);
    auto run = [&](unsigned at) {
      stick.save_as(file);
      Session session = Session::booted();
      session.board().usb.plug_in({.image = file, .failure = {.at = at, .lasting = true, .among = kWrites}});
      session.run_ok("random 90000000 80000 1; usb start");
      Outcome outcome = type_command(session, command.line);
      session.run_ok("usb stop");
      session.board().usb.unplug_all();
      return outcome;
    };
    EXPECT_TRUE(run(0).done);
    const Bytes wanted = simboard::read_file(file);
    unsigned failures = 0;
    for (unsigned at : {1, 3}) {
      const Outcome outcome = run(at);
      failures += !outcome.done;
      if (outcome.done) EXPECT_TRUE(simboard::read_file(file) == wanted) << "reported success:\n" << outcome.said;
      else EXPECT_TRUE(outcome.said.contains(command.message)) << outcome.said;
    }
    EXPECT_GT(failures, 0u);
  }
  std::filesystem::remove(file);
}

// --- Hosts at the USB port ---

Outcome tell_fastboot(Session &session, const std::string &line) {
  UsbHost host{session};
  session.type("fastboot usb 0\r");
  EXPECT_TRUE(host.enumerate());
  EXPECT_EQ(host.say("download:00003001"), "DATA00003001");
  EXPECT_EQ(host.say(std::string(0x3001, 'x')), "OKAY");
  const std::string answer = host.say(line);
  return {answer == "OKAY", answer};
}

TEST(FailingMedia, Fastboot) {
  Session session = Session::booted();
  auto card = std::make_shared<Emmc>(Image(16 << 20));
  session.board().emmc_slot().insert(card);
  card->image().write(0, Bytes(16 << 20, std::byte(1)));
  session.run_ok("gpt write mmc 1 'name=a,size=3M;name=b,size=-'");
  try_with_faults(session, *card, {{.write_protected = true}, {.reports_errors = true}},
                  {
                      {"flash:a", "FAIL"},
                      {"flash:mmc1", "FAIL"},
                      {"erase:a", "FAIL"},
                      {"erase:b", "FAIL"},
                      {"erase:mmc1", "FAIL"},
                  },
                  kWrites | kErases, tell_fastboot);
}

// Acts as the host's driver: sends a command, then the data, and receives a status of 13 bytes.
Outcome write_to_exported_disk(Session &session, const std::string &) {
  constexpr size_t kSize = 64 * 512;
  UsbHost host{session};
  session.type("ums 0 mmc 1\r");
  EXPECT_TRUE(host.enumerate());
  EXPECT_TRUE(host.out(command_block(1, 0, false, std::string(6, '\0'))).done());  // asks whether the disk is ready
  EXPECT_EQ(host.in(13).text().size(), 13u);
  // Writes 64 blocks from block 0x1000 on.
  EXPECT_TRUE(host.out(command_block(2, kSize, false, "\x2a\0\0\0\x10\0\0\0\x40\0"s)).done());
  EXPECT_TRUE(host.out(std::string(kSize, 'x')).done());
  const std::string status = host.in(13).text();
  return {status.size() == 13 && !status[12], status.size() == 13 ? "failed" : "no status"};
}

TEST(FailingMedia, DiskExportedOverUsb) {
  Session session = Session::booted();
  auto card = std::make_shared<Emmc>(Image(16 << 20));
  session.board().emmc_slot().insert(card);
  try_with_faults(session, *card, {{.write_protected = true}, {.reports_errors = true}}, {{"ums", "failed"}}, kWrites,
                  write_to_exported_disk);
}

// --- Flash memories ---

TEST(FailingMedia, SerialNor) {
  Session session = Session::booted(started_from(0x4100, {.spi_nor = true}));
  auto chip = std::make_shared<SpiNor>(Image(16 << 20, std::byte(0xff)));
  session.board().spi.connect(0, chip);
  session.run_ok("sf probe; random 90000000 20000 1; setenv mtdids nor1=nor1; setenv mtdparts nor1:4m(files),-(rest)");
  try_with_faults(session, *chip, {},
                  {
                      {"sf write 90000000 0 1000", "Written: ERROR"},
                      {"sf erase 0 20000", "Erased: ERROR", "sf write 90000000 0 20000"},
                      {"sf update 90000000 0 20000", "SPI flash failed in ", "sf write 90001000 0 1f000"},
                      {"mtd write nor1 90000000 0 1000", "Write on nor1 failed with error"},
                      {"mtd erase nor1 0 20000", "Erase on nor1 failed with error", "sf write 90000000 0 20000"},
                  });
  // The chip ignores changes without reporting an error. Only commands that read the data back can notice this.
  try_with_faults(session, *chip, {{.keeps_data = true}}, {{"eraseenv", "Failed"}});
}

TEST(FailingMedia, HyperFlash) {
  Session session = Session::booted(started_from(0x8100, {.hyperflash = true}));
  simboard::HyperFlash &chip = *session.board().octal1.hyperflash();
  session.run_ok("random 90000000 40000 1");
  try_with_faults(session, chip, {{.erase_fails = true, .program_fails = true}},
                  {
                      {"cp.b 90000000 60080000 1000", "Copy to Flash... "},
                      {"erase 60080000 600bffff", "", "cp.b 90000000 60080000 40000"},
                      {"erase 1:34-35", "", "cp.b 90000000 60080000 40000"},
                      {"mtd write nor0 90000000 80000 1000", "Write on nor0 failed with error"},
                      {"mtd erase nor0 80000 40000", "Erase on nor0 failed with error", "cp.b 90000000 60080000 40000"},
                      {"saveenv", "Failed", "saveenv; setenv a b"},
                  });
}

TEST(FailingMedia, RawNand) {
  Session session = Session::booted({.nand = true});
  session.run_ok("random 90000000 40000 1");
  try_with_faults(session, *session.board().fmc.chip(0), {{.erase_fails = true, .program_fails = true}},
                  {
                      {"nand write 90000000 0 21000", "written: ERROR\n"},
                      {"nand write.raw 90000000 0 4", "written: ERROR\n"},
                      {"nand write.oob 90000000 0 40", "written: ERROR\n"},
                      {"nand erase 0 20000", "\nERROR\n", "nand write 90000000 0 20000"},
                      {"nand erase clean 0 20000", "\nERROR\n", "nand write 90000000 0 20000"},
                      {"nand scrub -y 0 20000", "\nERROR\n", "nand write 90000000 0 20000"},
                      {"nand markbad 0", "NOT marked as bad!", "true", "nand erase 0 20000"},
                      {"nand biterr 0 3", "", "nand write 90000000 0 20000"},
                      {"mtd write nand0 90000000 0 21000", "Write on nand0 failed with error"},
                      {"mtd erase nand0 0 20000", "Erase on nand0 failed with error", "nand write 90000000 0 20000"},
                  });
}

TEST(FailingMedia, SpiNand) {
  Session session = Session::booted({.spi_nand = true});
  auto chip = std::make_shared<simboard::SpiNand>(simboard::spi_nand_shape("W25N01GV"));
  session.board().connect(chip);
  session.run_ok("random 90000000 40000 1");
  try_with_faults(session, *chip, {{.erase_fails = true, .program_fails = true}},
                  {
                      {"mtd write spi-nand0 90000000 0 21000", "Write on spi-nand0 failed with error"},
                      {"mtd erase spi-nand0 0 20000", "Erase on spi-nand0 failed with error",
                       "mtd write spi-nand0 90000000 0 20000"},
                  });
}

TEST(FailingMedia, UbiVolumes) {
  Session session = Session::booted(started_from(0x3100, {.nand = true}));
  session.run_ok("random 90000000 40000 1; ubi create old 40000; ubi write 90000000 old 40000");
  session.run_ok("ubi create qtarn_config 2000; ubi create qtarn_config_r 2000; saveenv; saveenv");
  constexpr char kVolumes[] = "echo $a; ubi part UBI; ubi info l; ubi read 91000000 old; crc32 91000000 40000";
  try_with_faults(session, *session.board().fmc.chip(0), {{.erase_fails = true, .program_fails = true}},
                  {
                      {"ubi create new 40000", "", "true", kVolumes},
                      {"ubi write 90010000 old 30000", "", "true", kVolumes},
                      {"ubi remove old", "", "true", kVolumes},
                      {"ubi skipcheck old on", "", "true", kVolumes},
                      {"eraseenv", "Failed", "setenv a b; saveenv", kVolumes},
                  });
}

TEST(FailingMedia, ProtectedChips) {
  Session session = Session::booted({.hyperflash = true, .spi_nor = true, .nand = true});
  auto nor = std::make_shared<SpiNor>(simboard::spi_nor_kind("MX25L12805D"));  // locked when new
  nor->image().write(0, Bytes(0x10000));
  session.board().spi.connect(0, nor);
  session.run_ok("sf probe; protect on 60080000 +1; random 90000000 20000 1; nand write 90000000 0 20000");
  session.board().fmc.chip(0)->set_write_protect(true);
  for (const Command &command : std::initializer_list<Command>{
           {"sf write 90000000 10000 1000", "Written: ERROR -30\n"},
           {"sf update 90000000 0 1000", "SPI flash failed in erase step\n"},
           {"sf erase 0 10000", "Erased: ERROR -30\n"},
           {"mtd write nor1 90000000 10000 1000", "Write on nor1 failed with error -30\n"},
           {"mtd erase nor1 0 10000", "Erase on nor1 failed with error -30\n"},
           {"cp.b 90000000 60080000 1", "Can't write to protected Flash sectors\n"},
           {"erase 60080000 +1", "1 protected sectors will not be erased!"},
           {"erase 1:34", "1 protected sectors will not be erased!"},
           {"mtd erase nor0 80000 40000", "Erase on nor0 failed with error"},
           {"nand write 90000000 20000 800", "written: ERROR\n"},
           {"nand erase 0 20000", "\nERROR\n"},
           {"mtd write nand0 90000000 20000 800", "Write on nand0 failed with error"},
           {"mtd erase nand0 0 20000", "Erase on nand0 failed with error"},
           {"nand markbad 0", "NOT marked as bad!"},
           {"nand device 1", "There is no NAND device 1\n"},
       }) {
    const Outcome outcome = type_command(session, command.line);
    EXPECT_FALSE(outcome.done) << command.line << "\n" << outcome.said;
    EXPECT_TRUE(outcome.said.contains(command.message)) << command.line << "\n" << outcome.said;
  }
}

// --- Fuses ---

TEST(FailingMedia, Fuses) {
  Session session = Session::booted();
  session.write_memory(0x90000000, "0123456789abcdefghijklmnopqrstuv");
  try_with_faults(session, session.board().bsec, {{.refuses = true}},
                  {
                      {"fuse prog -y 0 60 1 2 3", "ERROR\n"},
                      {"fuse override 0 60 1 2 3", "ERROR\n"},
                      {"vexakey fuse -y 90000000", "OTP"},
                      {"vexakey fuse -y 90000000", "OEM-KEY2", "vexakey select OEM-KEY2"},
                      {"vexakey close -y", "Error: can't update OTP", "vexakey fuse -y 90000000"},
                  });
}

}  // namespace
}  // namespace tarn
