// Converts UUIDs between text and bytes. Well-known ones also have names.
#include "lib/text/uuid.h"

#include <array>
#include <cstring>

#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

using Binary = std::array<u8, UUID_BIN_LEN>;

// The order in which the bytes appear in the text.
constexpr u8 standard_order[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
constexpr u8 guid_order[] = {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15};

constexpr bool is_hyphen_position(int i) { return i == 8 || i == 13 || i == 18 || i == 23; }

constexpr Binary parse(const char *text, const u8 (&order)[UUID_BIN_LEN]) {
  Binary binary{};
  for (u8 position : order) {
    if (*text == '-') ++text;
    binary[position] = u8(hex_digit_value(text[0]) << 4 | hex_digit_value(text[1]));
    text += 2;
  }
  return binary;
}

consteval Binary guid(const char *text) { return parse(text, guid_order); }

struct NamedGuid {
  const char *name;
  Binary guid;
};

// Partition types, then the protocols, tables and variables of UEFI. If a value is listed twice, its first name is
// used.
constexpr NamedGuid named_guids[] = {
    {"system", guid("c12a7328-f81f-11d2-ba4b-00a0c93ec93b")},
    {"mbr", guid("024dee41-33e7-11d3-9d69-0008c781f39f")},
    {"msft", guid("e3c9e316-0b5c-4db8-817d-f92df00215ae")},
    {"data", guid("ebd0a0a2-b9e5-4433-87c0-68b6b72699c7")},
    {"linux", guid("0fc63daf-8483-4772-8e79-3d69d8477de4")},
    {"raid", guid("a19d880f-05fc-4d3b-a006-743f0f84911e")},
    {"swap", guid("0657fd6d-a4ab-43c4-84e5-0933c84b4f4f")},
    {"lvm", guid("e6d6d379-f507-44c2-a23c-238f2a3df928")},
    {"q-tarn-env", guid("3de21764-95bd-54bd-a5c3-4abe786f38a8")},
    {"Device Path", guid("09576e91-6d3f-11d2-8e39-00a0c969723b")},
    {"Device Path To Text", guid("8b843e20-8132-4852-90cc-551a4e4a7f1c")},
    {"Device Path Utilities", guid("0379be4e-d706-437d-b037-edb82fb772a4")},
    {"Unicode Collation 2", guid("a4c751fc-23ae-4c3e-92e9-4964cf63f349")},
    {"Driver Binding", guid("18a031ab-b443-4d1a-a5c0-0c09261e9f71")},
    {"Simple Text Input", guid("387477c1-69c7-11d2-8e39-00a0c969723b")},
    {"Simple Text Input Ex", guid("dd9e7534-7762-4698-8c14-f58517a625aa")},
    {"Simple Text Output", guid("387477c2-69c7-11d2-8e39-00a0c969723b")},
    {"Block IO", guid("964e5b21-6459-11d2-8e39-00a0c969723b")},
    {"Simple File System", guid("964e5b22-6459-11d2-8e39-00a0c969723b")},
    {"Loaded Image", guid("5b1b31a1-9562-11d2-8e3f-00a0c969723b")},
    {"Graphics Output", guid("9042a9de-23dc-4a38-96fb-7aded080516a")},
    {"HII String", guid("0fd96974-23aa-4cdc-b9cb-98d17750322a")},
    {"HII Database", guid("ef9fc172-a1b2-4693-b327-6d32fc416042")},
    {"HII Config Routing", guid("587e72d7-cc50-4f79-8209-ca291fc1a10f")},
    {"Load File2", guid("4006c0c1-fcb3-403e-996d-4a6c8724e06d")},
    {"Random Number Generator", guid("3152bca5-eade-433d-862e-c01cdc291f44")},
    {"Simple Network", guid("a19832b9-ac25-11d3-9a2d-0090273fc14d")},
    {"PXE Base Code", guid("03c4e603-ac28-11d3-9a2d-0090273fc14d")},
    {"Device-Tree Fixup", guid("e617d64c-fe08-46da-f4dc-bbd5870c7300")},
    {"TCG2", guid("607f766c-7455-42be-930b-e4d76db2720f")},
    {"System Partition", guid("c12a7328-f81f-11d2-ba4b-00a0c93ec93b")},
    {"Firmware Management", guid("86c77a67-0b97-4633-a187-49104d0685c7")},
    {"ACPI table", guid("8868e871-e4f1-11d3-bc22-0080c73c8881")},
    {"EFI System Resource Table", guid("b122a263-3661-4f68-9929-78f8b0d62180")},
    {"device tree", guid("b1b621d5-f19c-41a5-830b-d9152c69aae0")},
    {"SMBIOS table", guid("eb9d2d31-2d88-11d3-9a16-0090273fc14d")},
    {"Runtime properties", guid("eb66918a-7eef-402a-842e-931d21c38ae9")},
    {"TCG2 Final Events Table", guid("1e2ed096-30e2-4254-bd89-863bbef82325")},
    {"EFI Conformance Profiles Table", guid("36122546-f7ef-4c8f-bd9b-eb8525b50c0b")},
    {"EFI_GLOBAL_VARIABLE_GUID", guid("8be4df61-93ca-11d2-aa0d-00e098032b8c")},
    {"EFI_IMAGE_SECURITY_DATABASE_GUID", guid("d719b2cb-3d3a-4596-a3bc-dad00e67656f")},
    {"EFI_CERT_SHA256_GUID", guid("c1c41626-504c-4092-aca9-41f936934328")},
    {"EFI_CERT_X509_GUID", guid("a5c059a1-94e4-4aa7-87b5-ab155c2bf072")},
    {"EFI_CERT_TYPE_PKCS7_GUID", guid("4aafd29d-68df-49ee-8aa9-347d375665a7")},
    {"EFI_LZMA_COMPRESSED", guid("ee4e5898-3914-4259-9d6e-dc7bd79403cf")},
    {"EFI_DXE_SERVICES", guid("05ad34ba-6f02-4214-952e-4da0398e2bb9")},
    {"EFI_HOB_LIST", guid("7739f24c-93d7-11d4-9a3a-0090273fc14d")},
    {"EFI_MEMORY_TYPE", guid("4c19049f-4137-4dd3-9c10-8b97a83ffdfa")},
    {"EFI_MEM_STATUS_CODE_REC", guid("060cc026-4c0d-4dda-8f41-595fef00a502")},
    {"EFI_GUID_EFI_ACPI1", guid("eb9d2d30-2d88-11d3-9a16-0090273fc14d")},
};

}  // namespace

