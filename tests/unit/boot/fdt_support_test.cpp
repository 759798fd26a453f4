#include "devicetree/fdt_support.h"

#include <gtest/gtest.h>
#include <libfdt.h>

#include "arch/global_data.h"
#include "boot/bootm.h"
#include "boot/fit/fit.h"
#include "boot/fit/image_signature.h"
#include "boot/image.h"
#include "common/hash/checksum.h"
#include "device_tree.h"
#include "devicetree/ofnode.h"
#include "env/env.h"
#include "platform.h"
#include "shell/cli.h"

namespace tarn {

// Fake versions of the device tree fix-ups that other parts of the loader provide.
int ft_system_setup(void *, bd_info *) { return 0; }
int ft_board_setup(void *blob, bd_info *) { return fdt_setprop_u32(blob, 0, "board", 1); }
int arch_fixup_fdt(void *blob) { return fdt_fixup_memory(blob, 0x80000000, 0x10000000); }

namespace {

class FdtSupport : public testing::Test {
 protected:
  FdtSupport() : old_{*gd} {
    hdestroy_r(&env_htab);
    (void)hcreate_r(64, &env_htab);
    gd->flags |= GD_FLG_ENV_READY | GD_FLG_RELOC;
    gd->of_root = nullptr;
    working_fdt = nullptr;
  }
  ~FdtSupport() override {
    hdestroy_r(&env_htab);
    *gd = old_;
    working_fdt = nullptr;
  }
  // Copies a tree into memory, followed by free space for changes.
  void *load(const std::string &body, size_t offset = 0) {
    auto blob = compile_tree(body, 4096);
    void *place = memory_ + offset;
    memcpy(place, blob.data(), blob.size() * 8);
    return place;
  }
  void load_control_tree(const std::string &body) {
    gd->fdt_blob = load(body, 0x20000);
    oftree_reset();
  }
  std::string run(const std::string &command) {
    console_output.clear();
    result_ = run_command(command.c_str(), 0);
    return console_output;
  }
  static std::string variable(const char *name) {
    const char *value = env_get(name);
    return value ? value : "(unset)";
  }
  static std::string hex(const void *address, const char *format = "%lx") {
    char text[20];
    std::snprintf(text, sizeof text, format, ulong(address));
    return text;
  }

  alignas(4096) static inline std::byte memory_[0x40000];
  global_data old_;
  int result_ = 0;
};

std::string text_at(const void *fdt, const char *path, const char *name) {
  int length;
  auto *value = static_cast<const char *>(fdt_getprop(fdt, fdt_path_offset(fdt, path), name, &length));
  return value ? std::string(value, size_t(length)) : "(none)";
}

TEST_F(FdtSupport, PreparesTheTreeOfTheOperatingSystem) {
  constexpr char kControl[] = R"(#address-cells = <2>; #size-cells = <2>;
    firmware { optee { compatible = "linaro,optee-tz"; method = "smc"; }; };
    reserved-memory { #address-cells = <2>; #size-cells = <2>; ranges;
      optee@82000000 { reg = <0 0x82000000 0 0x2000000>; }; other@90000000 { reg = <0 0x90000000 0 0x1000>; }; };)";
  load_control_tree(kControl);
  void *source = load(R"(#address-cells = <2>; #size-cells = <2>;
    aliases { ethernet0 = &eth0; ethernet1 = &eth1; ethernetx = &eth1; };
    eth0: a-node-far-ahead@0 { mac-address = [00]; }; eth1: eth@1 {};)");
  env_set("bootargs", "console=ttyVX0");
  env_set("serial#", "42");
  env_set("ethaddr", "02:00:00:aa:bb:cc");

  lmb lmb;
  lmb_init(&lmb);
  (void)lmb_add(&lmb, ulong(memory_) + 0x8000, 0x10000);
  env_set("fdt_high", "0");
  char *tree = static_cast<char *>(source);
  ulong size = fdt_totalsize(tree), first_size = size;
  ASSERT_EQ(boot_relocate_fdt(&lmb, &tree, &size), 0);
  EXPECT_NE(tree, source);
  EXPECT_EQ(working_fdt, tree);
  EXPECT_EQ(size, first_size + 0x3000);

