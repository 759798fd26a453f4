// See ospi.h. Each memory operation becomes one command of the controller. Reads use the memory-mapped window where
// possible.
#include "ospi.h"

#include <algorithm>
#include <cstring>

#include "common/console/log.h"
#include "common/time/cyclic.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Carries out SPI memory operations on the octal interface, and keeps track of the chip that its
// sampling delays suit. vexa_ospi_claim_bus selects a chip and calibrates, unless cs_used already
// names that chip; a new speed or the removal of a chip's driver sets cs_used to -1 to force this.
// vexa_ospi_exec_op then picks a transfer mode and calls vexa_ospi_send, which programs the
// registers, lets vexa_ospi_tx move the data, and waits or aborts. A chip's first operation with a
// double-rate command triggers another calibration beforehand.
struct Communication {
  static constexpr Reg32 ccr = Omi::ccr;
  static constexpr Field command_width{ccr, 2, 0}, command_size{ccr, 5, 4}, address_width{ccr, 10, 8},
      address_size{ccr, 13, 12}, data_width{ccr, 26, 24};
  static constexpr Bit command_dtr{ccr, 3}, address_dtr{ccr, 11}, data_dtr{ccr, 27}, strobe{ccr, 29};
};

constexpr u32 kSwappedBytes = 1;  // memory type
constexpr u32 kLargestPrescaler = 255;

// Widths 0, 1 and 2 stand for themselves in the register, while 4 becomes 3 and 8 becomes 4.
u32 vexa_ospi_get_mode(u8 buswidth) { return buswidth == 8 ? 4 : buswidth == 4 ? 3 : buswidth; }

// Sizes are stored minus one, so the command needs at least one byte. A one-line command byte with
// a 3-byte address on one line and data on eight lines gives 0x1 | 0x100 | 0x2000 | 0x4000000 =
// 0x4002101. Phases without bytes leave their fields at 0.
u32 communication(const spi_mem_op *op) {
  u32 ccr = Communication::command_width(vexa_ospi_get_mode(op->cmd.buswidth)) |
            Communication::command_size(op->cmd.nbytes - 1);
  if (op->cmd.dtr) ccr |= Communication::command_dtr | Communication::strobe;
  if (op->addr.nbytes)
    ccr |= Communication::address_width(vexa_ospi_get_mode(op->addr.buswidth)) |
           Communication::address_dtr(op->addr.dtr) | Communication::address_size(op->addr.nbytes - 1);
  if (op->data.nbytes)
    ccr |= Communication::data_width(vexa_ospi_get_mode(op->data.buswidth)) | Communication::data_dtr(op->data.dtr);
  return ccr;
}

u32 dummy_cycles(const spi_mem_op *op) {
  // Also prevents a division by zero when an operation has no dummy phase.
  if (!op->dummy.nbytes || !op->dummy.buswidth) return 0;
  // Converts bytes to clock cycles: 1 byte on one line takes 8 cycles, and 40 bytes on eight lines
  // at double rate take 40 * 8 / 8 / 2 = 20.
  return op->dummy.nbytes * 8 / op->dummy.buswidth / (op->dummy.dtr ? 2 : 1);
}

// In octal DTR mode, a chip transfers 16 bits per clock cycle. If the data starts or ends at an odd address, the other
// byte of that word must be transferred, too.
struct Padding {
  bool before, after;
};

int move_padding(udevice *omi_dev, bool wanted, bool read) {
  // When writing, 0xff is sent, which changes no bits when flash memory is programmed. When
  // reading, the received byte is dropped.
  u8 byte = 0xff;
  return wanted ? vexa_omi_tx_poll(omi_dev, &byte, 1, read) : 0;
}

// Memory-mapped mode is only for reading, and `padding` is empty there. In the indirect modes, the
// padding bytes must go through the FIFO in order around the data, because the programmed length
// includes them.
int vexa_ospi_tx(udevice *omi_dev, const spi_mem_op *op, omi_mode mode, Padding padding) {
  if (!op->data.nbytes) return 0;
  bool read = op->data.dir == SPI_MEM_DATA_IN;
  if (mode == kMemoryMapped) {
    auto *window = reinterpret_cast<const u8 *>(plat<vexa_omi_plat>(omi_dev)->mm_base + op->addr.val);
    u8 *target = static_cast<u8 *>(op->data.buf.in);
    memory_barrier();  // the window is another device than the registers, so only this keeps their order
    // Copying in pieces keeps a long read from starving the watchdog.
    in_chunks(window, op->data.nbytes, kOmiServiceInterval, [&](const u8 *piece, uint size) {
      memcpy(target, piece, size);  // only uses aligned accesses, as wide as possible
      target += size;
    });
    return 0;
  }
  if (int error = move_padding(omi_dev, padding.before, read)) return error;
  if (int error = vexa_omi_tx_poll(omi_dev, op->data.buf.in, op->data.nbytes, read)) return error;
  return move_padding(omi_dev, padding.after, read);
}