int uuid_str_valid(const char *text) {
  if (!text) return 0;
  for (int i = 0; i < UUID_STR_LEN; ++i) {
    if (is_hyphen_position(i) ? text[i] != '-' : !is_hex_digit(text[i])) return 0;
  }
  return !text[UUID_STR_LEN];
}

int uuid_str_to_bin(const char *text, u8 *binary, int format) {
  if (!uuid_str_valid(text)) return text && !uuid_guid_get_bin(text, binary) ? 0 : -EINVAL;
  Binary value = parse(text, format ? guid_order : standard_order);
  memcpy(binary, value.data(), value.size());
  return 0;
}

void uuid_bin_to_str(const u8 *binary, char *text, int format) {
  const char *digits = format & UUID_STR_UPPER_CASE ? "0123456789ABCDEF" : "0123456789abcdef";
  const auto &order = format & UUID_STR_FORMAT_GUID ? guid_order : standard_order;
  for (int i = 0; i < UUID_BIN_LEN; ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) *text++ = '-';
    *text++ = digits[binary[order[i]] >> 4];
    *text++ = digits[binary[order[i]] & 15];
  }
  *text = 0;
}

int uuid_guid_get_bin(const char *name, u8 *binary) {
  for (const NamedGuid &entry : named_guids) {
    if (!strcmp(entry.name, name)) {
      memcpy(binary, entry.guid.data(), UUID_BIN_LEN);
      return 0;
    }
  }
  return -ENODEV;
}

const char *uuid_guid_get_str(const u8 *binary) {
  for (const NamedGuid &entry : named_guids) {
    if (!memcmp(entry.guid.data(), binary, UUID_BIN_LEN)) return entry.name;
  }
  return nullptr;
}

}  // namespace tarn
