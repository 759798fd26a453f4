// Parses the signed content in the signature of a program.
#include "efi/crypto/mscode.h"

#include <algorithm>

#include "common/console/log.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

int unknown(const asn1_element &oid) {
  char text[50];
  sprint_oid(oid.value.data(), oid.value.size(), text, sizeof text);
  log_err(LOGC_NONE, "MSCODE: Unknown OID: %s\n", text);
  return -EBADMSG;
}

int check_type(Asn1Reader in) {
  auto oid = in.take(ASN1_OID);
  if (!oid || (!in.at_end() && (!in.take() || !in.at_end()))) return -EBADMSG;
  OID type = look_up_OID(oid->value.data(), oid->value.size());
  if (type == OID_msPeImageDataObjId || type == OID_msIndividualSPKeyPurpose) return 0;
  if (type == OID__NR) return unknown(*oid);
  log_err(LOGC_NONE, "MSCODE: Unexpected content type OID %u\n", type);
  return -EBADMSG;
}

}  // namespace

int mscode_parse(pefile_context *ctx, const void *content_data, size_t data_len, size_t asn1hdrlen) {
  Asn1Reader in{bytes_at(static_cast<const u8 *>(content_data) - asn1hdrlen, data_len + asn1hdrlen)};
  auto fields = in.enter(ASN1_SEQUENCE);
  auto type = fields ? fields->enter(ASN1_SEQUENCE) : std::nullopt;
  if (!type) return -EBADMSG;
  if (int error = check_type(*type)) return error;

  auto content = fields->enter(ASN1_SEQUENCE);
  auto algorithm = content ? take_algorithm(*content) : std::nullopt;
  if (!algorithm) return -EBADMSG;
  OID known = algorithm->known();
  if (known == OID__NR) return unknown(algorithm->oid);
  ctx->digest_algo = digest_name(known);
  if (!ctx->digest_algo) {
    log_err(LOGC_NONE, "MSCODE: Unsupported content type: %u\n", known);
    return -ENOPKG;
  }
  auto digest = content->take(ASN1_OCTET_STRING);
  if (!digest || !content->at_end() || !fields->at_end() || digest->value.size() > sizeof ctx->digest) return -EBADMSG;
  std::ranges::copy(digest->value, reinterpret_cast<std::byte *>(ctx->digest));
  ctx->digest_len = u32(digest->value.size());
  return 0;
}

}  // namespace tarn