  bootm_headers images = {};
  images.fit_uname_cfg = "conf-1";
  images.initrd_start = 0x88000000;
  images.initrd_end = 0x88001234;
  ASSERT_EQ(image_setup_libfdt(&images, tree, 0, &lmb), 0);
  EXPECT_EQ(text_at(tree, "/", "serial-number"), std::string("42\0", 3));
  EXPECT_EQ(text_at(tree, "/chosen", "bootargs"), std::string("console=ttyVX0\0", 15));
  EXPECT_EQ(text_at(tree, "/chosen", "q-tarn,bootconf"), std::string("conf-1\0", 7));
  EXPECT_EQ(text_at(tree, "/chosen", "linux,initrd-end"), std::string("\0\0\0\0\x88\0\x12\x34", 8));
  EXPECT_EQ(text_at(tree, "/memory", "reg"), std::string("\0\0\0\0\x80\0\0\0\0\0\0\0\x10\0\0\0", 16));
  EXPECT_EQ(text_at(tree, "/firmware/optee", "method"), std::string("smc\0", 4));
  EXPECT_NE(text_at(tree, "/reserved-memory/optee@82000000", "no-map"), "(none)");
  EXPECT_LT(fdt_path_offset(tree, "/reserved-memory/other@90000000"), 0);
  std::string mac("\x02\0\0\xaa\xbb\xcc", 6);
  EXPECT_EQ(text_at(tree, "/a-node-far-ahead@0", "mac-address"), mac);
  EXPECT_EQ(text_at(tree, "/a-node-far-ahead@0", "local-mac-address"), mac);
  EXPECT_EQ(text_at(tree, "/eth@1", "local-mac-address"), "(none)");
  EXPECT_NE(text_at(tree, "/", "board"), "(none)");

  uint64_t start, length;
  ASSERT_EQ(fdt_num_mem_rsv(tree), 1);
  fdt_get_mem_rsv(tree, 0, &start, &length);
  EXPECT_EQ(start, 0x88000000u);
  EXPECT_EQ(length, 0x1234u);
  EXPECT_EQ((ulong(tree) + fdt_totalsize(tree)) % 4096, 0x80u)
      << "the tree must end at a page boundary, plus space for the ramdisk's entries";
  ASSERT_EQ(lmb.reserved.cnt, 1u);
  EXPECT_EQ(lmb.reserved.region[0].size, fdt_totalsize(tree));

