// Starts operating systems from images in memory. The kernel is a small program that prints how it was entered.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iomanip>
#include <sstream>
#include <unistd.h>

#include "simboard/media/cards/sd_card.h"
#include "simboard/soc/system/tamp.h"
#include "tests/board/session.h"
#include "tests/images.h"

namespace tarn {

namespace {

// The commands in the tests repeat these addresses as literal hexadecimal text, such as "booti
// 8f800000 95c00000:48000 95800000". A change here must be made in those strings too. The tree has
// 4 MiB before the ramdisk starts, and the script's place lies between them.
constexpr uint32_t kKernel = 0x8f800000, kTree = 0x95800000, kScript = 0x95900000, kRamdisk = 0x95c00000;
constexpr uint32_t kMiB = 1 << 20;

// The length is passed explicitly, so zero bytes inside binary images survive the conversion.
std::string text_of(const Bytes &bytes) { return {reinterpret_cast<const char *>(bytes.data()), bytes.size()}; }

// Runs a host command on some bytes, and returns its output.
std::string through(const std::string &command, const std::string &input) {
  // Calls in the same process share one pair of file names. Nested calls work because an inner
  // call finishes, and removes its files, before the outer one starts.
  const std::string name = testing::TempDir() + "boot_test_" + std::to_string(getpid());
  // The stream is a temporary that closes at the end of this statement, so the input is completely
  // written before the command opens it.
  std::ofstream(name + ".in", std::ios::binary) << input;
  // The redirections are appended to the command text, so in a pipeline they would both apply to
  // its last program. A failing command is reported, but the function goes on and returns whatever
  // was written.
  EXPECT_EQ(std::system((command + " < " + name + ".in > " + name + ".out").c_str()), 0) << command;
  std::string output = text_of(simboard::read_file(name + ".out"));
  std::remove((name + ".in").c_str());
  std::remove((name + ".out").c_str());
  return output;
}

// Reads the file once, but returns a copy, because many tests patch header fields or append
// padding before they use the kernel.
std::string kernel() {
  static const std::string program = text_of(simboard::read_file(GUEST_PROGRAMS "/kernel.bin"));
  return program;
}

const std::string &tree() {
  // The values in this tree are placeholders that a boot has to change: "replaced" gives way to
  // the bootargs variable, the empty memory range to the size of RAM, and the node named by the
  // ethernet0 alias receives a MAC address. The model stays, which shows that this tree was handed
  // over and not the loader's own.
  static const std::string blob = through("dtc -q -I dts -O dtb", R"(/dts-v1/;
    / {
      model = "a board for tests";
      #address-cells = <2>;
      #size-cells = <2>;
      aliases { ethernet0 = "/mac"; };
      chosen { bootargs = "replaced"; };
      memory@0 { device_type = "memory"; reg = <0 0 0 0>; };
      mac { };
    };)");
  return blob;
}

const std::string &ramdisk() {
  static const std::string archive = [] {
    // Each piece of text names its own offset: "file 0", "file 6", "file 12", "file 19" and so on.
    // Content that was shifted, or copied from the wrong place, therefore differs from what is
    // expected.
    std::string text;
    while (text.size() < 0x48000) text += "file " + std::to_string(text.size());
    // The loop may go past the end by part of a piece. Commands give the size as 48000, so the
    // length must be exactly that.
    text.resize(0x48000);
    return text;
  }();
  return archive;
}

// The state in which the kernel was entered, as printed by itself.
struct Entry {
  // The defaults are values that expect_proper_entry rejects, such as 1 for x1 to x3 and all bits
  // set in system_control. A test that never parsed the kernel's line can't pass with them.
  uint64_t address = 0, level = 0, x0 = 0, x1 = 1, x2 = 1, x3 = 1, system_control = ~0ull, first_word = 0, masked = 0;
};

class Boot : public testing::Test {
 protected:
  // Boots a board to its prompt and loads the tree and the ramdisk, but no kernel, since tests
  // choose its image and place. Sessions that tests create themselves, like "fresh", don't get
  // these two files and must write the ones they need.
  explicit Boot(BoardOptions options = {}) : session{Session::booted(std::move(options))} {
    session.write_memory(kTree, tree());
    session.write_memory(kRamdisk, ramdisk());
  }

  // Runs a command that starts the kernel, and returns everything printed. Fills `entry` from the kernel's own line.
  std::string start(const std::string &command) {
    // The transcript also holds the output of booting the loader and of earlier commands. This
    // position is taken before the command is typed, so the echoed command is part of the result.
    size_t before = session.transcript().size();
    session.type(command + "\r");
    // The kernel switches the board off after printing its line. A reset, or anything else that
    // ends the run, fails the test here.
    EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff);
    std::string output = session.transcript().substr(before);
    // Carriage returns are dropped after cutting, since `before` counts them. The patterns below
    // can then use plain line feeds.
    std::erase(output, '\r');
    size_t started = output.find("\nStarting kernel ...\n\n");
    EXPECT_NE(started, std::string::npos) << output;
    // Without this return, npos + 22 would wrap around to 21, and the numbers would be parsed from
    // the middle of unrelated output.
    if (started == std::string::npos) return output;
    // 22 is the length of the marker: one line feed, 19 characters of text and two more line
    // feeds. The kernel's numbers follow directly.
    std::istringstream line(output.substr(started + 22));
    // The kernel prints nine hexadecimal numbers, and they are read in just this order. A new
    // field in Entry needs a matching change in the kernel's output.
    line >> std::hex >> entry.address >> entry.level >> entry.x0 >> entry.x1 >> entry.x2 >> entry.x3 >>
        entry.system_control >> entry.first_word >> entry.masked;
    EXPECT_TRUE(line) << output;
    return output;
  }

  // Checks what the kernel's boot protocol requires.
  void expect_proper_entry(uint64_t address) {
    // Bits 0, 2 and 12 of the Arm system control register switch on the MMU, the data cache and
    // the instruction cache. Together the mask is 0x1005.
    constexpr uint64_t kMmuAndCaches = 1 << 0 | 1 << 2 | 1 << 12;
    EXPECT_EQ(entry.address, address);
    // Exception level 2 leaves the kernel able to act as a hypervisor.
    EXPECT_EQ(entry.level, 2u);
    // The three registers are combined so that one nonzero bit in x1, x2 or x3 is enough to fail.
    EXPECT_EQ(entry.x1 | entry.x2 | entry.x3, 0u);
    EXPECT_EQ(entry.system_control & kMmuAndCaches, 0u);
    // The tree must start at a multiple of 8, whatever the alignment of the file that the command
    // named.
    EXPECT_EQ(entry.x0 % 8, 0u);
    // This is the magic number at the start of a flattened device tree, so x0 points to a tree and
    // not just to some aligned address.
    EXPECT_EQ(entry.first_word, 0xd00dfeed);
    // Bits 6 to 9 are the four interrupt masks for FIQ, IRQ, SError and debug exceptions. All of
    // them must be set on entry.
    EXPECT_EQ(entry.masked, 0x3c0u);
  }

  std::string handed_over_tree() {
    // Needs the x0 that start() parsed, and reads the memory after the kernel has switched the
    // board off. The first 8 bytes are enough to learn the size of the rest.
    auto header = session.memory(entry.x0, 8);
    size_t size = 0;
    // Bytes 4 to 7 of a flattened device tree hold its total size in big-endian order: 00 00 40 00
    // becomes 0x4000.
    for (int i = 4; i < 8; i++) size = size << 8 | size_t(header[i]);
    auto bytes = session.memory(entry.x0, size);
    // Converting the tree back to source also checks its structure, because through() reports a
    // failure of dtc.
    return through("dtc -q -I dtb -O dts", {reinterpret_cast<const char *>(bytes.data()), bytes.size()});
  }

  // Reads a property of two cells from the source text that dtc printed. For "linux,initrd-start =
  // <0x00 0x8ffb8000>", high is 0, low is 0x8ffb8000, and so is the result. With a single cell,
  // its value would end up in the upper half.
  uint64_t tree_number(const std::string &source, const std::string &property) {
    size_t at = source.find(property + " = <0x");
    EXPECT_NE(at, std::string::npos) << property << " in\n" << source;
    if (at == std::string::npos) return 0;
    uint64_t high = 0, low = 0;
    // The 4 skips " = <", so that scanning starts at the "0x" of the first cell, a prefix that %lx
    // accepts.
    std::sscanf(source.c_str() + at + property.size() + 4, "%lx %lx", &high, &low);
    return high << 32 | low;
  }

  void expect_memory(uint64_t address, const std::string &bytes, const char *what) {
    auto found = session.memory(address, bytes.size());
    // A mismatch prints just the name of the content, not the bytes, of which there may be many
    // megabytes.
    EXPECT_TRUE(std::ranges::equal(found, std::as_bytes(std::span(bytes)))) << what;
  }

  void expect_ramdisk(const std::string &source, const std::string &content) {
    uint64_t start = tree_number(source, "linux,initrd-start");
    // The end property is exclusive: it is the address of the first byte after the ramdisk. A size
    // that differs from the content fails here even if the bytes match.
    EXPECT_EQ(tree_number(source, "linux,initrd-end"), start + content.size());
    expect_memory(start, content, "ramdisk");
  }

