/*
 * Builds device paths byte by byte and checks how they are printed, joined, split and measured.
 * The helpers of the fixture put a header in front of the data of each node, and tests chain such
 * nodes with an end node to form a path. Results that the functions allocate are held by Path,
 * which returns them to the pool. Many inputs are malformed on purpose, with lengths that are too
 * short, too long or zero, since walking a path depends on the length in each node.
 */
#include "efi/device_path/device_path.h"

#include "common/text/charset.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/memory/pool_owner.h"
#include "uefi_memory.h"

namespace tarn {
namespace {

using Path = PoolPtr<efi_device_path>;
using Bytes = std::vector<u8>;

struct DevicePaths : UefiMemory {
  static std::string text(const efi_device_path *path) {
    PoolPtr<char16_t> wide{efi_dp_str(path)};
    // A UTF-16 unit takes at most three bytes in UTF-8, plus one for the terminator. Returning
    // c_str() drops the unused rest.
    std::string result(3 * u16_strlen(wide.get()) + 1, 0);
    char *end = result.data();
    utf16_utf8_strcpy(&end, wide.get());
    return result.c_str();
  }
  static Bytes node(u8 type, u8 sub_type, Bytes data) {
    // The length includes the 4 bytes of the header and is stored with its low byte first: 1200
    // bytes of data give 1204, stored as 0xb4, 4.
    data.insert(data.begin(), {type, sub_type, u8(data.size() + 4), u8((data.size() + 4) >> 8)});
    return data;
  }
  static const efi_device_path *as_path(const Bytes &bytes) {
    return reinterpret_cast<const efi_device_path *>(bytes.data());
  }
};

// Sub-type 0xff ends the whole path, while 1 ends one instance and another follows.
const Bytes kEnd{0x7f, 0xff, 4, 0}, kInstanceEnd{0x7f, 1, 4, 0};

Bytes operator+(Bytes a, const Bytes &b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

TEST_F(DevicePaths, AreConvertedToStandardText) {
  // The first three fields of a GUID are stored with the low byte first, so 33 22 11 00 is printed
  // as 00112233. The remaining bytes keep their order.
  const Bytes guid{0x33, 0x22, 0x11, 0x00, 0x55, 0x44, 0x77, 0x66, 8, 9, 10, 11, 12, 13, 14, 15};
  struct {
    Bytes node;
    const char *text;
  } cases[] = {
      {node(1, 4, guid), "VenHw(00112233-4455-6677-0809-0a0b0c0d0e0f)"},
      {node(1, 4, guid + Bytes{1, 0xab}), "VenHw(00112233-4455-6677-0809-0a0b0c0d0e0f,01ab)"},
      {node(1, 4, guid + Bytes(234)), "VenHw(00112233-4455-6677-0809-0a0b0c0d0e0f)"},
      {node(1, 4, {1, 2}), "UNKNOWN(0001,0004)"},  // too short for its type
      {node(1, 5, {3, 0, 0, 0}), "Ctrl(0x3)"},
      {node(3, 5, {2, 1}), "USB(0x2,0x1)"},
      {node(3, 14, Bytes(4) + Bytes{0, 0xc2, 1, 0, 0, 0, 0, 0, 8, 1, 2}), "Uart(115200,8,N,1.5)"},
      {node(3, 23, {1, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8}), "NVMe(0x1,08-07-06-05-04-03-02-01)"},
      {node(3, 24, {'h', 't', 't', 'p'}), "Uri(http)"},
      {node(3, 26, {1}), "SD(1)"},
      {node(4, 4, {'a', 0, 'b', 0}), "ab"},  // without a terminator
      {node(9, 9, {}), "UNKNOWN(0009,0009)"},
  };
  for (auto &c : cases) EXPECT_EQ(text(as_path(c.node + kEnd)), std::string("/") + c.text);
  EXPECT_EQ(text(as_path(node(3, 26, {0}) + kInstanceEnd + node(3, 26, {1}) + kEnd)), "/SD(0),/SD(1)");
}

TEST_F(DevicePaths, LongNamesAreCutBetweenCharacters) {
  Bytes name;
  // The text would take 1800 bytes, more than the limit of 1024 that is checked below.
  for (int i = 0; i < 600; ++i) name = name + Bytes{0xac, 0x20};  // three bytes each in UTF-8
  Bytes file = node(4, 4, name);
  for (const Bytes &path : {file + kEnd, file + file + kEnd, node(3, 26, {1}) + file + kEnd}) {
    std::string result = text(as_path(path));
    EXPECT_LT(result.size(), 1024u);
    // The text must end with a whole euro sign, not with one or two of its three bytes.
    EXPECT_EQ(result.substr(result.size() - 3), "\u20ac");
  }
}

TEST_F(DevicePaths, FilePathsAreAppendedAndSplitOff) {
  Bytes card = node(3, 26, {1}) + kEnd;
  Path file{efi_dp_from_file(as_path(card), "/EFI/BOOT/BOOTAA64.EFI")}, device, name;
  EXPECT_EQ(text(file.get()), "/SD(1)/\\EFI\\BOOT\\BOOTAA64.EFI");
  ASSERT_EQ(efi_dp_split_file_path(file.get(), device.out(), name.out()), EFI_SUCCESS);
  EXPECT_EQ(text(device.get()), "/SD(1)");
  EXPECT_EQ(text(name.get()), "/\\EFI\\BOOT\\BOOTAA64.EFI");
  Path bare{efi_dp_from_file(as_path(card), "")};
  EXPECT_EQ(text(bare.get()), "/SD(1)");
  // 40000 characters take 80000 bytes, more than the 16 bits of a node's length can state.
  EXPECT_EQ(efi_dp_from_file(nullptr, std::string(40000, 'x').c_str()), nullptr);
}

TEST_F(DevicePaths, InstancesAreReturnedOneByOne) {
  // Without a first path, the result is a copy of the second.
  Path first{efi_dp_append_instance(nullptr, as_path(node(3, 26, {0}) + kEnd))},
      both{efi_dp_append_instance(first.get(), as_path(node(3, 26, {1}) + kEnd))};
  EXPECT_TRUE(efi_dp_is_multi_instance(both.get()));
  efi_device_path *rest = both.get();
  size_t size;
  Path one{efi_dp_get_next_instance(&rest, &size)};
  // The instance consists of a node of 5 bytes and a new end node of 4. Each call moves rest on,
  // and null marks the end of the list.
  EXPECT_EQ(size, 9u);
  ASSERT_NE(rest, nullptr);
  Path two{efi_dp_get_next_instance(&rest, &size)};
  EXPECT_EQ(text(two.get()), "/SD(1)");
  EXPECT_EQ(rest, nullptr);

  // The node between the instances is 9 bytes long, and its data looks like a node of its own. It
  // must be skipped by its stated length, not by the usual 4 bytes.
  Bytes long_end = node(3, 26, {1}) + node(0x7f, 1, {3, 26, 5, 0, 9}) + node(3, 26, {2}) + kEnd;
  rest = const_cast<efi_device_path *>(as_path(long_end));
  Path before{efi_dp_get_next_instance(&rest, &size)}, behind{efi_dp_get_next_instance(&rest, nullptr)};
  EXPECT_EQ(size, 9u);
  EXPECT_EQ(efi_dp_instance_size(before.get()), 5u);
  EXPECT_EQ(text(behind.get()), "/SD(2)");
  EXPECT_EQ(rest, nullptr);

  Bytes odd = node(3, 26, {1}) + Bytes{0x7f, 0, 4, 0};  // an end node of an unknown kind
  rest = const_cast<efi_device_path *>(as_path(odd));
  Path only{efi_dp_get_next_instance(&rest, &size)};
  EXPECT_EQ(size, odd.size());
  EXPECT_EQ(text(as_path(odd + node(3, 26, {2}) + kEnd)), "/SD(1)");  // nothing after the end node is read
  EXPECT_EQ(rest, nullptr);
}

TEST_F(DevicePaths, TheLengthOfUntrustedPathsIsChecked) {
  Bytes good = node(3, 26, {1}) + kInstanceEnd + node(3, 26, {2}) + kEnd;
  EXPECT_EQ(efi_dp_check_length(as_path(good), long(good.size())), long(good.size()));
  for (size_t size = 0; size < good.size(); ++size) {
    Bytes cut(good.begin(), good.begin() + long(size));
    EXPECT_EQ(efi_dp_check_length(as_path(cut), long(size)), -1);
    // Here the bytes behind the limit exist and are valid, so a check that ignores the limit would
    // find the end node and succeed.
    EXPECT_EQ(efi_dp_check_length(as_path(good), long(size)), -1) << "must not read beyond the given length";
  }
  // With a length of 0, a loop that adds the length would never advance.
  Bytes stuck{3, 26, 0, 0, 0, 0};
  EXPECT_EQ(efi_dp_check_length(as_path(stuck), 6), -1);
}

// Operating systems write boot options, which may be truncated.
TEST_F(DevicePaths, TruncatedBootOptionsAreRejected) {
  const Bytes path = node(3, 26, {1}) + kEnd;
  // Consists of 4 bytes of attributes, 2 bytes with the length of the path, the label "L" with its
  // terminator in UTF-16, and the path.
  const Bytes whole = Bytes{1, 0, 0, 0, u8(path.size()), 0, 'L', 0, 0, 0} + path;
  auto status = [](Bytes option) {
    efi_load_option result;
    size_t size = option.size();
    return efi_deserialize_load_option(&result, option.data(), &size);
  };
  EXPECT_EQ(status(whole), EFI_SUCCESS);
  for (size_t size = 0; size < whole.size(); ++size)
    EXPECT_EQ(status({whole.begin(), whole.begin() + long(size)}), EFI_INVALID_PARAMETER) << size;
  Bytes endless = whole;
  // Turns the type of the end node into another one, so that the path has no end within its stated
  // length.
  endless[whole.size() - kEnd.size()] = 3;
  EXPECT_EQ(status(endless), EFI_INVALID_PARAMETER);
}

TEST_F(DevicePaths, EndAtANodeWithoutLength) {
  // The lengths 0, 3 and 0 are smaller than the header of 4 bytes, so no next node can be derived
  // from them.
  for (Bytes stuck : {Bytes{3, 26, 0, 0}, Bytes{1, 1, 3, 0}, Bytes{0x7f, 1, 0, 0}}) {
    Bytes path = node(3, 26, {1}) + stuck;
    efi_device_path *rest = const_cast<efi_device_path *>(as_path(path));
    // Only the valid first node is counted. The functions treat the broken node as the end of the
    // path instead of failing or looping.
    EXPECT_EQ(efi_dp_size(rest), 5u);
    EXPECT_EQ(efi_dp_next(rest), nullptr);
    EXPECT_FALSE(efi_dp_is_multi_instance(rest));
    EXPECT_EQ(efi_dp_append_node(rest, as_path(stuck)), nullptr);
    Path device, name, instance;
    EXPECT_EQ(efi_dp_split_file_path(rest, device.out(), name.out()), EFI_SUCCESS);
    EXPECT_EQ(name.get(), nullptr);
    // Must set rest to null, otherwise a caller that loops over the instances would not finish.
    instance.reset(efi_dp_get_next_instance(&rest, nullptr));
    EXPECT_EQ(rest, nullptr);
  }
}

}  // namespace
}  // namespace tarn
