// Boot menus: how a configuration file is interpreted, and which command starts a label. The files that the menus load
// are in a table in memory.
#include <cstring>
#include <map>
#include <random>
#include <vector>

#include <gtest/gtest.h>
#include <libfdt.h>

#include "boot/image.h"
#include "boot/pxe/pxe_menu.h"
#include "boot/pxe/pxe_utils.h"
#include "boot/start_image.h"
#include "device_tree.h"
#include "empty_environment.h"
#include "env/env.h"
#include "platform.h"

namespace tarn {

// One line for each attempt to start a label, in the order of the attempts. It collects over
// several runs within a test, so tests clear it where they count or index anew.
static std::vector<std::string> boots;

// Writes the request as a command line, followed by the bootargs of that moment, for example
// "booti 1000 2000:7 c0 | quiet". The result 1 tells the menu that the start failed, so it goes on
// to the next label, and one run can record several.
static int record(const ImageRequest &request, const char *command) {
  std::string line = std::string(command) + " " + request.image;
  // As on a real command line, "-" keeps the ramdisk's place if only a device tree is given.
  if (request.ramdisk || request.device_tree) line += std::string(" ") + (request.ramdisk ? request.ramdisk : "-");
  if (request.device_tree) line += std::string(" ") + request.device_tree;
  const char *arguments = env_get("bootargs");
  boots.push_back(line + (arguments ? std::string(" | ") + arguments : ""));
  return 1;
}
// These two are outside the unnamed namespace because the menu code has to link to them in place
// of the functions that would start a kernel.
int start_image(const ImageRequest &request) { return record(request, "bootm"); }
int start_arm64_kernel(const ImageRequest &request) { return record(request, "booti"); }

namespace {

// The length comes from the tree's header, not from the number of words, so that the file has
// exactly the size that the tree claims.
std::string tree(const std::string &body) {
  auto words = compile_tree(body);
  return {reinterpret_cast<char *>(words.data()), fdt_totalsize(words.data())};
}

// Runs a configuration file through the real menu code. Files come from files_ through fetch,
// typed keys from console_input, and the outcome is read from boots and console_output. The
// variables for load addresses point to buffers in the fixture itself.
class PxeTest : public testing::Test {
 protected:
  // The members are constructed before this body runs, environment_ among them, so variables can
  // be set here.
  PxeTest() {
    boots.clear();
    console_output.clear();
    console_input.clear();
    place("kernel_addr_r", kernel_);
    place("ramdisk_addr_r", ramdisk_);
    place("fdt_addr_r", tree_);
    place("fdtoverlay_addr_r", overlay_);
    // Not a buffer: the text only has to reappear in boots where a label falls back on the
    // loader's own tree.
    env_set("fdtcontroladdr", "c0");
    // Several tests rely on the lengths of these contents: 6 bytes for the kernel and 7 for the
    // ramdisk.
    files_ = {{"/boot/Image", "kernel"}, {"/Image", "kernel"}, {"/initrd", "ramdisk"}};
  }

  // Takes the same steps for each text: store it as a file, set up the context, load the file into
  // text_, process the menu and release the context. The result is that of pxe_process, 0 even if
  // no label could be started.
  int run(const std::string &text, bool prompt = false) {
    files_["/boot/extlinux.conf"] = text;
    pxe_context ctx;
    // The directory of this path is where relative names are looked up, so "Image" becomes
    // "/boot/Image". `this` is handed to fetch as userdata.
    EXPECT_EQ(pxe_setup_ctx(&ctx, nullptr, fetch, this, true, "/boot/extlinux.conf", false), 0);
    EXPECT_EQ(get_pxe_file(&ctx, "/boot/extlinux.conf", ulong(text_)), 1);
    int result = pxe_process(&ctx, ulong(text_), prompt);
    pxe_destroy_ctx(&ctx);
    return result;
  }
  bool printed(const char *text) { return console_output.find(text) != std::string::npos; }
  std::string address(const char *name) { return env_get(name); }

