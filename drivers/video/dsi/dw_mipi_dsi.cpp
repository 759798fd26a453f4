// The DesignWare MIPI DSI host controller.
#include <algorithm>

#include "common/console/log.h"
#include "common/time/timing.h"
#include "devicetree/ofnode.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/video/dsi/dsi_host.h"
#include "drivers/video/dsi/dw_mipi_dsi_registers.h"
#include "drivers/video/dsi/mipi_dsi.h"
#include "drivers/video/panel/panel.h"
#include "lib/bytes.h"
#include "lib/containers/list.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Runs a DSI link between a display controller and a panel. dw_mipi_dsi_init records the device
// and its PHY operations, derives the link's timings from the actual pixel clock, and leaves the
// controller in command mode. Messages can then pass through the host operations, which find this
// structure from the mipi_dsi_host embedded in it. dw_mipi_dsi_enable finally switches to video
// mode. The lane rate must be known before the timings are set, because they are counted in byte
// clocks.
struct dw_mipi_dsi {
  mipi_dsi_host dsi_host;
  mipi_dsi_device *device;
  Mmio base;
  // Megabits per second on one lane; an eighth of it is the byte clock in MHz.
  uint lane_mbps;
  uint channel, max_data_lanes;
  const mipi_dsi_phy_ops *phy_ops;
};

// --- Messages ---

constexpr ulong kFifoTimeoutUs = 20'000;

// Polls until the masked bits equal `wanted`: 0 waits for them to be clear, the mask itself for
// them all to be set. Gives up after 20 ms with -ETIMEDOUT.
int wait_for_status(const dw_mipi_dsi *dsi, u32 bits, u32 wanted, const char *complaint) {
  if (wait_until([&] { return (dsi->base.read(DsiHost::status) & bits) == wanted; }, kFifoTimeoutUs)) return 0;
  log_err(UCLASS_DSI_HOST, "%s\n", complaint);
  return -ETIMEDOUT;
}

// Packs up to four bytes, the first one lowest, and fills up with zeros: 11 22 33 becomes
// 0x00332211.
u32 next_word(ByteView data) {
  le32 word{};
  memcpy(&word, data.data(), std::min(data.size(), sizeof word));
  return word;
}

// The payload goes into its FIFO first and the header last, since writing the header makes the
// controller send the packet.
int send(const dw_mipi_dsi *dsi, const mipi_dsi_packet &packet) {
  ByteView payload = bytes_at(packet.payload, packet.payload_length);
  while (!payload.empty()) {
    dsi->base.write(DsiHost::payload, next_word(payload));
    // The last step may be shorter than a word: 6 bytes take two writes, of 4 and 2 bytes. Without
    // the minimum, subspan would go past the end.
    payload = payload.subspan(std::min<size_t>(payload.size(), 4));
    if (int error = wait_for_status(dsi, DsiHost::payload_full, 0, "failed to get available write payload FIFO"))
      return error;
  }
  if (int error = wait_for_status(dsi, DsiHost::commands_full, 0, "failed to get available command FIFO")) return error;
  dsi->base.write(DsiHost::header, next_word(bytes_at(packet.header, sizeof packet.header)));
  // Success means that both FIFOs have drained, not just that the words were accepted.
  constexpr u32 kSent = DsiHost::commands_empty | DsiHost::payload_empty;
  return wait_for_status(dsi, kSent, kSent, "failed to write command FIFO");
}

// Fills the whole of `room`, word by word. If the panel answers with fewer words than that takes,
// the wait for the next one ends in -ETIMEDOUT.
int receive(const dw_mipi_dsi *dsi, ByteSpan room) {
  if (int error = wait_for_status(dsi, DsiHost::reading, 0, "Timeout during read operation")) return error;
  while (!room.empty()) {
    if (int error = wait_for_status(dsi, DsiHost::received_empty, 0, "Read payload FIFO is empty")) return error;
    le32 word = dsi->base.read(DsiHost::payload);
    // Takes just the low bytes of the last word if less than four bytes of room are left.
    size_t length = std::min(room.size(), sizeof word);
    memcpy(room.data(), &word, length);
    room = room.subspan(length);
  }
  return 0;
}

