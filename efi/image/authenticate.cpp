// Decides whether a program may run with secure boot: it needs a trusted signature, or its digest must be in the
// database.
#include <cstring>
#include <optional>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "efi/api/signature.h"
#include "efi/crypto/mscode.h"
#include "efi/crypto/pkcs7.h"
#include "efi/image/pe.h"
#include "efi/security/signature.h"

namespace tarn {
namespace {

class Store {
 public:
  explicit Store(const char16_t *name) : store_{efi_sigstore_parse_sigdb(name)} {
    if (!store_) log_err(LOGC_EFI, "Getting signature database(%ls) failed\n", name);
  }
  Store(const Store &) = delete;
  ~Store() { efi_sigstore_free(store_); }
  efi_signature_store *get() const { return store_; }

 private:
  efi_signature_store *store_;
};

// Signing tools pad a file with zeros to a multiple of 8 bytes, and include them in the digest.
std::optional<ByteView> efi_prepare_aligned_image(ByteView file, HeapPtr<std::byte> &copy) {
  constexpr size_t kAlignment = 8;
  if (file.size() % kAlignment == 0) return file;
  size_t size = align_up(file.size(), kAlignment);
  copy = HeapPtr<std::byte>::zeroed(size);
  if (!copy) return std::nullopt;
  memcpy(copy.get(), file.data(), file.size());
  return ByteView{copy.get(), size};
}

// Walks the certificates of a file, each at a multiple of 8 bytes.
class CertificateTable {
 public:
  explicit CertificateTable(ByteView table) : rest_{table} {}

  // Returns the next certificate with its header, or nothing if no complete one is left.
  std::optional<ByteView> next() {
    win_certificate header;
    if (rest_.size() <= sizeof header) return std::nullopt;
    memcpy(static_cast<void *>(&header), rest_.data(), sizeof header);
    size_t size = header.dwLength;
    if (size < sizeof header || size > rest_.size()) return std::nullopt;
    ByteView certificate = rest_.first(size);
    rest_ = rest_.subspan(std::min(align_up<size_t>(size, 8), rest_.size()));
    return certificate;
  }

 private:
  ByteView rest_;
};

enum class Kind { kMessage, kNothing, kForeign };

// Reduces a certificate to the signed message in it. Returns kNothing if there is none, kForeign if it is of another
// type.
Kind unwrap(ByteView *certificate) {
  win_certificate_uefi_guid header;
  if (certificate->size() <= sizeof header.hdr) return Kind::kNothing;
  memcpy(static_cast<void *>(&header), certificate->data(), std::min(certificate->size(), sizeof header));
  size_t header_size = sizeof header.hdr;
  if (header.hdr.wCertificateType == WIN_CERT_TYPE_EFI_GUID) {
    if (certificate->size() <= sizeof header) return Kind::kNothing;
    if (!(header.cert_type == efi_guid_cert_type_pkcs7)) return Kind::kForeign;
    header_size = sizeof header;
  } else if (header.hdr.wCertificateType != WIN_CERT_TYPE_PKCS_SIGNED_DATA) {
    return Kind::kForeign;
  }
  *certificate = certificate->subspan(header_size);
  return Kind::kMessage;
}

// The signature only covers the message's own content, which in turn must contain the digest of this file.
bool names_this_file(const pkcs7_message *message, efi_image_regions *regions) {
  const void *content;
  size_t size, header_size;
  pefile_context signed_file{};
  if (pkcs7_get_content_data(message, &content, &size, &header_size) ||
      mscode_parse(&signed_file, content, size, header_size))
    return false;
  u8 digest[kLargestDigest];
  void *result = digest;
  int length;
  return efi_hash_regions(regions->reg, regions->num, &result, signed_file.digest_algo, &length) &&
         u32(length) == signed_file.digest_len && !memcmp(digest, signed_file.digest, signed_file.digest_len);
}

enum class Verdict { kUnknown, kTrusted, kRejected };

Verdict judge(ByteView certificate, efi_image_regions *regions, const Store &db, const Store &dbx) {
  switch (unwrap(&certificate)) {
    case Kind::kNothing: return Verdict::kUnknown;
    case Kind::kForeign: return Verdict::kRejected;
    case Kind::kMessage: break;
  }
  pkcs7_message *parsed = pkcs7_parse_message(certificate.data(), certificate.size());
  if (is_error(parsed)) {
    log_err(LOGC_EFI, "Parsing image's signature failed\n");
    return Verdict::kUnknown;
  }
  ObjectPtr<pkcs7_message> message{parsed};
  if (efi_signature_verify(regions, message.get(), dbx.get(), nullptr) ||
      !efi_signature_check_signers(message.get(), dbx.get()))
    return Verdict::kRejected;
  return efi_signature_verify(regions, message.get(), db.get(), dbx.get()) && names_this_file(message.get(), regions)
             ? Verdict::kTrusted
             : Verdict::kUnknown;
}

bool is_trusted(efi_image_regions *regions, ByteView certificates) {
  Store db{u"db"}, dbx{u"dbx"};
  if (!db.get() || !dbx.get() || efi_signature_lookup_digest(regions, dbx.get(), true)) return false;
  bool trusted = false;
  for (CertificateTable table{certificates}; auto certificate = table.next();) {
    Verdict verdict = judge(*certificate, regions, db, dbx);
    if (verdict == Verdict::kRejected) return false;
    if (verdict == Verdict::kTrusted) trusted = true;
  }
  return trusted || efi_signature_lookup_digest(regions, db.get(), false);
}

}  // namespace

bool efi_image_authenticate(const void *file, size_t size) {
  HeapPtr<std::byte> copy;
  auto aligned = efi_prepare_aligned_image(bytes_at(file, size), copy);
  if (!aligned) return false;
  efi_image_regions *parsed;
  const void *certificates;
  size_t certificates_length;
  if (!efi_image_parse(aligned->data(), aligned->size(), &parsed, &certificates, &certificates_length)) {
    log_err(LOGC_EFI, "Parsing PE executable image failed\n");
    return false;
  }
  HeapPtr<efi_image_regions> regions{parsed};
  return is_trusted(regions.get(), bytes_at(certificates, certificates_length));
}

}  // namespace tarn