  images.fit_uname_cfg = nullptr;
  EXPECT_EQ(image_setup_libfdt(&images, nullptr, 0, &lmb), 0) << "a boot without a tree";
}

// Half of Linux's trees with a node for OP-TEE don't reserve its memory. Others do, also under other names, or only a
// part.
TEST_F(FdtSupport, ReservesTheMemoryOfOpteeInTreesThatKnowIt) {
  load_control_tree(R"(#address-cells = <2>; #size-cells = <2>;
    firmware { optee { compatible = "linaro,optee-tz"; method = "smc"; }; };
    reserved-memory { #address-cells = <2>; #size-cells = <2>; optee@82000000 { reg = <0 0x82000000 0 0x2000000>; }; };)");
  const std::string firmware = "#address-cells = <2>; #size-cells = <2>; firmware { optee { }; };";
  void *tree = load(firmware);
  ASSERT_EQ(optee_copy_fdt_nodes(tree), 0);
  EXPECT_EQ(text_at(tree, "/reserved-memory/optee@82000000", "no-map"), "");
  EXPECT_EQ(text_at(tree, "/firmware/optee", "method"), "(none)");
  struct {
    const char *reserved, *node;
    std::string rest;
  } cases[] = {
      {"0x80000000 0 0x4000000", "/reserved-memory/optee@82000000", "(none)"},
      {"0x82000000 0 0x1000000", "/reserved-memory/optee@83000000", {"\0\0\0\0\x83\0\0\0\0\0\0\0\1\0\0\0", 16}},
      {"0x83000000 0 0x2000000", "/reserved-memory/optee@82000000", {"\0\0\0\0\x82\0\0\0\0\0\0\0\1\0\0\0", 16}}};
  for (auto &[reserved, node, rest] : cases) {
    tree = load(firmware + "reserved-memory { #address-cells = <2>; #size-cells = <2>; secure { reg = <0 " + reserved +
                ">; }; };");
    ASSERT_EQ(optee_copy_fdt_nodes(tree), 0);
    EXPECT_EQ(text_at(tree, node, "reg"), rest) << reserved;
  }
}

TEST_F(FdtSupport, DescribesMemoryThatIsTooLargeForOneCell) {
  void *tree = load("#address-cells = <1>; #size-cells = <1>;");
  ASSERT_EQ(fdt_fixup_memory(tree, 0x80000000, 4 * GiB), 0);
  EXPECT_EQ(text_at(tree, "/memory", "reg"), std::string("\x80\0\0\0\xff\xe0\0\0", 8)) << "it must not become 0";
}

TEST_F(FdtSupport, RemovesBootPropertiesOfAnEarlierStart) {
  constexpr char kSaved[] = R"(#address-cells = <2>; #size-cells = <2>; chosen {
    linux,initrd-end = <0 0x87001000>; linux,initrd-start = <0 0x87000000>; linux,uefi-mmap-size = <1>;
    linux,uefi-system-table = <0 1>; linux,usable-memory-range = <0 0 0 1>; q-tarn,bootconf = "old";
    kaslr-seed = <1 2>; stdout-path = "serial0"; linux,pci-probe-only = <1>; };)";
  auto names = [](const void *tree) {
    std::string names;
    int property;
    fdt_for_each_property_offset(property, tree, fdt_path_offset(tree, "/chosen")) {
      const char *name;
      fdt_getprop_by_offset(tree, property, &name, nullptr);
      names += std::string(name) + " ";
    }
    return names;
  };
  const std::string rest = "kaslr-seed stdout-path linux,pci-probe-only ";
  load_control_tree("");
  bootm_headers images = {};
  void *tree = load(kSaved);
  ASSERT_EQ(fdt_add_mem_rsv(tree, 0x87000000, 0x1000), 0);
  ASSERT_EQ(image_setup_libfdt(&images, tree, 0, nullptr), 0);
  EXPECT_EQ(names(tree), "q-tarn,version " + rest);
  EXPECT_EQ(fdt_num_mem_rsv(tree), 0);

  // A tree without traces of an earlier start got these properties from its author or an overlay, so they are kept.
  // Those that the user sets are always kept.
  tree = load(R"(#address-cells = <2>; #size-cells = <2>; chosen {
    linux,initrd-start = <0 0x87000000>; linux,initrd-end = <0 0x87001000>; linux,usable-memory-range = <0 0 0 1>; };)");
  ASSERT_EQ(image_setup_libfdt(&images, tree, 0, nullptr), 0);
  EXPECT_EQ(names(tree), "q-tarn,version linux,initrd-start linux,initrd-end linux,usable-memory-range ");

  working_fdt = tree = load(kSaved);
  run("fdt set /chosen linux,usable-memory-range <0 0 0 2>");
  run("fdt chosen 89000000 1000");
  ASSERT_EQ(image_setup_libfdt(&images, tree, 0, nullptr), 0);
  EXPECT_EQ(names(tree), "q-tarn,version linux,initrd-end linux,initrd-start linux,usable-memory-range " + rest);
}

