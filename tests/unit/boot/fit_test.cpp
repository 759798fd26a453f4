// FIT images made by dtc, with hashes and signatures by openssl.
#include "boot/fit/fit.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include <gtest/gtest.h>
#include <libfdt.h>

#include "arch/global_data.h"
#include "boot/bootm.h"
#include "boot/rsa/rsa.h"
#include "common/heap/heap.h"
#include "device_tree.h"
#include "driver_model.h"
#include "host_tools.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {
namespace {

using Bytes = std::vector<u8>;
using Tree = std::vector<u64>;

const std::string kHead = R"(description = "test"; timestamp = <1700000000>; )";

std::string hex(const Bytes &data) {
  std::string text = "[";
  for (u8 byte : data) {
    char digits[4];
    std::snprintf(digits, sizeof digits, "%02x ", byte);
    text += digits;
  }
  return text + "]";
}

std::string number(ulong address) {
  char text[40];
  std::snprintf(text, sizeof text, "<0x%x 0x%x>;", uint(address >> 32), uint(address));
  return text;
}

std::string hash(const Bytes &data, const std::string &algo = "sha256") {
  return "hash-1 { algo = \"" + algo + "\"; value = " + hex(host_digest(algo, data)) + "; };";
}

std::string image(const std::string &name, const std::string &type, const Bytes &data, const std::string &more = "") {
  return name + " { description = \"" + name + "\"; type = \"" + type +
         "\"; os = \"linux\"; arch = \"arm64\"; data = " + hex(data) + "; " + more + " };";
}

Bytes bytes_of(const Tree &tree) {
  auto *start = reinterpret_cast<const u8 *>(tree.data());
  return {start, start + fdt_totalsize(start)};
}

Bytes text(const std::string &content) { return {content.begin(), content.end()}; }

bool has(const std::string &output, const std::string &part) { return output.find(part) != output.npos; }

class Fit : public DriverModelTest {
 protected:
  void SetUp() override { start(""); }
  void build(const std::string &images, const std::string &configurations) {
    fit = compile_tree(kHead + "images { " + images + " }; configurations { " + configurations + " };");
    record = {};
    record.verify = 1;
  }
  int load(int type, fit_load_op op = FIT_LOAD_OPTIONAL_NON_ZERO, const char *config_name = nullptr,
           const char *image_name = nullptr) {
    config = config_name;
    name = image_name;
    take_output();
    int ret = fit_image_load(&record, ulong(fit.data()), &name, &config, IH_ARCH_ARM64, type, 100, op, &data, &length);
    output = take_output();
    return ret;
  }
  int load_tree(const char *config_name = nullptr) {
    config = config_name;
    name = nullptr;
    take_output();
    int ret = boot_get_fdt_fit(&record, ulong(fit.data()), &name, &config, IH_ARCH_ARM64, &data, &length);
    output = take_output();
    return ret;
  }
  Bytes loaded() const { return {reinterpret_cast<u8 *>(data), reinterpret_cast<u8 *>(data) + length}; }

  Tree fit;
  bootm_headers record{};
  const char *name = nullptr, *config = nullptr;
  ulong data = 0, length = 0;
  std::string output;
};

TEST_F(Fit, FormatCheckTellsWhatIsWrong) {
  struct {
    const char *body;
    int result;
  } cases[] = {
      {"description = \"\"; timestamp = <1>; images { };", 0},
      {"description = \"\"; timestamp = <1>; images { a { b@1 { }; }; };", -EADDRNOTAVAIL},
      {"timestamp = <1>; images { };", -ENOMSG},
      {"description = \"\"; images { };", -EBADMSG},
      {"description = \"\"; timestamp = <1>;", -ENOENT},
  };
  for (auto &row : cases) EXPECT_EQ(fit_check_format(compile_tree(row.body).data(), ~0ul), row.result) << row.body;

  Tree good = compile_tree(cases[0].body);
  EXPECT_EQ(fit_check_format(good.data(), fdt_totalsize(good.data()) - 8), -EINVAL) << "truncated";
  EXPECT_EQ(fit_check_format(reinterpret_cast<void *>(0x1000), 0), -ENOEXEC) << "an empty file at an unmapped address";
  good[0] = 0;
  EXPECT_EQ(fit_check_format(good.data(), ~0ul), -ENOEXEC);
}

TEST_F(Fit, LoadsWhatAConfigurationNames) {
  const Bytes kernel = text("kernel 1"), other = text("kernel 2"), disk = text("ramdisk"), firmware = text("fpga bits");
  Bytes destination(20);
  build(image("kernel-1", "kernel", kernel, hash(kernel)) + image("kernel-2", "kernel", other, hash(other, "sha1")) +
            image("disk", "ramdisk", disk, "load = <0>; " + hash(disk, "md5")) +
            image("bits", "fpga", firmware, "load = " + number(ulong(destination.data() + 4))),
        "default = \"one\"; one { kernel = \"kernel-1\"; ramdisk = \"disk\"; fpga = \"bits\"; };"
        "two { kernel = \"kernel-2\"; };");

  int node = load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED);
  ASSERT_GE(node, 0) << output;
  EXPECT_EQ(loaded(), kernel);
  EXPECT_STREQ(name, "kernel-1");
  EXPECT_STREQ(config, "one");
  EXPECT_STREQ(record.fit_uname_cfg, "one");
  EXPECT_EQ(record.os.arch, IH_ARCH_ARM64);
  EXPECT_TRUE(has(output,
                  "   Using 'one' configuration\n   Verifying Hash Integrity ... OK\n"
                  "   Trying 'kernel-1' kernel subimage\n"));
  EXPECT_TRUE(has(output, "   Verifying Hash Integrity ... sha256+ OK\n"));

