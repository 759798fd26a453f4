// Initialisation of the controller: identification, reset, PHYs, clocks, and the buffers for its events.
#include "common/console/console.h"
#include "common/console/log.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "dwc3.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

using Global = Dwc3Global;
using Parameters = Dwc3Parameters;

// Brings the controller up in its role and takes it down again. Initialisation allocates the event
// buffers, identifies and resets the core, programs PHYs, clocks and bursts, attaches the buffers
// to the event rings, and only then starts the role, so that events have somewhere to go. The
// steps share their state through `dwc3`: the revision, read first, and the options decide which
// bits later steps set. The controller writes to the event buffers on its own, so the rings must
// be detached before that memory is freed, both after a failed start and on removal.
void set_port_direction(dwc3 *dwc, usb_dr_mode mode) { dwc->regs.set(Global::port_direction, mode); }

// --- Event buffers ---

int allocate_event_buffers(dwc3 *dwc) {
  dwc->num_event_buffers = dwc->regs.get(Parameters::event_buffers);
  // The array is zeroed and stored before its buffers are allocated. If one allocation fails, the
  // caller can thus still free those made before it through `free_event_buffers`, and the entries
  // not reached are null.
  auto buffers = HeapPtr<dwc3_event_buffer>::zeroed(dwc->num_event_buffers);
  if (!buffers) return -ENOMEM;
  dwc->ev_buffs = buffers.release();
  for (uint n = 0; n < dwc->num_event_buffers; n++) {
    dwc->ev_buffs[n].buf = dma_zeroed(DWC3_EVENT_BUFFERS_SIZE).release();
    if (dwc->ev_buffs[n].buf) continue;
    dev_err(dwc->dev, "can't allocate event buffer\n");
    return -ENOMEM;
  }
  return 0;
}

void free_event_buffers(dwc3 *dwc) {
  // A null `ev_buffs` ends the loop at once, whatever the count says.
  for (uint n = 0; dwc->ev_buffs && n < dwc->num_event_buffers; n++)
    dma_free(dwc->ev_buffs[n].buf, DWC3_EVENT_BUFFERS_SIZE);
  free(dwc->ev_buffs);
  dwc->ev_buffs = nullptr;
}

// Attaches ring `n` to a buffer, or detaches it if given address 0 and the masked size. The
// address is split over two 32-bit registers: 0x123456000 becomes low 0x23456000 and high 0x1.
void program_event_ring(dwc3 *dwc, uint n, ulong address, u32 size) {
  Dwc3EventRing ring{n};
  dwc->regs.write(ring.address_low(), u32(address));
  dwc->regs.write(ring.address_high(), u32(address >> 32));
  dwc->regs.write(ring.size(), size);
  dwc->regs.write(ring.count(), 0);
}

void start_events(dwc3 *dwc) {
  for (uint n = 0; n < dwc->num_event_buffers; n++) {
    // The driver's read position must go back to 0 together with the ring, or it would read events
    // from the wrong offset.
    dwc->ev_buffs[n].lpos = 0;
    program_event_ring(dwc, n, ulong(dwc->ev_buffs[n].buf), DWC3_EVENT_BUFFERS_SIZE);
  }
}

void stop_events(dwc3 *dwc) {
  for (uint n = 0; n < dwc->num_event_buffers; n++) program_event_ring(dwc, n, 0, Dwc3EventRing{n}.masked());
}

// --- Initialisation of the core, in the required order ---

int soft_reset(dwc3 *dwc) {
  // The limit counts register reads, not time. The controller clears the bit itself when the reset
  // is done.
  constexpr int kReads = 5000;
  dwc->regs.write(Dwc3Device::control, Dwc3Device::soft_reset);
  for (int i = 0; i < kReads; i++)
    if (!dwc->regs.get(Dwc3Device::soft_reset)) return 0;
  dev_err(dwc->dev, "Reset Timed Out\n");
  return -ETIMEDOUT;
}