// Returns a negative error, the packet's size after a write, or the requested length after a read.
// A message counts as a read if it has both a buffer and a length.
long dw_mipi_dsi_host_transfer(mipi_dsi_host *host, const mipi_dsi_msg *msg) {
  const auto *dsi = container_of<&dw_mipi_dsi::dsi_host>(host);
  mipi_dsi_packet packet;
  if (int error = mipi_dsi_create_packet(&packet, msg)) {
    log_err(UCLASS_DSI_HOST, "failed to create packet: %d\n", error);
    return error;
  }
  bool low_power = msg->flags & MIPI_DSI_MSG_USE_LPM;
  // Low-power messages switch the high-speed clock off. It stays that way until another message or
  // dw_mipi_dsi_enable turns it on.
  dsi->base.write(DsiHost::clock_lane, !low_power);
  dsi->base.write(DsiHost::command_mode, (msg->flags & MIPI_DSI_MSG_REQ_ACK ? DsiHost::kAskAck : 0) |
                                             (low_power ? DsiHost::kAllCommandsLowPower : 0));
  if (int error = send(dsi, packet)) return error;
  if (!msg->rx_buf || !msg->rx_len) return long(packet.size);
  if (int error = receive(dsi, bytes_at(msg->rx_buf, msg->rx_len))) return error;
  return long(msg->rx_len);
}

int dw_mipi_dsi_host_attach(mipi_dsi_host *host, mipi_dsi_device *device) {
  auto *dsi = container_of<&dw_mipi_dsi::dsi_host>(host);
  // The limit is stored by dw_mipi_dsi_init, so a panel has to be attached after that.
  if (device->lanes > dsi->max_data_lanes) {
    dev_err(host->dev, "the number of data lanes(%u) is too many\n", device->lanes);
    return -EINVAL;
  }
  dsi->channel = device->channel;
  return 0;
}

constexpr mipi_dsi_host_ops host_ops = {.attach = dw_mipi_dsi_host_attach, .transfer = dw_mipi_dsi_host_transfer};

// --- Set-up ---

// The display timings as this controller sends them. If the panel is rotated by a quarter turn, horizontal and vertical
// timings are swapped.
struct Direction {
  // Pixels for the horizontal direction, lines for the vertical one.
  u32 active, front, back, sync;
  u32 total() const { return active + front + back + sync; }
};
struct Timings {
  Direction horizontal, vertical;
  u32 pixel_khz;
  u32 flags;
};

// Only this one controller swaps the directions. A missing panel or property counts as no
// rotation, and 180 degrees needs no swap.
bool panel_is_turned(udevice *bridge) {
  if (!ofnode_device_is_compatible(dev_ofnode(bridge), "zq,vexor25-dsi")) return false;
  udevice *panel = video_bridge_find_panel(bridge);
  u32 rotation = panel ? dev_read_u32_default(panel, "rotation", 0) : 0;
  return rotation == 90 || rotation == 270;
}

Timings timings_of(const display_timing &timing, bool turned) {
  Direction horizontal = {timing.hactive.typ, timing.hfront_porch.typ, timing.hback_porch.typ, timing.hsync_len.typ};
  Direction vertical = {timing.vactive.typ, timing.vfront_porch.typ, timing.vback_porch.typ, timing.vsync_len.typ};
  if (turned) std::swap(horizontal, vertical);
  // From Hz to kHz. read_pixel_clock refuses rates below 1000, so pixel_khz can't be 0 when
  // set_timings divides by it.
  return {horizontal, vertical, timing.pixelclock.typ / 1000, timing.flags};
}

// The controller must be off while its mode changes. The caller switches it on again.
void stop_and_set_mode(const dw_mipi_dsi *dsi, u32 mode) {
  dsi->base.write(DsiHost::power, 0);
  dsi->base.write(DsiHost::mode, mode);
}

void post_set_mode(const dw_mipi_dsi *dsi, ulong mode_flags) {
  if (dsi->phy_ops->post_set_mode) dsi->phy_ops->post_set_mode(dsi->device, mode_flags);
}

