// Object identifiers: written with dots, and encoded at compile time for comparisons.
#include "efi/crypto/oid_registry.h"

#include <algorithm>
#include <iterator>

#include "common/text/format.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

struct EncodedOid {
  consteval EncodedOid(const char *dotted) {
    u32 first = take_number(dotted);
    append(first * 40 + take_number(dotted));
    while (*dotted) append(take_number(dotted));
  }
  static consteval u32 take_number(const char *&text) {
    u32 number = 0;
    while (*text && *text != '.') number = number * 10 + u32(*text++ - '0');
    if (*text) text++;
    return number;
  }
  // Seven bits per byte, most significant bits first. Bit 7 is set in all bytes but the last.
  consteval void append(u32 number) {
    int shift = 28;
    while (shift && !(number >> shift)) shift -= 7;
    for (; shift >= 0; shift -= 7) bytes[size++] = u8((number >> shift & 0x7f) | (shift ? 0x80 : 0));
  }

  u8 size = 0;
  u8 bytes[12]{};
};

struct Row {
  OID oid;
  EncodedOid encoded;
};

constexpr Row registry[] = {
    {OID_id_dsa_with_sha1, "1.2.840.10040.4.3"},
    {OID_id_dsa, "1.2.840.10040.4.1"},
    {OID_id_ecdsa_with_sha1, "1.2.840.10045.4.1"},
    {OID_id_ecPublicKey, "1.2.840.10045.2.1"},
    {OID_rsaEncryption, "1.2.840.113549.1.1.1"},
    {OID_md2WithRSAEncryption, "1.2.840.113549.1.1.2"},
    {OID_md3WithRSAEncryption, "1.2.840.113549.1.1.3"},
    {OID_md4WithRSAEncryption, "1.2.840.113549.1.1.4"},
    {OID_sha1WithRSAEncryption, "1.2.840.113549.1.1.5"},
    {OID_sha256WithRSAEncryption, "1.2.840.113549.1.1.11"},
    {OID_sha384WithRSAEncryption, "1.2.840.113549.1.1.12"},
    {OID_sha512WithRSAEncryption, "1.2.840.113549.1.1.13"},
    {OID_sha224WithRSAEncryption, "1.2.840.113549.1.1.14"},
    {OID_data, "1.2.840.113549.1.7.1"},
    {OID_signed_data, "1.2.840.113549.1.7.2"},
    {OID_email_address, "1.2.840.113549.1.9.1"},
    {OID_contentType, "1.2.840.113549.1.9.3"},
    {OID_messageDigest, "1.2.840.113549.1.9.4"},
    {OID_signingTime, "1.2.840.113549.1.9.5"},
    {OID_smimeCapabilites, "1.2.840.113549.1.9.15"},
    {OID_smimeAuthenticatedAttrs, "1.2.840.113549.1.9.16.2.11"},
    {OID_md2, "1.2.840.113549.2.2"},
    {OID_md4, "1.2.840.113549.2.4"},
    {OID_md5, "1.2.840.113549.2.5"},
    {OID_msIndirectData, "1.3.6.1.4.1.311.2.1.4"},
    {OID_msStatementType, "1.3.6.1.4.1.311.2.1.11"},
    {OID_msSpOpusInfo, "1.3.6.1.4.1.311.2.1.12"},
    {OID_msPeImageDataObjId, "1.3.6.1.4.1.311.2.1.15"},
    {OID_msIndividualSPKeyPurpose, "1.3.6.1.4.1.311.2.1.21"},
    {OID_msOutlookExpress, "1.3.6.1.4.1.311.16.4"},
    {OID_certAuthInfoAccess, "1.3.6.1.5.5.7.1.1"},
    {OID_sha1, "1.3.14.3.2.26"},
    {OID_sha256, "2.16.840.1.101.3.4.2.1"},
    {OID_sha384, "2.16.840.1.101.3.4.2.2"},
    {OID_sha512, "2.16.840.1.101.3.4.2.3"},
    {OID_sha224, "2.16.840.1.101.3.4.2.4"},
    {OID_commonName, "2.5.4.3"},
    {OID_surname, "2.5.4.4"},
    {OID_countryName, "2.5.4.6"},
    {OID_locality, "2.5.4.7"},
    {OID_stateOrProvinceName, "2.5.4.8"},
    {OID_organizationName, "2.5.4.10"},
    {OID_organizationUnitName, "2.5.4.11"},
    {OID_title, "2.5.4.12"},
    {OID_description, "2.5.4.13"},
    {OID_name, "2.5.4.41"},
    {OID_givenName, "2.5.4.42"},
    {OID_initials, "2.5.4.43"},
    {OID_generationalQualifier, "2.5.4.44"},
    {OID_subjectKeyIdentifier, "2.5.29.14"},
    {OID_keyUsage, "2.5.29.15"},
    {OID_subjectAltName, "2.5.29.17"},
    {OID_issuerAltName, "2.5.29.18"},
    {OID_basicConstraints, "2.5.29.19"},
    {OID_crlDistributionPoints, "2.5.29.31"},
    {OID_certPolicies, "2.5.29.32"},
    {OID_authorityKeyIdentifier, "2.5.29.35"},
    {OID_extKeyUsage, "2.5.29.37"},
    {OID_gostCPSignA, "1.2.643.2.2.35.1"},
    {OID_gostCPSignB, "1.2.643.2.2.35.2"},
    {OID_gostCPSignC, "1.2.643.2.2.35.3"},
    {OID_gost2012PKey256, "1.2.643.7.1.1.1.1"},
    {OID_gost2012PKey512, "1.2.643.7.1.1.1.2"},
    {OID_gost2012Digest256, "1.2.643.7.1.1.2.2"},
    {OID_gost2012Digest512, "1.2.643.7.1.1.2.3"},
    {OID_gost2012Signature256, "1.2.643.7.1.1.3.2"},
    {OID_gost2012Signature512, "1.2.643.7.1.1.3.3"},
    {OID_gostTC26Sign256A, "1.2.643.7.1.2.1.1.1"},
    {OID_gostTC26Sign256B, "1.2.643.7.1.2.1.1.2"},
    {OID_gostTC26Sign256C, "1.2.643.7.1.2.1.1.3"},
    {OID_gostTC26Sign256D, "1.2.643.7.1.2.1.1.4"},
    {OID_gostTC26Sign512A, "1.2.643.7.1.2.1.2.1"},
    {OID_gostTC26Sign512B, "1.2.643.7.1.2.1.2.2"},
    {OID_gostTC26Sign512C, "1.2.643.7.1.2.1.2.3"},
};
static_assert(std::size(registry) == OID__NR);
static_assert(std::ranges::is_sorted(registry, {}, &Row::oid));

}  // namespace

OID look_up_OID(const void *data, size_t datasize) {
  auto *start = static_cast<const u8 *>(data);
  for (const Row &row : registry)
    if (std::equal(start, start + datasize, row.encoded.bytes, row.encoded.bytes + row.encoded.size)) return row.oid;
  return OID__NR;
}

int sprint_oid(const void *data, size_t datasize, char *buffer, size_t bufsize) {
  Reader in{bytes_at(data, datasize)};
  auto first = in.take<u8>();
  size_t length = first ? snprintf(buffer, bufsize, "%u.%u", *first / 40, *first % 40) : 0;
  while (first && in.left() && length < bufsize) {
    ulong number = 0;
    std::optional<u8> byte;
    do {
      byte = in.take<u8>();
      number = number << 7 | (byte.value_or(0) & 0x7f);
    } while (byte && *byte & 0x80);
    if (!byte) first.reset();
    else length += snprintf(buffer + length, bufsize - length, ".%lu", number);
  }
  if (!first) {
    snprintf(buffer, bufsize, "(bad)");
    return -EBADMSG;
  }
  return length < bufsize ? int(length) : -ENOBUFS;
}

}  // namespace tarn
