// Parses signed messages (RFC 2315), including those that sign programs.
#include <algorithm>

#include "common/text/format.h"
#include "efi/crypto/pkcs7_parser.h"
#include "lib/error_codes.h"

namespace tarn {

pkcs7_message::~pkcs7_message() {
  while (x509_certificate *cert = certs) {
    certs = cert->next;
    x509_free_certificate(cert);
  }
  while (pkcs7_signed_info *info = signed_infos) {
    signed_infos = info->next;
    ObjectPtr{info}.reset();
  }
}

OID Pkcs7Parser::identify(const asn1_element &oid) const {
  ByteView value = oid.value;
  OID known = look_up_OID(value.data(), value.size());
  if (known != OID__NR) return known;
  char text[50];
  sprint_oid(value.data(), value.size(), text, sizeof text);
  printf("PKCS7: Unknown OID: [%lu] %s\n", ulong(value.data() - input_.data()), text);
  return known;
}

int Pkcs7Parser::parse() {
  if (input_.size() > Asn1Reader::kLargestInput) return -EMSGSIZE;
  Asn1Reader in{input_};
  auto fields = in.enter(ASN1_SEQUENCE);
  // In a program's certificate table, messages are padded with zeros to a multiple of 8 bytes.
  ByteView padding = in.rest();
  if (!fields || padding.size() > 7 || std::ranges::any_of(padding, [](std::byte b) { return b != std::byte{0}; }))
    return -EBADMSG;
  auto type = fields->take(ASN1_OID);
  if (!type) return -EBADMSG;
  if (identify(*type) != OID_signed_data) return -EINVAL;
  auto content = fields->enter(asn1_structured_field(0));
  auto signed_data = content ? content->enter(ASN1_SEQUENCE) : std::nullopt;
  if (!signed_data || !content->at_end() || !fields->at_end()) return -EBADMSG;
  return parse_signed_data(*signed_data);
}

int Pkcs7Parser::parse_signed_data(Asn1Reader in) {
  auto version = in.take(ASN1_INTEGER);
  if (!version) return -EBADMSG;
  if (version->value.size() != 1) return -EINVAL;
  message_.version = u8(version->value[0]);
  if (message_.version != 1 && message_.version != 3) return -EINVAL;

  auto algorithms = in.enter(ASN1_SET);
  if (!algorithms) return -EBADMSG;
  while (!algorithms->at_end()) {
    auto algorithm = take_algorithm(*algorithms);
    if (!algorithm) return -EBADMSG;
    identify(algorithm->oid);
  }
  auto content = in.enter(ASN1_SEQUENCE);
  if (!content) return -EBADMSG;
  if (int error = parse_content(*content)) return error;

  if (in.next_is(asn1_structured_field(0))) {
    auto certificates = in.enter(asn1_structured_field(0));
    if (!certificates) return -EBADMSG;
    if (int error = parse_certificates(*certificates)) return error;
  }
  if (in.next_is(asn1_structured_field(1)) && !in.take()) return -EBADMSG;  // lists of revoked certificates
  auto signers = in.enter(ASN1_SET);
  return signers && in.at_end() ? parse_signer_infos(*signers) : -EBADMSG;
}

int Pkcs7Parser::parse_content(Asn1Reader in) {
  auto type = in.take(ASN1_OID);
  if (!type) return -EBADMSG;
  message_.data_type = identify(*type);
  if (message_.data_type != OID_data && message_.data_type != OID_msIndirectData) return -EINVAL;
  if (in.at_end()) return 0;
  auto outer = in.enter(asn1_structured_field(0));
  auto content = outer ? outer->take() : std::nullopt;
  if (!content || !outer->at_end() || !in.at_end()) return -EBADMSG;
  message_.data = content->value.data();
  message_.data_len = content->value.size();
  message_.data_hdrlen = content->header_length();
  return 0;
}

int Pkcs7Parser::parse_certificates(Asn1Reader in) {
  x509_certificate **next = &message_.certs;
  for (uint index = 1; !in.at_end(); index++) {
    auto element = in.take(ASN1_SEQUENCE);
    if (!element) return -EBADMSG;
    x509_certificate *cert = x509_cert_parse(element->whole.data(), element->whole.size());
    if (is_error(cert)) return pointer_error(cert);
    cert->index = index;
    *next = cert;
    next = &cert->next;
  }
  return 0;
}

int Pkcs7Parser::parse_signer_infos(Asn1Reader in) {
  pkcs7_signed_info **next = &message_.signed_infos;
  for (uint index = 1; !in.at_end(); index++) {
    auto fields = in.enter(ASN1_SEQUENCE);
    if (!fields) return -EBADMSG;
    pkcs7_signed_info *signer = *next = ObjectPtr<pkcs7_signed_info>::create().release();
    if (!signer) return -ENOMEM;
    signer->index = index;
    next = &signer->next;
    if (int error = parse_signer(*fields, signer)) return error;
    bool has_attributes = !signer->authattrs.empty();
    if (index == 1) message_.have_authattrs = has_attributes;
    if (has_attributes != message_.have_authattrs) return -EINVAL;
  }
  return message_.signed_infos ? 0 : -EINVAL;
}

pkcs7_message *pkcs7_parse_message(const void *data, size_t datalen) {
  auto message = ObjectPtr<pkcs7_message>::create();
  if (!message) return error_pointer<pkcs7_message>(-ENOMEM);
  int error = Pkcs7Parser{message.get(), bytes_at(data, datalen)}.parse();
  return error ? error_pointer<pkcs7_message>(error) : message.release();
}

void pkcs7_free_message(pkcs7_message *pkcs7) { ObjectPtr{pkcs7}.reset(); }

int pkcs7_get_content_data(const pkcs7_message *pkcs7, const void **data, size_t *data_len, size_t *headerlen) {
  if (!pkcs7->data) return -ENODATA;
  *data = pkcs7->data;
  *data_len = pkcs7->data_len;
  if (headerlen) *headerlen = pkcs7->data_hdrlen;
  return 0;
}

}  // namespace tarn