void dw_mipi_dsi_video_mode_config(const dw_mipi_dsi *dsi) {
  ulong flags = dsi->device->mode_flags;
  // Burst mode wins if both flags are set; with neither, sync events are sent.
  u32 kind = flags & MIPI_DSI_MODE_VIDEO_BURST        ? DsiHost::kBurst
             : flags & MIPI_DSI_MODE_VIDEO_SYNC_PULSE ? DsiHost::kSyncPulses
                                                      : DsiHost::kSyncEvents;
  dsi->base.write(DsiHost::video_mode, DsiHost::kLowPowerBlanking | kind);
}

void set_clock_dividers(const dw_mipi_dsi *dsi) {
  uint escape_mhz = 20;
  if (dsi->phy_ops->get_esc_clk_rate) dsi->phy_ops->get_esc_clk_rate(dsi->device, &escape_mhz);
  // The escape clock is the byte clock divided by this, and adding 1 keeps it from exceeding
  // escape_mhz. With 480 Mbps and 20 MHz, 60 / 20 + 1 = 4 gives 15 MHz. The maximum avoids a
  // division by 0 if the PHY reports 0.
  u32 divider = dsi->lane_mbps / 8 / std::max(escape_mhz, 1u) + 1;
  dsi->base.write(DsiHost::clock, DsiHost::timeout_divider(10) | DsiHost::escape_divider(divider));
}

void set_pixel_input(const dw_mipi_dsi *dsi, const Timings &timings) {
  constexpr u32 kColours[] = {0x5, 0x104, 0x3, 0x0};  // by mipi_dsi_pixel_format
  const Mmio &regs = dsi->base;
  regs.write(DsiHost::channel, dsi->channel & 3);
  // The mask keeps the index within the four entries, whose order must follow the enumeration.
  regs.write(DsiHost::colour, kColours[dsi->device->format & 3]);
  regs.write(DsiHost::polarity, DsiHost::hsync_low(timings.flags & DISPLAY_FLAGS_HSYNC_LOW) |
                                    DsiHost::vsync_low(timings.flags & DISPLAY_FLAGS_VSYNC_LOW));
  regs.write(DsiHost::low_power_commands, 0x40004);
  // Setting MIPI_DSI_MODE_EOT_PACKET turns the end packets off, in spite of its name; without the
  // flag they are sent.
  constexpr u32 kChecksAndTurnAround = 0x1c, kEndPackets = 1;
  regs.write(DsiHost::packets,
             kChecksAndTurnAround | (dsi->device->mode_flags & MIPI_DSI_MODE_EOT_PACKET ? 0 : kEndPackets));
}

void set_timings(const dw_mipi_dsi *dsi, const Timings &timings) {
  const Mmio &regs = dsi->base;
  // Converts a time in pixels to byte clocks, rounded up. 44 pixels at 500 Mbps and 66000 kHz are
  // 2750000 / 66000 = 41.7, so 42. The product needs 64 bits: 2200 pixels at 2000 Mbps already
  // make 4.4 billion.
  auto byte_clocks = [&](u32 pixels) {
    u64 dividend = u64{pixels} * dsi->lane_mbps * 1000 / 8;
    return u32((dividend + timings.pixel_khz - 1) / timings.pixel_khz);
  };
  regs.write(DsiHost::line_time, byte_clocks(timings.horizontal.total()));
  regs.write(DsiHost::hsync_time, byte_clocks(timings.horizontal.sync));
  regs.write(DsiHost::hback_time, byte_clocks(timings.horizontal.back));
  // Vertical times are given to the controller in lines and need no conversion.
  regs.write(DsiHost::vactive_lines, timings.vertical.active);
  regs.write(DsiHost::vsync_lines, timings.vertical.sync);
  regs.write(DsiHost::vfront_lines, timings.vertical.front);
  regs.write(DsiHost::vback_lines, timings.vertical.back);
}

