// Driver for the SoC's USART and UART blocks, in the register layouts of its older and newer generations.
#include "arch/global_data.h"
#include "common/console/log.h"
#include "common/time/timing.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/reset/reset.h"
#include "drivers/serial/serial.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

struct UartLayout {
  Reg32 cr1, brr, isr, icr, rdr, tdr;
};
constexpr UartLayout kNewLayout = {.cr1{0x00}, .brr{0x0c}, .isr{0x1c}, .icr{0x20}, .rdr{0x24}, .tdr{0x28}};
// One data register for both directions; reading it also clears the errors, so `icr` is never used.
constexpr UartLayout kOldLayout = {.cr1{0x0c}, .brr{0x08}, .isr{0x00}, .icr{}, .rdr{0x04}, .tdr{0x04}};

// The bits are the same in both layouts, except for the one that enables the port.
struct Cr1 {
  static constexpr Reg32 reg = kNewLayout.cr1;
  static constexpr Bit receive{reg, 2}, transmit{reg, 3}, odd_parity{reg, 9}, parity{reg, 10}, nine_bits{reg, 12},
      oversampling8{reg, 15}, seven_bits{reg, 28}, fifo{reg, 29};
};
struct Isr {  // the error flags are cleared by the same bits of ICR
  static constexpr Reg32 reg = kNewLayout.isr;
  static constexpr Bit parity_error{reg, 0}, framing_error{reg, 1}, overrun{reg, 3}, received{reg, 5},
      transmission_complete{reg, 6}, transmit_empty{reg, 7};
  static constexpr u32 errors = parity_error | framing_error | overrun;
};

struct vexa_uart_info {
  u8 uart_enable_bit;
  bool vexaf4;
  bool has_fifo;
};
enum vexa_uart_variant : ulong { vexaf4, vexaf7, vexah7 };
constexpr vexa_uart_info kVariants[] = {
    {.uart_enable_bit = 13, .vexaf4 = true, .has_fifo = false},
    {.uart_enable_bit = 0, .vexaf4 = false, .has_fifo = true},
    {.uart_enable_bit = 0, .vexaf4 = false, .has_fifo = true},
};

struct vexax7_serial_plat {
  Mmio base;
  const vexa_uart_info *uart_info;
  ulong clock_rate;

  const UartLayout &layout() const { return uart_info->vexaf4 ? kOldLayout : kNewLayout; }
  u32 status() const { return base.read(layout().isr); }
  u32 enable_bit() const { return 1u << uart_info->uart_enable_bit; }
  u32 running_bits() const { return enable_bit() | Cr1::transmit | Cr1::receive; }
  bool can_send() const {
    const u32 needed = enable_bit() | Cr1::transmit;
    return (base.read(layout().cr1) & needed) == needed;
  }
};

// Waits until the line has sent everything. Switching the port off or resetting it discards the rest.
void drain(const vexax7_serial_plat *uart) {
  constexpr ulong kTimeoutUs = 64 * 1042;  // 64 characters at 9600 baud, the most that can be left in the port
  (void)wait_until([&] { return bool(uart->status() & Isr::transmission_complete); }, kTimeoutUs);
}

int vexa_serial_setbrg(udevice *dev, int baudrate) {
  const auto *uart = plat<vexax7_serial_plat>(dev);
  if (!uart->clock_rate) return 0;  // until relocation, the port keeps its speed
  if (baudrate <= 0) return -EINVAL;
  const UartLayout &reg = uart->layout();
  u32 divisor = (u32(uart->clock_rate) + u32(baudrate) / 2) / u32(baudrate);
  if (divisor < 8 || divisor > 0xffff) return -EINVAL;
  u32 oversampling = divisor < 16 ? 8 : 16;

  // The divisor may only change while the port is disabled.
  drain(uart);
  uart->base.clear_bits(reg.cr1, uart->enable_bit());
  if (oversampling == 8) uart->base.set_bits(reg.cr1, Cr1::oversampling8);
  else uart->base.clear_bits(reg.cr1, Cr1::oversampling8);
  uart->base.write(reg.brr, divisor / oversampling << 4 | divisor % oversampling);
  uart->base.set_bits(reg.cr1, uart->enable_bit());
  return 0;
}

int vexa_serial_getc(udevice *dev) {
  const auto *uart = plat<vexax7_serial_plat>(dev);
  const UartLayout &reg = uart->layout();
  u32 status = uart->status();
  if (!(status & Isr::received)) return -EAGAIN;
  if (status & Isr::errors) {
    if (uart->uart_info->vexaf4) uart->base.read(reg.rdr);
    else uart->base.set_bits(reg.icr, Isr::errors);
    return -EIO;
  }
  return u8(uart->base.read(reg.rdr));  // without the parity bit
}