void configure_usb3_phy(dwc3 *dwc) {
  const dwc3_options &options = dwc->options;
  // All bits are collected in `value` and written once, so the PHY never sees a half-made
  // configuration.
  u32 value = dwc->regs.read(Global::usb3_phy);
  auto set_if = [&](bool wanted, u32 bits) { value |= wanted ? bits : 0; };
  set_if(dwc->revision > kRelease194a, Global::usb3_suspend);
  set_if(options.u2ss_inp3_quirk, Global::usb3_inactive_p3);
  set_if(options.req_p1p2p3_quirk, Global::usb3_request_p1p2p3);
  set_if(options.del_p1p2p3_quirk, Global::usb3_delay_p1p2p3);
  set_if(options.del_phy_power_chg_quirk, Global::usb3_delay_power_change);
  set_if(options.lfps_filter_quirk, Global::usb3_lfps_filter);
  set_if(options.rx_detect_poll_quirk, Global::usb3_detect_to_polling);
  set_if(options.tx_de_emphasis_quirk, Global::usb3_de_emphasis(options.tx_de_emphasis));
  // The options that disable a feature come last, so that they win over both the default for the
  // revision and the options above.
  if (options.dis_u3_susphy_quirk) value &= ~Global::usb3_suspend;
  if (options.dis_del_phy_power_chg_quirk) value &= ~Global::usb3_delay_power_change;
  dwc->regs.write(Global::usb3_phy, value);
}

void configure_usb2_phy(dwc3 *dwc) {
  constexpr u32 kTurnaround8Bit = 9, kTurnaround16Bit = 5;
  const dwc3_options &options = dwc->options;
  u32 value = dwc->regs.read(Global::usb2_phy);
  // Only the two UTMI modes change the bus width, and the turnaround time must match it: 9 for 8
  // bits, 5 for 16 bits. Other modes keep what the register holds.
  if (options.hsphy_mode == USBPHY_INTERFACE_MODE_UTMI || options.hsphy_mode == USBPHY_INTERFACE_MODE_UTMIW) {
    bool wide = options.hsphy_mode == USBPHY_INTERFACE_MODE_UTMIW;
    value &= ~(Global::usb2_16_bit | Global::usb2_turnaround.mask());
    value |= Global::usb2_16_bit(wide) | Global::usb2_turnaround(wide ? kTurnaround16Bit : kTurnaround8Bit);
  }
  dwc->regs.write(Global::usb2_phy, value);
  mdelay(100);

  // The power-saving bits follow in a second write, after the interface settings have had 100 ms
  // to take effect. Again the disabling options come last and override the default for the
  // revision.
  if (dwc->revision > kRelease194a) value |= Global::usb2_suspend;
  if (options.dis_u2_susphy_quirk) value &= ~Global::usb2_suspend;
  if (options.dis_enblslpm_quirk) value &= ~Global::usb2_sleep;
  if (options.dis_u2_freeclk_exists_quirk) value &= ~Global::usb2_free_clock;
  dwc->regs.write(Global::usb2_phy, value);
  mdelay(100);
}

void reset_core_and_phys(dwc3 *dwc) {
  // The core is held in reset while both PHYs are reset and released. It is let go last, 100 ms
  // after the PHYs, so that it starts with PHYs that have settled.
  dwc->regs.set(Global::core_reset, true);
  dwc->regs.set(Global::usb3_reset, true);
  dwc->regs.set(Global::usb2_reset, true);
  mdelay(100);
  dwc->regs.set(Global::usb3_reset, false);
  dwc->regs.set(Global::usb2_reset, false);
  mdelay(100);
  dwc->regs.set(Global::core_reset, false);
}

u32 clock_gating(const dwc3 *dwc, u32 control) {
  // These releases keep their clock running if they can be hosts.
  bool needs_clock =
      dwc->dr_mode != USB_DR_MODE_PERIPHERAL && dwc->revision >= kRelease210a && dwc->revision <= kRelease250a;
  return needs_clock ? control | Global::no_clock_gating | Global::sof_sync : control & ~Global::no_clock_gating;
}

