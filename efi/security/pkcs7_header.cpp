// Adds the outer ASN.1 header that the parser expects, if signed data lacks it.
#include "efi/security/pkcs7_header.h"

#include <algorithm>

namespace tarn {
namespace {

// The header: a sequence with the object identifier of signed data, and the field that contains the data. Both lengths
// are filled in later.
struct Wrapping {
  u8 sequence[2]{0x30, 0x82};
  be16 outer_length;
  u8 signed_data[11]{0x06, 0x09, 0x2a, 0x86, 0x48, 0x86, 0xf7, 0x0d, 0x01, 0x07, 0x02};
  u8 field[2]{0xa0, 0x82};
  be16 inner_length;
};
static_assert(sizeof(Wrapping) == 19);

}  // namespace

pkcs7_message *efi_parse_pkcs7_header(ByteView data, HeapPtr<u8> *tmpbuf) {
  if (data.size() <= sizeof(Wrapping)) return nullptr;
  Wrapping wrapping;
  ByteView type = bytes_at(wrapping.signed_data, sizeof wrapping.signed_data);
  if (!std::ranges::equal(data.subspan(offsetof(Wrapping, signed_data), type.size()), type)) {
    size_t size = data.size() + sizeof wrapping;
    if (size <= 127 || size > Asn1Reader::kLargestInput) return nullptr;
    wrapping.outer_length = u16(size - offsetof(Wrapping, signed_data));
    wrapping.inner_length = u16(data.size());
    *tmpbuf = HeapPtr<u8>::zeroed(size);
    if (!*tmpbuf) return nullptr;
    memcpy(tmpbuf->get(), &wrapping, sizeof wrapping);
    memcpy(tmpbuf->get() + sizeof wrapping, data.data(), data.size());
    data = bytes_at(tmpbuf->get(), size);
  }
  pkcs7_message *message = pkcs7_parse_message(data.data(), data.size());
  return is_error(message) ? nullptr : message;
}

}  // namespace tarn
