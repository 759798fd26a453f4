// Tests untrusted capsules: whatever sizes they state, only data inside them is passed on as firmware.
#include "efi/capsule/capsule.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include <libfdt.h>

#include "device_tree.h"
#include "driver_model.h"
#include "efi/api/signature.h"
#include "efi/capsule/on_disk.h"
#include "efi/core/object.h"
#include "efi/efi_loader.h"
#include "efi/fwu/fake_banks.h"
#include "efi/uefi_memory.h"
#include "efi/variable/variable.h"
#include "host_tools.h"
#include "mutations.h"
#include "platform.h"

namespace tarn {
namespace {

using Bytes = std::vector<u8>;

std::string received;  // the last image that was passed to set_image()

// Follows the two-step protocol for sizes: a caller with too little room learns the needed size
// and asks again. It describes a single image with index 1, the one that firmware_capsule()
// addresses.
efi_status_t get_image_info(efi_firmware_management_protocol *, size_t *size, efi_firmware_image_descriptor *info,
                            u32 *version, u8 *count, size_t *step, u32 *, char16_t **) {
  // The needed size is stored in either case, while the caller's old value is kept for the
  // comparison.
  size_t room = std::exchange(*size, sizeof *info);
  if (room < sizeof *info) return EFI_BUFFER_TOO_SMALL;
  *info = {.image_index = 1, .image_type_id = kBankImage, .version = 7, .hardware_instance = 1};
  *version = 4;
  *count = 1;
  *step = sizeof *info;
  return EFI_SUCCESS;
}
efi_status_t set_image(efi_firmware_management_protocol *, u8, const void *image, size_t size, const void *,
                       efi_status_t (*)(size_t), char16_t **) {
  received.assign(static_cast<const char *>(image), size);  // reads every byte, so that a wrong size is detected
  return EFI_SUCCESS;
}
// Stands in for a firmware driver. Just these two functions are set, the others remain null.
efi_firmware_management_protocol place{.get_image_info = get_image_info, .set_image = set_image};

// Copies the record as it lies in memory, so Record must be a packed type whose fields already
// have the byte order of the capsule.
template <class Record>
void append(Bytes &bytes, const Record &record) {
  auto *start = reinterpret_cast<const u8 *>(&record);
  bytes.insert(bytes.end(), start, start + sizeof record);
}

// Builds a capsule with one driver and one image: the 28 bytes of the capsule header, 8 bytes of
// the management header, two offsets, the image header, optionally an authentication block, and
// the payload. The tests change single bytes by these positions.
Bytes firmware_capsule(const std::string &payload, bool authenticated = false) {
  Bytes bytes;
  const std::string certificate = "certificate";
  // The authentication block and its certificate count as part of the image, so they are included
  // in update_image_size. The installer has to strip them before it passes on the payload.
  u32 extra = authenticated ? u32(sizeof(efi_firmware_image_authentication) + certificate.size()) : 0;
  append(bytes, efi_capsule_header{efi_guid_firmware_management_capsule_id, sizeof(efi_capsule_header), 0, 0});
  append(bytes, efi_firmware_management_capsule_header{1, 1, 1});
  append(bytes, le64{~0ull});  // offset of a driver, which is ignored
  // Offsets count from the start of the management header: 8 bytes of header and two offsets of 8
  // bytes each put the image header at 24.
  append(bytes, le64{24});
  append(bytes, efi_firmware_management_capsule_image_header{.version = 3,
                                                             .update_image_type_id = kBankImage,
                                                             .update_image_index = 1,
                                                             .update_image_size = u32(payload.size()) + extra,
                                                             .image_capsule_support = authenticated});
  if (authenticated) {
    // The length in the certificate header doesn't cover the 8 bytes of the counter in front of
    // it, hence the subtraction.
    append(bytes, efi_firmware_image_authentication{.auth_info = {.hdr = {.dwLength = extra - 8}}});
    bytes.insert(bytes.end(), certificate.begin(), certificate.end());
  }
  bytes.insert(bytes.end(), payload.begin(), payload.end());
  // The total is known only now. Its field lies at 24, behind the 16 bytes of the GUID and two
  // fields of 4 bytes each.
  le32 size = u32(bytes.size());
  memcpy(&bytes[24], &size, 4);
  return bytes;
}

// Installs the fake protocol on a handle of its own, so that capsules for kBankImage reach
// set_image() above. The variables and the banks are set up first because an update works with
// both.
class Capsules : public DriverModelTest {
 protected:
  void SetUp() override {
    UefiMemory::forget_everything();
    start(kBankTree);
    ASSERT_EQ(efi_init_variables(), EFI_SUCCESS);
    fake_banks.fill();
    ASSERT_TRUE(FakeBanks::restart());
    ASSERT_EQ(
        efi_install_multiple_protocol_interfaces(&handle_, &efi_guid_firmware_management_protocol, &place, nullptr),
        EFI_SUCCESS);
  }
  void TearDown() override { efi_delete_handle(handle_); }
  // Applies a copy in memory of exactly its size, so that the sanitizer detects accesses beyond its end.
  static efi_status_t apply(const Bytes &bytes) {
    // A marker that set_image() overwrites. If it is still there afterwards, no image was passed
    // on.
    received = "nothing";
    // At least a whole header is allocated, even for fewer bytes, as the callee gets a pointer to
    // that type.
    auto *copy = static_cast<efi_capsule_header *>(::malloc(std::max(bytes.size(), sizeof(efi_capsule_header))));
    memcpy(static_cast<void *>(copy), bytes.data(), bytes.size());
    efi_status_t status = efi_capsule_update_firmware(copy);
    ::free(copy);
    return status;
  }