TEST_F(FdtSupport, FindsTheTreeThatTheUserNames) {
  bootm_headers images = {};
  char *tree;
  ulong size;
  auto choose = [&](const void *place) {
    std::string address = hex(place);
    char *arguments[] = {nullptr, nullptr, address.data()};
    char zero[] = "0", dash[] = "-";
    arguments[0] = zero;
    arguments[1] = dash;
    console_output.clear();
    return boot_get_fdt(0, 3, arguments, IH_ARCH_ARM64, &images, &tree, &size);
  };
  auto *image = reinterpret_cast<legacy_img_hdr *>(memory_);
  char *data = reinterpret_cast<char *>(image + 1);
  load("x {};", sizeof *image);
  gd->ram_size = ~0ul;
  size_t length = fdt_totalsize(data);
  auto seal = [&](const void *load_address, int type = IH_TYPE_FLATDT) {
    *image = {.ih_magic = IH_MAGIC, .ih_size = u32(length), .ih_load = u32(ulong(load_address)), .ih_type = u8(type)};
    image->ih_dcrc = crc32(0, data, uint(length));
    image->ih_hcrc = crc32(0, image, sizeof *image);
  };

  EXPECT_EQ(choose(data), 0) << "a tree without an image header";
  EXPECT_EQ(tree, data);
  EXPECT_EQ(size, length);
  for (const void *in_place : {static_cast<void *>(data), static_cast<void *>(image)}) {
    seal(in_place);
    EXPECT_EQ(choose(image), 0);
    EXPECT_EQ(tree, data);
  }
  seal(memory_ + 0x8000);
  EXPECT_EQ(choose(image), 0);
  EXPECT_EQ(ulong(tree), ulong(memory_ + 0x8000));
  EXPECT_EQ(fdt_totalsize(tree), length);
  seal(data + 8);
  EXPECT_EQ(choose(image), 1) << "the tree would overwrite its own image";
  seal(data, IH_TYPE_KERNEL);
  EXPECT_EQ(choose(image), 0);
  EXPECT_EQ(tree, nullptr);
  EXPECT_NE(console_output.find("ERROR: qImage is not a fdt - must RESET the board to recover.\n"), std::string::npos);
  seal(data);
  data[length - 1] ^= 1;
  EXPECT_EQ(choose(image), 0);
  EXPECT_EQ(tree, nullptr) << "damaged";
  EXPECT_EQ(choose(memory_ + 0x3f000), 1) << "no tree at this address";
}

TEST_F(FdtSupport, FdtHighControlsTheRelocation) {
  lmb lmb;
  lmb_init(&lmb);
  (void)lmb_add(&lmb, ulong(memory_) + 0x10000, 0x20000);
  bd_info board{};
  board.bi_dram[0] = {ulong(memory_), 0x40000};
  gd->bd = &board;
  env_set("bootm_low", "0");
  char *tree = static_cast<char *>(load("x {};")), *first = tree;
  ulong size = fdt_totalsize(tree);

  env_set("fdt_high", "ffffffffffffffff");
  {
    HeldMemory neighbour{&lmb, ulong(tree) + size + 0x2000, 16};
    ASSERT_EQ(boot_relocate_fdt(&lmb, &tree, &size), 0);
    EXPECT_NE(tree, first) << "the tree would grow into reserved memory";
  }
  tree = first;
  size = fdt_totalsize(tree);
  ASSERT_EQ(boot_relocate_fdt(&lmb, &tree, &size), 0);
  EXPECT_EQ(tree, first);
  EXPECT_EQ(fdt_totalsize(tree), size);

  const ulong limit = ulong(memory_) + 0x18000;
  env_set("fdt_high", hex(memory_ + 0x18000).c_str());
  ASSERT_EQ(boot_relocate_fdt(&lmb, &tree, &size), 0);
  EXPECT_EQ(ulong(tree), align_down(limit - size, 4096));

  env_set("fdt_high", "1000");
  EXPECT_EQ(boot_relocate_fdt(&lmb, &tree, &size), 0) << "a limit below this board's memory";
  EXPECT_GT(ulong(tree), limit);
  size = 0;
  EXPECT_EQ(boot_relocate_fdt(&lmb, &tree, &size), 0);
}

TEST_F(FdtSupport, UpdatesTheTreesOwnReservationWhenShrinking) {
  void *tree = load("#address-cells = <1>; #size-cells = <1>;", 0x1008);
  ASSERT_EQ(fdt_add_mem_rsv(tree, ulong(tree), 1), 0);
  int size = fdt_shrink_to_minimum(tree, 0);
  EXPECT_EQ((ulong(tree) + ulong(size)) % 4096, 0u);
  uint64_t start, length;
  fdt_get_mem_rsv(tree, 0, &start, &length);
  EXPECT_EQ(length, ulong(size));

  const u64 starts[5] = {0x80000000, 0}, sizes[5] = {0x1000, 0};
  EXPECT_EQ(fdt_fixup_memory_banks(tree, starts, sizes, 5), -1);
  EXPECT_EQ(fdt_fixup_memory_banks(tree, starts, sizes, 2), 0);
  EXPECT_EQ(text_at(tree, "/memory", "reg"), std::string("\x80\0\0\0\0\0\x10\0", 8));
}