void set_lane_timing(const dw_mipi_dsi *dsi) {
  constexpr u32 kNewestWithOldLayout = 0x313330ff, kLongestRead = 10000;
  const Mmio &regs = dsi->base;
  // Used if the PHY has no get_timing.
  mipi_dsi_phy_timing timing = {0x40, 0x40, 0x40, 0x40};
  if (dsi->phy_ops->get_timing) dsi->phy_ops->get_timing(dsi->device, dsi->lane_mbps, &timing);
  // The lowest byte of the version is ignored. Up to this version, one register holds two 8-bit
  // times and the longest read: the defaults give 0x40402710. Later ones have 10-bit times, and
  // the read time has a register of its own.
  if ((regs.read(DsiHost::version) & ~0xffu) <= kNewestWithOldLayout) {
    regs.write(DsiHost::data_lane_timing,
               u32{timing.data_hs2lp} << 24 | (timing.data_lp2hs & 0xff) << 16 | kLongestRead);
  } else {
    regs.write(DsiHost::data_lane_timing, (timing.data_hs2lp & 0x3ff) << 16 | (timing.data_lp2hs & 0x3ff));
    regs.write(DsiHost::phy_read_time, kLongestRead);
  }
  regs.write(DsiHost::clock_lane_timing, (timing.clk_hs2lp & 0x3ff) << 16 | (timing.clk_lp2hs & 0x3ff));
}

void start_phy(const dw_mipi_dsi *dsi) {
  constexpr u32 kEverythingOn = 0xf, kStopWait = 0x2000;
  constexpr ulong kLockTimeUs = 10'000;
  const Mmio &regs = dsi->base;
  regs.write(DsiHost::phy_reset, 0);
  // Pulses the clear bit: low, high, low.
  for (u32 clear : {0, 1, 0}) regs.write(DsiHost::phy_test, clear);
  set_lane_timing(dsi);
  // The field holds the number of lanes minus one, so four lanes are written as 3.
  regs.write(DsiHost::phy_interface, kStopWait | ((dsi->device->lanes - 1) & 3));
  regs.write(DsiHost::interrupt_mask0, 0);
  regs.write(DsiHost::interrupt_mask1, 0);
  // The PHY is set up before the next write releases it from reset. A failure is logged and the
  // sequence goes on.
  if (dsi->phy_ops->init(dsi->device)) log_err(UCLASS_DSI_HOST, "Phy init() failed\n");
  regs.write(DsiHost::phy_reset, kEverythingOn);
  // Timeouts are ignored: if the link doesn't come up, the panel just stays dark.
  (void)wait_until([&] { return regs.get(DsiHost::pll_locked); }, kLockTimeUs);
  (void)wait_until([&] { return regs.get(DsiHost::clock_lane_stopped); }, kLockTimeUs);
}

void wait_two_frames(const Timings &timings) {
  u32 width = timings.horizontal.total(), height = timings.vertical.total();
  // Frames per second, rounded to nearest by adding half the height. 30000 kHz with 1000 x 500 in
  // total gives 30250 / 500 = 60, and the wait is 2 * 17 = 34 ms. dw_mipi_dsi_init has made sure
  // that neither total is 0. If the rate rounds to 0, there is no wait, which also avoids dividing
  // by it.
  u32 refresh = (u64{timings.pixel_khz} * 1000 / width + height / 2) / height;
  if (refresh) mdelay(2 * ((1000 + refresh - 1) / refresh));
}

// The PHY hears of the new mode while the controller is still off. It gets flags of 0, that is,
// without MIPI_DSI_MODE_VIDEO.
void dw_mipi_dsi_command_mode(const dw_mipi_dsi *dsi) {
  stop_and_set_mode(dsi, DsiHost::kCommandMode);
  post_set_mode(dsi, 0);
  dsi->base.write(DsiHost::power, 1);
}

// Needs base, device, phy_ops and lane_mbps to be filled in. The controller is switched off first
// and stays off until dw_mipi_dsi_command_mode, so the settings in between are made while it is
// idle.
void bring_up(const dw_mipi_dsi *dsi, const Timings &timings) {
  const Mmio &regs = dsi->base;
  regs.write(DsiHost::power, 0);
  set_clock_dividers(dsi);
  set_pixel_input(dsi, timings);
  dw_mipi_dsi_video_mode_config(dsi);
  // One packet carries one line of pixels; the field has 14 bits.
  regs.write(DsiHost::packet_size, timings.horizontal.active & 0x3fff);
  regs.write(DsiHost::timeouts, 1000 << 16 | 1000);
  regs.write(DsiHost::turn_around_timeout, 0xd00);
  regs.write(DsiHost::mode, DsiHost::kCommandMode);
  post_set_mode(dsi, 0);
  set_timings(dsi, timings);
  start_phy(dsi);
  wait_two_frames(timings);
  dw_mipi_dsi_command_mode(dsi);
}