  Session session;
  Entry entry;
};

// Lies above the places of the fixture's files, so a kernel loaded here overlaps neither them nor
// an image at kKernel.
constexpr uint32_t kElsewhere = 0xa0000000;

// Load address and entry point are the same, because the first instruction of an Image is at its
// start. Compression 1 means gzip, and the payload must already be packed by the caller.
std::string legacy_kernel(const std::string &payload = kernel(), uint8_t compression = 0, uint32_t load = kElsewhere) {
  return LegacyImage{.compression = compression, .load = load, .entry = load}.with(payload);
}
// The order of the files matters: kernel, ramdisk, tree. A plain "bootm" takes all three from the
// image, without further arguments.
std::string several_file_kernel() {
  return LegacyImage{.type = 4, .load = kElsewhere, .entry = kElsewhere}.with(
      several_files({kernel(), ramdisk(), tree()}));
}

// Appends a ramdisk in an image of its own, 1 MiB after the start of the kernel's.
std::string with_ramdisk_image(std::string image, uint8_t arch) {
  // Pads the image with zeros to exactly 1 MiB, so that the ramdisk's header ends up at 8f900000,
  // the address in the commands. A longer image would be cut off, so this suits small kernels.
  image.resize(kMiB);
  return image + LegacyImage{.type = 3, .arch = arch}.with(ramdisk());
}

constexpr uint32_t kRam = 0x80000000, kOffset = 0x80000;
std::string kernel_with_offset() {
  std::string image = kernel();
  // Byte 8 of an arm64 Image header holds the offset from the start of a 2 MiB block at which the
  // kernel wants to run. Other tests patch the size in memory at byte 16, the flags at byte 24 and
  // the magic number at byte 56.
  put_little_endian(image, 8, kOffset);
  return image;
}
// Returns an image with the default kernel address of packaging tools. The loader then chooses the address itself.
std::string android_image(const std::string &payload) {
  // With the ramdisk and the tree inside, "bootm 8f800000" needs no other arguments. The tree is
  // wrapped in a table here, while other tests append plain trees.
  return AndroidImage{.kernel = payload, .ramdisk = ramdisk(), .trees = tree_table({tree()})}.bytes();
}

// Returns a FIT image with a compressed kernel.
std::string fit_image(const std::string &type, uint32_t load, const std::string &payload = kernel()) {
  std::ostringstream source;
  // The source is assembled as text and compiled by dtc. The load address is written before
  // std::hex takes effect, so it appears in decimal: 0x8f800000 becomes 2407530496, which dtc
  // reads as a decimal number.
  source << R"(/dts-v1/; / { description = ""; timestamp = <1>;
    configurations { default = "c"; c { kernel = "k"; }; };
    images { k { arch = "arm64"; os = "linux"; compression = "gzip"; type = ")"
         << type << "\"; load = <" << load << ">; entry = <" << load << ">; data = [" << std::hex << std::setfill('0');
  // The cast to uint8_t prevents sign extension, which would print the byte ff as ffffffff. The
  // width applies to one output only and is set again for each byte, while hex and the fill
  // character stay in effect.
  for (char byte : through("gzip -c", payload)) source << std::setw(2) << int(uint8_t(byte));
  source << "]; }; }; };";
  return through("dtc -q -I dts -O dtb", source.str());
}

// The image is a function and not a string, so that reading the kernel and running host commands
// happens when a test runs, not while the program's static data is being set up.
struct Way {
  const char *name;
  std::string (*image)();  // written to kKernel
  const char *command;
  uint64_t entered_at;
  // If false, the test requires that the tree mentions no ramdisk.
  bool with_ramdisk = true;
};

// Where a load address can't be used, the expected entry is the next suitable place. The ramdisk
// covers 95c00000 to 95c48000, so a kernel for 95c40000 goes 2 MiB higher, to 95e40000, and one
// for 95c00000 goes to 95e00000. For kernels in place, the load address is kKernel +
// kLegacyHeader, just where the payload already lies behind its header.
const Way ways[] = {
    {"Image", [] { return kernel(); }, "booti 8f800000 95c00000:48000 95800000", kKernel},
    {"ImageWithoutRamdisk", [] { return kernel(); }, "booti 8f800000 - 95800000", kKernel, false},
    {"CompressedImage", [] { return through("gzip -c", kernel()); }, "booti 8f800000 95c00000:48000 95800000", kKernel},
    {"Legacy", [] { return legacy_kernel(); }, "bootm 8f800000 95c00000:48000 95800000", kElsewhere},
    {"LegacyCompressed", [] { return legacy_kernel(through("gzip -c", kernel()), 1); },
     "bootm 8f800000 95c00000:48000 95800000", kElsewhere},
    {"LegacyLoadedOverItsRamdisk", [] { return legacy_kernel(kernel(), 0, 0x95c40000); },
     "bootm 8f800000 95c00000:48000 95800000", 0x95e40000},
    {"LegacyCompressedWithoutLoadAddress",
     [] { return LegacyImage{.type = 14, .compression = 1}.with(through("gzip -c", kernel_with_offset())); },
     "bootm 8f800000 95c00000:48000 95800000", kRam + kOffset},
    {"LegacyUnpackedOverItsRamdisk", [] { return legacy_kernel(through("gzip -c", kernel()), 1, kRamdisk); },
     "bootm 8f800000 95c00000:48000 95800000", 0x95e00000},
    // The padding looks like an uncompressed size of 4 GiB. The load address is in the largest free block.
    {"LegacyWithPaddingAfterGzipData",
     [] { return legacy_kernel(through("gzip -c", kernel()) + "\xff\xff\xff\xff", 1, 0x95e00000); },
     "bootm 8f800000 95c00000:48000 95800000", 0x95e00000},
    {"LegacyInPlace", [] { return legacy_kernel(kernel(), 0, kKernel + kLegacyHeader); }, "bootm 8f800000 - 95800000",
     kKernel + kLegacyHeader, false},
    {"LegacyInPlaceWithItsTree",
     [] {
       std::string payload = kernel();
       // Header and padded payload together fill 1 MiB, which puts the tree at 8f900000, as the
       // command says. The kernel stays in place, and its tree is part of the same payload.
       payload.resize(kMiB - kLegacyHeader);
       return legacy_kernel(payload + tree(), 0, kKernel + kLegacyHeader);
     },
     "bootm 8f800000 95c00000:48000 8f900000", kKernel + kLegacyHeader},
    {"LegacyRamdisk", [] { return with_ramdisk_image(legacy_kernel(), 2); }, "bootm 8f800000 8f900000 95800000",
     kElsewhere},
    {"SeveralFiles", several_file_kernel, "setenv loadaddr 8f800000; bootm", kElsewhere},
    {"FitLoadedOverItself", [] { return fit_image("kernel", kKernel); }, "bootm 8f800000 95c00000:48000 95800000",
     0x95e00000},
    {"FitWhereItsKernelUsuallyGoes", [] { return fit_image("kernel_noload", 0); },
     "cp.b 8f800000 80000000 2000; bootm 80000000 95c00000:48000 95800000", 0x95e00000},
    {"Android", [] { return android_image(kernel()); }, "bootm 8f800000", kRam},
    {"AndroidCompressed", [] { return android_image(through("gzip -c", kernel())); }, "bootm 8f800000", kRam},
    {"AndroidLoadedOverItself",
     [] {
       // The load address is where the Android image itself lies, so copying the kernel destroys
       // the header, and perhaps more, of the image that the ramdisk and the tree come from.
       return AndroidImage{.kernel = kernel(), .ramdisk = ramdisk(), .trees = tree(), .kernel_address = kKernel}
           .bytes();
     },
     "bootm 8f800000", kKernel},
    {"AndroidAtTheLastLoadAddress", [] { return android_image(kernel()); },
     "setenv loadaddr 8f800000; setenv loadaddr; bootm", kRam},
    {"AndroidWithOffset", [] { return android_image(through("gzip -c", kernel_with_offset())); }, "bootm 8f800000",
     kRam + kOffset},
};

class BootWays : public Boot, public testing::WithParamInterface<Way> {};
// The names become parts of test names, so they must be unique and consist of letters and digits.
INSTANTIATE_TEST_SUITE_P(Board, BootWays, testing::ValuesIn(ways), [](auto &info) { return info.param.name; });

TEST_P(BootWays, EntersTheKernelWithItsTreeAndRamdisk) {
  session.write_memory(kKernel, GetParam().image());
  start(GetParam().command);
  expect_proper_entry(GetParam().entered_at);
  // This must come after start(), which fills in entry.x0.
  std::string source = handed_over_tree();
  if (GetParam().with_ramdisk) expect_ramdisk(source, ramdisk());
  else EXPECT_EQ(source.find("initrd"), std::string::npos);
}

TEST_F(Boot, TheTreeTellsTheKernelAboutTheBoard) {
  session.write_memory(kKernel, kernel());
  session.run_ok("setenv bootargs console=ttyS0 root=/dev/ram");
  start("booti 8f800000 95c00000:48000 95800000");
  std::string source = handed_over_tree();
  // These lines come from different steps of completing the tree: the command line, the memory of
  // 1 GiB at 0x80000000, the serial number, the MAC address and the loader's version. The last one
  // is left from the original tree.
  for (const char *expected : {
           "bootargs = \"console=ttyS0 root=/dev/ram\";",
           "reg = <0x00 0x80000000 0x00 0x40000000>;",
           "serial-number = \"0031002A3233511938363630\";",
           "local-mac-address = [02 54 41 52 4e 01];",
           "q-tarn,version = \"",
           "model = \"a board for tests\";",
       })
    EXPECT_NE(source.find(expected), std::string::npos) << expected << " in\n" << source;
  uint64_t ramdisk_start = tree_number(source, "linux,initrd-start");
  // The line has 51 characters: 15 up to the first number, two numbers of 16 digits, 3 characters
  // between them and a semicolon. The buffer of 60 is large enough.
  char reservation[60];
  // The ramdisk's address is known only after the boot, so the expected line is built from it. The
  // entry keeps the kernel from using the ramdisk's memory for something else.
  std::snprintf(reservation, sizeof reservation, "/memreserve/\t0x%016lx 0x%016lx;", ramdisk_start, 0x48000ul);
  EXPECT_NE(source.find(reservation), std::string::npos) << reservation << " in\n" << source;
}

// A ramdisk that is too large to move below the default limit stays in place. If a user has set a lower limit, the boot
// fails instead.
TEST_F(Boot, ALargeRamdiskStaysWhereItWasLoaded) {
  session.write_memory(kKernel, kernel());
  // The limit of 128 MiB is half the size of the ramdisk. The command fails and returns to the
  // prompt, so the same session can go on with other settings.
  session.run_command("setenv bootm_mapsize 8000000");
  EXPECT_TRUE(
      session.run_command("booti 8f800000 95c00000:10000000 95800000").ends_with("ramdisk - allocation error\n"));
  // A limit of 256 MiB is as large as the ramdisk, but the kernel and other data need some of that
  // memory too.
  session.run_command("setenv bootm_mapsize 10000000; setenv bootm_size 10000000");  // as on many boards
  session.run_ok("fdt addr 95800000; fdt resize; fdt chosen 95c00000 10000000");  // also reserves the ramdisk's memory
  start("booti 8f800000 95c00000:10000000 95800000");
  std::string source = handed_over_tree();
  EXPECT_EQ(tree_number(source, "linux,initrd-start"), kRamdisk);
  EXPECT_EQ(tree_number(source, "linux,initrd-end"), kRamdisk + 0x10000000);
}

// The device tree goes to the highest free block that the kernel can access early on. Here, the ramdisk covers the end
// of that memory.
TEST_F(Boot, TheDeviceTreeDoesNotOverlapALargeRamdisk) {
  // The ramdisk covers 88000000 to 95000000, which includes kKernel, so the kernel is placed at
  // a0000000 instead.
  session.write_memory(kElsewhere, kernel());
  start("booti a0000000 88000000:d000000 95800000");
  expect_proper_entry(kElsewhere);
  // Memory up to 90000000 is within early reach of the kernel, and the ramdisk takes it from
  // 88000000 on. The tree therefore has to go below the ramdisk.
  EXPECT_LT(entry.x0, tree_number(handed_over_tree(), "linux,initrd-start"));
}

// The memory that the kernel can access early on is reserved, but "bootm_size" covers more.
TEST_F(Boot, TheDeviceTreeStaysWithinBootmSize) {
  session.write_memory(kKernel, kernel());
  // The reservation takes the first 256 MiB of RAM, and the window is 512 MiB. The tree thus has
  // room between 90000000 and a0000000, the limit that is checked below.
  session.run_ok("setenv bootm_size 20000000; fdt addr 95800000; fdt resize; fdt rsvmem add 80000000 10000000");
  start("booti 8f800000 - 95800000");
  EXPECT_LT(entry.x0, kRam + 0x20000000);
}

// The ramdisk can't stay, since it overlaps a reservation, and doesn't fit into the memory where it usually goes.
TEST_F(Boot, ALargeRamdiskMovesOffReservedMemory) {
  session.write_memory(kKernel, kernel());
  // The ramdisk lies at 95c00000 to a5c00000, with the reserved page at 98000000 inside it. The
  // window of 256 MiB is as large as the ramdisk and also holds other things.
  session.run_ok("setenv bootm_size 10000000; fdt addr 95800000; fdt resize; fdt rsvmem add 98000000 1000");
  start("booti 8f800000 95c00000:10000000 95800000");
  const uint64_t address = tree_number(handed_over_tree(), "linux,initrd-start");
  EXPECT_TRUE(address > 0x98000000 || address + 0x10000000 <= 0x98000000) << address;
  // Just the first 0x48000 bytes were written by the fixture, so the rest of the 256 MiB isn't
  // compared.
  expect_memory(address, ramdisk(), "ramdisk");
}

class BoardWithReservedStartOfRam : public Boot {
 protected:
  // The reservation is in the board's own tree, not in the one at kTree that the command names. It
  // covers the first 2 MiB of RAM, 80000000 to 80200000.
  BoardWithReservedStartOfRam()
      : Boot{{.tree =
                  board_tree_with("reserved-memory { firmware@80000000 { reg = <0 0x80000000 0 0x200000>; }; };")}} {}
};

TEST_F(BoardWithReservedStartOfRam, StartsKernelsWithoutALoadAddress) {
  session.write_memory(kKernel, fit_image("kernel_noload", 0));
  start("bootm 8f800000 95c00000:48000 95800000");
  // This is the first multiple of 2 MiB behind the ramdisk, which ends at 95c48000.
  expect_proper_entry(0x95e00000);
}

TEST_F(Boot, StepsOfBootmRunOnlyInOrder) {
  session.write_memory(kKernel, legacy_kernel());
  EXPECT_NE(session.run_command("bootm loados").find("Trying to execute a command out of order\n"), std::string::npos);
  session.run_ok("bootm start 8f800000 95c00000:48000 95800000");
  session.run_ok("bootm loados");
  // The step succeeded a moment ago, but it may not be repeated.
  EXPECT_NE(session.run_command("bootm loados").find("Trying to execute a command out of order\n"), std::string::npos);
  session.run_ok("bootm ramdisk");
  // The ramdisk's end is 256 MiB above the start of RAM, and its start is 90000000 - 48000 =
  // 8ffb8000. This is the highest place that the kernel can access early on.
  EXPECT_EQ(session.run_command("printenv initrd_start initrd_end"), "initrd_start=8ffb8000\ninitrd_end=90000000\n");
  session.run_ok("bootm fdt");
  // This step isn't supported for the system. The steps already done remain valid, since "prep" is
  // accepted next.
  EXPECT_EQ(session.run_command("bootm cmdline"), "subcommand failed (err=-1)\n");
  session.run_ok("bootm prep");
  session.run_ok("usb start");  // its controllers write to memory until "bootm go" stops them
  start("bootm go");
  expect_proper_entry(kElsewhere);
  expect_ramdisk(handed_over_tree(), ramdisk());
}

TEST_F(Boot, StepsAfterAFailedStepAreRejected) {
  // No kernel has been written to kKernel, so the first step finds no image. It must not leave a
  // state in which "loados" would work with unset addresses.
  EXPECT_NE(session.run_command("bootm start 8f800000").find("ERROR: can't get kernel image!\n"), std::string::npos);
  EXPECT_NE(session.run_command("bootm loados").find("Trying to execute a command out of order\n"), std::string::npos);
}

// Device trees in an image are stored back to back, so they may start at any address.
TEST_F(Boot, AnyDeviceTreeOfAnAndroidImageCanBeSelected) {
  std::string first = tree();
  // Adds a byte if the size is a multiple of 4, so that the tree behind this one starts at an
  // address that isn't. A size of 400 would become 401.
  first += std::string(first.size() % 4 ? 0 : 1, '\0');
  // The tree's own size field at byte 4 has to include the added byte, because the size is what
  // leads to the next of several concatenated trees.
  put_big_endian(first, 4, uint32_t(first.size()));
  std::string table = tree_table({first, tree()});
  // The table starts with a header of 32 bytes and two entries of 32 bytes each, so the first tree
  // begins at byte 96 and ends here.
  const size_t offset = first.size() + 96;
  // Cuts off everything after the first tree and puts the second directly behind it, without any
  // padding.
  table = table.substr(0, offset) + tree();
  put_big_endian(table, 4, uint32_t(table.size()));
  // The second entry begins at byte 64, and its field at 68 is the offset of its tree. It has to
  // follow the move.
  put_big_endian(table, 68, uint32_t(offset));
  for (const std::string &trees : {first + tree(), table}) {
    // Booting switches a board off, so each variant gets a board of its own. The fixture's session
    // stays at its prompt for the table commands below.
    Session fresh = Session::booted();
    fresh.write_memory(kKernel, AndroidImage{.kernel = kernel(), .ramdisk = ramdisk(), .trees = trees}.bytes());
    fresh.type("setenv adtb_idx 1; bootm 8f800000\r");
    EXPECT_EQ(fresh.run_to_end(), Session::End::kPowerOff) << fresh.transcript();
  }
  session.write_memory(kKernel, table);
  EXPECT_NE(session.run_ok("adtimg addr 8f800000; adtimg dump").find("dt_table_entry[1]"), std::string::npos);
  // Byte 16 of the header is the number of entries. With 0xffffffff, the dump must end with an
  // error once an entry lies outside the table, instead of going on for four billion entries.
  put_big_endian(table, 16, ~0u);
  session.write_memory(kKernel, table);
  EXPECT_NE(session.run_command("adtimg dump").find("Error: dt_table_entry["), std::string::npos) << "endless table";
}

// Runs, one by one, the steps of a boot that change the device tree.
TEST_F(Boot, FdtCommandsAdaptTheTreeToTheBoard) {
  // The second argument of "fdt addr" enlarges the tree to 0x4000 bytes, so that the following
  // commands have space for new properties.
  session.run_ok("fdt addr 95800000 4000; fdt boardsetup; fdt systemsetup; fdt memory 80000000 20000000");
  EXPECT_EQ(session.run_ok("fdt print /memory@0 reg"), "reg = <0x00000000 0x80000000 0x00000000 0x20000000>\n");
}

TEST_F(Boot, HalfBytesInPropertiesAreRejected) {
  session.run_ok("fdt addr 95800000 4000");
  // The order of the cases matters. The last value is rejected, and the printed property still has
  // the bytes that the case before it stored. Digits are grouped by spaces: "1" alone is one byte,
  // while "aabb" is two.
  const struct {
    const char *value, *stored;
  } cases[] = {
      {"[aabb ccdd]", "x = <0xaabbccdd>\n"},
      {"[1 02 0x3]", "x = [01 02 03]\n"},
      {"[aabbc]", "Odd number of hexadecimal digits in \"aabbc]\"\nx = [01 02 03]\n"},
  };
  for (auto &[value, stored] : cases)
    EXPECT_EQ(session.run_command(std::string("fdt set / x ") + value + "; fdt print / x"), stored);
}

// An invalid length must not cause reads past the end of the tree.
TEST_F(Boot, DamagedTreesAreNotPrinted) {
  session.run_ok("fdt addr 95800000");
  std::string damaged_tree = tree();
  // In the tree's structure, a property's value follows its length and the offset of its name,
  // with 4 bytes each. The length is thus 8 bytes before the value, and it becomes 0xffffffff.
  put_big_endian(damaged_tree, damaged_tree.find("a board for tests") - 8, ~0u);
  // The tree is damaged after "fdt addr" has accepted it, so "fdt print" has to check it again.
  session.write_memory(kTree, damaged_tree);
  EXPECT_EQ(session.run_command("fdt print"), "libfdt fdt_check_header(): FDT_ERR_BADSTRUCTURE\n");
}

TEST_F(Boot, DeviceTreesMayBeUnaligned) {
  session.write_memory(kTree + 1, tree());
  session.run_ok("fdt addr 95800001");
  // The output at the odd address serves as the expected value for the aligned one, so the test
  // needs no copy of the printed tree.
  const std::string at_odd_address = session.run_ok("fdt print; fdt resize; fdt set / x <1>; fdt print / x");
  // The commands above changed memory that belongs to this address as well, so the whole tree is
  // written again.
  session.write_memory(kTree, tree());
  session.run_ok("fdt addr 95800000");
  EXPECT_EQ(session.run_ok("fdt print; fdt resize; fdt set / x <1>; fdt print / x"), at_odd_address);
}

TEST_F(Boot, DeviceTreesOfOldVersionsAreRejected) {
  // The header's fields at 0x14 and 0x18 are the version and the oldest compatible version. They
  // are big-endian, while mw.l stores little-endian numbers: 02000000 becomes the bytes 00 00 00
  // 02, which is version 2.
  session.run_ok("fdt addr 95800000; mw.l 95800014 02000000; mw.l 95800018 02000000");
  for (const char *command : {"fdt addr 95800000", "fdt print"})
    EXPECT_EQ(session.run_command(command), "libfdt fdt_check_header(): FDT_ERR_BADVERSION\n");
}

TEST_F(Boot, SilencesTheKernelOnDemand) {
  session.write_memory(kKernel, legacy_kernel());
  const std::string longest(3000, 'x');
  // With "yes", an existing console argument is replaced where it stands, or a new one is added at
  // the end. The other arguments are kept. "no" and an unset variable leave the text alone, even
  // if it is 3000 characters long.
  const struct {
    const char *choice;
    std::string before, after;
  } cases[] = {
      {"yes", "a console=ttyS0,115200 b", "bootargs=a console=ttynull b\n"},
      {"yes", "a b", "bootargs=a b console=ttynull\n"},
      {"yes", "", "bootargs=console=ttynull\n"},
      {"no", longest, "bootargs=" + longest + "\n"},
      {"", "console=ttyS0", "bootargs=console=ttyS0\n"},
  };
  for (auto &[choice, before, after] : cases) {
    // An empty choice makes this command delete the variable, which tests the default.
    session.run_command(std::string("setenv silent_linux ") + choice);
    session.run_command("setenv bootargs");
    // Each command appends up to 500 characters to the variable's present value, so the longest
    // text takes six commands. Empty text takes none, and the variable stays unset.
    for (size_t i = 0; i < before.size(); i += 500)  // longer than a command line may be
      session.run_ok("setenv bootargs \"${bootargs}" + before.substr(i, 500) + "\"");
    session.run_ok("bootm start 8f800000 - 95800000");
    // This step changes the arguments without starting the kernel, so one session can run all
    // cases.
    session.run_ok("bootm prep");
    EXPECT_EQ(session.run_command("printenv bootargs"), after);
  }
}

// The ramdisk goes to the highest free block that the kernel can access early on, and by default the kernel is at the
// end of that memory.
TEST_F(Boot, TheRamdiskAvoidsAKernelThatOverwroteItsImage) {
  // The 9 MiB of padding make the kernel reach from 8f800000 past 90100000. That covers the
  // ramdisk's usual place at 8ffb8000.
  std::string large = kernel() + std::string(9 * kMiB, '\x5a');
  // The load address is that of the image itself, so the payload moves down by the size of the
  // header, onto its own old place. The comparison of all its bytes below detects a copy in the
  // wrong direction.
  session.write_memory(kKernel, legacy_kernel(large, 0, kKernel));
  start("bootm 8f800000 95c00000:48000 95800000");
  expect_proper_entry(kKernel);
  expect_memory(kKernel, large, "kernel");
  expect_ramdisk(handed_over_tree(), ramdisk());
}

// Settings and addresses made for other boards, which users copy.
struct Setting {
  const char *name;
  std::string (*image)();
  const char *settings, *command;
  uint64_t entered_at = kKernel;
};
// All bits set means that the files are not moved.
constexpr char kStay[] = "setenv fdt_high ffffffffffffffff; setenv initrd_high ffffffffffffffff";
constexpr char kBoot[] = "bootm 8f800000 - 95800000";
constexpr char kUsual[] = "booti 8f800000 95c00000:48000 95800000";
std::string packed_kernel() { return through("gzip -c", kernel()); }
// The unpacked size of more than 9 MiB exceeds the 8 MiB between 8f000000 and the packed file at
// 8f800000. When unpacked to the former, the output would run into input that has not been read
// yet.
std::string large_packed_kernel() { return through("lzop -c", kernel() + std::string(9 * kMiB, 'x')); }

// Some cases depend on exact sizes. A ramdisk at 95800168 overwrites the tree's end if tree()
// grows beyond 0x168 bytes. A ramdisk at 897f0000 ends at 89838000 and so covers 89800000, where
// kernels are unpacked by default.
const Setting settings[] = {
    {"FilesStayInPlace", kernel, kStay, kUsual},
    {"TheLoadersTree", kernel, kStay, "booti 8f800000 95c00000:48000 $fdtcontroladdr"},
    {"TreeNotAligned", kernel, "cp.b 95800000 95810004 4000; setenv fdt_high ffffffffffffffff",
     "booti 8f800000 95c00000:48000 95810004"},
    {"RamdiskRightAfterTree", kernel, "cp.b 95c00000 95800168 48000; run stay",
     "booti 8f800000 95800168:48000 95800000"},
    {"RamdiskRightAfterTreeWithBootm", [] { return legacy_kernel(); }, "cp.b 95c00000 95800168 48000; run stay",
     "bootm 8f800000 95800168:48000 95800000", kElsewhere},
    {"LimitsBelowMemory", kernel, "setenv fdt_high 10000000; setenv initrd_high 0x0fffffff", kUsual},
    {"LimitsTooLowForTheFiles", kernel, "setenv fdt_high 80000fff; setenv initrd_high 80000001", kUsual},
    {"LimitsOf32Bits", kernel, "setenv fdt_high ffffffff; setenv initrd_high 0xffffffff", kUsual},
    {"LimitsAtOddAddresses", kernel, "setenv fdt_high 8a000123; setenv initrd_high 8a000321", kUsual},
    {"BootmWindowBelowRam", kernel, "setenv bootm_low 40000000; setenv bootm_size 10000000", kUsual},
    {"BootmWindowAboveTheKernel", kernel, "setenv bootm_low a0000000; setenv bootm_size 10000000", kUsual},
    {"BootmWindowAboveRam", kernel, "setenv bootm_low c0000000", kUsual},
    {"BootmWindowOfSizeZero", kernel, "setenv bootm_size 0; setenv bootm_mapsize 0", kUsual},
    {"BootmWindowOfMistypedSize", kernel, "setenv bootm_size 256M; setenv bootm_mapsize 256M", kUsual},
    {"BootmWindowWithOverflowingSize", kernel, "setenv bootm_mapsize ffffffffffffffff", kUsual},
    {"LowMemoryReserved", kernel,
     "setenv bootm_size 10000000; fdt addr 95800000; fdt resize; fdt rsvmem add 80000000 10000000", kUsual, 0x95e00000},
    {"UnpackedOverRamdisk", packed_kernel, "cp.b 95c00000 897f0000 48000", "booti 8f800000 897f0000:48000 95800000"},
    {"UnpackedOverTree", packed_kernel, "cp.b 95800000 89800000 4000", "booti 8f800000 95c00000:48000 89800000"},
    {"UnpackedOutsideRam", packed_kernel, "setenv kernel_comp_addr_r 44000000", kUsual},
    {"UnpackedOverTheLoader", packed_kernel, "setenv kernel_comp_addr_r bff00000", kUsual},
    {"UnpackAddressInsideCompressedData", packed_kernel, "setenv kernel_comp_addr_r 8f800010", kUsual},
    {"UnpackAddressShortlyBeforeCompressedData", large_packed_kernel, "setenv kernel_comp_addr_r 8f000000", kUsual},
};
class SettingsOfOtherBoards : public Boot, public testing::WithParamInterface<Setting> {};
INSTANTIATE_TEST_SUITE_P(Board, SettingsOfOtherBoards, testing::ValuesIn(settings),
                         [](auto &info) { return info.param.name; });

TEST_P(SettingsOfOtherBoards, StillStartTheKernel) {
  session.write_memory(kKernel, GetParam().image());
  // Stored as a variable so that a table entry can use "run stay" after its copy commands. The
  // single quotes keep the semicolon inside the value. It has to exist before the settings run.
  session.run_ok(std::string("setenv stay '") + kStay + "'");
  session.run_ok(GetParam().settings);
  start(GetParam().command);
  expect_proper_entry(GetParam().entered_at);
  expect_ramdisk(handed_over_tree(), ramdisk());
}

TEST(SavedSettings, StartTheKernelAfterAReset) {
  constexpr uint32_t kFromSd = 0x1100;
  Session session{{.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, kFromSd}}}, [](Board &board) {
                    board.sd_slot().insert(std::make_shared<simboard::SdCard>(simboard::Image(16 << 20)));
                  }};
  session.boot_to_prompt();
  session.run_ok(kStay);
  // The single quotes delay the expansion of $fdtcontroladdr until the command runs after the
  // reset. The settings above have to be made before "saveenv", or they would be lost.
  session.run_ok("setenv bootcmd 'booti 8f800000 - $fdtcontroladdr'; saveenv");
  // The kernel is written before the restart and not loaded again, so the test relies on RAM
  // keeping its content.
  session.write_memory(kKernel, kernel());
  session.restart();
  // Nothing is typed after the restart, so it is the saved bootcmd that starts the kernel.
  EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff) << session.transcript();
  EXPECT_NE(session.transcript().find("Starting kernel ..."), std::string::npos);
}

