// Packets and commands for panels on a MIPI DSI bus.
#include "drivers/video/dsi/mipi_dsi.h"

#include <cstring>

#include "common/heap/owner.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

template <size_t count>
constexpr u64 set_of(const u8 (&types)[count]) {
  u64 set = 0;
  for (u8 type : types) set |= 1ull << type;
  return set;
}

constexpr u64 kShort = set_of({
    MIPI_DSI_V_SYNC_START,
    MIPI_DSI_V_SYNC_END,
    MIPI_DSI_H_SYNC_START,
    MIPI_DSI_H_SYNC_END,
    MIPI_DSI_END_OF_TRANSMISSION,
    MIPI_DSI_COLOR_MODE_OFF,
    MIPI_DSI_COLOR_MODE_ON,
    MIPI_DSI_SHUTDOWN_PERIPHERAL,
    MIPI_DSI_TURN_ON_PERIPHERAL,
    MIPI_DSI_GENERIC_SHORT_WRITE_0_PARAM,
    MIPI_DSI_GENERIC_SHORT_WRITE_1_PARAM,
    MIPI_DSI_GENERIC_SHORT_WRITE_2_PARAM,
    MIPI_DSI_GENERIC_READ_REQUEST_0_PARAM,
    MIPI_DSI_GENERIC_READ_REQUEST_1_PARAM,
    MIPI_DSI_GENERIC_READ_REQUEST_2_PARAM,
    MIPI_DSI_DCS_SHORT_WRITE,
    MIPI_DSI_DCS_SHORT_WRITE_PARAM,
    MIPI_DSI_DCS_READ,
    MIPI_DSI_SET_MAXIMUM_RETURN_PACKET_SIZE,
});
constexpr u64 kLong = set_of({
    MIPI_DSI_NULL_PACKET,
    MIPI_DSI_BLANKING_PACKET,
    MIPI_DSI_GENERIC_LONG_WRITE,
    MIPI_DSI_DCS_LONG_WRITE,
    MIPI_DSI_LOOSELY_PACKED_PIXEL_STREAM_YCBCR20,
    MIPI_DSI_PACKED_PIXEL_STREAM_YCBCR24,
    MIPI_DSI_PACKED_PIXEL_STREAM_YCBCR16,
    MIPI_DSI_PACKED_PIXEL_STREAM_YCBCR12,
    MIPI_DSI_PACKED_PIXEL_STREAM_30,
    MIPI_DSI_PACKED_PIXEL_STREAM_36,
    MIPI_DSI_PACKED_PIXEL_STREAM_16,
    MIPI_DSI_PACKED_PIXEL_STREAM_18,
    MIPI_DSI_PIXEL_STREAM_3BYTE_18,
    MIPI_DSI_PACKED_PIXEL_STREAM_24,
});

int command(mipi_dsi_device *device, u8 cmd, std::initializer_list<u8> parameters = {}) {
  long sent = mipi_dsi_dcs_write(device, cmd, parameters.begin(), parameters.size());
  return sent < 0 ? int(sent) : 0;
}

int set_range(mipi_dsi_device *device, u8 cmd, u16 start, u16 end) {
  return command(device, cmd, {u8(start >> 8), u8(start), u8(end >> 8), u8(end)});
}

}  // namespace

bool mipi_dsi_packet_format_is_short(u8 type) { return type < 64 && kShort >> type & 1; }
bool mipi_dsi_packet_format_is_long(u8 type) { return type < 64 && kLong >> type & 1; }

int mipi_dsi_create_packet(mipi_dsi_packet *packet, const mipi_dsi_msg *msg) {
  constexpr size_t kLongest = 0xffff;
  if (!packet || !msg || msg->channel > 3 || msg->tx_len > kLongest) return -EINVAL;
  bool is_long = mipi_dsi_packet_format_is_long(msg->type);
  if (!is_long && !mipi_dsi_packet_format_is_short(msg->type)) return -EINVAL;

  *packet = {};
  const u8 *data = static_cast<const u8 *>(msg->tx_buf);
  packet->header[0] = u8(msg->channel << 6 | msg->type);  // the controller adds the last byte, an error-correcting code
  if (is_long) {
    packet->header[1] = u8(msg->tx_len);
    packet->header[2] = u8(msg->tx_len >> 8);
    packet->payload_length = msg->tx_len;
    packet->payload = data;
  } else {
    if (msg->tx_len > 0) packet->header[1] = data[0];
    if (msg->tx_len > 1) packet->header[2] = data[1];
  }
  packet->size = sizeof packet->header + packet->payload_length;
  return 0;
}

int mipi_dsi_attach(mipi_dsi_device *device) {
  if (!device) return -ENODEV;  // the panel isn't connected to a DSI bridge
  const mipi_dsi_host_ops *ops = device->host ? device->host->ops : nullptr;
  return ops && ops->attach ? ops->attach(device->host, device) : -ENOSYS;
}

long mipi_dsi_device_transfer(mipi_dsi_device *device, mipi_dsi_msg *msg) {
  const mipi_dsi_host_ops *ops = device->host ? device->host->ops : nullptr;
  if (!ops || !ops->transfer) return -ENOSYS;
  if (device->mode_flags & MIPI_DSI_MODE_LPM) msg->flags |= MIPI_DSI_MSG_USE_LPM;
  return ops->transfer(device->host, msg);
}

long mipi_dsi_dcs_write_buffer(mipi_dsi_device *device, const void *data, size_t len) {
  if (!len) return -EINVAL;
  mipi_dsi_msg msg = {.channel = u8(device->channel), .tx_len = len, .tx_buf = data};
  msg.type = len == 1 ? MIPI_DSI_DCS_SHORT_WRITE : len == 2 ? MIPI_DSI_DCS_SHORT_WRITE_PARAM : MIPI_DSI_DCS_LONG_WRITE;
  return mipi_dsi_device_transfer(device, &msg);
}

long mipi_dsi_dcs_write(mipi_dsi_device *device, u8 cmd, const void *data, size_t len) {
  auto message = HeapPtr<u8>::zeroed(len + 1);
  if (!message) return -ENOMEM;
  message[0] = cmd;
  if (len) memcpy(message.get() + 1, data, len);
  return mipi_dsi_dcs_write_buffer(device, message.get(), len + 1);
}

int mipi_dsi_dcs_nop(mipi_dsi_device *device) { return command(device, MIPI_DCS_NOP); }
int mipi_dsi_dcs_exit_sleep_mode(mipi_dsi_device *device) { return command(device, MIPI_DCS_EXIT_SLEEP_MODE); }
int mipi_dsi_dcs_set_display_on(mipi_dsi_device *device) { return command(device, MIPI_DCS_SET_DISPLAY_ON); }
int mipi_dsi_dcs_set_column_address(mipi_dsi_device *device, u16 start, u16 end) {
  return set_range(device, MIPI_DCS_SET_COLUMN_ADDRESS, start, end);
}
int mipi_dsi_dcs_set_page_address(mipi_dsi_device *device, u16 start, u16 end) {
  return set_range(device, MIPI_DCS_SET_PAGE_ADDRESS, start, end);
}
int mipi_dsi_dcs_set_pixel_format(mipi_dsi_device *device, u8 format) {
  return command(device, MIPI_DCS_SET_PIXEL_FORMAT, {format});
}

}  // namespace tarn
