// Messages to a device: the standard's control requests, and bulk transfers with their result as a return value.
#include <algorithm>
#include <cstring>

#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/usb/host/usb_host.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Waits for controllers that complete a transfer later, and clear USB_ST_NOT_PROC then. At present, there are none.
void wait_until_processed(const usb_device *udev, int timeout) {
  while ((udev->status & USB_ST_NOT_PROC) && timeout-- > 0) mdelay(1);
}

// A string descriptor: two bytes of header, then UTF-16 units.
constexpr int kStringHeader = 2;
using StringDescriptor = u8[256];

// Some devices send a string but give its length as 0. Determines the length from the characters.
int measure_string(const StringDescriptor &text, int received) {
  // Counts units with a printable ASCII low byte and a zero high byte. The bytes 0 0 'A' 0 'B' 0 0
  // 0 with `received` 8 give 6, because the zero at offset 6 isn't printable. The bound keeps the
  // loop within the bytes that arrived.
  int length = kStringHeader;
  auto printable = [](u8 c) { return c >= 0x20 && c < 0x7f; };
  while (length + 1 < received && printable(text[length]) && !text[length + 1]) length += 2;
  return length;
}

// Returns the usable length, header included.
int read_string(usb_device *udev, u16 langid, u8 index, StringDescriptor &text) {
  int received = usb_get_string(udev, langid, index, text, 255);
  if (received < kStringHeader) {
    // Some devices fail if more bytes are requested than the descriptor has.
    received = usb_get_string(udev, langid, index, text, kStringHeader);
    // The first header byte is the descriptor's own length, so this request asks for no more than
    // the device has.
    if (received == kStringHeader) received = usb_get_string(udev, langid, index, text, text[0]);
  }
  if (received < kStringHeader) return -EINVAL;
  if (!text[0] && !text[1]) {
    int measured = measure_string(text, received);
    // Both values must change, because the minimum below would otherwise still be 0. If no
    // character was found, text[0] stays 0 and the result is -EINVAL.
    if (measured > kStringHeader) text[0] = u8(received = measured);
  }
  // Takes the smaller of the claimed and the received length, rounded down to even so that callers
  // can read whole units: a claimed 7 with 255 received gives 6.
  int usable = std::min(int{text[0]}, received) & ~1;
  return usable < kStringHeader ? -EINVAL : usable;
}

// String 0 is the list of languages. Its first entry is in bytes 2 and 3, low byte first: 0x09
// 0x04 becomes 0x0409. A failure isn't remembered, so the next call asks again.
int learn_language(usb_device *udev) {
  if (udev->have_langid) return 0;
  StringDescriptor languages;
  if (read_string(udev, 0, 0, languages) < 4) return -EIO;
  udev->have_langid = true;
  udev->string_langid = languages[2] | languages[3] << 8;
  return 0;
}

// Compares the interface's own number, since it needn't equal the position in if_desc. The result
// points into the device's configuration.
const usb_interface *find_interface(const usb_device *udev, int number) {
  for (int i = 0; i < udev->config.no_of_if; i++)
    if (udev->config.if_desc[i].desc.bInterfaceNumber == number) return &udev->config.if_desc[i];
  return nullptr;
}

}  // namespace

// Returns the number of bytes transferred, the error of the submission, or -1 if the transfer
// itself failed. In the last case, udev->status tells why. The timeout is in ms and must not be 0.
int usb_control_msg(usb_device *udev, usb_pipe pipe, u8 request, u8 requesttype, u16 value, u16 index, void *data,
                    u16 size, int timeout) {
  if (!timeout) return -EINVAL;
  devrequest setup = {requesttype, request, value, index, size};
  // Set before submitting, so that no status of an earlier transfer is taken for this one. If the
  // bit is still set after the wait, the transfer counts as failed.
  udev->status = USB_ST_NOT_PROC;
  if (int err = submit_control_msg(udev, pipe, data, size, &setup); err < 0) return err;
  wait_until_processed(udev, timeout);
  return udev->status ? -1 : udev->act_len;
}

// Sets *actual_length even if the status reports an error, so that the caller learns how much was
// moved. It stays untouched if `len` is negative or the submission fails.
int usb_bulk_msg(usb_device *udev, usb_pipe pipe, void *data, int len, int *actual_length, int timeout) {
  if (len < 0) return -EINVAL;
  udev->status = USB_ST_NOT_PROC;
  if (submit_bulk_msg(udev, pipe, data, len) < 0) return -EIO;
  wait_until_processed(udev, timeout);
  *actual_length = udev->act_len;
  return udev->status ? -EIO : 0;
}

// Unlike the two functions above, this neither presets the status nor waits: the result is that of
// the submission.
int usb_int_msg(usb_device *udev, usb_pipe pipe, void *buffer, int transfer_len, int interval, bool nonblock) {
  return submit_int_msg(udev, pipe, buffer, transfer_len, interval, nonblock);
}

int usb_maxpacket(const usb_device *udev, usb_pipe pipe) {
  return (pipe.in() ? udev->epmaxpacketin : udev->epmaxpacketout)[pipe.endpoint()];
}