  ASSERT_GE(load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED, "two#more"), 0);
  EXPECT_EQ(loaded(), other);
  EXPECT_STREQ(config, "two#more") << "the whole string is kept, because overlays are looked up later";
  ASSERT_GE(load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED, nullptr, "kernel-2"), 0);
  EXPECT_EQ(loaded(), other);

  ASSERT_GE(load(IH_TYPE_RAMDISK), 0);
  EXPECT_EQ(loaded(), disk);
  EXPECT_GT(data, ulong(fit.data())) << "load address 0 means that the ramdisk isn't moved";

  ASSERT_GE(load(IH_TYPE_FPGA), 0) << output;
  EXPECT_EQ(data, ulong(destination.data() + 4));
  EXPECT_EQ(loaded(), firmware);

  EXPECT_EQ(load(IH_TYPE_RAMDISK, FIT_LOAD_IGNORED, "two"), -ENOENT);
  EXPECT_TRUE(has(output, "Could not find subimage node type 'ramdisk'\n"));
  EXPECT_EQ(load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED, "three"), -ENOENT);
  EXPECT_TRUE(has(output, "Could not find configuration node\n"));
  EXPECT_EQ(load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED, nullptr, "disk"), -EIO);
  EXPECT_TRUE(has(output, "No Linux AArch64 Kernel Image Image\n"));
  EXPECT_EQ(load(IH_TYPE_KERNEL, FIT_LOAD_REQUIRED), -EBADF);
}

TEST_F(Fit, ARamdiskDoesNotChangeTheArchitecture) {
  const Bytes disk = text("disk");
  build("disk { type = \"ramdisk\"; os = \"linux\"; arch = \"arm\"; data = " + hex(disk) + "; };",
        "default = \"c\"; c { ramdisk = \"disk\"; };");
  record.os.arch = IH_ARCH_ARM64;
  ASSERT_GE(load(IH_TYPE_RAMDISK), 0) << output;
  EXPECT_EQ(record.os.arch, IH_ARCH_ARM64);
}

TEST_F(Fit, LoadAddressesInUseAreRejected) {
  const Bytes disk = text("ramdisk");
  build(image("disk", "ramdisk", disk, "load = <1 2>;"), "default = \"c\"; c { ramdisk = \"disk\"; };");
  be64 inside = ulong(fit.data()) + 100;
  int node = fdt_path_offset(fit.data(), "/images/disk");
  ASSERT_EQ(fdt_setprop_inplace(fit.data(), node, "load", &inside, sizeof inside), 0);
  EXPECT_EQ(load(IH_TYPE_RAMDISK), -EXDEV);
  EXPECT_TRUE(has(output, "Error: ramdisk overwritten\n"));

  // The ramdisk must not overwrite parts of the boot that were found and checked earlier, wherever they are.
  Bytes part(100);
  const ulong start = ulong(part.data()), end = start + part.size();
  be64 before = start - 3;
  ASSERT_EQ(fdt_setprop_inplace(fit.data(), node, "load", &before, sizeof before), 0);
  const bootm_headers found[] = {{.os = {.start = start, .end = end}},
                                 {.os = {.image_start = start, .image_len = part.size()}},
                                 {.rd_start = start, .rd_end = end},
                                 {.ft_addr = reinterpret_cast<char *>(start), .ft_content_len = part.size()}};
  for (const bootm_headers &boot : found) {
    record = boot;
    EXPECT_EQ(load(IH_TYPE_RAMDISK), -EXDEV) << &boot - found;
  }

  // Memory begins after the load address, or ends before the ramdisk does.
  record = {};
  for (auto [base, size] : {std::pair{before + 1, 100ul}, {ulong{before}, disk.size() - 1}}) {
    gd->ram_base = base;
    gd->ram_size = size;
    EXPECT_EQ(load(IH_TYPE_RAMDISK), -EXDEV) << size;
  }
  gd->ram_base = gd->ram_size = 0;
}

