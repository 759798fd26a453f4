// Reads X.509 certificates (RFC 5280).
#include <algorithm>

#include "efi/crypto/x509.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Builds a certificate from its encoded form in stages. Parser fills in the fields and leaves
// views into the input, x509_get_sig_params copies the signature and digests the signed part, and
// x509_cert_parse then makes the certificate's id and tests whether it is self-signed. Each stage
// needs the results of the one before. Parser itself keeps two things between steps: the signature
// algorithm, which occurs twice in a certificate, and the authority key identifier, which is read
// last.
struct SignatureAlgorithm {
  OID oid;
  const char *hash, *key, *encoding;
};
// Being listed lets an algorithm through the parser only. The digest must also be supported by
// digest_for_signature, and public_key_verify_signature refuses any key type but "rsa".
constexpr SignatureAlgorithm signature_algorithms[] = {
    {OID_md4WithRSAEncryption, "md4", "rsa", "pkcs1"},
    {OID_sha1WithRSAEncryption, "sha1", "rsa", "pkcs1"},
    {OID_sha256WithRSAEncryption, "sha256", "rsa", "pkcs1"},
    {OID_sha384WithRSAEncryption, "sha384", "rsa", "pkcs1"},
    {OID_sha512WithRSAEncryption, "sha512", "rsa", "pkcs1"},
    {OID_sha224WithRSAEncryption, "sha224", "rsa", "pkcs1"},
    {OID_gost2012Signature256, "streebog256", "ecrdsa", "raw"},
    {OID_gost2012Signature512, "streebog512", "ecrdsa", "raw"},
};

// The contents of a bit string, whose length must be a multiple of 8 bits.
std::optional<ByteView> take_bits(Asn1Reader &in) {
  auto bits = in.take(ASN1_BIT_STRING);
  // The first byte counts the unused bits at the end, so it must be present and 0. It isn't part
  // of the result.
  if (!bits || bits->value.empty() || bits->value[0] != std::byte{0}) return std::nullopt;
  return bits->value.subspan(1);
}

class Parser {
 public:
  explicit Parser(x509_certificate *cert) : cert_{*cert} {}

  int parse(ByteView data) {
    if (data.size() > Asn1Reader::kLargestInput) return -EMSGSIZE;
    Asn1Reader in{data};
    auto fields = in.enter(ASN1_SEQUENCE);
    auto tbs = fields ? fields->take(ASN1_SEQUENCE) : std::nullopt;
    if (!tbs || !in.at_end()) return -EBADMSG;
    // Includes the header, since the signature is made over the complete encoded element.
    cert_.tbs = tbs->whole;
    if (int error = parse_tbs(fields->inside(*tbs))) return error;

    auto algorithm = take_algorithm(*fields);
    if (!algorithm) return -EBADMSG;
    // The algorithm outside the signed part must be the one that parse_tbs found inside it, so
    // parse_tbs has to run first.
    if (algorithm->known() != signature_algorithm_) return -EINVAL;
    auto signature = take_bits(*fields);
    if (!signature || !fields->at_end()) return -EBADMSG;
    cert_.raw_sig = *signature;
    // Without this extension both auth_ids stay null, and find_issuer can't name an issuer.
    return akid_.empty() ? 0 : parse_authority(akid_);
  }

 private:
  int parse_tbs(Asn1Reader in) {
    if (in.next_is(asn1_structured_field(0)) && !in.take()) return -EBADMSG;  // the version
    auto serial = in.take(ASN1_INTEGER);
    if (!serial) return -EBADMSG;
    cert_.raw_serial = serial->value;
    if (int error = parse_signature_algorithm(in)) return error;
    if (int error = parse_name(in, &cert_.raw_issuer, &cert_.issuer)) return error;
    if (int error = parse_validity(in)) return error;
    if (int error = parse_name(in, &cert_.raw_subject, &cert_.subject)) return error;
    if (int error = parse_key(in)) return error;
    // The optional unique identifiers of issuer and subject are skipped.
    for (u8 unique_id : {asn1_field(1), asn1_field(2)})
      if (in.next_is(unique_id) && !in.take()) return -EBADMSG;
    if (in.at_end()) return 0;
    auto extensions = in.enter(asn1_structured_field(3));
    return extensions && in.at_end() ? parse_extensions(*extensions) : -EBADMSG;
  }

