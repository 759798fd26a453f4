/*
 * Builds two HII package lists as constants, laid out byte for byte as the database expects them.
 * Small structs describe the packages and fill in their own lengths by sizeof, and the lists put
 * them one after another between a list header and an end package. This works only without
 * padding, so assertions on the sizes guard each level. Users get references to the list headers
 * and reach the packages through the memory that follows.
 */
#include "efi/selftest/units/hii_packages.h"

namespace tarn {
namespace {

// A UTF-16 string as in packages, where it needn't be aligned.
template <size_t size>
struct Text {
  le16 characters[size];

  // The size includes the terminating null character: u"English" makes a Text<8> of 16 bytes.
  constexpr Text(const char16_t (&text)[size]) {
    for (size_t i = 0; i < size; ++i) characters[i] = text[i];
  }
};

// Packs the type into the top 8 bits and the length, including this header, into the lower 24. A
// string package of type 4 and 78 bytes gives 0x0400004e.
template <class Package>
constexpr efi_hii_package_header header(u8 type) {
  return {u32(type) << 24 | u32(sizeof(Package))};
}

// The fixed part has 46 bytes and the languages 14, so the string blocks start at 60. Both numbers
// must change along with `languages`. The blocks take 1 + 16 + 1 bytes, which makes 78. String ids
// count from 1, so language_name refers to "English".
struct StringPackage {
  efi_hii_strings_package strings{.header = header<StringPackage>(EFI_HII_PACKAGE_STRINGS),
                                  .header_size = 60,
                                  .string_info_offset = 60,
                                  .language_name = 1};
  char languages[14] = "en-US;zh-Hant";
  u8 block_type = EFI_HII_SIBT_STRING_UCS2;
  Text<8> text = u"English";
  u8 end = EFI_HII_SIBT_END;
};
static_assert(sizeof(StringPackage) == 78);

struct KeyDescriptor {
  le32 key;
  le16 unicode, shifted_unicode, alt_gr_unicode, shifted_alt_gr_unicode, modifier, affected_attribute;
};
// Gives no characters for the combinations with AltGr.
constexpr KeyDescriptor letter(u32 key, char16_t small, char16_t capital) { return {key, small, capital, 0, 0, 0, 1}; }

struct Layout {
  efi_hii_keyboard_layout layout;
  KeyDescriptor keys[2];
  le16 description_count = 1;
  Text<18> description;

  constexpr Layout(const efi_guid_t &guid, KeyDescriptor first, KeyDescriptor second, const char16_t (&text)[18])
      : layout{sizeof(Layout), guid, sizeof layout + sizeof keys, 2}, keys{first, second}, description{text} {}
};
static_assert(sizeof(Layout) == 93);

struct KeyboardPackage {
  efi_hii_keyboard_package keyboard{header<KeyboardPackage>(EFI_HII_PACKAGE_KEYBOARD_LAYOUT), 2};
  Layout layouts[2];
};
// A header of 4 bytes, a count of 2 bytes and two layouts of 93.
static_assert(sizeof(KeyboardPackage) == 192);

// The check of list_package_lists() searches for this GUID, so both must stay equal.
constexpr efi_hii_guid_package kGuidPackage{header<efi_hii_guid_package>(EFI_HII_PACKAGE_TYPE_GUID),
                                            "0387c95a-d703-2346-b2ab-d0c7dd9044f8"_guid};
constexpr efi_hii_package_header kEndPackage = header<efi_hii_package_header>(EFI_HII_PACKAGE_END);

// Codes for the positions of these keys on the keyboard.
constexpr u32 kKeyA = 39, kKeyS = 40, kKeyD = 41, kKeyQ = 54, kKeyW = 55, kKeyE = 56, kKeyR = 57;

constexpr struct PackageList1 {
  efi_hii_package_list_header head{"03abcd89-03f4-7044-81de-99b18120f768"_guid, sizeof(PackageList1)};
  efi_hii_guid_package guid = kGuidPackage;
  StringPackage strings;
  KeyboardPackage keyboard{
      .layouts = {{kLayoutGuid11, letter(kKeyQ, u'q', u'Q'), letter(kKeyW, u'w', u'W'), u"en-US Simple1only"},
                  {"2ae60b3e-b9d6-49d8-9a16-c248f1eba8db"_guid, letter(kKeyE, u'e', u'E'), letter(kKeyR, u'r', u'R'),
                   u"en-US Simple2only"}}};
  efi_hii_package_header end = kEndPackage;
} list1;
// 20 for the list header, 20 for the GUID package, 78 for the strings, 192 for the keyboard and 4
// for the end.
static_assert(sizeof list1 == 314);

// Has no strings, so a search for string packages should match only the first list of the two. Its
// layouts have GUIDs of their own.
constexpr struct PackageList2 {
  efi_hii_package_list_header head{"8685ded3-1bce-43f3-a20c-a306ec6972dd"_guid, sizeof(PackageList2)};
  efi_hii_guid_package guid = kGuidPackage;
  KeyboardPackage keyboard{.layouts = {{"e0f56a1f-df6b-4a7e-a39a-e7a5191545d6"_guid, letter(kKeyA, u'a', u'A'),
                                        letter(kKeyS, u's', u'S'), u"en-US Simple3only"},
                                       {"47be6ac9-54cc-46f9-a262-d53b256a0c34"_guid, letter(kKeyD, u'd', u'D'),
                                        letter(kKeyE, u'e', u'E'), u"en-US Simple4only"}}};
  efi_hii_package_header end = kEndPackage;
} list2;
static_assert(sizeof list2 == 236);

}  // namespace

// A reference to the header stands for the whole list, whose length the header holds. The header
// must therefore stay the first member.
const efi_hii_package_list_header &packagelist1 = list1.head, &packagelist2 = list2.head;

}  // namespace tarn