// The header claims 8 MiB from kKernel on, up to 90000000, although the file is much smaller. The
// loader has to go by the header, because the kernel will use that memory as soon as it runs.
struct KernelThatClearsMemory : Boot {
  KernelThatClearsMemory() {
    put_little_endian(image, 16, 8 * kMiB);  // overlaps the addresses to which ramdisk and tree usually move
  }
  void expect_sparing(const std::string &container, const std::string &command) {
    // The container goes to 95a00000, the address in the commands, because kKernel is where the
    // kernel will be loaded. It may have up to 2 MiB, since the ramdisk begins at 95c00000.
    session.write_memory(kTree + 2 * kMiB, container);
    start(command);
    expect_proper_entry(kKernel);
    // With the highest part of the early memory taken by the kernel, both files have to go below
    // it.
    EXPECT_LT(entry.x0, kKernel);
    EXPECT_LT(tree_number(handed_over_tree(), "linux,initrd-start"), kKernel);
  }
  std::string image = kernel();
};

TEST_F(KernelThatClearsMemory, LegacyImageOverlapsNeitherRamdiskNorTree) {
  expect_sparing(legacy_kernel(image, 0, kKernel), "bootm 95a00000 95c00000:48000 95800000");
}

TEST_F(KernelThatClearsMemory, AndroidImageOverlapsNeitherRamdiskNorTree) {
  AndroidImage android{.kernel = image, .ramdisk = ramdisk(), .trees = tree(), .kernel_address = kKernel};
  expect_sparing(android.bytes(), "bootm 95a00000");
}