TEST_F(Fit, HashesAreChecked) {
  const Bytes data = text("payload");
  const std::string wrong = "value = <1 2 3 4 5 6 7 8>; };";
  struct {
    std::string hash, message;
  } cases[] = {
      {"hash-1 { algo = \"sha256\"; " + wrong,
       "sha256 error!\nBad hash value for 'hash-1' hash node in 'k' image node\n"},
      {"hash-1 { algo = \"sha1\"; " + wrong, "Bad hash value len"},
      {"hash-1 { algo = \"sha3\"; " + wrong, "Unsupported hash algorithm"},
      {"hash-1 { algo = \"sha256\"; };", "Can't get hash value property"},
      {"hash-1 { value = <1>; };", "Can't get hash algo property"},
      {"hash-1 { algo = [61 62]; };", "Can't get hash algo property"},
      {"hash-1 { algo = \"sha256\"; qtarn-ignore = <1>; " + wrong, "... sha256-skipped + OK\n"},
  };
  for (auto &row : cases) {
    build(image("k", "kernel", data, row.hash), "default = \"c\"; c { kernel = \"k\"; };");
    bool good = has(row.message, "OK");
    EXPECT_EQ(load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED), good ? fdt_path_offset(fit.data(), "/images/k") : -EACCES);
    EXPECT_TRUE(has(output, row.message)) << output;
    EXPECT_EQ(fit_all_image_verify(fit.data()), good);
    record.verify = 0;
    EXPECT_GE(load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED), 0);
  }
}

// Appends `payload` to the image, after the tree, where real tools store external data. Can be called repeatedly.
void append(Tree &fit, const Bytes &payload) {
  size_t start = fit.size();
  fit.resize(start + (payload.size() + 7) / 8);
  memcpy(fit.data() + start, payload.data(), payload.size());
}

TEST_F(Fit, DataMayBeStoredAfterTheTree) {
  const Bytes kernel = text("external kernel.");
  const std::string image = "k { type = \"kernel\"; os = \"linux\"; arch = \"arm64\"; data-size = <16>; ";
  for (const char *place : {"data-offset", "data-position"}) {
    build(image + place + " = <0>; " + hash(kernel) + " };", "default = \"c\"; c { kernel = \"k\"; };");
    ulong size = fdt_totalsize(fit.data());
    be32 offset = u32(fit.size() * 8 - (place == std::string("data-offset") ? align_up(size, 4) : 0));
    int node = fdt_path_offset(fit.data(), "/images/k");
    fdt_setprop_inplace(fit.data(), node, place, &offset, sizeof offset);
    append(fit, kernel);
    EXPECT_GE(load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED), 0) << output;
    EXPECT_EQ(loaded(), kernel);

    gd->ram_base = ulong(fit.data());
    gd->ram_size = fit.size() * 8;
    be32 too_long = ~0u;
    fdt_setprop_inplace(fit.data(), node, "data-size", &too_long, sizeof too_long);
    EXPECT_EQ(load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED), -EACCES);
    EXPECT_TRUE(has(output, "Can't get image data/size")) << output;
    gd->ram_base = gd->ram_size = 0;
  }
}

// --- Device trees and their overlays ---

const std::string kBaseTree = "device: device { status = \"disabled\"; }; __symbols__ { device = \"/device\"; };";

Bytes overlay(const std::string &properties) {
  return bytes_of(compile_tree("fragment { target-path = \"/device\"; __overlay__ { " + properties + " }; };"));
}

std::string device_property(ulong tree, const char *name) {
  auto *blob = reinterpret_cast<const void *>(tree);
  auto *value = static_cast<const char *>(fdt_getprop(blob, fdt_path_offset(blob, "/device"), name, nullptr));
  return value ? value : "(none)";
}

class FitOverlays : public Fit {
 protected:
  void build_with(const std::string &base) {
    build(base + image("one", "flat_dt", overlay("a = \"1\"; b = \"1\";")) +
              image("two", "flat_dt", overlay("b = \"2\"; long = " + hex(Bytes(3000, 'x')) + ";")) +
              image("broken", "flat_dt", text("no tree")) +
              image("packed", "flat_dt", through_tool("gzip", overlay("c = \"3\";")), "compression = \"gzip\";"),
          "default = \"main\"; main { fdt = \"base\", \"one\", \"broken\", \"two\"; };"
          "plain { fdt = \"base\"; }; more { fdt = \"packed\"; };");
  }
};

TEST_F(FitOverlays, AreAppliedAtTheTreesLoadAddress) {
  std::vector<u64> place(4000);
  build_with(image("base", "flat_dt", bytes_of(compile_tree(kBaseTree)), "load = " + number(ulong(place.data()))));
  ASSERT_GE(load_tree("plain"), 0) << output;
  EXPECT_EQ(data, ulong(place.data()));
  EXPECT_EQ(device_property(data, "a"), "(none)");

  ASSERT_GE(load_tree("#more"), 0) << output;
  EXPECT_STREQ(config, "main");
  EXPECT_EQ(data, ulong(place.data()));
  EXPECT_EQ(length, fdt_totalsize(place.data()));
  EXPECT_EQ(device_property(data, "a") + device_property(data, "b") + device_property(data, "c"), "123");
  EXPECT_TRUE(has(output, "load of broken failed\n"));
  ASSERT_GE(load_tree("plain#unknown#more"), 0);
  EXPECT_TRUE(has(output, "load of unknown failed\n"));
  EXPECT_EQ(device_property(data, "a") + device_property(data, "c"), "(none)3");

  record.os.image_start = ulong(&place[500]);
  record.os.image_len = 1;
  EXPECT_EQ(load_tree(), -FDT_ERR_NOSPACE) << "the tree is followed by a kernel that was already checked";
}

