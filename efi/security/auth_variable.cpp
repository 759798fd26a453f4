// Verifies signed changes of variables. The data starts with a time stamp and a signature, which covers the variable's
// name, attributes, time stamp and new value.
#include "efi/security/auth_variable.h"

#include <algorithm>

#include "common/heap/owner.h"
#include "common/text/charset.h"
#include "efi/crypto/pkcs7.h"
#include "efi/security/pkcs7_header.h"
#include "efi/security/signature_store.h"
#include "lib/calendar.h"

namespace tarn {
namespace {

constexpr size_t kCertificateStart = offsetof(efi_variable_authentication_2, auth_info);

// The parts of a signed change.
struct Descriptor {
  efi_time time;
  ByteView certificate, payload;
};

std::optional<Descriptor> take_descriptor(ByteView data) {
  Reader in{data};
  auto header = in.take<efi_variable_authentication_2>();
  if (!header || header->auth_info.cert_type != efi_guid_cert_type_pkcs7) return std::nullopt;
  u64 length = header->auth_info.hdr.dwLength;
  if (length < sizeof header->auth_info || length + kCertificateStart > data.size()) return std::nullopt;
  Descriptor descriptor{.certificate = *in.take(length - sizeof header->auth_info), .payload = in.rest()};
  memcpy(&descriptor.time, header->time_stamp, sizeof descriptor.time);
  return descriptor;
}

std::optional<u64> seconds(const efi_time &time) {
  if (time.pad1 || time.nanosecond || time.timezone || time.daylight || time.pad2) return std::nullopt;
  rtc_time date{.tm_sec = time.second,
                .tm_min = time.minute,
                .tm_hour = time.hour,
                .tm_mday = time.day,
                .tm_mon = time.month,
                .tm_year = time.year};
  return u64(std::max<s64>(rtc_mktime(&date), 0));  // 0 for an empty time stamp, which appended data may have
}

// PK authorises changes of PK and KEK. Changes of the databases can be authorised by either of the two.
bool is_trusted(efi_auth_var_type type, efi_image_regions *regions, pkcs7_message *message) {
  auto vouches = [&](const char16_t *name) {
    SignatureStore store{efi_sigstore_parse_sigdb(name)};
    return store && efi_signature_verify(regions, message, store.get(), nullptr);
  };
  switch (type) {
    case EFI_AUTH_VAR_PK:
    case EFI_AUTH_VAR_KEK: return vouches(u"PK");
    case EFI_AUTH_VAR_DB:
    case EFI_AUTH_VAR_DBX: return vouches(u"KEK") || vouches(u"PK");
    default: return false;
  }
}

// Whether the certificate contains a trusted signature of exactly this change.
bool is_signed(const char16_t *variable, const efi_guid_t *vendor, u32 attributes, ByteView time_stamp,
               const Descriptor &descriptor) {
  le32 stored_attributes = attributes;
  const ByteView pieces[] = {bytes_at(variable, u16_strlen(variable) * sizeof *variable),
                             bytes_at(vendor, sizeof *vendor), bytes_at(&stored_attributes, sizeof stored_attributes),
                             time_stamp, descriptor.payload};
  HeapPtr<efi_image_regions> regions{static_cast<efi_image_regions *>(
      calloc(1, sizeof(efi_image_regions) + std::size(pieces) * sizeof(image_region)))};
  if (!regions) return false;
  for (ByteView piece : pieces) regions->reg[regions->num++] = {piece.data(), int(piece.size())};

  HeapPtr<u8> wrapped;
  ParsedMessage message{efi_parse_pkcs7_header(descriptor.certificate, &wrapped)};
  // A message with embedded content isn't a signature of this value.
  if (!message || message->data) return false;
  return is_trusted(efi_auth_var_get_type(variable, vendor), regions.get(), message.get());
}

}  // namespace

u64 efi_auth_deletion_times[EFI_AUTH_VAR_COUNT];

std::optional<ByteView> efi_variable_authenticate(const char16_t *variable, const efi_guid_t *vendor, u32 attributes,
                                                  ByteView data, u64 *time) {
  auto descriptor = take_descriptor(data);
  auto new_time = descriptor ? seconds(descriptor->time) : std::nullopt;
  if (!new_time) return std::nullopt;
  if (efi_secure_boot_enabled() &&
      (*new_time <= *time || !is_signed(variable, vendor, attributes, data.first(sizeof(efi_time)), *descriptor)))
    return std::nullopt;
  *time = *new_time;
  return descriptor->payload;
}

}  // namespace tarn