// The kernel needs 40 MiB, but only 32 MiB are free between the start of RAM and the secure firmware.
TEST_F(KernelThatClearsMemory, IsMovedToALargeEnoughFreeBlock) {
  put_little_endian(image, 16, 40 * kMiB);
  // The first three containers hold a short file whose header asks for 40 MiB. The others really
  // contain 40 MiB, so copying or unpacking them to the start of RAM would itself overwrite the
  // secure firmware.
  std::string whole = image;
  whole.resize(40 * kMiB);
  for (const std::string &container :
       {legacy_kernel(image, 0, kRam), LegacyImage{.type = 14}.with(image), android_image(image),
        legacy_kernel(whole, 0, kRam), LegacyImage{.type = 14}.with(whole),
        legacy_kernel(through("gzip -1 -c", whole), 1, kRam), android_image(through("lz4 -q -c -B4", whole))}) {
    Session fresh = Session::booted();
    fresh.write_memory(kKernel, container);
    fresh.write_memory(kTree, tree());
    fresh.write_memory(kRamdisk, ramdisk());
    // Android images begin with "ANDROID!" and bring their own ramdisk and tree. The legacy images
    // need both as arguments.
    fresh.type(container[0] == 'A' ? "bootm 8f800000\r" : "bootm 8f800000 95c00000:48000 95800000\r");
    EXPECT_EQ(fresh.run_to_end(), Session::End::kPowerOff) << fresh.transcript();
    const std::string &output = fresh.transcript();
    // start() works on the fixture's session, so the entry address is parsed here. 19 is the
    // length of the text, and stoul skips the line breaks after it and stops at the space behind
    // the first number.
    const size_t started = output.rfind("Starting kernel ...");
    ASSERT_NE(started, output.npos) << output;
    EXPECT_GE(std::stoul(output.substr(started + 19), nullptr, 16), 0x84800000u) << output;
  }
}

