// The parser of signed messages. It is in two files: one for the message, one for the signers' parts of it.
#pragma once

#include "efi/crypto/pkcs7.h"

namespace tarn {

class Pkcs7Parser {
 public:
  Pkcs7Parser(pkcs7_message *message, ByteView input) : message_{*message}, input_{input} {}
  [[nodiscard]] int parse();

 private:
  [[nodiscard]] int parse_signed_data(Asn1Reader in);
  [[nodiscard]] int parse_content(Asn1Reader in);
  [[nodiscard]] int parse_certificates(Asn1Reader in);
  [[nodiscard]] int parse_signer_infos(Asn1Reader in);

  [[nodiscard]] int parse_signer(Asn1Reader in, pkcs7_signed_info *signer);
  [[nodiscard]] int parse_signer_version(Asn1Reader &in);
  [[nodiscard]] int parse_signer_identity(Asn1Reader &in, pkcs7_signed_info *signer);
  [[nodiscard]] int parse_signer_algorithms(Asn1Reader &in, pkcs7_signed_info *signer);
  [[nodiscard]] int parse_signature(Asn1Reader &in, pkcs7_signed_info *signer);
  [[nodiscard]] int parse_attributes(Asn1Reader in, pkcs7_signed_info *signer);
  [[nodiscard]] int parse_attribute(OID type, const asn1_element &value, pkcs7_signed_info *signer);
  [[nodiscard]] int skip_unsigned_attributes(Asn1Reader in);

  // Prints a message if the identifier is unknown.
  OID identify(const asn1_element &oid) const;

  pkcs7_message &message_;
  ByteView input_;
  int signer_version_ = 0;
};

}  // namespace tarn