int vexa_ospi_exec_op(spi_slave *slave, const spi_mem_op *op) {
  udevice *bus = dev_get_parent(slave->dev);
  auto *ospi = priv<vexa_ospi_priv>(bus);
  vexa_ospi_flash &flash = ospi->used_flash();
  if (op->cmd.dtr && !flash.dtr_calibration_done_once) {
    vexa_omi_dlyb_stop(ospi->omi_dev);
    omi_regs(ospi->omi_dev).set(Omi::late_sampling, false);
    // Must be set before calibrating, because vexa_ospi_send decides by it whether to pad a
    // transfer. If the calibration fails, dtr_calibration_done_once stays false, and the next such
    // operation tries again.
    flash.octal_dtr = op->cmd.nbytes == 2;
    if (int error = vexa_ospi_dtr_calibration(bus)) return error;
    flash.dtr_calibration_done_once = true;
  }
  // Operations without data also use this mode; vexa_ospi_tx then returns at once.
  omi_mode mode = kIndirectWrite;
  if (op->data.dir == SPI_MEM_DATA_IN && op->data.nbytes) {
    // A read must end at least two bytes before the end of the window. With a size of 0x1000000,
    // 16 bytes at 0xffffee still qualify, but at 0xffffef they are read indirectly. A size of 0
    // rules the window out.
    bool in_window = op->addr.val + op->data.nbytes + 1 < plat<vexa_omi_plat>(ospi->omi_dev)->mm_size;
    // An operation without an address phase, such as a register read, has no place in the window
    // and goes through the FIFO.
    mode = in_window && op->addr.nbytes && op->addr.buswidth ? kMemoryMapped : kIndirectRead;
  }
  return vexa_ospi_send(ospi->omi_dev, op, mode);
}

bool vexa_ospi_mem_supports_op(spi_slave *slave, const spi_mem_op *op) {
  constexpr int kWidest = 8, kMostBytes = 4, kMostDummies = 32;
  if (std::max({op->cmd.buswidth, op->addr.buswidth, op->dummy.buswidth, op->data.buswidth}) > kWidest) return false;
  if (op->cmd.nbytes > kMostBytes || op->addr.nbytes > kMostBytes) return false;
  if (op->dummy.nbytes > kMostDummies * (op->dummy.dtr ? 2 : 1)) return false;
  // The register field has 5 bits, so 31 cycles are the limit: 4 dummy bytes on one line would
  // take 32 and are refused.
  if (dummy_cycles(op) > Omi::dummy_cycles.in(~0u)) return false;
  if (op->cmd.dtr || op->addr.dtr || op->dummy.dtr || op->data.dtr || op->cmd.nbytes > 1)
    return spi_mem_dtr_supports_op(slave, op);
  return spi_mem_default_supports_op(slave, op);
}

int vexa_ospi_claim_bus(udevice *dev) {
  udevice *bus = dev_get_parent(dev);
  auto *ospi = priv<vexa_ospi_priv>(bus);
  u32 cs = parent_plat<dm_spi_slave_plat>(dev)->cs;
  if (cs >= kOspiChipSelects) return -ENODEV;
  Mmio regs = omi_regs(ospi->omi_dev);
  regs.set(Omi::enable, true);
  // The delays still suit this chip, so enabling the interface is enough.
  if (ospi->cs_used == int(cs)) return 0;
  ospi->cs_used = int(cs);
  // The delays and late sampling were set for the previously selected chip, so they are cleared
  // before this one is calibrated. A chip that has already been calibrated for double rate is
  // calibrated that way again.
  vexa_omi_dlyb_stop(ospi->omi_dev);
  regs.set(Omi::chip_select, cs != 0);
  regs.set(Omi::late_sampling, false);
  return ospi->used_flash().dtr_calibration_done_once ? vexa_ospi_dtr_calibration(bus) : vexa_ospi_str_calibration(bus);
}