TEST_F(FitOverlays, NeverOverwriteWhatFollowsTheTree) {
  build_with(image("base", "flat_dt", bytes_of(compile_tree(kBaseTree))));
  EXPECT_EQ(load_tree(), -EBADF);
  EXPECT_TRUE(has(output, "Overlayed FDT requires relocation\n"));

  const Bytes tree = bytes_of(compile_tree(kBaseTree)), next(5000, 'n');
  build_with("base { type = \"flat_dt\"; data-offset = <0>; data-size = <" + std::to_string(tree.size()) + ">; };");
  fit.resize(align_up(size_t{fdt_totalsize(fit.data())}, 8) / 8);
  fdt_set_totalsize(fit.data(), u32(fit.size() * 8));
  append(fit, tree);
  size_t behind = fit.size() * 8;
  append(fit, next);
  ASSERT_GE(load_tree(), 0) << output;
  EXPECT_EQ(device_property(data, "b"), "2");
  EXPECT_EQ(memcmp(reinterpret_cast<u8 *>(fit.data()) + behind, next.data(), next.size()), 0);
  free(reinterpret_cast<void *>(data));

  // Compressed trees are unpacked into heap buffers whose size depends on the compressed size. The first tree doesn't
  // fit into its buffer. The second one does, but not with its overlays.
  Bytes packed = through_tool("gzip", bytes_of(compile_tree("x = " + hex(Bytes(8000)) + "; " + kBaseTree)));
  build_with(image("base", "flat_dt", packed, "compression = \"gzip\";"));
  if (load_tree() >= 0) free(reinterpret_cast<void *>(data));
  packed = through_tool("gzip", bytes_of(compile_tree(kBaseTree)));
  build_with(image("base", "flat_dt", packed, "compression = \"gzip\";"));
  ASSERT_GE(load_tree(), 0) << output;
  EXPECT_EQ(device_property(data, "b"), "2");
  free(reinterpret_cast<void *>(data));
}

// --- Signatures ---

class FitSignature : public Fit {
 protected:
  static void SetUpTestSuite() {
    folder = testing::TempDir() + "fit" + std::to_string(getpid());
    std::filesystem::create_directories(folder);
    through_tool("openssl genrsa -out " + folder + "/first 2048 2>/dev/null");
    through_tool("openssl genrsa -out " + folder + "/second 2048 2>/dev/null");
    through_tool("openssl genrsa -3 -out " + folder + "/large 4096 2>/dev/null");
  }
  static void TearDownTestSuite() { std::filesystem::remove_all(folder); }

  static std::string signer(const std::string &arguments) {
    Bytes output = through_tool("cd " + folder + " && " + source_folder + "/scripts/sign-image " + arguments);
    return {output.begin(), output.end()};
  }
  static std::string key(const std::string &file, const std::string &algo, const std::string &more) {
    return signer("key " + file + " " + file + " " + algo + " '" + more + "'");
  }
  void trust(const std::string &keys) { start("signature { " + keys + " };"); }

  static std::string signature(const std::string &key, const std::string &algo, const std::string &nodes, int size) {
    return "signature-1 { algo = \"" + algo + "\"; key-name-hint = \"" + key + "\"; value = " + hex(Bytes(size)) +
           "; hashed-nodes = " + nodes + "; hashed-strings = <0 0>; };";
  }
  void sign(const std::string &key) {
    std::string file = folder + "/image";
    std::ofstream{file, std::ios::binary}.write(reinterpret_cast<char *>(fit.data()), fit.size() * 8);
    signer("sign image " + key);
    std::ifstream{file, std::ios::binary}.read(reinterpret_cast<char *>(fit.data()), fit.size() * 8);
  }
  // Builds an image whose signed configuration "c" has one kernel.
  void build_signed(const std::string &key = "first", const std::string &algo = "sha256,rsa2048", int size = 256) {
    const Bytes kernel = text("signed kernel");
    build(image("kernel-1", "kernel", kernel, hash(kernel)),
          "default = \"c\"; c { kernel = \"kernel-1\"; ramdisk = \"\"; " +
              signature(key, algo, R"("/", "/configurations/c", "/images/kernel-1", "/images/kernel-1/hash-1")", size) +
              "};");
    sign(key);
  }
  int verify() {
    take_output();
    int ret = fit_config_verify(fit.data(), fdt_path_offset(fit.data(), "/configurations/c"));
    output = take_output();
    return ret;
  }

