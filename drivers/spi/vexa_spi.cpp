// The SoC's plain SPI controllers: bytes go through FIFOs that are served by polling, chip selects are I/O lines.
#include <algorithm>
#include <bit>
#include <utility>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/time/timing.h"
#include "devicetree/ofnode.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/gpio/gpio.h"
#include "drivers/reset/reset.h"
#include "drivers/spi/spi.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

// Moves bytes between memory and a controller's FIFOs by polling its status. Probing takes the
// controller through reset and measures the FIFO, from which packet_size() derives how much one
// status flag vouches for. A claim enables the controller; vexa_spi_xfer() then sets the length,
// selects the chip through its I/O line, lets a Transfer run until the end flag, and stops the
// controller again. The private data remembers the speed, length and mode last set, so that
// repeated requests skip those registers.
struct Control1 {
  static constexpr Reg32 reg{0x00};
  static constexpr Bit enable{reg, 0}, suspend_when_full{reg, 8}, start{reg, 9}, suspend{reg, 10};
  static constexpr Bit half_duplex_sends{reg, 11}, internal_select{reg, 12};
};
struct Control2 {
  static constexpr Reg32 reg{0x04};
  static constexpr Field frames{reg, 15, 0};
};
struct Configuration1 {
  static constexpr Reg32 reg{0x08};
  static constexpr Field frame_bits{reg, 4, 0}, threshold{reg, 8, 5}, rate{reg, 30, 28};  // each value minus 1
};
struct Configuration2 {
  static constexpr Reg32 reg{0x0c};
  static constexpr Field mode{reg, 18, 17};
  static constexpr Bit lsb_first{reg, 23}, phase{reg, 24}, polarity{reg, 25};
  static constexpr Bit master{reg, 22}, software_select{reg, 26}, keep_pins{reg, 31};
};
struct Status {
  static constexpr Reg32 reg{0x14}, clear{0x18};  // `clear` has the same bit positions
  static constexpr Bit received{reg, 0}, space{reg, 1}, end{reg, 3}, filled{reg, 4}, overrun{reg, 6},
      suspended{reg, 11};
  static constexpr Field received_bytes{reg, 14, 13};  // after the last whole word
  static constexpr Bit received_word{reg, 15};
  static constexpr u32 all = 0xff8;
};
constexpr Reg32 kTransmit{0x20}, kReceive{0x30}, kI2s{0x50}, kHardware{0x3f0};
constexpr Bit kI2sMode{kI2s, 0};
constexpr Field kLongCounter{kHardware, 27, 24};

// The values go unchanged into Configuration2::mode, so they must keep their order.
enum Mode : u32 { kFullDuplex, kTransmitOnly, kReceiveOnly };

constexpr uint kMostChipSelects = 4;
constexpr ulong kStopTimeoutUs = 100'000, kSlowestClock = 1000;

struct vexa_spi_plat {
  Mmio base;
  struct clk clk;
  reset_ctl rst_ctl;
  gpio_desc cs_gpios[kMostChipSelects];
};

struct vexa_spi_priv {
  ulong bus_clk_rate;
  u32 fifo_size;    // bytes
  u32 max_xferlen;  // bytes
  u32 cur_hz;
  u32 cur_xferlen;
  u32 cur_mode;
  bool cs_high;
};

// --- Moving data ---

// Moves the bytes of one transfer through the FIFOs. The controller reports received data, and free space for sending,
// in packets of `packet` bytes.
class Transfer {
 public:
  Transfer(Mmio regs, u32 packet, const void *out, void *in, u32 length)
      : regs_{regs},
        packet_{packet},
        out_{static_cast<const u8 *>(out)},
        in_{static_cast<u8 *>(in)},
        to_send_{out ? length : 0},
        to_receive_{in ? length : 0} {}