TEST_F(FdtSupport, CopiesPartitionsInTheirOrder) {
  load_control_tree(R"(flash@0 { partitions { compatible = "fixed-partitions"; #address-cells = <1>;
    #size-cells = <1>; one@0 { label = "one"; reg = <0 1>; }; two@1 { label = "two"; reg = <1 1>; }; }; };)");
  void *tree = load("flash@0 {};");
  ASSERT_EQ(fdt_copy_fixed_partitions(tree), 0);
  int first = fdt_first_subnode(tree, fdt_path_offset(tree, "/flash@0/partitions"));
  EXPECT_STREQ(fdt_get_name(tree, first, nullptr), "one@0");
  EXPECT_EQ(text_at(tree, "/flash@0/partitions/two@1", "label"), std::string("two\0", 4));
  EXPECT_EQ(fdt_copy_fixed_partitions(load("other {};")), -19);
}

TEST_F(FdtSupport, CommandNeedsATree) {
  EXPECT_EQ(run("fdt print"),
            "No FDT memory address configured. Please configure\n"
            "the FDT address via \"fdt addr <address>\" command.\nAborting!\n");
  EXPECT_EQ(run("fdt addr -q " + hex(memory_ + 0x3f000)), "");
  EXPECT_EQ(result_, 1);
  void *tree = load("x {};");
  EXPECT_EQ(run("fdt addr " + hex(tree)), "Working FDT set to " + hex(tree) + "\n");
  EXPECT_EQ(run("fdt addr"), "Working fdt: " + hex(tree, "%08lx") + "\n");
  EXPECT_EQ(variable("fdtaddr"), hex(tree));
  EXPECT_EQ(run("fdt addr " + hex(tree) + " 10").substr(0, 10), "Working FD");
  EXPECT_NE(console_output.find("New length 16 < existing length"), std::string::npos);
  run("fdt move " + hex(tree) + " " + hex(memory_ + 0x8000) + " 4000");
  for (const char *mistyped :
       {"fdt addr 8x", "fdt memory 8x 10", "fdt rsvmem delete 8x", "fdt chosen 1000 8x", "fdt resize 8x"})
    EXPECT_EQ(run(mistyped), "'8x' is not a number\n");
  EXPECT_EQ(working_fdt, memory_ + 0x8000);
  EXPECT_EQ(fdt_totalsize(working_fdt), 0x4000u);
}

TEST_F(FdtSupport, CommandPrints) {
  working_fdt = load(R"(model = "board"; a { names = "x", "y"; flag; cells = <1 0xabc>; bytes = [01 02 03];
                        nothing = ""; b { c = <1>; }; };)");
  EXPECT_EQ(run("fdt print"), R"(/ {
	model = "board";
	a {
		names = "x", "y";
		flag;
		cells = <0x00000001 0x00000abc>;
		bytes = [01 02 03];
		nothing = [00];
		b {
			c = <0x00000001>;
		};
	};
};
)");
  EXPECT_EQ(run("fdt list /"), "/ {\n\tmodel = \"board\";\n\ta {\n\t};\n};\n");
  EXPECT_EQ(run("fdt print /a names"), "names = \"x\", \"y\"\n");
  EXPECT_EQ(run("fdt print /a flag"), "/a flag\n");
  EXPECT_EQ(run("fdt print /z"), "libfdt fdt_path_offset() returned FDT_ERR_NOTFOUND\n");
  env_set("fdt_max_dump", "4");
  EXPECT_NE(run("fdt print /a cells").find("[0x00000008]"), std::string::npos);
}