  int parse_signature_algorithm(Asn1Reader &in) {
    auto algorithm = take_algorithm(in);
    if (!algorithm) return -EBADMSG;
    signature_algorithm_ = algorithm->known();
    auto *row = std::ranges::find(signature_algorithms, signature_algorithm_, &SignatureAlgorithm::oid);
    if (row == std::end(signature_algorithms)) return -ENOPKG;
    cert_.sig.hash_algo = row->hash;
    cert_.sig.pkey_algo = row->key;
    cert_.sig.encoding = row->encoding;
    return 0;
  }

  // Keeps the name twice: encoded with its header, for comparisons and identifiers, and as
  // readable text.
  static int parse_name(Asn1Reader &in, ByteView *raw, HeapPtr<char> *text) {
    auto name = in.take(ASN1_SEQUENCE);
    if (!name) return -EBADMSG;
    *raw = name->whole;
    char *readable = x509_fabricate_name(in.inside(*name));
    // Must come before the reset, or the owner would hold an error pointer and later try to free
    // it.
    if (is_error(readable)) return pointer_error(readable);
    text->reset(readable);
    return readable ? 0 : -ENOMEM;
  }

  int parse_validity(Asn1Reader &in) {
    auto dates = in.enter(ASN1_SEQUENCE);
    for (s64 *date : {&cert_.valid_from, &cert_.valid_to}) {
      auto element = dates ? dates->take() : std::nullopt;
      if (!element) return -EBADMSG;
      auto time = x509_decode_time(*element);
      if (!time) return time.error();
      *date = *time;
    }
    // `dates` can't be null here, because the loop has already returned in that case. The order of
    // the two dates isn't checked.
    return dates->at_end() ? 0 : -EBADMSG;
  }

  int parse_key(Asn1Reader &in) {
    auto fields = in.enter(ASN1_SEQUENCE);
    auto algorithm = fields ? take_algorithm(*fields) : std::nullopt;
    if (!algorithm) return -EBADMSG;
    public_key &pub = cert_.pub;
    pub.algo = algorithm->known();
    switch (pub.algo) {
      case OID_rsaEncryption: pub.pkey_algo = "rsa"; break;
      case OID_gost2012PKey256:
      case OID_gost2012PKey512: pub.pkey_algo = "ecrdsa"; break;
      default: return -ENOPKG;
    }
    auto key = take_bits(*fields);
    if (!key || !fields->at_end()) return -EBADMSG;
    pub.key = copy_bytes(*key);
    pub.keylen = u32(key->size());
    // Absent parameters still give a buffer, with paramlen 0, so the null check below detects only
    // lack of memory.
    pub.params = copy_bytes(algorithm->parameters);
    pub.paramlen = u32(algorithm->parameters.size());
    return pub.key && pub.params ? 0 : -ENOMEM;
  }

  int parse_extensions(Asn1Reader in) {
    auto extensions = in.enter(ASN1_SEQUENCE);
    if (!extensions || !in.at_end()) return -EBADMSG;
    while (!extensions->at_end()) {
      auto fields = extensions->enter(ASN1_SEQUENCE);
      auto type = fields ? fields->take(ASN1_OID) : std::nullopt;
      // The optional flag that marks an extension as critical is skipped. Unknown extensions are
      // ignored whether they have it or not.
      if (!type || (fields->next_is(ASN1_BOOLEAN) && !fields->take())) return -EBADMSG;
      auto value = fields->take(ASN1_OCTET_STRING);
      if (!value || !fields->at_end()) return -EBADMSG;
      OID known = look_up_OID(type->value.data(), type->value.size());
      if (known == OID_authorityKeyIdentifier) akid_ = value->value;
      if (known != OID_subjectKeyIdentifier) continue;
      Asn1Reader inner{value->value};
      auto skid = inner.take(ASN1_OCTET_STRING);
      // A header of 2 bytes means a length in short form, so the identifier has at most 127 bytes.
      // A second subject key identifier is refused.
      if (!skid || skid->value.empty() || skid->header_length() != 2 || !inner.at_end() || cert_.skid) return -EBADMSG;
      cert_.raw_skid = skid->value;
      cert_.skid = asymmetric_key_generate_id(cert_.raw_skid, {});
      if (!cert_.skid) return -ENOMEM;
    }
    return 0;
  }