  static inline std::string folder;
};

constexpr char kRequired[] = "required = \"conf\";";

TEST_F(FitSignature, RequiredKeysMustHaveSignedTheConfiguration) {
  build_signed();
  trust(key("first", "sha256,rsa2048", kRequired));
  EXPECT_EQ(verify(), 0) << output;
  EXPECT_EQ(output, "sha256,rsa2048:first+ ");
  EXPECT_GE(load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED), 0) << output;

  int node = fdt_path_offset(fit.data(), "/images/kernel-1/hash-1");
  const_cast<char *>(static_cast<const char *>(fdt_getprop(fit.data(), node, "value", nullptr)))[0] ^= 1;
  EXPECT_EQ(verify(), -1);
  EXPECT_EQ(output,
            "sha256,rsa2048:first-  error!\nVerification failed for 'signature-1' hash node in 'c' config node\n"
            "Failed to verify required signature 'key-first'\n");
  EXPECT_EQ(load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED), -EACCES);

  trust("");
  EXPECT_EQ(verify(), 0) << "no key is required";
}

TEST_F(FitSignature, OneOfSeveralKeysCanSuffice) {
  build_signed("second");
  std::string keys = key("first", "sha256,rsa2048", kRequired) + key("second", "sha256,rsa2048", kRequired);
  trust(keys);
  EXPECT_EQ(verify(), -1);
  EXPECT_TRUE(has(output, "Failed to verify required signature 'key-first'\n"));
  trust("required-mode = \"any\"; " + keys);
  EXPECT_EQ(verify(), 0) << output;
  trust("required-mode = \"any\"; " + key("first", "sha256,rsa2048", kRequired));
  EXPECT_EQ(verify(), -1);
  EXPECT_TRUE(has(output, "Failed to verify 'any' of the required signature(s)\n"));
}

TEST_F(FitSignature, KeysAndAlgorithmsMustMatch) {
  build_signed("large", "sha1,rsa4096", 512);
  trust(key("large", "sha1,rsa4096", kRequired));
  EXPECT_EQ(verify(), 0) << output;
  trust(key("large", "sha256,rsa4096", kRequired));
  EXPECT_EQ(verify(), -1) << "same key, other digest";

  build_signed("first", "sha256,rsa4096", 256);
  trust(key("first", "sha256,rsa4096", kRequired));
  EXPECT_EQ(verify(), -1) << "the key is shorter than the algorithm requires";
  build_signed("first", "sha256,rsa2048", 256);
  trust(key("first", "sha256,rsa2048", kRequired));
  int node = fdt_path_offset(fit.data(), "/configurations/c/signature-1");
  fdt_setprop_inplace(fit.data(), node, "algo", "sha512,rsa2048", 15);
  EXPECT_EQ(verify(), -1);
  EXPECT_TRUE(has(output, "Unknown signature algorithm"));
}

// An attack: the signed node of the kernel is moved to a path that isn't booted, and another kernel replaces it.
TEST_F(FitSignature, SignedNodesMustBeTheOnesThatBoot) {
  trust(key("first", "sha256,rsa2048", kRequired));
  const Bytes good = text("signed kernel"), evil = text("another kernel");
  const std::string head = "default = \"c\"; c { kernel = \"kernel-1\"; ";
  const std::string paths[] = {R"("/", "/configurations/c", "/images/kernel-1", "/images/kernel-1/hash-1")",
                               R"("/", "/configurations/c", "/images/x/kernel-1", "/images/x/kernel-1/hash-1")"};
  build(image("kernel-1", "kernel", good, hash(good)),
        head + signature("first", "sha256,rsa2048", paths[0], 256) + "};");
  sign("first");
  ASSERT_EQ(verify(), 0) << output;
  int node = fdt_path_offset(fit.data(), "/configurations/c/signature-1");
  auto *value = static_cast<const u8 *>(fdt_getprop(fit.data(), node, "value", nullptr));
  Bytes stolen(value, value + 256);
  u32 strings = fdt_size_dt_strings(fit.data());

  build("x { " + image("kernel-1", "kernel", good, hash(good)) + " }; " + image("kernel-1", "kernel", evil),
        head + signature("first", "sha256,rsa2048", paths[1], 256) + "};");
  node = fdt_path_offset(fit.data(), "/configurations/c/signature-1");
  be32 hashed_strings[] = {0, strings};
  ASSERT_EQ(fdt_setprop_inplace(fit.data(), node, "value", stolen.data(), 256), 0);
  ASSERT_EQ(fdt_setprop_inplace(fit.data(), node, "hashed-strings", hashed_strings, 8), 0);

  // Check that the attack is real: both trees yield the same bytes to hash.
  const char *nodes[] = {"/", "/configurations/c", "/images/x/kernel-1", "/images/x/kernel-1/hash-1"},
             *data[] = {"data"};
  fdt_region pieces[50];
  char path[200];
  int count = fdt_find_regions(fit.data(), nodes, 4, data, 1, pieces, 49, path, sizeof path, false);
  ASSERT_GT(count, 0);
  pieces[count++] = {fdt_off_dt_strings(fit.data()), strings};
  std::vector<image_region> regions;
  for (int i = 0; i < count; i++)
    regions.push_back({reinterpret_cast<u8 *>(fit.data()) + pieces[i].offset, int(pieces[i].size)});
  image_sign_info info{.keyname = "first",
                       .name = "sha256,rsa2048",
                       .checksum = image_get_checksum_algo("sha256,"),
                       .padding = image_get_padding_algo("pkcs-1.5"),
                       .crypto = image_get_crypto_algo(",rsa2048"),
                       .fdt_blob = gd->fdt_blob,
                       .required_keynode = -1};
  EXPECT_EQ(rsa_verify(&info, regions.data(), count, stolen.data(), 256), 0);

  EXPECT_EQ(verify(), -1);
  EXPECT_TRUE(has(output, "Failed to hash configuration")) << output;
}