  int run(const udevice *bus) {
    send();
    regs_.set(Control1::start, true);
    // Warn only once, because each message takes time, too.
    for (bool warned = false;;) {
      u32 status = regs_.read(Status::reg);
      if (Status::overrun.in(status)) {
        dev_err(bus, "Overrun: RX data lost\n");
        return -EIO;
      }
      if (Status::suspended.in(status) && !std::exchange(warned, true))
        dev_warn(bus, "System too slow is limiting data throughput\n");
      if (Status::space.in(status)) send();
      receive();
      // The status was read before receive() ran, so if it shows the end, receive() has had the
      // chance to take all bytes, and those still missing won't come. An end that arrives after
      // the reading is handled in the next round.
      if (Status::end.in(status)) return to_receive_ ? -EIO : 0;
      // Clear just the events seen in this round's value, so that one first raised since then
      // isn't lost.
      regs_.write(Status::clear, status & (Status::suspended | Status::filled));
    }
  }

 private:
  template <class Word>
  bool fits(const u8 *buffer, u32 left) const {
    // The packet size counts too, because a flag vouches for one packet: with packets of one byte,
    // a word access could go beyond what is free or received.
    return left >= sizeof(Word) && packet_ >= sizeof(Word) && reinterpret_cast<ulong>(buffer) % sizeof(Word) == 0;
  }

  // The space flag is read again for each access. Seven bytes from an aligned buffer go out as 4,
  // 2 and 1, if packets have 4 bytes.
  void send() {
    while (to_send_ && regs_.get(Status::space)) {
      if (fits<u32>(out_, to_send_)) send_word<u32>();
      else if (fits<u16>(out_, to_send_)) send_word<u16>();
      else send_word<u8>();
    }
  }
  template <class Word>
  void send_word() {
    regs_.write(Reg<Word>{kTransmit.offset}, *reinterpret_cast<const Word *>(out_));
    out_ += sizeof(Word);
    to_send_ -= sizeof(Word);
  }

  void receive() {
    // The fast loop reads two words per flag, so it needs packets of at least 8 bytes; the loop
    // below takes what it leaves.
    if (packet_ >= 2 * sizeof(u32) && fits<u32>(in_, to_receive_)) receive_packets();
    while (to_receive_) {
      u32 available = received_bytes(regs_.read(Status::reg));
      if (!available) return;
      available = std::min(available, to_receive_);
      if (fits<u32>(in_, available)) receive_word<u32>();
      else if (fits<u16>(in_, available)) receive_word<u16>();
      else receive_word<u8>();
    }
  }
  // The number of bytes that can be read now; there may be more. Incomplete packets only occur at the end of a
  // transfer.
  u32 received_bytes(u32 status) const {
    if (Status::received.in(status)) return packet_;
    if (!Status::end.in(status)) return 0;
    // With 5 bytes left after the last packet, this gives 4 for the whole word, then 1.
    return Status::received_word.in(status) ? sizeof(u32) : Status::received_bytes.in(status);
  }
  template <class Word>
  void receive_word() {
    *reinterpret_cast<Word *>(in_) = regs_.read(Reg<Word>{kReceive.offset});
    in_ += sizeof(Word);
    to_receive_ -= sizeof(Word);
  }

  // A faster loop for large transfers, such as whole images: it reads the status only once for every two words, and has
  // no barriers between accesses to the same device. Errors stay in the status until the caller checks it.
  void receive_packets() {
    auto *status = reinterpret_cast<const volatile u32 *>(regs_.base() + Status::reg.offset);
    auto *data = reinterpret_cast<const volatile u32 *>(regs_.base() + kReceive.offset);
    // Whole groups of 16 bytes only: for 100 bytes, 100 / 16 * 4 is 24 words or 96 bytes, and
    // receive() fetches the last 4.
    auto *next = reinterpret_cast<u32 *>(in_), *end = next + to_receive_ / (4 * sizeof(u32)) * 4;
    auto take_two = [&](int at) {
      if (!Status::received.in(*status)) return false;
      u32 first = *data, second = *data;
      next[at] = first;
      next[at + 1] = second;
      return true;
    };
    for (; next != end; next += 4) {
      if (!take_two(0)) break;
      if (take_two(2)) continue;
      // The first pair was stored but the second wasn't there yet, so just two of the four words
      // count.
      next += 2;
      break;
    }
    memory_barrier();
    to_receive_ -= u32(reinterpret_cast<u8 *>(next) - in_);
    in_ = reinterpret_cast<u8 *>(next);
  }