int vexa_ospi_release_bus(udevice *dev) {
  // `cs_used` is kept, so claiming the same chip again doesn't repeat the calibration.
  omi_regs(priv<vexa_ospi_priv>(dev_get_parent(dev))->omi_dev).set(Omi::enable, false);
  return 0;
}

int vexa_ospi_set_speed(udevice *bus, uint hz) {
  priv<vexa_ospi_priv>(bus)->cs_used = -1;  // the delays were calibrated for another clock rate
  return vexa_ospi_set_clock(bus, hz);
}

// The chip's driver has switched the chip back to its default mode, so its calibration is no longer valid.
int vexa_ospi_child_post_remove(udevice *dev) {
  auto *ospi = priv<vexa_ospi_priv>(dev_get_parent(dev));
  u32 cs = parent_plat<dm_spi_slave_plat>(dev)->cs;
  if (cs >= kOspiChipSelects) return 0;
  // `is_spi_nor` comes from the device tree and is only read when the controller is probed, so it
  // has to survive the reset of the other members.
  ospi->flash[cs] = {.is_spi_nor = ospi->flash[cs].is_spi_nor};
  ospi->cs_used = -1;
  return 0;
}

int vexa_ospi_set_mode(udevice *bus, uint mode) {
  udevice *omi_dev = priv<vexa_ospi_priv>(bus)->omi_dev;
  if (int error = vexa_omi_wait_for_not_busy(omi_dev)) return error;
  uint clock_mode = mode & (SPIM_CPHA | SPIM_CPOL);
  // Only SPI modes 0 and 3 are possible, where both flags are equal, because a single bit selects
  // between them.
  if (clock_mode == SPIM_CPHA || clock_mode == SPIM_CPOL) return -ENODEV;
  omi_regs(omi_dev).set(Omi::clock_mode, clock_mode != 0);
  return mode & SPIM_CS_HIGH ? -ENODEV : 0;
}

int read_chip_selects(udevice *dev) {
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev))) {
    u32 cs;
    if (int error = ofnode_read_u32(node, "reg", &cs)) {
      dev_err(dev, "could not retrieve reg property: %d\n", error);
      return error;
    }
    // `cs` is used as an index into `flash`, so it must be checked first.
    if (cs >= kOspiChipSelects) {
      dev_err(dev, "invalid reg value: %d\n", cs);
      return -EINVAL;
    }
    if (ofnode_device_is_compatible(node, "jedec,spi-nor")) priv<vexa_ospi_priv>(dev)->flash[cs].is_spi_nor = true;
  }
  return 0;
}

int vexa_ospi_probe(udevice *dev) {
  constexpr u32 kLargestDevice = 31, kFifoThreshold = 3;
  auto *ospi = priv<vexa_ospi_priv>(dev);
  udevice *omi_dev = ospi->omi_dev = dev_get_parent(dev);
  // vexa_ospi_send finds this driver's data through this pointer, so it must be set before the
  // first transfer.
  priv<vexa_omi_priv>(omi_dev)->dev = dev;
  if (int error = vexa_omi_start(omi_dev, "clock")) return error;
  Mmio regs = omi_regs(omi_dev);
  regs.set(Omi::device_size, kLargestDevice);
  regs.set(Omi::fifo_threshold, kFifoThreshold);
  // With 0, the first claim of chip select 0 would look like a repeated one and skip the
  // calibration.
  ospi->cs_used = -1;
  priv<vexa_omi_priv>(omi_dev)->check_transfer = vexa_ospi_readid;
  return read_chip_selects(dev);
}

constexpr spi_controller_mem_ops vexa_ospi_mem_ops = {.supports_op = vexa_ospi_mem_supports_op,
                                                      .exec_op = vexa_ospi_exec_op};
constexpr dm_spi_ops vexa_ospi_ops = {.claim_bus = vexa_ospi_claim_bus,
                                      .release_bus = vexa_ospi_release_bus,
                                      .mem_ops = &vexa_ospi_mem_ops,
                                      .set_speed = vexa_ospi_set_speed,
                                      .set_mode = vexa_ospi_set_mode};

}  // namespace