  // Reads which key has signed the certificate: by key identifier, by issuer and serial number of the key's
  // certificate, or both.
  int parse_authority(ByteView data) {
    Asn1Reader in{data};
    auto fields = in.enter(ASN1_SEQUENCE);
    if (!fields || !in.at_end()) return -EBADMSG;
    KeyId *ids = cert_.sig.auth_ids;
    if (fields->next_is(asn1_field(0))) {
      auto key = fields->take();
      if (!key) return -EBADMSG;
      ids[1] = asymmetric_key_generate_id(key->value, {});
      if (!ids[1]) return -ENOMEM;
    }
    ByteView issuer;
    if (fields->next_is(asn1_structured_field(1))) {
      auto names = fields->enter(asn1_structured_field(1));
      if (!names || !take_directory_name(*names, &issuer)) return -EBADMSG;
    }
    auto serial = fields->take(asn1_field(2));
    if (!fields->at_end()) return -EBADMSG;
    // Issuer and serial number identify a certificate only together. If one is missing, ids[0]
    // stays null and find_issuer goes by ids[1], if there is one.
    if (issuer.empty() || !serial) return 0;
    ids[0] = asymmetric_key_generate_id(serial->value, issuer);
    return ids[0] ? 0 : -ENOMEM;
  }

  static bool take_directory_name(Asn1Reader names, ByteView *issuer) {
    while (!names.at_end()) {
      auto name = names.take();
      if (!name) return false;
      // The first directory name counts. Its value is the complete encoded name, header included,
      // so it can equal another certificate's raw_issuer.
      if (name->tag == asn1_structured_field(4) && issuer->empty()) *issuer = name->value;
    }
    return true;
  }

  x509_certificate &cert_;
  OID signature_algorithm_ = OID__NR;
  ByteView akid_;
};

// The digest is computed while parsing, so later checks of this signature, as in verify_chain,
// need only the issuer's key.
int x509_get_sig_params(x509_certificate *cert) {
  public_key_signature &sig = cert->sig;
  sig.s = copy_bytes(cert->raw_sig);
  if (!sig.s) return -ENOMEM;
  sig.s_size = u32(cert->raw_sig.size());
  return digest_for_signature(&sig, cert->tbs);
}

// Returns 0 both for a certificate signed by another and for a self-signed one; the self_signed
// flag tells them apart. An error means that the certificate claims to be self-signed but
// contradicts itself or has a wrong signature.
int x509_check_for_self_signed(x509_certificate *cert) {
  if (!std::ranges::equal(cert->raw_subject, cert->raw_issuer)) return 0;
  const KeyId *ids = cert->sig.auth_ids;
  // Equal names alone don't suffice if the certificate names its signing key: one of the
  // identifiers has to match its own.
  if (ids[0] || ids[1]) {
    bool by_key = asymmetric_key_id_same(cert->skid, ids[1]), by_number = asymmetric_key_id_same(cert->id, ids[0]);
    if (!by_key && !by_number) return 0;
    // With both identifiers given, one match and one mismatch contradict each other.
    if (by_key != by_number && ids[0] && ids[1]) return -EKEYREJECTED;
  }
  if (std::string_view{cert->pub.pkey_algo} != cert->sig.pkey_algo) return -EKEYREJECTED;
  int error = public_key_verify_signature(&cert->pub, &cert->sig);
  cert->self_signed = !error;
  cert->unsupported_sig = error == -ENOPKG;
  // An unsupported algorithm doesn't reject the certificate; it is only noted in unsupported_sig,
  // and self_signed stays false.
  return error == -ENOPKG ? 0 : error;
}

}  // namespace

x509_certificate *x509_cert_parse(const void *data, size_t datalen) {
  auto cert = ObjectPtr<x509_certificate>::create();
  if (!cert) return error_pointer<x509_certificate>(-ENOMEM);
  int error = Parser{cert.get()}.parse(bytes_at(data, datalen));
  if (!error) error = x509_get_sig_params(cert.get());
  if (error) return error_pointer<x509_certificate>(error);
  // Has to precede the check below, which compares this id with the one in the authority key
  // identifier.
  cert->id = asymmetric_key_generate_id(cert->raw_serial, cert->raw_issuer);
  if (!cert->id) return error_pointer<x509_certificate>(-ENOMEM);
  error = x509_check_for_self_signed(cert.get());
  return error ? error_pointer<x509_certificate>(error) : cert.release();
}

void x509_free_certificate(x509_certificate *cert) { ObjectPtr{cert}.reset(); }

}  // namespace tarn