void configure_core(dwc3 *dwc) {
  const dwc3_options &options = dwc->options;
  u32 value = dwc->regs.read(Global::control) & ~Global::scale_down.mask();
  u32 power = dwc->regs.get(Parameters::power_optimisation);
  // The two power tests exclude each other, since `power` has one value. With neither, the clock
  // gating and hibernation bits stay as they were read.
  if (power == Parameters::kClockGating) value = clock_gating(dwc, value);
  if (power == Parameters::kHibernation) value |= Global::hibernation;
  bool is_fpga = dwc->regs.get(Parameters::fpga);
  // The option takes effect on FPGA builds only. Elsewhere it causes just this message, and
  // scrambling stays on because the bit is cleared below.
  if (options.disable_scramble_quirk && !is_fpga) puts("disable_scramble cannot be used on non-FPGA builds\n");
  value &= ~Global::no_scrambling;
  value |= Global::no_scrambling(options.disable_scramble_quirk && is_fpga);
  value |= Global::u2_exit_lfps(options.u2exit_lfps_quirk);
  value |= Global::u2_reset_ecn(dwc->revision < kRelease190a);
  dwc->regs.write(Global::control, value);
}

void adjust_frame_length(dwc3 *dwc) {
  // A `fladj` of 0 means that no adjustment was given, so the register keeps its value.
  if (dwc->revision < kRelease250a || !dwc->options.fladj) return;
  u32 value = dwc->regs.read(Global::frame_adjust) & ~Global::frame_length.mask();
  dwc->regs.write(Global::frame_adjust, value | dwc->options.fladj | Global::use_frame_length);
}

// Tells the controller the rate of the reference clock, from which it derives its frame timing.
void configure_reference_clock(dwc3 *dwc) {
  constexpr u64 kNanoseconds = 1'000'000'000, kFrame = 125'000, kFastClock = 480'000'000;
  u64 rate = dwc->ref_clk ? clk_get_rate(dwc->ref_clk) : 0;
  // Beyond 1 GHz the period would round down to 0 ns, and the division by `rate * period` below
  // would fail; a rate of 0 would break the first division.
  if (!rate || rate > kNanoseconds) return;
  u64 period = kNanoseconds / rate;
  dwc->regs.set(Global::reference_period, u32(period));
  if (dwc->revision <= kRelease250a) return;

  // The period is a whole number of nanoseconds, so the rest of the register corrects the
  // rounding. At 19.2 MHz the period is 52 instead of 52.08, which makes the adjustment 125200 -
  // 125000 = 200. The decrement is 480 / 19.2 = 25, stored as 12 plus a half step.
  u32 decrement = u32(kFastClock / rate);
  u32 value = dwc->regs.read(Global::frame_adjust);
  value &= ~(Global::clock_adjustment.mask() | Global::decrement_240mhz.mask() | Global::decrement_half_step);
  value |= Global::clock_adjustment(u32(kFrame * kNanoseconds / (rate * period) - kFrame));
  value |= Global::decrement_240mhz(decrement >> 1) | Global::decrement_half_step(decrement & 1);
  dwc->regs.write(Global::frame_adjust, value);
}

void configure_bursts(dwc3 *dwc) {
  u32 longest = dwc->options.incrx_size;
  if (!longest) return;
  u32 types = Global::burst_any_length(dwc->options.incrx_mode);
  // Accepts 1 and the powers of two from 4 to 256. Each length from 4 on has its own bit: 4 sets
  // bit 1, 16 sets bit 3, 256 sets bit 7. A length of 1 adds no bit, and for an invalid one only
  // the any-length setting is written.
  bool known = longest == 1 || (longest >= 4 && longest <= 256 && !(longest & (longest - 1)));
  if (!known) dev_err(dwc->dev, "Invalid property\n");
  else if (longest >= 4) types |= 1u << (__builtin_ctz(longest) - 1);
  dwc->regs.set(Global::burst_types, types);
}