int vexa_ospi_send(udevice *omi_dev, const spi_mem_op *op, omi_mode mode) {
  Mmio regs = omi_regs(omi_dev);
  auto *ospi = priv<vexa_ospi_priv>(priv<vexa_omi_priv>(omi_dev)->dev);
  u64 address = op->addr.val;
  u32 length = op->data.nbytes;
  Padding padding{};
  if (ospi->used_flash().octal_dtr && mode != kMemoryMapped && length) {
    // For 4 bytes at 0x1001, both ends are odd, so 6 bytes are transferred from 0x1000. For 3
    // bytes at 0x1001, the end 0x1004 is even, so only the byte before is added.
    padding = {.before = bool(address & 1), .after = bool((address + length) & 1)};
    address -= padding.before;
    length += padding.before + padding.after;
  }
  regs.set(Omi::memory_type, op->data.dtr_swab16 ? kSwappedBytes : 0);
  // The register holds the length minus one, so it can't express 0 and is left alone for
  // operations without data.
  if (length && mode != kMemoryMapped) regs.write(Omi::data_length, length - 1);
  regs.set(Omi::mode, mode);
  regs.set(Omi::dummy_cycles, dummy_cycles(op));
  regs.write(Omi::ccr, communication(op));
  // The instruction and the address come last, after the registers that describe how they are
  // sent.
  regs.write(Omi::instruction, op->cmd.opcode);
  if (op->addr.nbytes && mode != kMemoryMapped) regs.write(Omi::address, u32(address));

  int error = vexa_ospi_tx(omi_dev, op, mode, padding);
  if (mode != kMemoryMapped && !error) error = vexa_omi_wait_cmd(omi_dev);
  // A successful indirect transfer is finished here. A memory-mapped read has no programmed length
  // at which it would end, so it is aborted even after success, as is every failed transfer.
  if (mode != kMemoryMapped && !error) return 0;

  int abort_error = vexa_omi_abort(omi_dev);
  regs.write(Omi::clear, Omi::clear_complete);
  // Both kinds of calibration try settings that may not work, so failed transfers are normal then
  // and aren't printed.
  bool calibrating = priv<vexa_omi_priv>(omi_dev)->is_calibrating || ospi->used_flash().is_str_calibration;
  if ((error || abort_error) && !calibrating)
    dev_err(omi_dev, "%s ret:%d abort timeout:%d\n", __func__, error, abort_error);
  return error;
}

int vexa_ospi_set_clock(udevice *bus, uint hz) {
  constexpr ulong kShortestHighTime = 5;  // in units of 10 ns
  constexpr ulong kUnitsPerSecond = 100'000'000;
  udevice *omi_dev = priv<vexa_ospi_priv>(bus)->omi_dev;
  ulong clock = plat<vexa_omi_plat>(omi_dev)->clock_rate;
  // Rounds the divider up, so the rate doesn't exceed `hz` unless the prescaler hits its limit.
  // With a 200 MHz clock and `hz` at 133 MHz, the divider is 2, the prescaler 1 and the rate 100
  // MHz. For 0, the slowest rate is used.
  ulong prescaler = hz ? std::min<ulong>((clock + hz - 1) / hz - 1, kLargestPrescaler) : kLargestPrescaler;
  if (int error = vexa_omi_wait_for_not_busy(omi_dev)) return error;
  Mmio regs = omi_regs(omi_dev);
  regs.set(Omi::prescaler, u32(prescaler));
  // The number of clock cycles that last at least 50 ns, rounded up. At 200 MHz with prescaler 1,
  // this is 5 cycles of 10 ns, and the register gets 4.
  ulong high_time = (kShortestHighTime * clock / (prescaler + 1) + kUnitsPerSecond - 1) / kUnitsPerSecond;
  regs.set(Omi::select_high_time, u32(high_time - 1));
  // The rate is rounded up, so one slightly above the limit doesn't count as safe.
  regs.set(Omi::delay_bypass, (clock + prescaler) / (prescaler + 1) <= kOmiSafeFrequency);
  return 0;
}

DRIVER(vexa_ospi) = {
    .name = "vexa_ospi",
    .id = UCLASS_SPI,
    .probe = vexa_ospi_probe,
    .child_post_remove = vexa_ospi_child_post_remove,
    .priv_auto = sizeof(vexa_ospi_priv),
    .ops = &vexa_ospi_ops,
};

}  // namespace tarn