// The kernel has to move, since firmware or other processors may write to the reserved memory while the system runs.
// Its file overlaps that memory, too, and must still be copied intact.
struct KernelOnReservedMemory : KernelThatClearsMemory {
  void expect_leaving(const std::string &command, uint32_t size = 40 * kMiB) {
    put_little_endian(image, 16, size);
    // The file fills 8f800000 to 90000000, so it includes the reserved page at 8fa00000 and not
    // just the memory claimed by its header.
    image.resize(8 * kMiB, 'k');
    session.write_memory(kKernel, image);
    // The kernel is stored both plainly and in a legacy image, so that the command alone decides
    // which one is used.
    session.write_memory(kElsewhere, legacy_kernel(image, 0, kKernel));
    session.run_ok("fdt addr 95800000; fdt resize; fdt rsvmem add 8fa00000 1000");
    start(command);
    // The check uses the size from the header, which is at least that of the file: the whole
    // memory the kernel claims must be outside the reservation.
    EXPECT_TRUE(entry.address + size <= 0x8fa00000 || entry.address > 0x8fa00000) << entry.address;
    expect_memory(entry.address, image, "kernel");
  }
};
TEST_F(KernelOnReservedMemory, IsMoved) { expect_leaving("booti 8f800000 - 95800000"); }
TEST_F(KernelOnReservedMemory, IsMovedIfItWasInALegacyImage) { expect_leaving("bootm a0000000 - 95800000"); }
TEST_F(KernelOnReservedMemory, IsMovedOutsideATooSmallBootmWindow) {
  // 200 MiB don't fit into the window of 256 MiB: from 84800000 to the reservation at 8fa00000,
  // there are 178 MiB. The tree is moved to b0000000 so that it doesn't divide the memory above
  // the window.
  expect_leaving("setenv bootm_size 10000000; fdt move 95800000 b0000000 4000; booti 8f800000 - b0000000", 200 * kMiB);
}
// Old kernels only run at the start of RAM, even if that is reserved.
TEST_F(KernelOnReservedMemory, StaysIfItMustRunAtTheStartOfRam) {
  // Without bit 3 in the flags, the kernel asks to be near the start of RAM. The reservation at
  // 80008000 would be inside it.
  put_little_endian(image, 24, 0);
  session.run_ok("fdt addr 95800000; fdt resize; fdt rsvmem add 80008000 1000");
  session.write_memory(kElsewhere, android_image(image));
  start("bootm a0000000 - 95800000");
  expect_proper_entry(kRam);
}

// A compressed kernel may run where it was unpacked, so unpacking must avoid reserved memory, too. In the last case,
// the loader chooses the address, because kernel_comp_addr_r isn't in RAM.
TEST_F(KernelThatClearsMemory, AvoidsMemoryReservedByTheDeviceTree) {
  // The memory from 96000000 to bf000000 is reserved below, which leaves the area between the
  // secure firmware and 96000000. In the second case, the kernel would reach from 80200000 to
  // 82a00000 if it stayed, past the 32 MiB that are free there.
  put_little_endian(image, 16, 40 * kMiB);
  const struct {
    std::string file;
    const char *command;
  } cases[] = {
      {legacy_kernel(image, 0, kRam), "bootm 8f800000 - 95800000"},
      {image, "cp.b 8f800000 80200000 10000; booti 80200000 - 95800000"},
      {through("gzip -c", image),
       "cp.b 8f800000 80200000 10000; setenv kernel_comp_addr_r 44000000; "
       "booti 80200000 - 95800000"},
  };
  for (auto &[file, command] : cases) {
    Session fresh = Session::booted();
    fresh.write_memory(kKernel, file);
    fresh.write_memory(kTree, tree());
    fresh.run_ok("fdt addr 95800000; fdt resize; fdt rsvmem add 96000000 29000000");
    fresh.type(std::string(command) + "\r");
    EXPECT_EQ(fresh.run_to_end(), Session::End::kPowerOff) << fresh.transcript();
    const std::string &output = fresh.transcript();
    const size_t started = output.rfind("Starting kernel ...");
    ASSERT_NE(started, output.npos) << output;
    const uint64_t address = std::stoul(output.substr(started + 19), nullptr, 16);
    EXPECT_GE(address, 0x84800000u) << output;
    // The end of the claimed 40 MiB counts, not that of the small file. It may touch the
    // reservation, but not enter it.
    EXPECT_LE(address + 40 * kMiB, 0x96000000u) << output;
  }
}

// Ten digits for each of two places give 100 regions, and twelve give 144, which is more than the
// 128 entries of the list. The regions are 1 MiB apart, from 90080000 on, so that neighbors can't
// be merged into one entry.
TEST_F(Boot, TreesReserveUpToAHundredSeparateRegions) {
  Session other = Session::booted();
  auto prepare = [](Session &board, const std::string &digits) {
    board.write_memory(kKernel, kernel());
    board.write_memory(kTree, tree());
    // The tree is resized before each new reservation, since the space added once wouldn't last
    // for a hundred of them.
    board.run_ok("fdt addr 95800000; for i in " + digits + "; do for j in " + digits +
                 "; do fdt resize; fdt rsvmem add 9${i}${j}80000 1000; done; done");
  };
  prepare(session, "0 1 2 3 4 5 6 7 8 9");
  start("booti 8f800000 95c00000:48000 95800000");
  expect_ramdisk(handed_over_tree(), ramdisk());
  prepare(other, "0 1 2 3 4 5 6 7 8 9 a b");
  other.type("booti 8f800000 95c00000:48000 95800000\r");
  other.expect("The list of reserved memory regions is full (128 entries)\r\n");
}

// The kernel's memory overlaps a reserved region. A kernel that can't run elsewhere gets the rest of that memory.
struct KernelOverlappingReservedMemory : Boot {
  // The region from 80800000 to 80900000 is in the board's own tree. It lies inside the 24 MiB
  // that the kernel claims from the start of RAM.
  KernelOverlappingReservedMemory()
      : Boot{{.tree =
                  board_tree_with("reserved-memory { a@80800000 { reg = <0 0x80800000 0 0x100000>; no-map; }; };")}} {}
  void start_at_beginning(uint32_t flags) {
    std::string image = kernel();
    put_little_endian(image, 16, 24 * kMiB);
    // Bit 3 of the flags says that the kernel may run anywhere in RAM. With 0, it has to stay near
    // the start.
    put_little_endian(image, 24, flags);
    session.write_memory(kRam, image);
    // Both limits are the end of the kernel's memory, 80000000 + 24 MiB = 81800000. Everything
    // below them belongs to the kernel, so a file placed by the limits alone would be overwritten.
    session.run_ok("setenv initrd_high 81800000; setenv fdt_high 81800000");
    start("booti 80000000 95c00000:48000 95800000");
  }
};