int dwc3_core_init(dwc3 *dwc) {
  // This must come first: the steps below compare `revision` to choose their bits. The upper half
  // of the register identifies the core.
  dwc->revision = dwc->regs.read(Global::id);
  if (dwc->revision >> 16 != kDwc3Id) {
    dev_err(dwc->dev, "this is not a DesignWare USB3 DRD Core\n");
    return -ENODEV;
  }
  // Without a USB 3 interface, SuperSpeed can't be reached, so the limit is lowered before
  // anything relies on it.
  if (!dwc->regs.get(Parameters::usb3_interface) && dwc->maximum_speed == USB_SPEED_SUPER)
    dwc->maximum_speed = USB_SPEED_HIGH;
  if (int error = soft_reset(dwc)) return error;
  configure_usb3_phy(dwc);
  configure_usb2_phy(dwc);
  reset_core_and_phys(dwc);
  configure_core(dwc);
  dwc->num_in_eps = u8(dwc->regs.get(Parameters::in_endpoints));
  // The controller reports the total and the IN endpoints; the OUT endpoints are the difference.
  dwc->num_out_eps = u8(dwc->regs.get(Parameters::endpoints) - dwc->num_in_eps);
  adjust_frame_length(dwc);
  configure_reference_clock(dwc);
  configure_bursts(dwc);
  return 0;
}

int dwc3_core_init_mode(dwc3 *dwc) {
  switch (dwc->dr_mode) {
    case USB_DR_MODE_PERIPHERAL:
    // OTG is treated like peripheral mode here and starts the device side; only the port direction
    // differs.
    case USB_DR_MODE_OTG: {
      set_port_direction(dwc, dwc->dr_mode);
      int error = dwc3_gadget_init(dwc);
      if (error) dev_err(dwc->dev, "failed to initialize gadget\n");
      return error;
    }
    // For a host, the port direction is all that is set up at this point.
    case USB_DR_MODE_HOST: set_port_direction(dwc, USB_DR_MODE_HOST); return 0;
    default: dev_err(dwc->dev, "Unsupported mode of operation %d\n", dwc->dr_mode); return -EINVAL;
  }
}

void configure_transfers(dwc3 *dwc) {
  if (dwc->revision >= kRelease250a) {
    u32 bits = Global::l1_suspend_threshold(dwc->revision >= kRelease290a);
    bits |= Global::no_tx_gap_line_check(dwc->options.dis_tx_ipgap_linecheck_quirk);
    dwc->regs.set_bits(Global::user_control1, bits);
  }
  // This includes OTG, since the controller may then act as a host too.
  if (dwc->dr_mode != USB_DR_MODE_PERIPHERAL) dwc->regs.set(Global::host_in_retry, true);
}

}  // namespace

int dwc3_init(dwc3 *dwc) {
  // Runs on each early return below and is dismissed only on success, when the buffers have to
  // live until `dwc3_remove`.
  ScopeExit free_buffers{[=] { free_event_buffers(dwc); }};
  if (int error = allocate_event_buffers(dwc)) {
    dev_err(dwc->dev, "failed to allocate event buffers\n");
    return error;
  }
  if (int error = dwc3_core_init(dwc)) {
    dev_err(dwc->dev, "failed to initialize core\n");
    return error;
  }
  start_events(dwc);
  configure_transfers(dwc);
  if (int error = dwc3_core_init_mode(dwc)) {
    // The rings must let go of the buffers before the guard frees them on return.
    stop_events(dwc);
    return error;
  }
  free_buffers.dismiss();
  return 0;
}

void dwc3_remove(dwc3 *dwc) {
  // In host mode `dwc3_gadget_init` was never called, so there is no device side to undo.
  if (dwc->dr_mode != USB_DR_MODE_HOST) dwc3_gadget_exit(dwc);
  set_port_direction(dwc, USB_DR_MODE_PERIPHERAL);
  stop_events(dwc);
  free_event_buffers(dwc);
  dwc->regs.set(Dwc3Device::run, false);
}

}  // namespace tarn
