// Messages to panels on a MIPI DSI bus, in the published packet formats, and the display commands (DCS) that panels
// share.
#pragma once

#include <initializer_list>
#include <span>

#include "lib/types.h"

namespace tarn {

struct display_timing;
struct mipi_dsi_device;
struct udevice;

enum mipi_dsi_pixel_format : int {
  MIPI_DSI_FMT_RGB888,
  MIPI_DSI_FMT_RGB666,
  MIPI_DSI_FMT_RGB666_PACKED,
  MIPI_DSI_FMT_RGB565,
};

enum mipi_dsi_mode_flags : ulong {
  MIPI_DSI_MODE_VIDEO = 1 << 0,
  MIPI_DSI_MODE_VIDEO_BURST = 1 << 1,
  MIPI_DSI_MODE_VIDEO_SYNC_PULSE = 1 << 2,
  MIPI_DSI_MODE_EOT_PACKET = 1 << 9,  // don't send end-of-transmission packets
  MIPI_DSI_MODE_LPM = 1 << 11,        // send messages in low-power mode
};

// Data types of the standard.
enum mipi_dsi_data_type : u8 {
  MIPI_DSI_V_SYNC_START = 0x01,
  MIPI_DSI_COLOR_MODE_OFF = 0x02,
  MIPI_DSI_GENERIC_SHORT_WRITE_0_PARAM = 0x03,
  MIPI_DSI_GENERIC_READ_REQUEST_0_PARAM = 0x04,
  MIPI_DSI_DCS_SHORT_WRITE = 0x05,
  MIPI_DSI_DCS_READ = 0x06,
  MIPI_DSI_END_OF_TRANSMISSION = 0x08,
  MIPI_DSI_NULL_PACKET = 0x09,
  MIPI_DSI_LOOSELY_PACKED_PIXEL_STREAM_YCBCR20 = 0x0c,
  MIPI_DSI_PACKED_PIXEL_STREAM_30 = 0x0d,
  MIPI_DSI_PACKED_PIXEL_STREAM_16 = 0x0e,
  MIPI_DSI_V_SYNC_END = 0x11,
  MIPI_DSI_COLOR_MODE_ON = 0x12,
  MIPI_DSI_GENERIC_SHORT_WRITE_1_PARAM = 0x13,
  MIPI_DSI_GENERIC_READ_REQUEST_1_PARAM = 0x14,
  MIPI_DSI_DCS_SHORT_WRITE_PARAM = 0x15,
  MIPI_DSI_BLANKING_PACKET = 0x19,
  MIPI_DSI_PACKED_PIXEL_STREAM_YCBCR24 = 0x1c,
  MIPI_DSI_PACKED_PIXEL_STREAM_36 = 0x1d,
  MIPI_DSI_PACKED_PIXEL_STREAM_18 = 0x1e,
  MIPI_DSI_H_SYNC_START = 0x21,
  MIPI_DSI_SHUTDOWN_PERIPHERAL = 0x22,
  MIPI_DSI_GENERIC_SHORT_WRITE_2_PARAM = 0x23,
  MIPI_DSI_GENERIC_READ_REQUEST_2_PARAM = 0x24,
  MIPI_DSI_GENERIC_LONG_WRITE = 0x29,
  MIPI_DSI_PACKED_PIXEL_STREAM_YCBCR16 = 0x2c,
  MIPI_DSI_PIXEL_STREAM_3BYTE_18 = 0x2e,
  MIPI_DSI_H_SYNC_END = 0x31,
  MIPI_DSI_TURN_ON_PERIPHERAL = 0x32,
  MIPI_DSI_SET_MAXIMUM_RETURN_PACKET_SIZE = 0x37,
  MIPI_DSI_DCS_LONG_WRITE = 0x39,
  MIPI_DSI_PACKED_PIXEL_STREAM_YCBCR12 = 0x3d,
  MIPI_DSI_PACKED_PIXEL_STREAM_24 = 0x3e,
};

enum mipi_dcs_command : u8 {
  MIPI_DCS_NOP = 0x00,
  MIPI_DCS_EXIT_SLEEP_MODE = 0x11,
  MIPI_DCS_SET_DISPLAY_ON = 0x29,
  MIPI_DCS_SET_COLUMN_ADDRESS = 0x2a,
  MIPI_DCS_SET_PAGE_ADDRESS = 0x2b,
  MIPI_DCS_WRITE_MEMORY_START = 0x2c,
  MIPI_DCS_SET_ADDRESS_MODE = 0x36,
  MIPI_DCS_SET_PIXEL_FORMAT = 0x3a,
  MIPI_DCS_SET_DISPLAY_BRIGHTNESS = 0x51,
  MIPI_DCS_WRITE_CONTROL_DISPLAY = 0x53,
  MIPI_DCS_WRITE_POWER_SAVE = 0x55,
};

constexpr u16 MIPI_DSI_MSG_REQ_ACK = 1 << 0;
constexpr u16 MIPI_DSI_MSG_USE_LPM = 1 << 1;

struct mipi_dsi_msg {
  u8 channel, type;
  u16 flags;
  size_t tx_len;
  const void *tx_buf;
  size_t rx_len;
  void *rx_buf;
};

struct mipi_dsi_packet {
  size_t size;  // header and payload
  u8 header[4];
  size_t payload_length;
  const u8 *payload;
};

struct mipi_dsi_host;
struct mipi_dsi_host_ops {
  int (*attach)(mipi_dsi_host *host, mipi_dsi_device *device);
  int (*detach)(mipi_dsi_host *host, mipi_dsi_device *device);
  long (*transfer)(mipi_dsi_host *host, const mipi_dsi_msg *msg);  // bytes sent, or received
};
struct mipi_dsi_host {
  udevice *dev;
  const mipi_dsi_host_ops *ops;
};

// A panel as its host sees it.
struct mipi_dsi_device {
  mipi_dsi_host *host;
  udevice *dev;  // the bridge
  char name[20];
  uint channel, lanes;
  mipi_dsi_pixel_format format;
  ulong mode_flags;
};

bool mipi_dsi_packet_format_is_short(u8 type);
bool mipi_dsi_packet_format_is_long(u8 type);
[[nodiscard]] int mipi_dsi_create_packet(mipi_dsi_packet *packet, const mipi_dsi_msg *msg);
[[nodiscard]] int mipi_dsi_attach(mipi_dsi_device *device);
[[nodiscard]] long mipi_dsi_device_transfer(mipi_dsi_device *device, mipi_dsi_msg *msg);

// Send display commands; the first byte of `data` in mipi_dsi_dcs_write_buffer() is the command. The two writes return
// the result of the transfer (the number of bytes sent), the others 0, and all of them a negative error on failure.
[[nodiscard]] long mipi_dsi_dcs_write_buffer(mipi_dsi_device *device, const void *data, size_t len);
[[nodiscard]] long mipi_dsi_dcs_write(mipi_dsi_device *device, u8 cmd, const void *data, size_t len);
[[nodiscard]] int mipi_dsi_dcs_nop(mipi_dsi_device *device);
[[nodiscard]] int mipi_dsi_dcs_exit_sleep_mode(mipi_dsi_device *device);
[[nodiscard]] int mipi_dsi_dcs_set_display_on(mipi_dsi_device *device);
[[nodiscard]] int mipi_dsi_dcs_set_column_address(mipi_dsi_device *device, u16 start, u16 end);
[[nodiscard]] int mipi_dsi_dcs_set_page_address(mipi_dsi_device *device, u16 start, u16 end);
[[nodiscard]] int mipi_dsi_dcs_set_pixel_format(mipi_dsi_device *device, u8 format);

}  // namespace tarn