// The request's value has the type in its high byte and the index in its low byte: configuration
// (type 2) with index 1 gives 0x0201.
int usb_get_descriptor(usb_device *udev, u8 type, u8 index, void *buf, int size) {
  return usb_control_msg(udev, usb_rcvctrlpipe(udev), USB_REQ_GET_DESCRIPTOR, USB_DIR_IN, u16(type << 8 | index), 0,
                         buf, u16(size), 100);
}

// Reads only the header, to learn how large a buffer usb_get_configuration_no needs for the whole
// configuration.
int usb_get_configuration_len(usb_device *udev, int cfgno) {
  usb_config_descriptor config;
  int received = usb_get_descriptor(udev, USB_DT_CONFIG, u8(cfgno), &config, sizeof config);
  if (received < 0) {
    printf("unable to get descriptor, error %lX\n", udev->status);
    return -EIO;
  }
  // The announced total length must at least cover the header that was just read.
  int length = received < int(sizeof config) ? received : int{config.wTotalLength};
  // After a short answer, `length` is the received count, because wTotalLength may not have been
  // filled in. Such a count is below the header's size and thus fails here.
  if (length >= int(sizeof config)) return length;
  printf("config descriptor too short (expected %i, got %i)\n", int(sizeof config), length);
  return -EIO;
}

int usb_get_configuration_no(usb_device *udev, int cfgno, u8 *buffer, int length) {
  int received = usb_get_descriptor(udev, USB_DT_CONFIG, u8(cfgno), buffer, length);
  if (received < 0) return received;
  if (received < int(sizeof(usb_config_descriptor))) {
    printf("config descriptor too short (expected %i, got %i)\n", int(sizeof(usb_config_descriptor)), received);
    return -EIO;
  }
  // Replaces the announced total with what has arrived, so that a reader going by wTotalLength
  // stays within the data: if 200 bytes were announced and 64 came, the field becomes 64. Copied
  // bytewise, since the buffer may be unaligned.
  le16 total = u16(received);
  memcpy(buffer + offsetof(usb_config_descriptor, wTotalLength), &total, sizeof total);
  return received;
}

// An empty answer counts as a failure too. After three attempts, the last result is returned, be
// it 0 or negative.
int usb_get_string(usb_device *udev, u16 langid, u8 index, void *buf, int size) {
  int result = 0;
  for (int attempt = 0; attempt < 3 && result <= 0; attempt++)
    result = usb_control_msg(udev, usb_rcvctrlpipe(udev), USB_REQ_GET_DESCRIPTOR, USB_DIR_IN,
                             u16(USB_DT_STRING << 8 | index), langid, buf, u16(size), 100);
  return result;
}

// Index 0 is how a descriptor says that it has no such string. Returns the number of characters
// without the final zero; a longer string is cut to fit. If reading fails, `buf` holds an empty
// string.
int usb_string(usb_device *udev, int index, char *buf, size_t size) {
  if (!size || !buf || !index) return -EINVAL;
  buf[0] = 0;
  if (int err = learn_language(udev)) return err;
  StringDescriptor text;
  int length = read_string(udev, u16(udev->string_langid), u8(index), text);
  if (length < 0) return length;
  size_t count = 0;
  // Each unit becomes one char: 0x0041 gives 'A', while 0x20AC has a nonzero high byte and gives
  // '?'. As `length` is even, text[i + 1] is still within it.
  for (int i = kStringHeader; i < length && count < size - 1; i += 2) buf[count++] = text[i + 1] ? '?' : char(text[i]);
  buf[count] = 0;
  return int(count);
}

int usb_set_interface(usb_device *udev, int interface, int alternate) {
  const usb_interface *found = find_interface(udev, interface);
  if (!found) {
    printf("selecting invalid interface %d", interface);
    return -EINVAL;
  }
  // Devices with a single setting may reject the request.
  if (found->num_altsetting == 1) return 0;
  int result = usb_control_msg(udev, usb_sndctrlpipe(udev), USB_REQ_SET_INTERFACE, USB_RECIP_INTERFACE, u16(alternate),
                               u16(interface), nullptr, 0, 500);
  return result < 0 ? result : 0;
}

// The device goes first: it restarts its data toggle at 0 when it clears the halt, and the host's
// toggle must agree. If the request fails, the host's state is left alone.
int usb_clear_halt(usb_device *udev, usb_pipe pipe) {
  // An endpoint address has the direction in its top bit: endpoint 1 is 0x81 for IN and 0x01 for
  // OUT.
  u16 endpoint = u16(pipe.endpoint() | (pipe.in() ? USB_DIR_IN : 0));
  int result = usb_control_msg(udev, usb_sndctrlpipe(udev), USB_REQ_CLEAR_FEATURE, USB_RECIP_ENDPOINT,
                               USB_ENDPOINT_HALT, endpoint, nullptr, 0, 300);
  if (result < 0) return result;
  // Index 0 holds the bits of the IN endpoints, index 1 those of the OUT endpoints.
  udev->halted[!pipe.in()] &= ~(1u << pipe.endpoint());
  usb_settoggle(udev, pipe, 0);
  return 0;
}

}  // namespace tarn