// A node's name that contains a slash would change the paths of all nodes after it.
TEST_F(FitSignature, NodeNamesWithSlashesAreRejected) {
  build_signed();
  trust(key("first", "sha256,rsa2048", kRequired));
  int node = fdt_path_offset(fit.data(), "/images/kernel-1/hash-1");
  const_cast<char *>(fdt_get_name(fit.data(), node, nullptr))[4] = '/';
  EXPECT_EQ(verify(), -1);
  EXPECT_TRUE(has(output, "Failed to hash configuration")) << output;
}

TEST_F(FitSignature, TheToolRejectsConfigurationsWithUnsignedParts) {
  const Bytes kernel = text("kernel");
  const std::string checked = image("kernel-1", "kernel", kernel, hash(kernel)), missing = "doesn't exist";
  for (const auto &[images, names, error] : {
           std::tuple{checked, "fdt = \"fdt-1\";", missing},
           {checked, "loadables = \"kernel-1\", \"tee\";", missing},
           {image("kernel-1", "kernel", kernel), "", "wouldn't be signed"},
           {image("kernel-1", "kernel", kernel, "hash-1 { algo = \"sha256\"; qtarn-ignore = <1>; };"), "",
            "wouldn't be signed"},
       }) {
    build(images, "c { kernel = \"kernel-1\"; " + std::string(names) +
                      " signature-1 { algo = \"sha256,rsa2048\"; key-name-hint = \"first\"; }; };");
    std::ofstream{folder + "/image", std::ios::binary}.write(reinterpret_cast<char *>(fit.data()), fit.size() * 8);
    const Bytes told =
        through_tool("cd " + folder + " && ! " + source_folder + "/scripts/sign-image sign image first 2>&1");
    EXPECT_TRUE(has({told.begin(), told.end()}, error)) << images << names;
  }
}

// Anybody can add a script to an image with a signed kernel, and make it the default.
TEST_F(FitSignature, ASignedKernelDoesNotCoverScripts) {
  const Bytes kernel = text("signed kernel");
  build("default = \"s\"; " + image("kernel-1", "kernel", kernel, hash(kernel)) + image("s", "script", text("reset")),
        "default = \"c\"; c { kernel = \"kernel-1\"; " +
            signature("first", "sha256,rsa2048",
                      R"("/", "/configurations/c", "/images/kernel-1", "/images/kernel-1/hash-1")", 256) +
            "};");
  sign("first");
  char *script;
  uint size;
  for (int result : {0, 1}) {
    trust(result ? key("first", "sha256,rsa2048", kRequired) : "");
    EXPECT_EQ(verify(), 0) << output;
    EXPECT_EQ(image_locate_script(fit.data(), 0, nullptr, nullptr, &script, &size), result);
  }
}

// The loadables' memory is reserved while a system is started, and the number of reservations is limited.
TEST_F(Fit, TooManyLoadablesAreRefused) {
  u64 places[2 * 33];
  for (int count : {32, 33}) {
    std::string images, names;
    for (int i = 0; i < count; i++) {
      const std::string name = "x" + std::to_string(i);
      images += image(name, "firmware", text("x"), "load = " + number(ulong(&places[2 * i])));
      names += (i ? ", \"" : "\"") + name + "\"";
    }
    build(images, "c { loadables = " + names + "; };");
    record.fit_hdr_os = fit.data();
    record.fit_uname_cfg = "c";
    lmb_init(&record.loadables);
    EXPECT_EQ(boot_get_loadable(0, nullptr, &record, IH_ARCH_ARM64, nullptr, nullptr), count == 32 ? 0 : -ENOSPC);
  }
  EXPECT_TRUE(has(take_output(), "The list of reserved memory regions is full (32 entries)\n"));
}