  Mmio regs_;
  u32 packet_;
  const u8 *out_;
  u8 *in_;
  u32 to_send_, to_receive_;
};

// Half the FIFO at most, rounded down to whole words, or 1 byte if that is less than a word. With
// a FIFO of 16 bytes, 100 bytes give 8, 6 give 4 and 3 give 1. configure() and Transfer must use
// the same result, as the threshold decides what the flags mean.
u32 packet_size(const vexa_spi_priv *priv, u32 length) {
  u32 size = std::min(length, priv->fifo_size / 2);
  return size < sizeof(u32) ? 1 : size & ~u32(sizeof(u32) - 1);
}

// A `level` of 0 selects the chip, whatever its polarity.
void vexa_spi_set_cs(const udevice *bus, uint cs, bool level) {
  auto *lines = plat<vexa_spi_plat>(bus)->cs_gpios;
  if (cs >= kMostChipSelects || !dm_gpio_is_valid(&lines[cs])) return;
  // vexa_spi_of_to_plat() clears the active-low flag, so this is the electrical level: 0 selects
  // with a low line, or with 0 ^ 1 = 1 if cs_high is set.
  dm_gpio_set_value(&lines[cs], level ^ priv<vexa_spi_priv>(bus)->cs_high);
}

void configure(const udevice *bus, u32 length, Mode mode) {
  auto *state = priv<vexa_spi_priv>(bus);
  Mmio regs = plat<vexa_spi_plat>(bus)->base;
  // Returning early leaves the enable bit alone, so it relies on vexa_spi_claim_bus() having set
  // it.
  if (length == state->cur_xferlen && mode == state->cur_mode) return;
  state->cur_xferlen = length;
  state->cur_mode = mode;
  regs.set(Control1::enable, false);
  regs.set(Configuration2::mode, mode);
  regs.set(Configuration1::threshold, packet_size(state, length) - 1);
  regs.set(Control1::enable, true);
}

// Stops a transfer that did not finish, as it would otherwise continue during the next one.
void vexa_spi_stopxfer(const udevice *bus) {
  Mmio regs = plat<vexa_spi_plat>(bus)->base;
  if (!regs.get(Control1::enable)) return;
  if (regs.get(Control1::start)) {
    regs.set(Control1::suspend, true);
    // The transfer may also end by itself before the suspension, which clears start. After a
    // timeout, disabling follows all the same.
    if (!wait_until([&] { return regs.get(Status::suspended) || !regs.get(Control1::start); }, kStopTimeoutUs))
      dev_err(bus, "Suspend request timeout\n");
    regs.set(Control1::enable, false);  // empties the FIFOs
    regs.set(Control1::enable, true);
  }
  regs.write(Status::clear, Status::all);
}

int transfer(const udevice *bus, uint cs, u32 length, const void *dout, void *din, ulong flags) {
  auto *state = priv<vexa_spi_priv>(bus);
  Mmio regs = plat<vexa_spi_plat>(bus)->base;
  if (length > state->max_xferlen) return -EMSGSIZE;
  regs.write(Control2::reg, Control2::frames(length));
  configure(bus, length, dout && din ? kFullDuplex : dout ? kTransmitOnly : kReceiveOnly);
  if (flags & SPIX_BEGIN) vexa_spi_set_cs(bus, cs, false);
  // A call without data still selects the chip, and vexa_spi_xfer() handles SPIX_END, so it can be
  // used to switch the chip select alone.
  if (!length || (!dout && !din)) return 0;
  int error = Transfer{regs, packet_size(state, length), dout, din, length}.run(bus);
  // Clear old events first: vexa_spi_stopxfer() would take a suspended flag left from the transfer
  // for the answer to its own request.
  regs.write(Status::clear, Status::all);
  vexa_spi_stopxfer(bus);
  return error;
}