TEST_F(KernelOverlappingReservedMemory, IsMovedIfItCanRunElsewhere) {
  start_at_beginning(1 << 3);
  // The kernel must be past the end of the reserved region, not just off its old place.
  EXPECT_GT(entry.address, 0x80900000u);
  expect_proper_entry(entry.address);
}

TEST_F(KernelOverlappingReservedMemory, KeepsItsOtherMemoryIfItCannotMove) {
  start_at_beginning(0);
  expect_proper_entry(kRam);
  EXPECT_GE(entry.x0, kRam + 24 * kMiB);
  EXPECT_GE(tree_number(handed_over_tree(), "linux,initrd-start"), kRam + 24 * kMiB);
}

struct BootFromFlash : Boot {
  BootFromFlash() : Boot{{.hyperflash = true}} {}
  // Writes straight into the content of the flash chip, without erase or program commands. The
  // offset counts from the start of the chip, which the processor sees at 60000000.
  void put(uint64_t offset, const std::string &bytes) {
    session.board().octal1.hyperflash()->image().write(offset, std::as_bytes(std::span(bytes)));
  }
};

// Flash memory is read like RAM, but files for the kernel are copied to RAM, even if the settings say to leave them in
// place.
TEST_F(BootFromFlash, ImagesAreReadInPlaceAndFilesCopiedToRam) {
  put(0x800000, several_file_kernel());
  session.run_ok("setenv fdt_high ffffffffffffffff; setenv initrd_high ffffffffffffffff; iminfo 60800000");
  start("bootm 60800000");
  expect_proper_entry(kElsewhere);
  expect_ramdisk(handed_over_tree(), ramdisk());
  // RAM starts at this address, and the flash memory is below it. With the settings above, the
  // tree would otherwise be handed over from its place in flash.
  EXPECT_GE(entry.x0, 0x80000000u);
}

// The kernel's header gives a larger size than that of the file, which ends where the flash memory ends: the loader
// must not read past it. Most decompressors make unaligned accesses, which must work in flash memory, too.
struct KernelInFlash : BootFromFlash, testing::WithParamInterface<const char *> {
  void start_at_end(const std::string &file) {
    // The last byte of the file is the last byte of the 64 MiB. A file of 0x10003 bytes starts at
    // offset 3fefffd, so its address 63fefffd isn't aligned either.
    const uint64_t offset = 64 * kMiB - file.size();
    put(offset, file);
    char command[60];
    std::snprintf(command, sizeof command, "booti %llx 95c00000:48000 95800000", 0x60000000ull + offset);
    start(command);
  }
  // The comparison needs a string_view, since comparing two `const char *` would compare the
  // pointers.
  bool is_packed() const { return std::string_view{GetParam()} != "cat"; }
  static constexpr uint32_t kUnpacked = 0x89800000;
};
INSTANTIATE_TEST_SUITE_P(, KernelInFlash,
                         testing::Values("cat", "gzip -c", "lz4 -q -c -B4", "lzop -c", "xz --format=lzma -c"));

TEST_P(KernelInFlash, RunsInRam) {
  // The three extra bytes change the length of the file, and with it the alignment of its start.
  start_at_end(through(GetParam(), kernel() + std::string(3, 'x')));
  // A packed kernel stays where it was unpacked. A plain one is copied from flash memory to the
  // start of RAM.
  expect_proper_entry(is_packed() ? kUnpacked : kRam);
}

// Only 32 MiB are free below the secure firmware.
TEST_P(KernelInFlash, MayBeLarge) {
  std::string large = kernel();
  put_little_endian(large, 16, 40 * kMiB);
  start_at_end(through(GetParam(), large));
  if (is_packed()) return expect_proper_entry(kUnpacked);
  EXPECT_GT(entry.address, 0x84000000u);
  // Rounds the address down to a multiple of 2 MiB and requires the same address again. An entry
  // at 84900000 would fail, because it is rounded to 84800000.
  expect_proper_entry(entry.address / (2 * kMiB) * (2 * kMiB));
}

TEST_F(BootFromFlash, DeviceTreesNeedOnlyFourByteAlignment) {
  const std::string with_reservation = through(
      "dtc -q -I dts -O dtb",
      "/dts-v1/; /memreserve/ 0x90000000 0x1000; / "
      "{ description = \"\"; timestamp = <1>; images { s { type = \"script\"; data = \"echo from a FIT\"; }; }; };");
  // The first offset is a multiple of 8, and the other two are multiples of 4 only. Reservations
  // are pairs of 64-bit numbers, so reading them directly would be an unaligned access there.
  for (uint64_t offset : {0x800000u, 0x800004u, 0x80000cu}) {
    put(offset, with_reservation);
    char command[80];
    std::snprintf(command, sizeof command, "fdt addr %lx; fdt rsvmem print; source %lx:s", 0x60000000 + offset,
                  0x60000000 + offset);
    const std::string output = session.run_ok(command);
    EXPECT_NE(output.find("0000000090000000"), std::string::npos) << output;
    EXPECT_NE(output.find("\nfrom a FIT\n"), std::string::npos) << output;
  }
  // The flash memory still accepts commands between reads.
  session.run_ok("erase 60800000 +40000; cp.b 95800001 60800003 100; cmp.b 95800001 60800003 100");
}

TEST_F(BootFromFlash, ScriptsAndTreesAreReadButNotChanged) {
  put(0x800000, LegacyImage{.type = 6}.with(several_files({"echo from flash\n"})));
  EXPECT_EQ(session.run_ok("source 60800000"), "## Executing script at 60800000\nfrom flash\n");
  put(0x900000, tree());
  session.run_ok("fdt addr -q 60900000; fdt addr 60900000");
  EXPECT_EQ(session.run_ok("fdt print / model"), "model = \"a board for tests\"\n");
  // Each of these would write to the tree. The last one does so because a size given to "fdt addr"
  // is stored in the tree's header.
  for (const char *command : {"fdt set / model x", "fdt rsvmem add 0 1", "fdt addr 60900000 4000"})
    EXPECT_NE(session.run_command(command).find("is in flash memory"), std::string::npos) << command;
  // The command also makes the copy in RAM the current tree, so the change that was refused above
  // now works.
  session.run_ok("fdt move 60900000 90000000 4000; fdt set / model x");
}

TEST_F(Boot, TheRamdiskDoesNotOverwriteTheDeviceTree) {
  std::string large(12 * kMiB, '\xa5');
  session.write_memory(kRamdisk, large);
  // At its usual place, the ramdisk of 12 MiB would fill 8f400000 to 90000000. The tree lies in
  // that range, and so does kKernel, which is why the kernel is elsewhere.
  session.write_memory(0x8fe00000, tree());
  session.write_memory(kElsewhere, kernel());
  start("booti a0000000 95c00000:c00000 8fe00000");
  expect_proper_entry(kElsewhere);
  std::string source = handed_over_tree();
  EXPECT_NE(source.find("a board for tests"), std::string::npos);
  expect_ramdisk(source, large);
}

TEST_F(Boot, ALargeCompressedKernelStarts) {
  std::string large = kernel();
  // The zeros compress to a small file, so the test needs little space at kKernel, while unpacking
  // still has to write 150 MiB from a0000000 on.
  large.resize(150 * kMiB);
  session.write_memory(kKernel, legacy_kernel(through("gzip -1 -c", large), 1));
  start(kBoot);
  expect_proper_entry(kElsewhere);
}

// Scripts often give a size larger than the ramdisk, and load something else into the rest.
struct OversizedRamdisk {
  const char *name, *preparation, *command;
  std::string (*image)() = kernel;
};
std::string kernel_that_moves() {
  std::string image = kernel();
  put_little_endian(image, 24, 0);  // must run at the start of RAM
  return image;
}
// The size 2000000 is 32 MiB. From 95000000, it reaches past the tree, from 8f000000 past the
// kernel's file, and from 9f000000 past a0000000, where the legacy kernel is loaded. The actual
// ramdisk has 0x48000 bytes at the start of the range and overlaps none of them.
const OversizedRamdisk oversized_ramdisks[] = {
    {"CoversTheTree", "", "booti 8f800000 95000000:2000000 95800000"},
    {"CoversTheTreeWithBootm", "", "bootm 8f800000 95000000:2000000 95800000", [] { return legacy_kernel(); }},
    {"CoversTheKernel", "", "booti 8f800000 8f000000:2000000 95800000"},
    {"CoversACompressedKernel", "", "booti 8f800000 8f000000:2000000 95800000", packed_kernel},
    {"CoversAKernelThatMoves", "", "booti 8f800000 8f000000:2000000 95800000", kernel_that_moves},
    {"CoversTheKernelsLoadAddress", "", "bootm 8f800000 9f000000:2000000 95800000", [] { return legacy_kernel(); }},
    {"InsideTheTreesFreeSpace", "fdt addr 95800000; fdt resize 100000", "booti 8f800000 95880000:48000 95800000"},
    {"CoversTheTreeAndStaysInPlace", "setenv initrd_high ffffffffffffffff; setenv fdt_high ffffffffffffffff",
     "booti 8f800000 95000000:2000000 95800000"},
};
class RamdiskWithTooLargeSize : public Boot, public testing::WithParamInterface<OversizedRamdisk> {};
INSTANTIATE_TEST_SUITE_P(Board, RamdiskWithTooLargeSize, testing::ValuesIn(oversized_ramdisks),
                         [](auto &info) { return info.param.name; });