// "bootm kernel ramdisk#other" also loads the loadables of "other" from the kernel's image.
TEST_F(FitSignature, TheRamdisksConfigurationIsCheckedForLoadablesToo) {
  build(image("x", "firmware", text("x")), "other { loadables = \"x\"; };");
  record.fit_hdr_os = fit.data();
  record.fit_uname_cfg = "other";
  std::string words[] = {"0", "0#other"};
  char *arguments[] = {words[0].data(), words[1].data()};
  for (int result : {0, -EACCES}) {
    trust(result ? key("first", "sha256,rsa2048", kRequired) : "");
    EXPECT_EQ(boot_get_loadable(2, arguments, &record, IH_ARCH_ARM64, nullptr, nullptr), result);
  }
}

TEST_F(FitSignature, UnsignedPartsAreNotTrusted) {
  trust(key("first", "sha256,rsa2048", kRequired));
  struct {
    const char *property;
    Bytes value;
    const char *message;
  } cases[] = {
      {"hashed-strings", {0, 0, 0, 0, 0xff, 0xff, 0xff, 0xff}, "Failed to hash configuration"},
      {"hashed-strings", {0, 0, 0, 0}, "Failed to hash configuration"},
      {"hashed-nodes", text("/"), "hashed-nodes property must be null-terminated"},
      {"hashed-nodes", {'/', 0}, "Selected config not in hashed nodes"},
      {"hashed-nodes", Bytes(101), "Number of hashed nodes exceeds maximum"},
      {"hashed-nodes", {}, "Can't get hashed-nodes property"},
      {"value", Bytes(255), "Verification failed"},
  };
  build_signed();
  const Tree original = fit;
  for (auto &row : cases) {
    fit = original;
    fit.resize(fit.size() + 100);
    ASSERT_EQ(fdt_open_into(fit.data(), fit.data(), int(fit.size() * 8)), 0);
    int node = fdt_path_offset(fit.data(), "/configurations/c/signature-1");
    ASSERT_EQ(fdt_setprop(fit.data(), node, row.property, row.value.data(), int(row.value.size())), 0);
    EXPECT_EQ(verify(), -1);
    EXPECT_TRUE(has(output, row.message)) << output;
  }
}

// The regions that a signature covers are collected before the tree is verified, in buffers of a fixed size.
TEST_F(FitSignature, LargeConfigurationsAreRefused) {
  trust(key("first", "sha256,rsa2048", kRequired));
  std::string many, deep;
  for (int i = 0; i < 800; i++) many += "x" + std::to_string(i) + " { a; };";
  for (int i = 0; i < 40; i++) deep = "x { " + deep + " };";
  const std::pair<std::string, const char *> cases[] = {
      {many, "Too many hash regions"},
      {deep, "Failed to hash configuration"},
      {std::string(250, 'x') + " { };", "Failed to hash configuration"}};
  for (auto &[nodes, message] : cases) {
    build("", "c { " + nodes + signature("first", "sha256,rsa2048", R"("/", "/configurations/c")", 256) + "};");
    EXPECT_EQ(verify(), -1);
    EXPECT_TRUE(has(output, message)) << output;
  }
}

TEST_F(FitSignature, ImagesCanBeSignedIndividually) {
  const Bytes data = text("payload");
  auto build_image = [&](const std::string &file) {
    Bytes value = through_tool("openssl dgst -sha256 -sign " + folder + "/" + file, data);
    build(image("k", "kernel", data, "signature-1 { algo = \"sha256,rsa2048\"; value = " + hex(value) + "; };"),
          "default = \"c\"; c { kernel = \"k\"; };");
  };
  std::string required = key("first", "sha256,rsa2048", "required = \"image\";");
  std::string optional = key("second", "sha256,rsa2048", "");
  trust(required + optional);
  build_image("first");
  EXPECT_GE(load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED), 0) << output;
  build_image("second");
  EXPECT_EQ(load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED), -EACCES);
  EXPECT_TRUE(has(output, "Failed to verify required signature 'key-first'\n"));
  trust(optional);
  EXPECT_GE(load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED), 0);
  EXPECT_TRUE(has(output, "sha256,rsa2048:+ OK\n")) << "without a hint every key is tried";
  build_image("first");
  EXPECT_GE(load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED), 0) << "an optional signature never fails an image";
  EXPECT_TRUE(has(output, "sha256,rsa2048:- OK\n"));
}

// Unchecked bytes would make it possible to forge signatures for keys with a small exponent, without the private key.
TEST(Padding, EveryByteIsChecked) {
  const checksum_algo *checksum = image_get_checksum_algo("sha256,");
  image_sign_info info{.checksum = checksum};
  const Bytes hash(32, 'h');
  Bytes message{0, 1};
  message.resize(256 - 1 - checksum->der_len - hash.size(), 0xff);
  message.push_back(0);
  message.insert(message.end(), checksum->der_prefix, checksum->der_prefix + checksum->der_len);
  message.insert(message.end(), hash.begin(), hash.end());
  auto verify = [&] { return image_get_padding_algo("pkcs-1.5")->verify(&info, message.data(), 256, hash.data(), 32); };
  EXPECT_EQ(verify(), 0);
  for (u8 &byte : message) {
    byte ^= 1;
    EXPECT_NE(verify(), 0) << &byte - message.data();
    byte ^= 1;
  }
}

