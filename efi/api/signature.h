// Signature databases, and the certificates of signed variables and programs. They come from files and applications, so
// the structures are unaligned.
#pragma once

#include "efi/api/types.h"
#include "lib/bytes.h"

namespace tarn {

// Defines the records that wrap signatures, and the lists of keys and hashes to compare them with.
// A certificate starts with its length and type, and the GUID variant then names the format of the
// data behind it. A database is a row of signature lists, each holding entries of one kind and one
// size, which the GUIDs at the end tell apart.
struct win_certificate {
  le32 dwLength;  // including this header
  le16 wRevision, wCertificateType;
};
constexpr u16 WIN_CERT_TYPE_PKCS_SIGNED_DATA = 0x0002, WIN_CERT_TYPE_EFI_GUID = 0x0ef1;

struct win_certificate_uefi_guid {
  win_certificate hdr;
  efi_guid_t cert_type;
};

// dwLength counts from auth_info, not from the time stamp, so with a dwLength of 1000 the
// variable's new content starts at 16 + 1000 = 1016.
struct efi_variable_authentication_2 {
  u8 time_stamp[sizeof(efi_time)];
  win_certificate_uefi_guid auth_info;
};

struct efi_firmware_image_authentication {
  le64 monotonic_count;
  win_certificate_uefi_guid auth_info;
};

struct efi_signature_list {
  efi_guid_t signature_type;
  // The entries fill signature_list_size - 28 - signature_header_size bytes. For SHA-256,
  // signature_size is 16 + 32 = 48, so two entries make a list of 124 bytes. A signature_size of 0
  // must be ruled out before dividing by it.
  le32 signature_list_size, signature_header_size, signature_size;
};
struct efi_signature_data {
  efi_guid_t signature_owner;
  // the signature follows
};
static_assert(sizeof(efi_variable_authentication_2) == 40 && sizeof(efi_signature_list) == 28);

inline constexpr efi_guid_t efi_guid_cert_type_pkcs7 = "4aafd29d-68df-49ee-8aa9-347d375665a7"_guid;
inline constexpr efi_guid_t efi_guid_sha1 = "826ca512-cf10-4ac9-b187-be01496631bd"_guid;
inline constexpr efi_guid_t efi_guid_sha224 = "0b6e5233-a65c-44c9-9407-d9ab83bfc8bd"_guid;
inline constexpr efi_guid_t efi_guid_sha256 = "c1c41626-504c-4092-aca9-41f936934328"_guid;
inline constexpr efi_guid_t efi_guid_sha384 = "ff3e5307-9fd0-48c9-85f1-8ad56c701e01"_guid;
inline constexpr efi_guid_t efi_guid_sha512 = "093e0fae-a6c4-4f50-9f1b-d41e2b89c19a"_guid;
inline constexpr efi_guid_t efi_guid_cert_x509 = "a5c059a1-94e4-4aa7-87b5-ab155c2bf072"_guid;
inline constexpr efi_guid_t efi_guid_cert_x509_sha256 = "3bd2a492-96c0-4079-b420-fcf98ef103ed"_guid;
inline constexpr efi_guid_t efi_guid_cert_x509_sha384 = "7076876e-80c2-4ee6-aad2-28b349a6865b"_guid;
inline constexpr efi_guid_t efi_guid_cert_x509_sha512 = "446dbf63-2502-4cda-bcfa-2465d2b0fe9d"_guid;

}  // namespace tarn
