// Signed messages whose outer wrapping may be missing, as in signed variables.
#pragma once

#include "efi/crypto/pkcs7.h"

namespace tarn {

using ParsedMessage = ObjectPtr<pkcs7_message>;

// Null when it can't be parsed. A wrapped copy goes to `tmpbuf` and must outlive the message.
pkcs7_message *efi_parse_pkcs7_header(ByteView data, HeapPtr<u8> *tmpbuf);

}  // namespace tarn
