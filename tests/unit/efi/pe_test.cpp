/*
 * Checks the loader and the parser for PE programs against a small program that is built in memory
 * byte by byte. Each test takes the bytes from program(), may damage or extend them, and passes
 * them through load() to efi_load_pe or straight to efi_image_parse. The results are compared with
 * the file's layout: addresses, cleared data, console messages and signed regions. Memory that no
 * program wrote must still hold kPattern, which reveals writes outside the image.
 */
#include "efi/image/pe.h"

#include <algorithm>
#include <bit>

#include "common/heap/owner.h"
#include "lib/pe_headers.h"
#include "mutations.h"
#include "platform.h"
#include "uefi_memory.h"

namespace tarn {
namespace {

using Bytes = std::vector<u8>;

template <class T>
void put(Bytes &file, size_t at, T value) {
  if (file.size() < at + sizeof value) file.resize(at + sizeof value);
  memcpy(&file[at], &value, sizeof value);
}

// These are offsets in the file. The optional header has 112 fixed bytes and six directories of 8
// bytes, 112 + 48 = 160, so the section table starts at 0x58 + 160 = 0xf8.
constexpr u32 kHeaders = 0x40, kOptional = kHeaders + 24, kSections = kOptional + 160, kHeadersSize = 0x400;
constexpr u32 kText = 0x1000, kData = 0x2000, kRelocations = 0x3000, kPointer = kData + 8;

// Creates a program with three sections: code, data that is shorter in the file than in memory, and a relocation for an
// address in the data.
Bytes program() {
  Bytes file{'M', 'Z'};
  put<u32>(file, 0x3c, kHeaders);
  put<u32>(file, kHeaders, 0x4550);
  put<u16>(file, kHeaders + 4, PeHeaders::kArm64);
  put<u16>(file, kHeaders + 6, 3);
  put<u16>(file, kHeaders + 20, kSections - kOptional);
  put<u16>(file, kOptional, PeHeaders::kMagic64);
  put<u32>(file, kOptional + 16, kText + 4);
  put<u64>(file, kOptional + 24, 0x10000);
  put<u32>(file, kOptional + 32, 4096);
  put<u32>(file, kOptional + 36, 512);
  put<u32>(file, kOptional + 60, kHeadersSize);
  put<u16>(file, kOptional + 68, 10);
  put<u32>(file, kOptional + 108, 6);
  put<u32>(file, kOptional + 112 + 5 * 8, kRelocations);
  put<u32>(file, kOptional + 112 + 5 * 8 + 4, 20);
  struct {
    u32 memory_size, address, file_size, position;
  } sections[] = {{0x200, kText, 0x200, 0x400}, {0x300, kData, 0x200, 0x600}, {20, kRelocations, 0x200, 0x800}};
  for (int i = 0; i < 3; ++i) put(file, kSections + size_t(i) * 40 + 8, sections[i]);
  // Fills the rest with a byte other than zero, so that tests can tell copied data from cleared
  // memory. This must come before the next lines, since put() would fill the gaps with zeros.
  file.resize(0xa00, 0x11);
  // The pointer is stored for the preferred base 0x10000, so it holds 0x11000. Loading must move
  // it by the difference between the real base and 0x10000.
  put<u64>(file, 0x600 + 8, 0x10000 + kText);
  put<u32>(file, 0x800, kData);
  // A block counts its own 8 bytes: 8 plus two entries of 2 bytes is 12. The first entry has type
  // 10 and offset 8, which selects kPointer. The second one only pads.
  put<u32>(file, 0x804, 12);
  put<u16>(file, 0x808, u16(10 << 12 | 8));
  put<u16>(file, 0x80a, 0);
  // These zeros look like a block of size 0, which must end the table without an error.
  put<u64>(file, 0x80c, 0);  // some linkers pad the table with zeros
  return file;
}

struct Programs : UefiMemory {
  // Loads a copy in memory of exactly its size, so that the sanitizer detects accesses beyond its end.
  static efi_status_t load(const Bytes &file, efi_loaded_image *info, efi_loaded_image_obj *object) {
    // An empty file still gets one byte, because malloc(0) may return null. The copy is freed on
    // return, so the loaded image can't depend on it.
    HeapPtr<u8> copy{static_cast<u8 *>(malloc(file.size() + !file.size()))};
    std::ranges::copy(file, copy.get());
    return efi_load_pe(object, copy.get(), file.size(), info);
  }
  static void unload(const efi_loaded_image &info) {
    EXPECT_EQ(efi_free_pages(u64(info.image_base), efi_size_in_pages(info.image_size)), EFI_SUCCESS);
  }
};

TEST_F(Programs, AreLoadedAndRelocated) {
  efi_loaded_image info{};
  efi_loaded_image_obj object{};
  ASSERT_EQ(load(program(), &info, &object), EFI_SUCCESS);
  auto *image = static_cast<u8 *>(info.image_base);
  EXPECT_EQ(reinterpret_cast<u8 *>(object.entry), image + kText + 4);
  EXPECT_EQ(info.image_code_type, EFI_LOADER_CODE);
  EXPECT_EQ(image[kText], 0x11);
  EXPECT_EQ(image[kData + 0x1ff], 0x11);
  EXPECT_EQ(image[kData + 0x200], 0) << "data that isn't in the file must be zero";
  u64 pointer;
  memcpy(&pointer, image + kPointer, sizeof pointer);
  EXPECT_EQ(pointer, u64(image) + kText);
  unload(info);
}

TEST_F(Programs, LongHeadersStayWithinTheImage) {
  u64 neighbour;
  ASSERT_EQ(efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_LOADER_DATA, 1, &neighbour), EFI_SUCCESS);
  Bytes file = program();
  // The highest section ends at 0x3014, far below the 0x8000 bytes of headers. The file grows too,
  // so the headers fit in it and only the copying into the image must be limited.
  file.resize(0x8000, 0x11);
  put<u32>(file, kOptional + 60, u32(file.size()));
  efi_loaded_image info{};
  efi_loaded_image_obj object{};
  ASSERT_EQ(load(file, &info, &object), EFI_SUCCESS);
  EXPECT_EQ(*reinterpret_cast<u8 *>(neighbour), kPattern);
  unload(info);
  EXPECT_EQ(efi_free_pages(neighbour, 1), EFI_SUCCESS);
}

TEST_F(Programs, InvalidHeadersAreReported) {
  // Each value replaces four bytes, so a 16-bit field is written along with the one after it:
  // 0x8664 | 3 << 16 changes the machine type and keeps three sections. A section position of
  // 0xffffff00 tests for overflow, since adding its 0x200 bytes gives 0x100 in 32 bits.
  struct {
    size_t at;
    u32 value;
    const char *message;
  } cases[] = {
      {0, 'M', "Not a PE-COFF file"},
      {0x3c, 0x980, "Not a PE-COFF file"},
      {0x3c, 0xfffffff8, "Not a PE-COFF file"},
      {kHeaders + 4, 0x8664 | 3 << 16, "Machine type 0x8664 is not supported"},
      {kHeaders + 4, PeHeaders::kArm64 | 100 << 16, "Invalid number of sections: 100"},
      {kHeaders + 4, PeHeaders::kArm64, "Not a PE-COFF file"},  // without sections, the program has no size
      {kOptional, 0x30b, "Invalid optional header magic 30b"},
      {kOptional + 16, 0x4000, "Not a PE-COFF file"},
      {kOptional + 32, 3, "Out of memory"},
      {kOptional + 112 + 5 * 8, 0x3ff8, "Not a PE-COFF file"},  // relocations beyond the image's end
      {kSections + 20, 0x900, "Not a PE-COFF file"},            // a section beyond the file's end
      {kSections + 20, 0xffffff00, "Not a PE-COFF file"},
      {kSections + 12, 0xffffff00, "Out of memory"},
      {0x800, 0xfffffff0, "Not a PE-COFF file"},  // relocates an address outside the image
      {0x804, 4, "Not a PE-COFF file"},
      {0x808, 4 << 12 | 8, "Unknown Relocation off 2008 type 4"},
  };
  for (auto &c : cases) {
    Bytes file = program();
    put(file, c.at, c.value);
    efi_loaded_image info{};
    efi_loaded_image_obj object{};
    console_output.clear();
    EXPECT_NE(load(file, &info, &object), EFI_SUCCESS) << c.message;
    EXPECT_EQ(console_output, std::string(c.message) + "\n");
  }
}

// The signature must cover the whole file, except for the checksum and the location of the signature itself.
TEST_F(Programs, TheSignatureCoversEveryLoadedByte) {
  Bytes file = program();
  file.resize(file.size() + 100, 0x11);  // signing tools include data after the sections
  efi_image_regions *regions;
  const void *certificates;
  size_t length;
  ASSERT_TRUE(efi_image_parse(file.data(), file.size(), &regions, &certificates, &length));
  HeapPtr<efi_image_regions> owner{regions};
  Bytes covered(file.size());
  for (const image_region &region : std::span{regions->reg, size_t(regions->num)})
    std::fill_n(covered.begin() + (static_cast<const u8 *>(region.data) - file.data()), region.size, 1);
  for (size_t i = 0; i < file.size(); ++i) {
    // The checksum is at offset 64 of the optional header. The signature's location is directory
    // 4, at 112 + 4 * 8 = 144, and takes 8 bytes.
    bool exempt = (i >= kOptional + 64 && i < kOptional + 68) || (i >= kOptional + 144 && i < kOptional + 152);
    EXPECT_EQ(covered[i], !exempt) << i;
  }
}

TEST_F(Programs, DamagedProgramsChangeOnlyTheirOwnMemory) {
  std::minstd_rand random{11};
  const Bytes good = program();
  int loaded = 0;
  for (int i = 0; i < 6000; ++i) {
    Bytes file = mutate(good, random);
    // Most of the file is payload, so only headers are damaged in every second round.
    if (i % 2)
      file = Bytes(good), file[random() % kSections] = u8(random()), file[kSections + random() % 120] = u8(random());
    efi_image_regions *regions;
    const void *certificates;
    size_t length;
    HeapPtr<u8> copy{static_cast<u8 *>(malloc(file.size() + !file.size()))};
    std::ranges::copy(file, copy.get());
    if (efi_image_parse(copy.get(), file.size(), &regions, &certificates, &length)) {
      // Reads each byte of the regions, so that a region outside the file is detected. The empty
      // assembly statement uses the sum, which keeps the compiler from removing the loop.
      u8 sum = 0;
      for (const image_region &region : std::span{regions->reg, size_t(regions->num)})
        for (int byte = 0; byte < region.size; ++byte) sum ^= static_cast<const u8 *>(region.data)[byte];
      asm volatile("" : : "r"(sum));
      free(regions);
    }
    efi_loaded_image info{};
    efi_loaded_image_obj object{};
    if (load(file, &info, &object) != EFI_SUCCESS) {
      memset(memory().data(), kPattern, memory().size());  // the failed load may have written there
      continue;
    }
    ++loaded;
    auto *image = static_cast<u8 *>(info.image_base), *end = image + efi_size_in_pages(info.image_size) * EFI_PAGE_SIZE;
    auto untouched = [](u8 byte) { return byte == kPattern; };
    ASSERT_TRUE(std::all_of(std::max(memory().data(), image - 64 * KiB), image, untouched));
    ASSERT_TRUE(std::all_of(end, memory().data() + memory().size(), untouched));
    std::fill(image, end, kPattern);
    unload(info);
  }
  // Without this, the test could pass although nearly all programs were refused and the checks
  // above hardly ran.
  EXPECT_GT(loaded, 300);
}

}  // namespace
}  // namespace tarn