int vexa_spi_xfer(udevice *slave, uint bitlen, const void *dout, void *din, ulong flags) {
  const udevice *bus = dev_get_parent(slave);
  uint cs = parent_plat<dm_spi_slave_plat>(slave)->cs;
  int error = transfer(bus, cs, bitlen / 8, dout, din, flags);
  // After a failure, deselect the chip, so that it doesn't take the next command for data.
  if (error || (flags & SPIX_END)) vexa_spi_set_cs(bus, cs, true);
  return error;
}

// --- Settings ---

int vexa_spi_claim_bus(udevice *slave) {
  const udevice *bus = dev_get_parent(slave);
  // A multiple of 8 bytes, so that when a long read is split, the buffers of all parts have the same alignment.
  u32 longest = priv<vexa_spi_priv>(bus)->max_xferlen & ~u32(sizeof(u64) - 1);
  auto *chip = parent_priv<spi_slave>(slave);
  // A limit of 65535 becomes 65528, and 1023 becomes 1016.
  chip->max_read_size = chip->max_write_size = longest;
  plat<vexa_spi_plat>(bus)->base.set(Control1::enable, true);
  return 0;
}

int vexa_spi_release_bus(udevice *slave) {
  plat<vexa_spi_plat>(dev_get_parent(slave))->base.set(Control1::enable, false);
  return 0;
}

int vexa_spi_set_speed(udevice *bus, uint hz) {
  auto *state = priv<vexa_spi_priv>(bus);
  // The second test sends 0 on to the -EINVAL below, even if cur_hz is 0.
  if (hz == state->cur_hz && hz) return 0;
  constexpr ulong kLeastDivider = 2, kMostDivider = 256;
  if (!hz) return -EINVAL;
  // A chip may allow a higher speed than the controller has.
  ulong divider = std::max((state->bus_clk_rate + hz - 1) / hz, kLeastDivider);
  if (divider > kMostDivider) return -EINVAL;
  // The divider is rounded up to a power of two, so the clock doesn't exceed hz, and stored as its
  // exponent minus 1. For 100 MHz and a limit of 15 MHz, 7 becomes 8, stored as 2, which gives
  // 12.5 MHz; 2 is stored as 0 and 256 as 7.
  plat<vexa_spi_plat>(bus)->base.set(Configuration1::rate, u32(std::bit_width(divider - 1)) - 1);
  state->cur_hz = hz;
  return 0;
}

int vexa_spi_set_mode(udevice *bus, uint mode) {
  Mmio regs = plat<vexa_spi_plat>(bus)->base;
  u32 value = regs.read(Configuration2::reg);
  value &= ~(Configuration2::phase | Configuration2::polarity | Configuration2::lsb_first);
  value |= Configuration2::phase(mode & SPIM_CPHA) | Configuration2::polarity(mode & SPIM_CPOL) |
           Configuration2::lsb_first(mode & SPIM_LSB_FIRST);
  regs.write(Configuration2::reg, value);
  // The chip select is an I/O line, so its polarity isn't set in a register here;
  // vexa_spi_set_cs() applies it at its next call.
  priv<vexa_spi_priv>(bus)->cs_high = mode & SPIM_CS_HIGH;
  return 0;
}

// --- Life cycle ---

int vexa_spi_of_to_plat(udevice *dev) {
  auto *own = plat<vexa_spi_plat>(dev);
  fdt_addr_t address = dev_read_addr(dev);
  if (address == FDT_ADDR_T_NONE) {
    dev_err(dev, "can't get registers base address\n");
    return -ENOENT;
  }
  own->base = Mmio{address};
  if (int error = clk_get_by_index(dev, 0, &own->clk)) return error;
  // Gives the clock back on each failure below; success dismisses it, as the clock is needed until
  // removal.
  ScopeExit free_clock{[&] { clk_free(&own->clk); }};
  if (int error = reset_get_by_index(dev, 0, &own->rst_ctl)) return error;
  int count = gpio_request_list_by_name(dev, "cs-gpios", own->cs_gpios, kMostChipSelects, 0);
  if (count < 0) {
    dev_err(dev, "Can't get %s cs gpios: %d", dev->name, count);
    reset_free(&own->rst_ctl);
    return -ENOENT;
  }
  // Only a chip's "spi-cs-high" tells its polarity. Device trees may also mark the lines as active-low here, or not.
  for (gpio_desc &line : own->cs_gpios) line.flags &= ~ulong{GDF_ACTIVE_LOW};
  free_clock.dismiss();
  return 0;
}