  // Copies just the file's bytes and adds no null, so whatever an earlier file left behind them
  // stays in the buffer; the tests on empty and truncated files depend on this. The address
  // arrives as hexadecimal text. Sizes are not checked against the buffers, so a test's files must
  // fit, a ramdisk in 256 bytes for example.
  static int fetch(pxe_context *ctx, const char *path, char *address, ulong *size) {
    auto &files = static_cast<PxeTest *>(ctx->userdata)->files_;
    auto file = files.find(path);
    if (file == files.end()) return -2;
    *size = file->second.size();
    memcpy(reinterpret_cast<void *>(strtoul(address, nullptr, 16)), file->second.data(), *size);
    return 0;
  }

  std::map<std::string, std::string> files_;

 private:
  EmptyEnvironment environment_;
  static void place(const char *name, void *buffer) { env_set_hex(name, ulong(buffer)); }
  // The alignment applies to each of these arrays. Device trees must start at a multiple of eight
  // bytes.
  alignas(8) char text_[65536], kernel_[2048], ramdisk_[256], tree_[65536], overlay_[65536];
};

TEST_F(PxeTest, TheDefaultLabelStartsWithItsFiles) {
  EXPECT_EQ(run("# a comment\n"
                "DEFAULT second\n"
                "LABEL first\n  linux Image\n"
                "LABEL second\n  menu label The second\n  LINUX Image\n  initrd /initrd\n"
                "  append root=${root} quiet \n"),
            0);
  ASSERT_EQ(boots.size(), 2u) << "the other labels are tried if the default fails";
  // The variable root is not set, so ${root} becomes nothing, and the blank at the end of the line
  // is dropped. The ramdisk's size follows its address after a colon.
  EXPECT_EQ(boots[0], "booti " + address("kernel_addr_r") + " " + address("ramdisk_addr_r") + ":7 c0 | root= quiet");
  EXPECT_EQ(boots[1], "booti " + address("kernel_addr_r") + " - c0") << "the failed label's command line is gone";
  EXPECT_TRUE(is_loaded_file(env_get_hex("ramdisk_addr_r", 0), 7)) << "the ramdisk's size must be known to be exact";
  // Entries are numbered in the order of the file, so the default label is still number 2.
  EXPECT_TRUE(printed("2:\tThe second\n"));
  EXPECT_TRUE(printed("Retrieving file: /boot/Image\n"));
}

TEST_F(PxeTest, TheMenuOffersEveryLabel) {
  // There is no entry 7, so the menu has to ask again, and the 2 then selects b although a is the
  // default.
  console_input = "7\r2\r";
  run("menu title Choose\ndefault a\nlabel a\nkernel /Image\nappend a\nlabel b\nkernel /Image\nappend b\n");
  ASSERT_GE(boots.size(), 1u);
  EXPECT_TRUE(boots[0].ends_with("| b")) << boots[0];
  EXPECT_TRUE(printed("Choose\n") && printed("7 not found\n"));
}

TEST_F(PxeTest, TheOverrideVariableChoosesTheLabel) {
  const std::string text = "default a\nlabel a\nkernel /Image\nappend a\nlabel b\nkernel /Image\nappend b\n";
  env_set("pxe_label_override", "b");
  run(text);
  EXPECT_TRUE(boots[0].ends_with("| b"));
  boots.clear();
  // No label has this name, so the default is used after a message, rather than nothing at all.
  env_set("pxe_label_override", "c");
  run(text);
  EXPECT_TRUE(boots[0].ends_with("| a"));
  EXPECT_TRUE(printed("Missing override pxe label: c\n"));
}

// A default in the innermost file counts for the whole menu, so deeper comes first. The others
// follow in the order in which they were read: a, more and z. That z is last shows that reading
// continues after an include.
TEST_F(PxeTest, IncludedFilesJoinTheMenu) {
  files_["/boot/more"] = "label more\nkernel /Image\nappend more\ninclude deeper\n";
  files_["/boot/deeper"] = "default deeper\nlabel deeper\nkernel /Image\nappend deeper\n";
  EXPECT_EQ(run("label a\nkernel /Image\nappend a\ninclude more\nlabel z\nkernel /Image\nappend z\n"), 0);
  ASSERT_EQ(boots.size(), 4u);
  EXPECT_TRUE(boots[0].ends_with("| deeper"));
  EXPECT_TRUE(boots[3].ends_with("| z"));

  EXPECT_EQ(run("include missing\n"), 1);
  EXPECT_TRUE(printed("Couldn't retrieve missing\n"));
  // The file includes itself, so only the limit on nesting ends this.
  files_["/boot/loop"] = "include loop\n";
  EXPECT_EQ(run("include loop\n"), 1);
  EXPECT_TRUE(printed("Maximum nesting (16) exceeded\n"));
}

TEST_F(PxeTest, IncompleteLinesAreReported) {
  // Only a label without a name makes the run fail. The other mistakes cost at most the line or
  // the label they are in, and the result stays 0.
  const struct {
    const char *text;
    int result;
    const char *message;
  } cases[] = {
      {"", 0, "The menu has no label\n"},
      {"label", 1, "Expected label name"},
      {"label x\nkernel", 0, "Expected string literal"},
      {"timeout\n", 0, "Expected string"},
      {"menu\nlabel x\n", 0, "No kernel given, skipping x\n"},
      {"nonsense here\nlabel x\nlocalboot -1", 0, "Ignoring unknown command: nonsense here\n"},
      {"label x\nkernel /nowhere", 0, "Skipping x for failure retrieving kernel\n"},
      {"label x\nkernel /Image\nfdt /nowhere", 0, "Skipping x for failure retrieving FDT\n"},
  };
  for (auto &[text, result, message] : cases) {
    console_output.clear();
    console_input = "1\r";  // for the cases that wait for a choice
    EXPECT_EQ(run(text), result) << text;
    EXPECT_TRUE(printed(message)) << text << ":\n" << console_output;
  }
  EXPECT_TRUE(boots.empty());
}

// Some files were written for other boards, with commands that are unknown here, or with editors that end lines with a
// carriage return or begin the text with a byte order mark.
TEST_F(PxeTest, IncompleteLinesDontPreventBooting) {
  const std::string expected = "booti " + address("kernel_addr_r") + " " + address("ramdisk_addr_r") + ":7 c0";
  // Each text must start the same kernel, ramdisk and tree once. The bare `kernel` in the fourth
  // must not erase the one before it. In the sixth, "endtext" within a line does not end the help
  // text, so the `label b` there creates no label and the initrd still belongs to a.
  const std::string cases[] = {
      "default a\r\n\r\nlabel a\r\n\r\n\tkernel /Image\r\n\t\r\n\tinitrd /initrd\r\n",
      "default a \nlabel a\nkernel /Image \ninitrd /initrd\t\n",
      "\xef\xbb\xbflabel a\nkernel /Image\ninitrd /initrd\n",
      "default\ntimeout\nmenu title\nlabel a\nmenu label\nappend\nfdtdir \nkernel /Image\nkernel\ninitrd /initrd\n",
      "default a\nlabel a\nkernel /Image\nappend\tinitrd=/initrd\t\n",
      "label a\nsay Hello\nkernel /Image\ntext help\n  Linux up to endtext\nlabel b\nendtext\ninitrd /initrd\n",
      "label a\ntext Linux for all\nsysappend 2\nkernel /Image\ninitrd /initrd\n",
  };
  console_input = "1\r";  // for the case that waits for a choice
  for (const std::string &text : cases) {
    boots.clear();
    EXPECT_EQ(run(text), 0);
    ASSERT_EQ(boots.size(), 1u) << text << console_output;
    // Compares only the start, because the text with initrd= in its append line also has a command
    // line.
    EXPECT_TRUE(boots[0].starts_with(expected)) << text << boots[0];
  }
}

TEST_F(PxeTest, RandomTextDoesNoHarm) {
  // The line end is listed twice to get more and shorter lines. The last number does not fit into
  // 32 bits.
  constexpr const char *kPieces[] = {"label",   "menu",   "kernel", "append",  "initrd=",    "include",
                                     "timeout", "prompt", "fdt",    "default", "title",      "\n",
                                     "\n",      " ",      "\t",     "#",       "\r",         "x",
                                     "/a#b",    "-1",     "\xff",   "\1",      "99999999999"};
  std::mt19937 random{1};
  for (int run = 0; run < 3000; run++) {
    std::string text;
    // Between 0 and 39 pieces, so the empty text occurs too.
    for (int i = random() % 40; i > 0; i--) text += kPieces[random() % std::size(kPieces)];
    // The buffer is exactly as large as the text, so that the sanitizer detects accesses past its end.
    std::vector<char> exact(text.c_str(), text.c_str() + text.size() + 1);
    pxe_context ctx;
    ASSERT_EQ(pxe_setup_ctx(&ctx, nullptr, fetch, this, true, "", false), 0);
    PxeMenu menu;
    (void)parse_pxefile(&ctx, ulong(exact.data()), &menu.menu);
    // Even a text that is refused halfway must not leave a label without a name in the menu.
    for (pxe_label &label : labels_of(menu.menu)) EXPECT_TRUE(label.name);
    pxe_destroy_ctx(&ctx);
  }
}

TEST_F(PxeTest, AFitImageBringsItsOwnParts) {
  run("label fit\nkernel /Image#conf-1\ninitrd /Image#conf-1\nfdt /Image#conf-1\n");
  std::string kernel = address("kernel_addr_r") + "#conf-1";
  ASSERT_EQ(boots.size(), 1u);
  // The three entries name the same file and configuration, so each argument is the kernel's
  // address with the configuration, and the ramdisk has no size of its own. It is booti because
  // the content here, "kernel", is not a FIT image.
  EXPECT_EQ(boots[0], "booti " + kernel + " " + kernel + " " + kernel);
}

TEST_F(PxeTest, TheOverlaysVariableAppliesOnlyToFitImages) {
  env_set("overlays", "one#two");
  run("label plain\nkernel /Image\n");
  EXPECT_EQ(boots[0], "booti " + address("kernel_addr_r") + " - c0")
      << "the loader's own tree is used if the label has none";
  // A FIT image is a device tree in its outer form, so an empty tree is enough to have it started
  // with bootm.
  files_["/Image"] = tree("");
  run("label fit\nkernel /Image#conf-1\n");
  EXPECT_EQ(boots[1], "bootm " + address("kernel_addr_r") + "#conf-1#one#two");
}

TEST_F(PxeTest, AnEmptyFileDoesNotReuseEarlierData) {
  files_["/empty"] = "";
  // Label a loads its kernel and then fails for want of a ramdisk, so its 6 bytes are still at
  // kernel_addr_r when b loads an empty file there. Treating b as loaded would start the kernel of
  // a.
  run("include /empty\nlabel a\nkernel /Image\ninitrd /nowhere\nlabel b\nkernel /empty\n"
      "label c\nkernel /Image\nfdt /empty\n");
  EXPECT_TRUE(boots.empty()) << boots[0];
  EXPECT_TRUE(printed("Skipping b for failure retrieving kernel\n") &&
              printed("Skipping c for failure retrieving FDT\n"));
}

TEST_F(PxeTest, FilesThatOverwriteEachOtherAreDetected) {
  // The kernel has 6 bytes, so a tree at offset 5 overwrites its last one, while offset 6 below
  // only touches its end and is accepted. Label y gets to the same file through fdtdir and
  // fdtfile.
  env_set_hex("fdt_addr_r", env_get_hex("kernel_addr_r", 0) + 5);
  env_set("fdtfile", "initrd");
  run("label x\nkernel /Image\nfdt /initrd\nlabel y\nkernel /Image\nfdtdir /\n");
  EXPECT_TRUE(boots.empty()) << boots[0];
  EXPECT_TRUE(printed("The file at fdt_addr_r was written over the one at kernel_addr_r\n"));
  env_set_hex("fdt_addr_r", env_get_hex("kernel_addr_r", 0) + 6);
  run("label x\nkernel /Image\nfdt /initrd\n");
  EXPECT_EQ(boots.size(), 1u);

  // A label can start without its overlays, but not if loading them has overwritten its ramdisk.
  boots.clear();
  // The ramdisk buffer is aligned already, so the overlay goes to the ramdisk's own address and
  // overwrites its beginning.
  env_set_hex("fdtoverlay_addr_r", align_up(env_get_hex("ramdisk_addr_r", 0), 8));
  // The first aligned address after the 6 bytes of the kernel, so that the tree itself causes no
  // conflict.
  env_set_hex("fdt_addr_r", align_up(env_get_hex("kernel_addr_r", 0) + 6, 8));
  files_["/initrd"] = "a ramdisk";
  files_["/dtb"] = tree("");
  run("label x\nkernel /Image\ninitrd /initrd\nfdt /dtb\nfdtoverlays /Image\n");
  EXPECT_TRUE(boots.empty()) << boots[0];
}

TEST_F(PxeTest, ATruncatedTreeIsNotCompletedByEarlierData) {
  const std::string whole = tree("node { text = \"" + std::string(300, 'x') + "\"; };");
  files_["/whole"] = whole;
  // Label a leaves the whole tree in the buffer, and the half replaces just its first half with
  // the same bytes. Memory then holds a perfect tree, so only the number of bytes loaded, compared
  // with the size in the header, reveals the loss.
  files_["/half"] = whole.substr(0, whole.size() / 2);
  run("label a\nkernel /Image\nfdt /whole\nlabel b\nkernel /Image\nfdt /half\n");
  EXPECT_EQ(boots.size(), 1u);
  EXPECT_TRUE(printed("/half is truncated\nSkipping b for failure retrieving FDT\n"));
}

TEST_F(PxeTest, AKernelWhoseEndIsMissingIsSkipped) {
  std::string kernel(1300, 0);
  kernel.replace(0, 2, "MZ");
  // The offset of the PE header. The section table follows at 64 + 24 + 160 = 248, and the size
  // and position of the section's data are 16 bytes into its entry, at 264.
  kernel[60] = 64;
  kernel.replace(64, 2, "PE");
  kernel[70] = 1;                                                      // number of sections
  kernel[84] = char(160);                                              // size of the optional header
  kernel.replace(264, 8, std::string("\xe8\x03\0\0\x2c\x01\0\0", 8));  // 1000 bytes from 300 on
  // The section ends at 300 + 1000 = 1300, so one missing byte is enough to make the file too
  // short.
  files_["/new"] = kernel.substr(0, kernel.size() - 1);
  files_["/old"] = kernel;
  run("label a\nkernel /new\nappend a\nlabel b\nkernel /old\nappend b\n");
  ASSERT_EQ(boots.size(), 1u);
  EXPECT_TRUE(boots[0].ends_with("| b"));
  EXPECT_TRUE(printed("/new is truncated\nSkipping a for failure retrieving kernel\n"));
}

TEST_F(PxeTest, CommandLinesAreBounded) {
  env_set("ipaddr", nullptr);
  env_set("serverip", "10.0.0.1");
  run("label x\nkernel /Image\nappend a\nipappend 1\n");
  // ipaddr is not set, so the field before the server's address stays empty, as do the two after
  // it.
  EXPECT_TRUE(boots[0].ends_with("| a ip=:10.0.0.1::")) << boots[0];
  boots.clear();
  run("label x\nkernel /Image\nappend " + std::string(1100, 'x') + "\n");
  // The 1 is for the null at the end; this label adds nothing else to its 1100 characters.
  EXPECT_TRUE(printed("bootarg overflow 1100+0+0+1 > 1024\n"));
  run("label x\nkernel /Image\nappend ${nothing}\n");
  EXPECT_TRUE(printed("append: \n"));
  boots.clear();
  env_set("long", std::string(3000, 'y').c_str());
  // As written, the line is short. It gets too long only when the variable is replaced by its 3000
  // characters, so the length has to be checked again after that.
  run("label x\nkernel /Image\nappend ${long}\n");
  EXPECT_TRUE(boots.empty()) << "must not start with half a command line";
  env_set("localcmd", "start_local");
  run("label x\nlocalboot 1\nappend ${long}\n");
  // Has to come before the run that succeeds, since printed() searches all output since the test
  // began.
  EXPECT_FALSE(printed("start_local"));
  run("label x\nlocalboot 1\nappend a\n");
  EXPECT_TRUE(printed("start_local"));
}

TEST_F(PxeTest, OverlaysCompleteTheTreeAndBadOnesAreLeftOut) {
  files_["/dtbs/board.dtb"] = tree("__symbols__ { n = \"/n\"; }; n: n { };");
  files_["/good"] = tree("fragment@0 { target-path = \"/n\"; __overlay__ { good; }; };");
  files_["/bad"] = tree("fragment@0 { target-path = \"/missing\"; __overlay__ { bad; }; };");
  files_["/broken"] = "no tree";
  env_set("fdtfile", "board.dtb");
  // The overlays are separated by two blanks, one blank and a tab. The bad one comes first because
  // libfdt makes the base tree unusable when applying an overlay fails; the good one can only
  // succeed if the tree was restored.
  run("label x\nkernel /Image\nfdtdir /dtbs\nfdtoverlays /bad  /broken /good\t/absent\n");
  ASSERT_EQ(boots.size(), 1u);
  EXPECT_TRUE(boots[0].ends_with(" - " + address("fdt_addr_r"))) << boots[0];
  auto *fdt = reinterpret_cast<void *>(env_get_hex("fdt_addr_r", 0));
  ASSERT_EQ(fdt_check_header(fdt), 0);
  EXPECT_TRUE(fdt_getprop(fdt, fdt_path_offset(fdt, "/n"), "good", nullptr));
  EXPECT_TRUE(printed("Failed to apply overlay /bad, skipping\n") && printed("Invalid overlay /broken, skipping\n") &&
              printed("Failed loading overlay /absent\n"));
}

TEST_F(PxeTest, IgnoredOverlaysAreReported) {
  // Three ways to end up without a tree: none is named, the directory has no fitting file, or the
  // file is not a device tree.
  for (const char *tree : {"", "fdtdir /nowhere\n", "fdt /Image\n"}) {
    console_output.clear();
    run(std::string("label x\nkernel /Image\nfdtoverlays /good\n") + tree);
    EXPECT_TRUE(printed("Ignoring fdtoverlays /good: label x loads no fdt to apply them to\n")) << tree;
  }
}

TEST_F(PxeTest, WithoutAFileNameTheTreeIsNamedAfterTheBoard) {
  env_set("soc", "vexor25");
  // A missing file below fdtdir does not cost the label its start, unlike one that is named with
  // fdt.
  run("label x\nkernel /Image\nfdtdir /dtbs\n");
  EXPECT_TRUE(printed("Retrieving file: /dtbs/vexor25.dtb\n"));
  EXPECT_TRUE(boots[0].ends_with("- c0")) << "the loader's own tree is used instead: " << boots[0];
}

}  // namespace
}  // namespace tarn
