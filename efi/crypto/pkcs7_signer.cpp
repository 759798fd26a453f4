// Parses a signer's part of a message: which certificate belongs to it, the algorithms, the signed attributes and the
// signature.
#include "common/text/format.h"
#include "efi/crypto/pkcs7_parser.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Reads one signer's record from front to back: parse_signer checks the version, then the
// certificate's identity, then the algorithms, which lead on to the signed attributes and the
// signature. The helpers take the reader by reference and share its position, so they must run in
// the order of the fields. Results go into the pkcs7_signed_info, while signer_version_ carries
// the version to the identity step. The message's own version and data type are compared with the
// signer's, so both must be set beforehand. No signature is checked here; pkcs7_verify_one does
// that from the stored fields.
constexpr u8 kNeeded = PKCS7_CONTENT_TYPE | PKCS7_MESSAGE_DIGEST;

// Types without a bit give 0, so parse_attribute neither records them nor objects when they
// repeat.
u8 attribute_bit(OID type) {
  switch (type) {
    case OID_contentType: return PKCS7_CONTENT_TYPE;
    case OID_signingTime: return PKCS7_SIGNING_TIME;
    case OID_messageDigest: return PKCS7_MESSAGE_DIGEST;
    case OID_smimeCapabilites: return PKCS7_SMIME_CAPABILITIES;
    case OID_msSpOpusInfo: return PKCS7_SP_OPUS_INFO;
    case OID_msStatementType: return PKCS7_STATEMENT_TYPE;
    default: return 0;
  }
}

}  // namespace

int Pkcs7Parser::parse_signer(Asn1Reader in, pkcs7_signed_info *signer) {
  if (int error = parse_signer_version(in)) return error;
  if (int error = parse_signer_identity(in, signer)) return error;
  return parse_signer_algorithms(in, signer);
}

int Pkcs7Parser::parse_signer_version(Asn1Reader &in) {
  auto version = in.take(ASN1_INTEGER);
  if (!version) return -EBADMSG;
  // An integer that isn't exactly one byte long counts as 0 and is refused below: 00 01 doesn't
  // pass for 1.
  signer_version_ = version->value.size() == 1 ? int(version->value[0]) : 0;
  if (signer_version_ != 1 && signer_version_ != 3) return -EINVAL;
  // Signer version 1 goes only with message version 1, and signer version 3 only with a message of
  // another version.
  return (signer_version_ == 1) == (message_.version == 1) ? 0 : -EBADMSG;
}

// Version 1 names the certificate by issuer and serial number, version 3 by the identifier of its key.
int Pkcs7Parser::parse_signer_identity(Asn1Reader &in, pkcs7_signed_info *signer) {
  KeyId &id = signer->sig.auth_ids[0];
  if (signer_version_ == 1) {
    auto fields = in.enter(ASN1_SEQUENCE);
    auto issuer = fields ? fields->take(ASN1_SEQUENCE) : std::nullopt;
    auto serial = issuer ? fields->take(ASN1_INTEGER) : std::nullopt;
    if (!serial || !fields->at_end()) return -EBADMSG;
    // The serial number comes first, then the issuer with its header. x509_cert_parse builds a
    // certificate's id in the same way, and find_signer compares the two byte by byte.
    id = asymmetric_key_generate_id(serial->value, issuer->whole);
  } else {
    auto skid = in.take(asn1_field(0));
    if (!skid) return -EBADMSG;
    id = asymmetric_key_generate_id(skid->value, {});
  }
  return id ? 0 : -ENOMEM;
}

int Pkcs7Parser::parse_signer_algorithms(Asn1Reader &in, pkcs7_signed_info *signer) {
  auto digest = take_algorithm(in);
  if (!digest) return -EBADMSG;
  OID algorithm = identify(digest->oid);
  signer->sig.hash_algo = digest_name(algorithm);
  if (!signer->sig.hash_algo) {
    printf("Unsupported digest algo: %u\n", algorithm);
    return -ENOPKG;
  }
  if (in.next_is(asn1_structured_field(0))) {
    auto attributes = in.take();
    if (!attributes) return -EBADMSG;
    // Leaves out the tag byte but keeps the length. The signature covers the attributes encoded as
    // a set, so pkcs7_digest puts the set's tag in front: A0 1F ... in the message is digested as
    // 31 1F ...
    signer->authattrs = attributes->whole.subspan(1);
    if (int error = parse_attributes(in.inside(*attributes), signer)) return error;
  } else if (message_.data_type == OID_msIndirectData) {
    // Without attributes, the signature of a program is refused.
    return -EBADMSG;
  }
  return parse_signature(in, signer);
}