TEST_F(FdtSupport, CommandGetsAndSets) {
  working_fdt = load(R"(a { list = "one", "two"; cell = <0x12ab>; five = <1 2 3 4 5>; six = <1 2 3 4 5 6>; flag; };
                        c@1 {}; d {};)");
  struct {
    const char *command, *value;
  } gets[] = {
      {"value v /a list", "one"},
      {"value v /a list 1", "two"},
      {"value v /a cell", "0x000012AB"},
      {"value v /a five", "0100000002000000030000000400000005000000"},
      {"value v /a six 5", "0x00000006"},
      {"value v /a flag", "(unset)"},
      {"name v / 1", "c@1"},
      {"size v /", "3"},
      {"size v /a five", "14"},
  };
  for (auto &[command, value] : gets) {
    env_set("v", "old");
    run(std::string("fdt get ") + command);
    EXPECT_EQ(result_, 0) << command;
    EXPECT_EQ(variable("v"), value) << command;
  }
  for (const char *command :
       {"value v /a list 2", "value v /a six", "value v /a six 6", "name v / 3", "value v /a no"}) {
    run(std::string("fdt get ") + command);
    EXPECT_EQ(result_, 1) << command;
  }

  run("fdt set /a list console=ttyS0 rw");
  EXPECT_EQ(text_at(working_fdt, "/a", "list"), std::string("console=ttyS0\0rw\0", 17));
  run("fdt set /a six '<0x1000 ?' 010 '>'");
  EXPECT_EQ(text_at(working_fdt, "/a", "six"), std::string("\0\0\x10\0\0\0\0\2\0\0\0\10", 12));
  run("fdt set /a six [ 1 fF ]");
  EXPECT_EQ(text_at(working_fdt, "/a", "six"), "\x01\xff");
  run("fdt set /a six");
  EXPECT_EQ(text_at(working_fdt, "/a", "six"), "");
  EXPECT_EQ(run("fdt set /a six '<zz>'"), "Sorry, I could not convert \"zz>\"\n");
  EXPECT_EQ(run("fdt set /a six '[zz]'"), "Unexpected character 'z'\n");
  EXPECT_EQ(result_, 1);
  run("fdt set /a six '<1'");
  EXPECT_EQ(result_, 1);
  run("fdt set /a six " + std::string(600, 'x') + " " + std::string(500, 'x'));
  EXPECT_EQ(result_, 1) << "longer than the command's buffer";
  fdt_setprop(working_fdt, fdt_path_offset(working_fdt, "/a"), "six", std::string(1025, 'x').data(), 1025);
  EXPECT_EQ(run("fdt set /a six 1"), "prop (1025) doesn't fit in scratchpad!\n");

  run("fdt mknode / e; fdt rm /a; fdt rsvmem add 1000 200000000; fdt bootcpu 3; fdt header get v boot_cpuid_phys");
  EXPECT_EQ(variable("v"), "3");
  EXPECT_GE(fdt_path_offset(working_fdt, "/e"), 0);
  EXPECT_LT(fdt_path_offset(working_fdt, "/a"), 0);
  EXPECT_NE(run("fdt rsvmem print").find("    0\t0000000000001000\t0000000200000000\n"), std::string::npos);
  run("fdt chosen 88000000 1000");
  EXPECT_EQ(text_at(working_fdt, "/chosen", "linux,initrd-end"), std::string("\0\0\0\0\x88\0\x10\0", 8));
}

// In trees of these versions, nodes have a path instead of a name, and libfdt may follow a null pointer.
TEST_F(FdtSupport, DeviceTreesOfOldVersionsAreRejected) {
  auto tree = compile_tree("a { b = <1>; };");
  for (u32 version : {2u, 15u}) {
    fdt_set_version(tree.data(), version);
    fdt_set_last_comp_version(tree.data(), version);
    EXPECT_EQ(fdt_check_full(tree.data(), fdt_totalsize(tree.data())), -FDT_ERR_BADVERSION);
  }
}

TEST_F(FdtSupport, CommandSurvivesDamagedTrees) {
  auto good = compile_tree("aliases { me = \"me\"; }; a { b { c = <1 2>; d = \"x\", \"y\"; }; };");
  size_t size = fdt_totalsize(good.data());
  for (size_t at = 40; at < size; at++) {
    for (u8 value : {0x00, 0x01, 0x7f, 0xff}) {
      auto *bytes = static_cast<u8 *>(malloc(size));
      memcpy(bytes, good.data(), size);
      bytes[at] = value;
      working_fdt = bytes;
      run("fdt print; fdt print me; fdt header; fdt rsvmem print");
      free(bytes);
    }
  }
  working_fdt = nullptr;
}

}  // namespace
}  // namespace tarn
