// String descriptors: UTF-16 strings by id, in the languages that the gadget and its functions provide.
#include <cstring>

#include "common/text/charset.h"
#include "composite_requests.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr int kOsStringId = 0xee;
constexpr int kLongestString = 126;  // in characters
constexpr int kMaxLanguages = 127;

int as_string_descriptor(u8 *buf, int characters) {
  buf[0] = u8(2 + 2 * characters);
  buf[1] = USB_DT_STRING;
  return buf[0];
}

le16 *characters_of(u8 *buf) { return reinterpret_cast<le16 *>(buf + 2); }

// Visits the string tables of the gadget, its configurations and their functions until `visit` returns false.
template <class Visit>
void for_each_table(const usb_composite_dev *cdev, Visit visit) {
  auto visit_all = [&](usb_gadget_strings *const *tables) {
    for (; tables && *tables; tables++)
      if (!visit(*tables)) return false;
    return true;
  };
  if (!visit_all(cdev->driver->strings)) return;
  for (usb_configuration &config : configurations(cdev)) {
    if (!visit_all(config.strings)) return;
    for (usb_function &f : functions(&config))
      if (!visit_all(f.strings)) return;
  }
}

int get_languages(const usb_composite_dev *cdev, u8 *buf) {
  le16 *languages = characters_of(buf);
  int count = 0;
  for_each_table(cdev, [&](const usb_gadget_strings *table) {
    int known = 0;
    while (known < count && languages[known] != table->language) known++;
    if (known == count) languages[count++] = table->language;
    return count < kMaxLanguages - 1;
  });
  return count ? as_string_descriptor(buf, count) : -EINVAL;
}

int get_os_string(const usb_composite_dev *cdev, u8 *buf) {
  memcpy(buf + 2, cdev->qw_sign, sizeof(cdev->qw_sign));
  characters_of(buf)[std::size(cdev->qw_sign)] = cdev->b_vendor_code;
  return as_string_descriptor(buf, std::size(cdev->qw_sign) + 1);
}

}  // namespace

int usb_gadget_get_string(const usb_gadget_strings *table, int id, u8 *buf) {
  if (!id) {
    *characters_of(buf) = table->language;
    return as_string_descriptor(buf, 1);
  }
  const usb_string *string = table->strings;
  while (string->s && string->id != id) string++;
  if (!string->s) return -EINVAL;

  int count = 0;
  for (const char *text = string->s; *text && count < kLongestString;) {
    s32 code = utf8_get(&text);
    if (code <= 0 || code > 0xffff) return -EINVAL;
    characters_of(buf)[count++] = u16(code);
  }
  return as_string_descriptor(buf, count);
}

int get_string(usb_composite_dev *cdev, u16 language, int id) {
  auto *buf = static_cast<u8 *>(cdev->req->buf);
  if (!id) return get_languages(cdev, buf);
  if (id == kOsStringId && !language && cdev->use_os_string) return get_os_string(cdev, buf);
  int result = -EINVAL;
  for_each_table(cdev, [&](const usb_gadget_strings *table) {
    if (table->language == language) result = usb_gadget_get_string(table, id, buf);
    return result < 0;
  });
  return result;
}

}  // namespace tarn