 private:
  efi_handle_t handle_ = nullptr;
};

TEST_F(Capsules, ValidPayloadsAreInstalled) {
  EXPECT_EQ(apply(firmware_capsule("new firmware")), EFI_SUCCESS);
  EXPECT_EQ(received, "new firmware");
  EXPECT_EQ(apply(firmware_capsule("signed firmware", true)), EFI_SUCCESS);
  EXPECT_EQ(received, "signed firmware");
  Bytes other = firmware_capsule("x");
  // The type follows 28 bytes of capsule header, 24 bytes up to the image header and 4 bytes of
  // version.
  other[28 + 24 + 4] ^= 1;  // the type of another firmware
  EXPECT_EQ(apply(other), EFI_UNSUPPORTED);
  EXPECT_EQ(received, "nothing");
  Bytes empty = firmware_capsule("x");
  // The count of payloads is the last field of the management header, at its offset 6. With 0 the
  // capsule is well formed but holds no image.
  empty[28 + 6] = 0;
  EXPECT_NE(apply(empty), EFI_SUCCESS) << "without firmware, the old contents of the other bank would start";
}

TEST_F(Capsules, DamagedCapsulesAreReadWithinBounds) {
  std::minstd_rand random{1};
  int applied = 0;
  for (int i = 0; i < 20000; i++) {
    // Odd rounds use the authenticated form, so that the lengths in the certificate are damaged as
    // well. The fixed seed makes a failure repeatable.
    Bytes bytes = mutate(firmware_capsule("firmware", i % 2), random);
    if (bytes.size() < sizeof(efi_capsule_header)) continue;
    // Callers have already checked this size.
    le32 size = u32(bytes.size());
    // The mutation may have changed the length or this field. Restoring it leaves the inner sizes
    // and offsets as the ones that can be wrong.
    memcpy(&bytes[24], &size, 4);
    applied += apply(bytes) == EFI_SUCCESS;
  }
  // Ensures that enough changed capsules still get as far as set_image(). If nearly all were
  // refused early, the test would prove little.
  EXPECT_GT(applied, 400);
  console_output.clear();
}

TEST_F(Capsules, AFolderThatCannotBeReadToItsEndIsNotUsed) {
  // The functions below must convert to plain function pointers and so can't capture anything.
  // Static variables are reachable without a capture.
  static int readable;
  static efi_status_t result;
  // Acts as a folder and as whatever is opened in it, since open() returns the same object.
  efi_file_handle folder{
      .open = [](efi_file_handle *self, efi_file_handle **opened, const char16_t *, u64, u64) -> efi_status_t {
        *opened = self;
        return EFI_SUCCESS;
      },
      .close = [](efi_file_handle *) -> efi_status_t { return EFI_SUCCESS; },
      .read = [](efi_file_handle *, size_t *size, void *buffer) -> efi_status_t {
        *size = 0;
        // Starting from 2, two calls deliver an entry and the third ends the list with size 0 and
        // the chosen status. The counter is then -1, which counts as true, so reading on would
        // deliver more entries and show up in count().
        if (!readable--) return result;
        auto *entry = static_cast<efi_file_info *>(buffer);
        *entry = {};
        // The name lies behind the fixed part of the structure, so the reported size is the sum of
        // both.
        memcpy(entry->file_name, u"a.cap", sizeof u"a.cap");
        *size = sizeof *entry + sizeof u"a.cap";
        return EFI_SUCCESS;
      }};
  // Success with size 0 is the regular end of a folder. With the error, the same two files have
  // been found, but list() must still report failure.
  for (efi_status_t end : {EFI_SUCCESS, EFI_DEVICE_ERROR}) {
    readable = 2;
    result = end;
    CapsuleFiles files{&folder};
    EXPECT_EQ(files.list(), end == EFI_SUCCESS);
    EXPECT_EQ(files.count(), 2u);
  }
  take_output();
}

// Creates a firmware package: a header with the version, followed by a FIT with one image.
Bytes package(u32 version) {
  std::string digest;
  // Writes the digest as the hex bytes that a device tree source expects. It covers the same three
  // bytes as the data property below, 6e 65 77, which is "new".
  for (u8 byte : host_digest("sha256", {'n', 'e', 'w'})) {
    char text[4];
    std::snprintf(text, sizeof text, "%02x ", byte);
    digest += text;
  }
  auto tree = compile_tree(
      "description = \"update\"; timestamp = <1>; images { fip { type = \"firmware\"; compression = \"none\"; "
      "load = <0>; data = [6e 65 77]; hash-1 { algo = \"sha256\"; value = [" +
      digest + "]; }; }; };");
  // The header takes 16 bytes: the magic, its own size, the version and a field that is 0.
  Bytes bytes{'M', 'S', 'S', '1'};
  for (u32 field : {16u, version, 0u}) append(bytes, le32{field});
  auto *start = reinterpret_cast<const u8 *>(tree.data());
  // The tree states its own length. The vector consists of whole u64 elements and may be longer.
  bytes.insert(bytes.end(), start, start + fdt_totalsize(start));
  return bytes;
}

// Runs the real driver for FIT images against the fake banks. The added node sets 4 as the lowest
// version that image 1 accepts.
class FirmwarePackages : public DriverModelTest {
 protected:
  void SetUp() override {
    UefiMemory::forget_everything();
    start(std::string{kBankTree} +
          "firmware-version { fip { image-type-id = \"19d5df83-11b0-457b-be2c-7559c13142a5\"; image-index = <1>; "
          "lowest-supported-version = <4>; }; };");
    ASSERT_EQ(efi_init_variables(), EFI_SUCCESS);
    take_output();
  }
  static efi_status_t set(const Bytes &bytes, u8 index = 1) {
    std::unique_ptr<u8[]> exact{new u8[bytes.size()]};  // so that the sanitizer detects reads beyond its end
    std::ranges::copy(bytes, exact.get());
    return efi_fmp_fit.set_image(&efi_fmp_fit, index, exact.get(), bytes.size(), nullptr, nullptr, nullptr);
  }
  // Asks twice, as applications do: with size 0 to learn the needed size, then with a descriptor
  // of that size. The first call also leaves the right value in size for the second.
  static efi_firmware_image_descriptor info() {
    efi_firmware_image_descriptor image{};
    size_t size = 0, step;
    u32 version, package_version;
    u8 count;
    char16_t *name;
    auto ask = [&](auto *place) {
      return efi_fmp_fit.get_image_info(&efi_fmp_fit, &size, place, &version, &count, &step, &package_version, &name);
    };
    EXPECT_EQ(ask(static_cast<efi_firmware_image_descriptor *>(nullptr)), EFI_BUFFER_TOO_SMALL);
    EXPECT_EQ(size, sizeof image);
    EXPECT_EQ(ask(&image), EFI_SUCCESS);
    return image;
  }
};

TEST_F(FirmwarePackages, OlderVersionsAreRejected) {
  EXPECT_EQ(info().version, 0);
  EXPECT_EQ(info().lowest_supported_image_version, 4);
  EXPECT_EQ(set(package(3)), EFI_INVALID_PARAMETER);
  EXPECT_EQ(take_output(), "Firmware version 3 too low. Expecting >= 4. Aborting update\n");
  EXPECT_EQ(set(package(5)), EFI_SUCCESS);
  EXPECT_EQ(info().version, 5);
  // The device tree describes no image with index 2.
  EXPECT_EQ(set(package(6), 2), EFI_INVALID_PARAMETER);
  // One flipped bit in the image data no longer matches the hash in the FIT. The version must stay
  // at 5, as nothing usable was installed.
  Bytes damaged = package(6);
  *std::ranges::search(damaged, std::string{"new"}).begin() ^= 1;
  EXPECT_EQ(set(damaged), EFI_DEVICE_ERROR);
  EXPECT_EQ(info().version, 5);
  take_output();
}

// fwupd, for instance, regards an update as successful if the new version is reported after the restart.
TEST_F(FirmwarePackages, TheVersionIsThatOfTheRunningBank) {
  // Simulates a restart into the given bank. The capsule drivers are loaded again because that is
  // when the reported version is determined anew.
  auto start_bank = [](uint bank) {
    fake_banks.started = bank;
    EXPECT_TRUE(FakeBanks::restart());
    EXPECT_EQ(efi_load_capsule_drivers(), EFI_SUCCESS);
    return info().version;
  };
  fake_banks.fill();
  start_bank(0);
  // Bank 0 is running, so the update goes to bank 1, which reports 5 once it is started. Version 6
  // then goes to bank 0.
  EXPECT_EQ(set(package(5)), EFI_SUCCESS);
  EXPECT_EQ(start_bank(1), 5);
  EXPECT_EQ(set(package(6)), EFI_SUCCESS);
  EXPECT_EQ(info().version, 6);
  // Version 6 was reported right after its installation, but starting bank 1 again shows that
  // bank's 5. Only a start of bank 0 brings back 6.
  EXPECT_EQ(start_bank(1), 5);
  EXPECT_EQ(start_bank(0), 6);

  // A state of just four words, with the version in the first, must still be understood. Bank 1
  // then reports 7 instead of its former 5.
  const u32 state_by_older_loader[4] = {7};
  EXPECT_EQ(efi_set_variable_int(u"FmpState0001", &kBankImage, EFI_VARIABLE_READ_ONLY | kLastingVariable,
                                 sizeof state_by_older_loader, state_by_older_loader, false),
            EFI_SUCCESS);
  EXPECT_EQ(start_bank(1), 7);
  take_output();
}

TEST_F(FirmwarePackages, TruncatedPackagesAreRejected) {
  const Bytes good = package(5);
  // The steps grow with the size: each length up to 8 is tried, then 10, 12, 14, 16, 19 and so on.
  // This covers the header densely without taking long for the tree.
  for (size_t size = 0; size < good.size(); size += 1 + size / 8)
    EXPECT_EQ(set({good.begin(), good.begin() + long(size)}), EFI_INVALID_PARAMETER) << size;
  // Sizes of the header around the right one, 16, and ones that point far beyond the package or
  // overflow when added to an address.
  for (u32 header : {0u, 15u, 17u, 255u, ~0u}) {
    Bytes changed = good;
    memcpy(&changed[4], &header, sizeof header);
    EXPECT_EQ(set(changed), EFI_INVALID_PARAMETER) << header;
  }
  EXPECT_NE(take_output().find("The capsule doesn't contain a complete FIT image\n"), std::string::npos);
}

}  // namespace

}  // namespace tarn