TEST_P(RamdiskWithTooLargeSize, IsPassedToTheKernelIntact) {
  session.write_memory(kKernel, GetParam().image());
  // "true" gives the board a command to run when the preparation is empty.
  session.run_ok(std::string("true; ") + GetParam().preparation);
  const std::string command = GetParam().command;
  // The ramdisk's address starts at character 15, behind "booti 8f800000 " or the equally long
  // "bootm" form. stoul stops at the colon before the size. Commands in the table must keep this
  // layout.
  session.write_memory(std::stoul(command.substr(15), nullptr, 16), ramdisk());
  start(command);
  const std::string source = handed_over_tree();
  EXPECT_NE(source.find("a board for tests"), std::string::npos);
  // The end property isn't checked, because it follows the size in the command. What counts is
  // that the real content arrives.
  expect_memory(tree_number(source, "linux,initrd-start"), ramdisk(), "ramdisk");
}

TEST_F(Boot, TheRamdiskAvoidsReservedMemory) {
  session.write_memory(kElsewhere, kernel());
  // The reservation covers 8f000000 to 90000000, the highest part of the early memory and the
  // usual place of the ramdisk. It also includes kKernel, so the kernel starts from a0000000.
  session.run_ok("fdt addr 95800000; fdt resize; fdt rsvmem add 8f000000 1000000");
  start("booti a0000000 95c00000:48000 95800000");
  const std::string source = handed_over_tree();
  expect_ramdisk(source, ramdisk());
  EXPECT_LT(tree_number(source, "linux,initrd-start"), 0x8f000000u);
}

// An Image may require the start of RAM, where only the memory below the secure firmware is free.
TEST_F(Boot, AKernelMovesToTheStartOfRamIfItFits) {
  std::string image = kernel();
  put_little_endian(image, 24, 0);
  put_little_endian(image, 8, 0x80000);
  std::string large = image;
  // At 80080000, 32 MiB would end at 82080000. The free memory ends 32 MiB above the start of RAM,
  // so the offset of 0x80000 is just what is too much.
  put_little_endian(large, 16, 32 * kMiB);
  session.write_memory(kKernel, large);
  EXPECT_TRUE(session.run_command("booti 8f800000 - 95800000")
                  .ends_with("Moving Image from 0x8f800000 to 0x80080000, end=82080000\n"
                             "ERROR: not enough free memory for the Image at 0x80080000\n"));
  // The refusal left the board at its prompt, so the kernel with its original small size can be
  // tried in the same session.
  session.write_memory(kKernel, image);
  start("booti 8f800000 - 95800000");
  expect_proper_entry(0x80080000);
}

// The message is searched for anywhere in the output, so it may be the beginning of a longer line
// whose end varies.
struct Refusal {
  const char *name;
  std::string (*image)();  // written to kKernel
  const char *command, *message;
};

// Flips one bit and leaves the checksums as they are. An offset past the end throws an exception
// instead of changing nothing.
std::string damaged(std::string image, size_t offset) {
  image.at(offset) ^= 0x10;
  return image;
}
std::string altered(LegacyImage image) { return image.with(kernel()); }
std::string image_with(size_t offset, uint32_t value) {
  std::string image = kernel();
  put_little_endian(image, offset, value);
  return image;
}

// A legacy header has 64 bytes, so damage at byte 40 hits the header and at byte 100 the data.
// Setting byte 20 of an Image changes the upper half of its 64-bit size: 0x10000 becomes
// 0x100010000, and the end 0x18f810000. The messages contain addresses that result from the size
// of the kernel.
const Refusal refusals[] = {
    {"HeaderCrc", [] { return damaged(legacy_kernel(), 40); }, kBoot,
     "Bad Header Checksum\nERROR: can't get kernel image!\n"},
    {"DataCrc", [] { return damaged(legacy_kernel(), 100); }, kBoot,
     "   Verifying Checksum ... Bad Data CRC\nERROR: can't get kernel image!\n"},
    {"Architecture", [] { return altered({.arch = 3}); }, kBoot, "Unsupported Architecture 0x3\n"},
    {"Type", [] { return altered({.type = 3}); }, kBoot,
     "Wrong Image Type for bootm command\nERROR: can't get kernel image!\n"},
    {"Format", [] { return std::string(100, 'x'); }, kBoot,
     "Wrong Image Format for bootm command\nERROR: can't get kernel image!\n"},
    {"System", [] { return altered({.os = 22, .load = kElsewhere}); }, kBoot,
     "ERROR: booting os 'Enea OSE' (22) is not supported\n"},
    {"UnknownSystem", [] { return altered({.os = 0x50, .load = kElsewhere}); }, kBoot,
     "ERROR: booting os 'Unknown OS' (80) is not supported\n"},
    {"PayloadSizeTooLarge",
     [] {
       std::string image = legacy_kernel();
       put_big_endian(image, 12, 0xfffffff0);
       // The checksum of the header has to match again. Otherwise the image would be rejected for
       // it, before the size at byte 12 is used.
       seal_legacy_header(image);
       return image;
     },
     kBoot, "Bad Data CRC\n"},
    {"AndroidWithoutVendorImage", [] { return AndroidImage{.version = 3, .kernel = kernel()}.bytes(); }, kBoot,
     "For boot header v3+ vendor boot image has to be provided\nERROR: can't get kernel image!\n"},
    {"AndroidWithoutRamdisk", [] { return AndroidImage{.kernel = kernel()}.bytes(); }, "bootm 8f800000",
     "Ramdisk image is corrupt or invalid\n"},
    {"RamdiskFormat", [] { return legacy_kernel(); }, "bootm 8f800000 95c00000 95800000",
     "Wrong Ramdisk Image Format\nRamdisk image is corrupt or invalid\n"},
    {"RamdiskArchitecture", [] { return with_ramdisk_image(legacy_kernel(), 3); }, "bootm 8f800000 8f900000 95800000",
     "No Linux AArch64 Ramdisk Image\n"},
    {"Tree", [] { return legacy_kernel(); }, "bootm 8f800000 - 95c00000",
     "ERROR: Did not find a cmdline Flattened Device Tree\nCould not find a valid device tree\n"},
    {"ImageMagic", [] { return damaged(kernel(), 56); }, "booti 8f800000 - 95800000", "Bad Linux ARM64 Image magic!\n"},
    {"ImageLargerThanMemory", [] { return image_with(20, 1); }, "booti 8f800000 95c00000:48000 95800000",
     "ERROR: RD image overlaps OS image (OS=0x8f800000..0x18f810000)\n"},
    {"ImageOffset",
     [] {
       // The kernel has to move to 80000000 + 100000. The ramdisk at 80100010 overlaps that
       // target, not the place where the kernel is now.
       std::string image = image_with(8, 0x100000);
       put_little_endian(image, 24, 0);
       return image;
     },
     "booti 8f800000 80100010:10 95800000", "ERROR: RD image overlaps OS image (OS=0x80100000..0x80110000)\n"},
    {"ImageOffsetPastMemory",
     [] {
       // The offset of 1 GiB is as large as RAM, so the target is the first address behind it,
       // c0000000.
       std::string image = image_with(8, 0x40000000);
       put_little_endian(image, 24, 0);
       return image;
     },
     "booti 8f800000 - 95800000", "ERROR: not enough free memory for the Image at 0xc0000000\n"},
    // Kernels that run only at their load address. Others start elsewhere.
    {"LoadAddressInTheRunningLoader", [] { return legacy_kernel(image_with(24, 0), 0, 0xbf800000); }, kBoot,
     "ERROR: not enough free memory for the Image at 0xbf800000\n"},
    {"LoadAddressWithoutMemory", [] { return legacy_kernel(image_with(24, 0), 0, 0x50000000); }, kBoot,
     "ERROR: not enough free memory for the Image at 0x50000000\n"},
    {"LoadAddressOfRegisters", [] { return legacy_kernel(image_with(24, 0), 0, 0x0a000000); }, kBoot,
     "ERROR: not enough free memory for the Image at 0xa000000\n"},
    {"TreeInPeripherals", [] { return kernel(); }, "booti 8f800000 - 12345678",
     "ERROR: Did not find a cmdline Flattened Device Tree\nCould not find a valid device tree\n"},
    {"TreeWithEndlessReservations", [] { return kernel(); },
     // Moves the memory reservation map, and fills everything from there on, so that the map has no end.
     "mw.b 95800013 80; mw.b 95800080 ff 1000; booti 8f800000 - 95800000",
     "ERROR: image is not a fdt - must RESET the board to recover.\nCould not find a valid device tree\n"},
    {"CompressedImageWithoutUnpackAddress", [] { return through("gzip -c", kernel()); },
     "setenv kernel_comp_addr_r; booti 8f800000 - 95800000",
     "kernel_comp_addr_r or kernel_comp_size is not provided!\n"},
    {"CompressedImageDamaged", [] { return packed_kernel().replace(10, 100, 100, '\xff'); }, kUsual,
     "ERROR: the Image at 0x8f800000 is damaged, or there is not enough free memory to decompress it\n"},
    {"TreeOverRamdisk", kernel, "booti 8f800000 95800010:48000 95800000",
     "ERROR: RD image overlaps FDT image (FDT=0x95800000..0x95800"},
    {"TreeOverKernelThatMoves", [] { return std::string(kMiB, '\0') + image_with(16, 8 * kMiB); },
     "cp.b 95800000 90000000 4000; booti 8f900000 - 90000000",
     "ERROR: FDT image overlaps OS image (OS=0x8f900000..0x90100000)\n"},
    {"KernelUnpackedOverTree", [] { return legacy_kernel(through("gzip -c", kernel_that_moves()), 1, 0x95800000); },
     kBoot, "ERROR: FDT image overlaps OS image (OS=0x95800000..0x95"},
    {"TreeLoadedOverTheLoader",
     [] {
       std::string image = kernel();
       // Puts the tree's image at 8f900000, the address in the command. Its header has a load
       // address, to which the tree would be copied before the boot.
       image.resize(kMiB);
       return image + LegacyImage{.type = 8, .load = 0xbf800000}.with(tree());
     },
     "booti 8f800000 - 8f900000", "ERROR: fdt load address is reserved"},
    {"TreeLoadedOverTheKernel",
     [] {
       std::string image = kernel();
       image.resize(kMiB);
       // The target is 64 bytes into the kernel, so copying the tree there would destroy the
       // kernel's code.
       return image + LegacyImage{.type = 8, .load = kKernel + 64}.with(tree());
     },
     "booti 8f800000 - 8f900000", "ERROR: fdt load address is reserved"},
    {"NoSpaceBelowTheLimit", [] { return kernel(); },
     "setenv bootm_mapsize 100000; booti 8f800000 95c00000:200000 95800000", "ramdisk - allocation error\n"},
};