int vexa_serial_putc(udevice *dev, char ch) {
  const auto *uart = plat<vexax7_serial_plat>(dev);
  if (!(uart->status() & Isr::transmit_empty)) return -EAGAIN;
  uart->base.write(uart->layout().tdr, u8(ch));
  return 0;
}

int vexa_serial_pending(udevice *dev, bool input) {
  const auto *uart = plat<vexax7_serial_plat>(dev);
  if (!input && !uart->can_send()) return -EIO;
  u32 status = uart->status();
  return input ? bool(status & Isr::received) : !(status & Isr::transmit_empty);
}

int vexa_serial_setconfig(udevice *dev, uint config) {
  const auto *uart = plat<vexax7_serial_plat>(dev);
  if (uart->uart_info->vexaf4 || serial_get_bits(config) != SERIAL_8_BITS ||
      serial_get_stop(config) != SERIAL_ONE_STOP) {
    return -ENOTSUPP;
  }
  // The parity bit counts as a data bit of the frame.
  u32 frame = 0;
  if (serial_get_parity(config) == SERIAL_PAR_ODD) frame = Cr1::nine_bits | Cr1::parity | Cr1::odd_parity;
  if (serial_get_parity(config) == SERIAL_PAR_EVEN) frame = Cr1::nine_bits | Cr1::parity;

  drain(uart);
  Reg32 cr1 = uart->layout().cr1;
  uart->base.clear_bits(cr1, uart->running_bits());
  uart->base.clear_bits(cr1, Cr1::seven_bits | Cr1::nine_bits | Cr1::parity | Cr1::odd_parity);
  uart->base.set_bits(cr1, frame);
  uart->base.set_bits(cr1, uart->running_bits());
  return 0;
}

int vexa_serial_of_to_plat(udevice *dev) {
  fdt_addr_t address = dev_read_addr(dev);
  if (address == FDT_ADDR_T_NONE) return -EINVAL;
  auto *uart = plat<vexax7_serial_plat>(dev);
  uart->base = Mmio{address};
  uart->uart_info = &kVariants[dev_get_driver_data(dev)];
  return 0;
}

void pulse_reset(udevice *dev) {
  reset_ctl reset;
  if (!reset_get_by_index(dev, 0, &reset)) (void)reset_pulse(&reset);  // without a console, errors can't be reported
}

// Returns the clock's rate or a negative error.
long start_clock(udevice *dev) {
  clk clock;
  int error = clk_get_by_index(dev, 0, &clock);
  if (!error) error = clk_enable(&clock);
  return error ?: long(clk_get_rate(&clock)) ?: -EINVAL;
}

int vexa_serial_probe(udevice *dev) {
  auto *uart = plat<vexax7_serial_plat>(dev);
  const long rate = start_clock(dev);
  if (rate < 0) {
    dev_err(dev, "failed to enable clock\n");
    // Before relocation, the clock may not be available yet, and nobody sees the message. If the earlier boot stage has
    // used the port, it works as it is.
    return gd->flags & GD_FLG_RELOC || !uart->can_send() ? int(rate) : 0;
  }
  uart->clock_rate = rate;

  drain(uart);  // what the earlier boot stage, or the loader before relocation, has written
  pulse_reset(dev);

  Reg32 cr1 = uart->layout().cr1;
  uart->base.clear_bits(cr1, uart->running_bits());
  if (uart->uart_info->has_fifo) uart->base.set_bits(cr1, Cr1::fifo);
  uart->base.set_bits(cr1, Cr1::transmit | Cr1::receive);  // setting the baud rate switches the port on
  return 0;
}

constexpr udevice_id vexa_serial_id[] = {
    {"zq,vexa-uart", vexaf4},
    {"zq,vexaf7-uart", vexaf7},
    {"zq,vexah7-uart", vexah7},
    {},
};

constexpr dm_serial_ops vexa_serial_ops = {
    .setbrg = vexa_serial_setbrg,
    .getc = vexa_serial_getc,
    .putc = vexa_serial_putc,
    .pending = vexa_serial_pending,
    .setconfig = vexa_serial_setconfig,
};

}  // namespace

DRIVER(serial_vexa) = {
    .name = "serial_vexa",
    .id = UCLASS_SERIAL,
    .of_match = vexa_serial_id,
    .probe = vexa_serial_probe,
    .of_to_plat = vexa_serial_of_to_plat,
    .plat_auto = sizeof(vexax7_serial_plat),
    .ops = &vexa_serial_ops,
};

}  // namespace tarn
