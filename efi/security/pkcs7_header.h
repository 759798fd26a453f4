// Signed messages whose outer ASN.1 header may be missing, as in signed variables.
#pragma once

#include "efi/crypto/pkcs7.h"

namespace tarn {

using ParsedMessage = ObjectPtr<pkcs7_message>;

// Returns a new message, or null if it can't be parsed. If the header is missing, `*tmpbuf` is set to a copy with a
// header, which must outlive the message.
pkcs7_message *efi_parse_pkcs7_header(ByteView data, HeapPtr<u8> *tmpbuf);

}  // namespace tarn