// Counts the bytes that fit until the space flag drops. The start bit isn't set, so nothing leaves
// the FIFO meanwhile, and disabling the controller empties it again.
u32 measure_fifo(Mmio regs) {
  u32 count = 0;
  regs.set(Control1::enable, true);
  while (regs.get(Status::space)) regs.write(Reg8{kTransmit.offset}, u8(++count));
  regs.set(Control1::enable, false);
  return count;
}

int vexa_spi_probe(udevice *dev) {
  auto *own = plat<vexa_spi_plat>(dev);
  auto *state = priv<vexa_spi_priv>(dev);
  Mmio regs = own->base;
  if (int error = clk_enable(&own->clk)) return error;
  state->bus_clk_rate = clk_get_rate(&own->clk);
  if (clk_rate_is_error(state->bus_clk_rate) || state->bus_clk_rate < kSlowestClock) {
    clk_disable(&own->clk);
    clk_free(&own->clk);
    return -EINVAL;
  }
  // The reset needs to come before measure_fifo() and the settings below, which it would undo.
  if (int error = reset_pulse(&own->rst_ctl)) {
    clk_disable(&own->clk);
    return error;
  }

  state->fifo_size = measure_fifo(regs);
  bool short_counter = device_is_compatible(dev, "zq,vexor25-spi") && !regs.get(kLongCounter);
  state->max_xferlen = short_counter ? 1023 : 65535;
  regs.set(Configuration1::frame_bits, 8 - 1);
  // With the active-low flag cleared, active means a high level, which deselects chips that are
  // selected by a low one.
  for (gpio_desc &line : own->cs_gpios)
    if (dm_gpio_is_valid(&line)) dm_gpio_set_dir_flags(&line, GDF_OUT | GDF_OUT_ACTIVE);
  regs.set(kI2sMode, false);
  regs.set_bits(Control1::reg, Control1::internal_select | Control1::half_duplex_sends | Control1::suspend_when_full);
  regs.set_bits(Configuration2::reg,
                Configuration2::master | Configuration2::software_select | Configuration2::keep_pins);
  return 0;
}

int vexa_spi_remove(udevice *dev) {
  auto *own = plat<vexa_spi_plat>(dev);
  // The registers are used first, while the clock still runs and the reset isn't asserted.
  vexa_spi_stopxfer(dev);
  own->base.set(Control1::enable, false);
  for (gpio_desc &line : own->cs_gpios)
    if (dm_gpio_is_valid(&line)) dm_gpio_free(dev, &line);
  if (int error = reset_assert(&own->rst_ctl)) return error;
  reset_free(&own->rst_ctl);
  int error = clk_disable(&own->clk);
  if (!error) clk_free(&own->clk);
  return error;
}

constexpr udevice_id vexa_spi_ids[] = {{"zq,vexah7-spi"}, {"zq,vexor25-spi"}, {}};

constexpr dm_spi_ops vexa_spi_ops = {
    .claim_bus = vexa_spi_claim_bus,
    .release_bus = vexa_spi_release_bus,
    .xfer = vexa_spi_xfer,
    .set_speed = vexa_spi_set_speed,
    .set_mode = vexa_spi_set_mode,
};

}  // namespace

DRIVER(vexa_spi) = {
    .name = "vexa_spi",
    .id = UCLASS_SPI,
    .of_match = vexa_spi_ids,
    .probe = vexa_spi_probe,
    .remove = vexa_spi_remove,
    .of_to_plat = vexa_spi_of_to_plat,
    .priv_auto = sizeof(vexa_spi_priv),
    .plat_auto = sizeof(vexa_spi_plat),
    .ops = &vexa_spi_ops,
};

}  // namespace tarn