class BootErrors : public Boot, public testing::WithParamInterface<Refusal> {};
INSTANTIATE_TEST_SUITE_P(Board, BootErrors, testing::ValuesIn(refusals), [](auto &info) { return info.param.name; });

TEST_P(BootErrors, PrintAMessage) {
  session.write_memory(kKernel, GetParam().image());
  std::string output = session.run_command(GetParam().command);
  EXPECT_NE(output.find(GetParam().message), std::string::npos) << output;
  // An error before anything is overwritten must leave a working prompt, without a reset in
  // between.
  EXPECT_EQ(session.run_command("echo alive"), "alive\n");
  EXPECT_EQ(session.resets(), 0u);
}

// Loading an OS may overwrite anything. If it fails, the board resets instead of returning to the prompt.
TEST_F(Boot, ResetsWhenTheKernelCannotBeLoaded) {
  // The repeated bytes make the unpacked data much longer than the kernel. Half of the packed file
  // ends in the middle of the data, so the error appears after unpacking has begun.
  std::string packed = through("gzip -c", kernel() + std::string(300000, 'x'));
  const struct {
    std::string image;
    const char *message;
  } cases[] = {
      {legacy_kernel(packed.substr(0, packed.size() / 2), 1), "gzip compressed: uncompress error -1\n"},
      {fit_image("kernel", kKernel, "runs only at its load address"),
       "ERROR: new format image overwritten - must RESET the board to recover\n"},
  };
  for (auto &[image, message] : cases) {
    Session fresh = Session::booted();
    fresh.write_memory(kKernel, image);
    fresh.write_memory(kTree, tree());
    size_t before = fresh.transcript().size();
    fresh.type("bootm 8f800000 - 95800000\r");
    EXPECT_EQ(fresh.run_to_end(), Session::End::kReset);
    std::string output = fresh.transcript().substr(before);
    std::erase(output, '\r');
    EXPECT_NE(output.find(message), std::string::npos) << output;
  }
}

// Without the loader's changes, the tree lacks the size of the memory and the kernel's command line.
TEST_F(Boot, ResetsWhenTheTreeCannotBeCompleted) {
  // The claimed size is 1 MiB, exactly the window set by bootm_mapsize, so no byte of it remains
  // for the tree.
  session.write_memory(kRam, image_with(16, kMiB));  // fills the memory where the tree may go
  session.type("setenv bootm_mapsize 100000; booti 80000000 - 95800000\r");
  EXPECT_EQ(session.run_to_end(), Session::End::kReset);
  EXPECT_NE(session.transcript().find("FDT creation failed!"), std::string::npos) << session.transcript();
}

TEST_F(Boot, GoReturnsWhatTheProgramReturns) {
  const uint32_t program[] = {0xd28000a0, 0xd65f03c0};  // returns 5
  session.write_memory(kKernel, std::as_bytes(std::span(program)));
  EXPECT_EQ(session.run_command("go 8f800000"),
            "## Starting application at 0x8F800000 ...\n## Application terminated, rc = 0x5\n");
  // The shell's status only tells success from failure: a return value of 5 becomes 1.
  EXPECT_EQ(session.run_command("echo $?"), "1\n");
  // Replaces the first instruction. If the processor still ran the old one from its instruction
  // cache, the program would return 5 again.
  session.run_ok("mw 8f800000 d2800000; go 8f800000");  // another program at the same address
}

TEST_F(Boot, ScriptsRunFromImages) {
  const std::string script = "\xef\xbb\xbfsetenv two 2\necho one\necho ${two}\n";  // with a byte order mark
  session.write_memory(kScript, LegacyImage{.type = 6}.with(several_files({script})));
  EXPECT_EQ(session.run_ok("source 95900000"), "## Executing script at 95900000\none\n2\n");
  // The header has 64 bytes, and the list of sizes takes 8: one size and the zero that ends the
  // list. The script starts at byte 72, so byte 75 is inside its text.
  session.write_memory(kScript, damaged(LegacyImage{.type = 6}.with(several_files({"echo one\n"})), 75));
  EXPECT_EQ(session.run_command("source 95900000"), "## Executing script at 95900000\nBad data crc\n");
  // Four zero bytes are a list of sizes that ends at once, so the image holds no script.
  session.write_memory(kScript, LegacyImage{.type = 6}.with(std::string(4, '\0')));
  EXPECT_EQ(session.run_command("source 95900000"), "## Executing script at 95900000\nEmpty Script\n");
  session.write_memory(kScript, legacy_kernel());
  EXPECT_EQ(session.run_command("source 95900000"), "## Executing script at 95900000\nBad image type\n");
  EXPECT_EQ(session.run_command("source 95c00000"),
            "## Executing script at 95c00000\nWrong image format for \"source\" command\n");
}

TEST_F(Boot, PartsOfImagesAreListedAndExtracted) {
  // The sizes test the padding: files in an image start at multiples of 4. The list takes 16
  // bytes, the first file 5 and 3 of padding, the second 8, and the third 70000, which gives the
  // 70032 bytes below.
  const std::vector<std::string> files = {"first", "second!!", std::string(70000, 't')};
  // The name has 40 characters, but the header has space for 32, and the listing shows that many.
  LegacyImage several{.type = 4, .load = 0x1000, .entry = 0x2000, .name = std::string(40, 'n')};
  session.write_memory(kKernel, several.with(several_files(files)));
  const std::string header =
      "   Image Name:   nnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnn\n"
      "   Created:      2001-09-09   1:46:40 UTC\n"
      "   Image Type:   AArch64 Linux Multi-File Image (uncompressed)\n"
      "   Data Size:    70032 Bytes = 68.4 KiB\n"
      "   Load Address: 00001000\n"
      "   Entry Point:  00002000\n"
      "   Contents:\n"
      "      Image 0: 5 Bytes = 5 Bytes\n"
      "      Image 1: 8 Bytes = 8 Bytes\n"
      "      Image 2: 70000 Bytes = 68.4 KiB\n";
  EXPECT_EQ(session.run_command("iminfo 8f800000 95c00000"),
            "\n## Checking Image at 8f800000 ...\n   Legacy image found\n" + header +
                "   Verifying Checksum ... OK\n\n## Checking Image at 95c00000 ...\nUnknown image format!\n");
  // The first address was fine, but one unknown image is enough to make the whole command fail.
  EXPECT_EQ(session.run_command("echo $?"), "1\n");

  EXPECT_EQ(session.run_ok("imxtract 8f800000 2"),
            "## Copying part 2 from legacy image at 8f800000 ...\n   Verifying Checksum ... OK\n");
  // The part is used in place: 64 bytes of header, 16 of sizes and 16 for the first two files make
  // 0x60. The size 70000 is 0x11170.
  EXPECT_EQ(session.run_command("printenv fileaddr filesize"), "fileaddr=8f800060\nfilesize=11170\n");
  session.run_ok("imxtract 8f800000 2 a0000000");
  expect_memory(0xa0000000, files[2], "extracted part");
  EXPECT_NE(session.run_command("imxtract 8f800000 2 bf800000").find("There is no free memory"), std::string::npos);
  EXPECT_NE(session.run_command("imxtract 8f800000 3").find("Bad Image Part\n"), std::string::npos);

  several.compression = 1;
  session.write_memory(kKernel, several.with(several_files({through("gzip -c", files[2])})));
  EXPECT_NE(session.run_command("imxtract 8f800000 0")
                .find("Must specify load address for imxtract command with compressed image\n"),
            std::string::npos);
  EXPECT_NE(session.run_ok("imxtract 8f800000 0 a1000000").find("   Uncompressing part 0 ... OK\n"), std::string::npos);
  expect_memory(0xa1000000, files[2], "unpacked part");
  // The target may overlap the image.
  session.run_ok("imxtract 8f800000 0 8f800040");
  expect_memory(0x8f800040, files[2], "unpacked part");
}

TEST_F(Boot, AndroidDeviceTreeTablesAreShownAndSearched) {
  EXPECT_EQ(session.run_command("adtimg dump"), "Error: Please, call 'adtimg addr <addr>'. Aborting!\n");
  session.write_memory(kKernel, tree_table({tree(), tree()}));
  session.run_ok("adtimg addr 8f800000");
  EXPECT_NE(session.run_ok("adtimg dump").find("     (FDT)compatible = (unknown)\n"), std::string::npos);
  // The cases run in order in one session, and the last one succeeds without output. It stores its
  // results in the variables "where" and "size", and the check below reads the former.
  const struct {
    const char *arguments, *output;
  } cases[] = {
      {"", "Error: No arguments passed to 'get'\n"},
      {" dx", "Error: Wrong argument 'dx'\n"},
      {" dt", "Error: No options passed to 'dt'\n"},
      {" dt --id=1", "Error: Option '--id=1' not supported\n"},
      {" dt --index", "Error: Option '--index' not followed by '='\n"},
      {" dt --index=", "Error: Option '--index=' not followed by value\n"},
      {" dt --index=1x", "Error: Wrong integer value '--index=1x'\n"},
      {" dt --index=2", "Error: index >= dt_entry_count (2 >= 2)\n"},
      {" dt --index=0 a b c", "Error: Unexpected argument 'c'\n"},
      {" dt --index=0x0 where size", ""},
  };
  for (auto &[arguments, output] : cases) EXPECT_EQ(session.run_command(std::string("adtimg get") + arguments), output);
  // The first tree follows the table's header and two entries, with 32 bytes each: 3 * 32 = 0x60.
  EXPECT_EQ(session.run_command("printenv where"), "where=8f800060\n");
}

}  // namespace

}  // namespace tarn