// Replaces the panel's nominal pixel clock by the actual one of the display controller, which may differ.
int read_pixel_clock(udevice *dev, udevice *bridge, display_timing *timings) {
  clk clock;
  int error = clk_get_by_name(bridge, "px_clk", &clock);
  if (!error) {
    ulong rate = clk_get_rate(&clock);
    timings->pixelclock.typ = u32(rate);
    // Errors come back as negative numbers in an unsigned long, so they are recognised before the
    // comparison with 1000. A rate below 1 kHz would become a pixel_khz of 0 and a divisor.
    if (clk_rate_is_error(rate)) error = int(long(rate));
    else if (rate < 1000) error = -EINVAL;
  }
  if (error) dev_err(dev, "peripheral clock get error %d\n", error);
  return error;
}

int dw_mipi_dsi_init(udevice *dev, mipi_dsi_device *device, display_timing *timings, uint max_data_lanes,
                     const mipi_dsi_phy_ops *phy_ops) {
  auto *dsi = priv<dw_mipi_dsi>(dev);
  // These two are called without a check later on; the other PHY operations are tested where they
  // are used.
  if (!phy_ops || !phy_ops->init || !phy_ops->get_lane_mbps) {
    dev_err(dev, "Phy not properly configured\n");
    return -ENODEV;
  }
  *dsi = {.dsi_host = {dev, &host_ops}, .device = device, .max_data_lanes = max_data_lanes, .phy_ops = phy_ops};
  // From here on, messages for this device find their way to the host operations above.
  device->host = &dsi->dsi_host;

  // The registers are described by the node of device->dev, which is also where the pixel clock
  // and the panel are looked up, and not by that of `dev`.
  fdt_addr_t address = dev_read_addr(device->dev);
  if (address == FDT_ADDR_T_NONE) {
    dev_err(dev, "dsi dt register address error\n");
    return -EINVAL;
  }
  dsi->base = Mmio{address};
  // Must come before timings_of and get_lane_mbps, which both work with the clock rate that this
  // stores.
  if (int error = read_pixel_clock(dev, device->dev, timings)) return error;
  Timings picture = timings_of(*timings, panel_is_turned(device->dev));
  if (!picture.horizontal.total() || !picture.vertical.total()) return -EINVAL;
  if (phy_ops->get_lane_mbps(device, timings, device->lanes, device->format, &dsi->lane_mbps))
    log_err(UCLASS_DSI_HOST, "Phy get_lane_mbps() failed\n");
  bring_up(dsi, picture);
  return 0;
}

// Expects a completed dw_mipi_dsi_init. Mode, PHY and clock lane are changed while the controller
// is off, and power comes last.
int dw_mipi_dsi_enable(udevice *dev) {
  const auto *dsi = priv<dw_mipi_dsi>(dev);
  stop_and_set_mode(dsi, DsiHost::kVideoMode);
  dw_mipi_dsi_video_mode_config(dsi);
  // A low-power message may have left the high-speed clock off, and video needs it.
  dsi->base.write(DsiHost::clock_lane, 1);
  post_set_mode(dsi, MIPI_DSI_MODE_VIDEO);
  dsi->base.write(DsiHost::power, 1);
  return 0;
}

constexpr dsi_host_ops dw_mipi_dsi_ops = {.init = dw_mipi_dsi_init, .enable = dw_mipi_dsi_enable};

}  // namespace

// priv_auto reserves a dw_mipi_dsi for each device, which priv<dw_mipi_dsi>(dev) returns.
DRIVER(dw_mipi_dsi) = {
    .name = "dw_mipi_dsi",
    .id = UCLASS_DSI_HOST,
    .priv_auto = sizeof(dw_mipi_dsi),
    .ops = &dw_mipi_dsi_ops,
};

}  // namespace tarn