int Pkcs7Parser::parse_signature(Asn1Reader &in, pkcs7_signed_info *signer) {
  auto key = take_algorithm(in);
  if (!key) return -EBADMSG;
  if (OID algorithm = identify(key->oid); algorithm != OID_rsaEncryption) {
    printf("Unsupported pkey algo: %u\n", algorithm);
    return -ENOPKG;
  }
  public_key_signature &sig = signer->sig;
  sig.pkey_algo = "rsa";
  sig.encoding = "pkcs1";
  auto signature = in.take(ASN1_OCTET_STRING);
  if (!signature) return -EBADMSG;
  sig.s = copy_bytes(signature->value);
  if (!sig.s) return -ENOMEM;
  sig.s_size = u32(signature->value.size());
  // The unsigned attributes are optional, but nothing may follow them.
  if (in.at_end()) return 0;
  auto unsigned_attributes = in.enter(asn1_structured_field(1));
  return unsigned_attributes && in.at_end() ? skip_unsigned_attributes(*unsigned_attributes) : -EBADMSG;
}

// Checks only the structure and stores nothing, because the signature doesn't cover these
// attributes.
int Pkcs7Parser::skip_unsigned_attributes(Asn1Reader in) {
  while (!in.at_end()) {
    auto attribute = in.enter(ASN1_SEQUENCE);
    auto type = attribute ? attribute->take(ASN1_OID) : std::nullopt;
    if (!type || !attribute->take(ASN1_SET) || !attribute->at_end()) return -EBADMSG;
    identify(*type);
  }
  return 0;
}

int Pkcs7Parser::parse_attributes(Asn1Reader in, pkcs7_signed_info *signer) {
  while (!in.at_end()) {
    auto attribute = in.enter(ASN1_SEQUENCE);
    auto type = attribute ? attribute->take(ASN1_OID) : std::nullopt;
    auto values = type ? attribute->enter(ASN1_SET) : std::nullopt;
    if (!values || !attribute->at_end()) return -EBADMSG;
    OID known = identify(*type);
    // An attribute with an empty set never gets to parse_attribute and leaves its bit clear, so an
    // empty content type counts as missing below.
    while (!values->at_end()) {
      auto value = values->take();
      if (!value) return -EBADMSG;
      if (int error = parse_attribute(known, *value, signer)) return error;
    }
  }
  bool of_program = message_.data_type == OID_msIndirectData;
  if ((signer->aa_set & kNeeded) != kNeeded || (signer->aa_set & PKCS7_SP_OPUS_INFO && !of_program)) return -EBADMSG;
  return 0;
}

int Pkcs7Parser::parse_attribute(OID type, const asn1_element &value, pkcs7_signed_info *signer) {
  u8 bit = attribute_bit(type);
  // Runs once per value, so a known attribute that has two values is refused just like one that
  // occurs twice.
  if (signer->aa_set & bit) return -EKEYREJECTED;
  signer->aa_set |= bit;
  switch (type) {
    case OID_contentType:
      if (value.tag != ASN1_OID || look_up_OID(value.value.data(), value.value.size()) != message_.data_type)
        return -EBADMSG;
      return 0;
    case OID_messageDigest:
      if (value.tag != ASN1_OCTET_STRING) return -EBADMSG;
      // The length isn't checked here; pkcs7_digest compares it with that of the computed digest.
      signer->msgdigest = value.value;
      return 0;
    case OID_signingTime: {
      auto time = x509_decode_time(value);
      if (time) signer->signing_time = *time;
      return time ? 0 : time.error();
    }
    case OID_msSpOpusInfo:
    case OID_msStatementType: return message_.data_type == OID_msIndirectData ? 0 : -EKEYREJECTED;
    default: return 0;
  }
}

}  // namespace tarn