TEST_F(FitSignature, InvalidDerKeysAreRejected) {
  trust("");
  const Bytes data = text("signed");
  image_region region{data.data(), int(data.size())};
  auto check = [&](const std::string &file, const char *crypto, Bytes der) {
    image_sign_info info{.name = "",
                         .checksum = image_get_checksum_algo("sha256,"),
                         .padding = image_get_padding_algo("pkcs-1.5"),
                         .crypto = image_get_crypto_algo(crypto),
                         .required_keynode = -1,
                         .key = der.data(),
                         .keylen = int(der.size())};
    Bytes value = through_tool("openssl dgst -sha256 -sign " + folder + "/" + file, data);
    return rsa_verify(&info, &region, 1, value.data(), value.size());
  };
  auto encoded = [&](const std::string &file) {
    return through_tool("openssl rsa -RSAPublicKey_out -outform DER 2>/dev/null -in " + folder + "/" + file);
  };
  EXPECT_EQ(check("first", ",rsa2048", encoded("first")), 0);
  EXPECT_EQ(check("large", ",rsa4096", encoded("large")), 0) << "exponent 3";
  EXPECT_EQ(check("first", ",rsa2048", encoded("second")), -EINVAL);
  EXPECT_EQ(check("first", ",rsa4096", encoded("first")), -EINVAL);

  // The modulus is at offset 9, after two headers of four bytes and a leading zero. The key ends with the exponent,
  // 65537.
  auto changed = [&](size_t from, size_t to, u8 value) {
    Bytes der = encoded("first");
    std::fill(der.begin() + from, der.begin() + to, value);
    return check("first", ",rsa2048", der);
  };
  EXPECT_EQ(changed(9, 265, 0), -EINVAL) << "a modulus of zero";
  EXPECT_EQ(changed(264, 265, 2), -EINVAL) << "an even modulus";
  EXPECT_EQ(changed(9, 13, 0), -EINVAL) << "a short modulus";
  EXPECT_EQ(changed(269, 270, 2), -EINVAL) << "an even exponent";
  EXPECT_EQ(changed(267, 269, 0), -EINVAL) << "an exponent of one";
}

// Whatever a file contains, the loader may only access this file and its own memory. The sanitizers detect violations.
TEST_F(FitSignature, DamagedImagesDoNoHarm) {
  trust(key("first", "sha256,rsa2048", "required = \"image\";") + key("second", "sha256,rsa2048", kRequired));
  const Bytes kernel = text("kernel"), tree = bytes_of(compile_tree(kBaseTree));
  const std::string paths = R"("/", "/configurations/c", "/images/k", "/images/k/hash-1")";
  build(image("k", "kernel", kernel, hash(kernel) + signature("first", "sha256,rsa2048", paths, 256)) +
            "base { type = \"flat_dt\"; data-offset = <0>; data-size = <" + std::to_string(tree.size()) + ">; };" +
            image("one", "flat_dt", overlay("a = \"1\";")) +
            image("two", "flat_dt", through_tool("gzip", overlay("b = \"1\";")), "compression = \"gzip\";"),
        "default = \"c\"; c { kernel = \"k\"; fdt = \"base\", \"one\", \"two\"; " +
            signature("second", "sha256,rsa2048", paths, 256) + "};");
  fdt_set_totalsize(fit.data(), u32(fit.size() * 8));
  append(fit, tree);
  record.verify = 0;
  ASSERT_GE(load_tree("c#c"), 0) << output;
  free(reinterpret_cast<void *>(data));

  const Tree original = fit;
  std::mt19937 random{5};
  int accepted = 0;
  for (int round = 0; round < 1500; round++) {
    fit = original;
    fit.shrink_to_fit();
    gd->ram_base = ulong(fit.data());
    gd->ram_size = fit.size() * 8;
    auto *bytes = reinterpret_cast<u8 *>(fit.data());
    for (int i = random() % 3; i >= 0; i--) {
      size_t place = random() % (fit.size() * 8);
      if (random() % 2) bytes[place] = u8(random());
      else bytes[place] ^= u8(1 << random() % 8);
    }
    if (fit_check_format(fit.data(), ~0ul)) continue;
    accepted++;
    fit_print_contents(fit.data());
    (void)fit_all_image_verify(fit.data());
    record = {};
    record.verify = round % 2;
    load(IH_TYPE_KERNEL, FIT_LOAD_IGNORED);
    if (load_tree("c#c") >= 0 && (data < gd->ram_base || data >= gd->ram_base + gd->ram_size))
      free(reinterpret_cast<void *>(data));
  }
  EXPECT_GT(accepted, 400);
  gd->ram_base = gd->ram_size = 0;
}

}  // namespace
}  // namespace tarn
