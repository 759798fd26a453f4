// Driver of the SoC's Ethernet controllers: a MAC with its own DMA, and the bus to the PHY.
#include "dwc_eth_qos.h"

#include <algorithm>
#include <utility>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/net/eth.h"
#include "drivers/net/phy/eth_phy.h"
#include "drivers/net/phy/mii_registers.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

// Drives the Ethernet controller for the network core. Probing gets the registers, clocks and an
// MDIO bus; bring_up() powers the PHY, resets the DMA, waits for a link and then programs queues,
// MAC and rings, since the reset undoes earlier settings. Sending waits until the controller has
// released the frame, while receiving polls the ring and leaves each frame in its buffer until
// eqos_free_pkt(). The flags `started` and `reg_access_ok` in eqos_priv decide whether eqos_stop()
// and eqos_write_hwaddr() touch the hardware.
struct Mac {
  static constexpr Reg32 configuration{0x000}, packet_filter{0x008}, transmit_flow{0x070}, receive_flow{0x090};
  static constexpr Reg32 transmit_priorities{0x098}, receive_queues0{0x0a0}, receive_queues1{0x0a4};
  static constexpr Reg32 receive_queues2{0x0a8}, microsecond_ticks{0x0dc}, features1{0x120};
  static constexpr Reg32 address0_high{0x300}, address0_low{0x304};

  static constexpr Bit receiver{configuration, 0}, transmitter{configuration, 1}, full_duplex{configuration, 13};
  static constexpr Bit speed_100{configuration, 14}, not_gigabit{configuration, 15}, jumbo{configuration, 16};
  static constexpr Bit no_jabber_limit{configuration, 17}, no_watchdog{configuration, 19};
  static constexpr Bit strip_padding{configuration, 20}, strip_checksum{configuration, 21},
      long_frames{configuration, 23};

  static constexpr Bit promiscuous{packet_filter, 0};
  static constexpr Bit transmit_flow_on{transmit_flow, 1}, receive_flow_on{receive_flow, 0};
  static constexpr Field pause_time{transmit_flow, 31, 16};
  static constexpr Field queue0_transmit_priorities{transmit_priorities, 7, 0};
  static constexpr Field queue0_receive_priorities{receive_queues2, 7, 0};
  static constexpr Field queue0_enable{receive_queues0, 1, 0};
  static constexpr Bit multicast_queue{receive_queues1, 20};
  static constexpr Field transmit_fifo{features1, 10, 6}, receive_fifo{features1, 4, 0};  // 128 << n bytes
};

// Registers of queue 0, the only queue that is set up here. The two debug registers are just read,
// while stopping, to see whether the FIFOs still hold frames.
struct Queue {
  static constexpr Reg32 transmit_mode{0xd00}, transmit_debug{0xd08}, transmit_weight{0xd18};
  static constexpr Reg32 receive_mode{0xd30}, receive_debug{0xd38};
  static constexpr Bit flush{transmit_mode, 0}, transmit_whole{transmit_mode, 1}, receive_whole{receive_mode, 5};
  static constexpr Field enable{transmit_mode, 3, 2};
  static constexpr Field transmit_size{transmit_mode, 24, 16},
      receive_size{receive_mode, 29, 20};  // in units of 256 bytes, minus one
  static constexpr Bit flow_control{receive_mode, 7};
  static constexpr Field pause_at{receive_mode, 13, 8}, resume_at{receive_mode, 19, 14};
  static constexpr Field reader{transmit_debug, 2, 1};
  static constexpr Bit transmit_waiting{transmit_debug, 4};
  static constexpr Field frames_waiting{receive_debug, 30, 16}, receive_state{receive_debug, 5, 4};
};

struct Dma {
  static constexpr Reg32 mode{0x1000}, bus_mode{0x1004}, control{0x1100}, transmit{0x1104}, receive{0x1108};
  static constexpr Reg32 transmit_ring_high{0x1110}, transmit_ring{0x1114}, receive_ring_high{0x1118};
  static constexpr Reg32 receive_ring{0x111c}, transmit_tail{0x1120}, receive_tail{0x1128};
  static constexpr Reg32 transmit_ring_length{0x112c}, receive_ring_length{0x1130};
  static constexpr Bit reset{mode, 0}, bursts_by_8{control, 16};
  static constexpr Field descriptor_skip{control, 20, 18};
  static constexpr Bit transmit_on{transmit, 0}, second_frame{transmit, 4}, receive_on{receive, 0};
  static constexpr Field transmit_burst{transmit, 21, 16}, receive_burst{receive, 21, 16}, buffer_size{receive, 14, 1};
  // Limit of outstanding reads: 2; extended addressing; bursts of 4, 8 and 16 words.
  static constexpr u32 bus_settings = 0x0002080e;
};

// The values index kConfigurations, so both must keep the same order. eqos_ids attaches them to
// the compatible strings as driver data, which eqos_probe() reads back.
enum Soc : ulong { kVexor1, kVexor13, kVexor25 };
constexpr eqos_config kConfigurations[] = {{.config_mac = 1, .axi_bus_width = 8},
                                           {.config_mac = 2, .axi_bus_width = 4},
                                           {.config_mac = 2, .axi_bus_width = 8}};

constexpr ulong kResetTimeoutUs = 500'000, kDrainTimeoutUs = 1'000'000;

eqos_priv *eqos_of(const udevice *dev) { return priv<eqos_priv>(dev); }

// --- Starting ---

int reset_dma(udevice *dev) {
  Mmio regs = eqos_of(dev)->regs;
  // The controller clears the bit itself when the reset is complete, so a bit that is still set
  // means waiting, not a second request.
  if (!regs.get(Dma::reset)) regs.set(Dma::reset, true);  // one that got stuck is still going on
  // The reset only completes once the PHY supplies its clock, which may take a while after the PHY's own reset.
  bool ended = wait_until(
      [&] {
        udelay(1);
        return !regs.get(Dma::reset);
      },
      kResetTimeoutUs);
  if (ended) return 0;
  dev_err(dev, "EQOS_DMA_MODE_SWR stuck\n");
  return -ETIMEDOUT;
}

// Without a handle, `*node` stays untouched, so a caller that uses it must initialise it. A node
// without "reg" yields address 0, not a search.
int phy_address(const udevice *dev, ofnode *node) {
  ofnode_phandle_args handle;
  if (dev_read_phandle_with_args(dev, "phy-handle", nullptr, 0, 0, &handle)) return -1;  // any address
  *node = handle.node;
  return int(ofnode_read_u32_default(handle.node, "reg", 0));
}

// Linux may have left the PHY powered down, or with a clock that stops while the other end saves energy. A PHY that was
// just switched on doesn't answer yet, and needs no reset.
void restore_phy_clock(udevice *dev) {
  ofnode node;
  // A temporary phy_device is enough for register accesses; connect_phy() creates the lasting one
  // after the DMA's reset.
  phy_device phy{.bus = eqos_of(dev)->mii, .addr = phy_address(dev, &node)};
  // One test covers both cases: BMCR_RESET is 0x8000, a bit that is set in the 0xffff read from a
  // silent bus and also in a small negative error code.
  if (phy.addr < 0 || phy_read(&phy, MDIO_DEVAD_NONE, MII_BMCR) & BMCR_RESET) return;  // an error, or no answer
  (void)phy_reset(&phy);  // if it fails, the DMA's reset does, too
}

// eqos->phy is set last, because bring_up() takes a non-null pointer to mean that the PHY needs no
// more configuration. After a failure it stays null.
int connect_phy(udevice *dev) {
  eqos_priv *eqos = eqos_of(dev);
  ofnode node = ofnode_null();
  int address = phy_address(dev, &node);
  phy_device *phy = phy_connect(eqos->mii, address, dev, dev_read_phy_mode(dev));
  if (!phy) {
    dev_err(dev, "phy_connect() failed\n");
    return -ENODEV;
  }
  if (eqos->max_speed)
    if (int error = phy_set_supported(phy, eqos->max_speed)) {
      dev_err(dev, "phy_set_supported() failed: %d\n", error);
      return error;
    }
  phy->node = node;
  if (int error = phy_config(phy)) {
    dev_err(dev, "phy_config() failed: %d\n", error);
    return error;
  }
  eqos->phy = phy;
  return 0;
}

// Success of phy_startup() doesn't imply a link, so phy->link is checked separately, and a start
// without a link fails.
int start_link(udevice *dev) {
  phy_device *phy = eqos_of(dev)->phy;
  if (int error = phy_startup(phy)) {
    dev_err(dev, "phy_startup() failed: %d\n", error);
    return error;
  }
  if (phy->link) return 0;
  dev_err(dev, "No link\n");
  return -ENETDOWN;
}

// Copies the speed and duplex mode from the PHY to the MAC, so it must follow start_link(). The
// two speed bits work together: 1000 clears both, 100 sets both, 10 sets only not_gigabit. Other
// speeds are refused before any register is written.
int eqos_adjust_link(udevice *dev) {
  const eqos_priv *eqos = eqos_of(dev);
  Mmio regs = eqos->regs;
  const int speed = eqos->phy->speed;
  if (speed != 10 && speed != 100 && speed != 1000) {
    dev_err(dev, "invalid speed %d\n", speed);
    return -EINVAL;
  }
  const bool full_duplex = eqos->phy->duplex == DUPLEX_FULL;
  regs.set(Mac::full_duplex, full_duplex);
  if (!full_duplex) regs.set(Queue::flush, true);
  regs.set(Mac::not_gigabit, speed != 1000);
  regs.set(Mac::speed_100, speed == 100);
  return 0;
}

// Sets the fill levels at which the receive queue asks the link partner to pause and to resume sending. The fields
// count down from the full FIFO: 0 means 1024 bytes below full, each further step 512 bytes less.
void set_flow_control(Mmio regs, uint fifo_size) {
  // Smaller FIFOs get no flow control. At 4096 bytes, pause 1 means 1024 + 512 = 1536 bytes below
  // full, a fill level of 2560, and resume 3 means 2560 below full, a level of 1536.
  if (fifo_size < 4096) return;
  const struct {
    u32 pause, resume;
  } at = fifo_size == 4096    ? decltype(at){1, 3}
         : fifo_size == 8192  ? decltype(at){10, 6}
         : fifo_size == 16384 ? decltype(at){18, 6}
                              : decltype(at){30, 6};
  regs.set(Queue::flow_control, true);
  regs.set(Queue::pause_at, at.pause);
  regs.set(Queue::resume_at, at.resume);
}

// Queue 0 gets the entire FIFO in each direction. The size fields count blocks of 256 bytes, minus
// one: 4096 bytes give 4096 / 256 - 1 = 15.
void set_up_queues(Mmio regs, uint transmit_fifo, uint receive_fifo) {
  constexpr u32 kQueueOn = 2, kWeight = 0x10;
  regs.set_bits(Queue::transmit_mode, Queue::transmit_whole | Queue::enable(kQueueOn));
  regs.write(Queue::transmit_weight, kWeight);
  regs.set(Queue::receive_whole, true);
  regs.set(Queue::transmit_size, transmit_fifo / 256 - 1);
  regs.set(Queue::receive_size, receive_fifo / 256 - 1);
  set_flow_control(regs, receive_fifo);
}

void set_up_mac(const eqos_priv *eqos) {
  Mmio regs = eqos->regs;
  regs.set(Mac::queue0_enable, eqos->config->config_mac);
  regs.set(Mac::multicast_queue, true);
  regs.set(Mac::promiscuous, true);
  regs.set(Mac::pause_time, 0xffff);
  regs.set(Mac::queue0_transmit_priorities, 0);
  regs.set(Mac::queue0_receive_priorities, 0);
  regs.set(Mac::transmit_flow_on, true);
  regs.set(Mac::receive_flow_on, true);
  // eqos_adjust_link() has already set speed and duplex mode in this register, so change single
  // bits; a plain write would lose them.
  regs.clear_bits(Mac::configuration, Mac::long_frames | Mac::no_watchdog | Mac::no_jabber_limit | Mac::jumbo);
  regs.set_bits(Mac::configuration, Mac::strip_checksum | Mac::strip_padding);
}

// Once a channel is on, the controller reads descriptors by itself. Ring addresses, lengths and
// the descriptors must therefore be in place before transmit_on and receive_on are set, and the
// MAC is enabled only after both.
void start_dma(eqos_priv *eqos, uint transmit_fifo) {
  Mmio regs = eqos->regs;
  const uint bus_width = eqos->config->axi_bus_width, slot_size = eqos_rings::slot_size(bus_width);
  regs.set(Dma::second_frame, true);
  regs.set(Dma::buffer_size, eqos_rings::kBufferSize);
  regs.set(Dma::bursts_by_8, true);
  // The gap between two descriptors, in bus words. With 64-byte cache lines, an 8-byte bus has
  // 64-byte slots and skips (64 - 16) / 8 = 6 words; a 4-byte bus has 32-byte slots and skips (32
  // - 16) / 4 = 4.
  regs.set(Dma::descriptor_skip, (slot_size - uint(sizeof(eqos_desc))) / bus_width);
  // Blocks of 256 bytes in the FIFO, at most 32: 4096 bytes give 16, and 8192 or more give 32.
  regs.set(Dma::transmit_burst, std::min(transmit_fifo / 256, 32u));
  regs.set(Dma::receive_burst, 8);
  regs.write(Dma::bus_mode, Dma::bus_settings);

  eqos->rings.start(slot_size);
  // The rings must lie below 4 GiB: the upper address halves are set to 0, and the casts keep just
  // 32 bits.
  regs.write(Dma::transmit_ring_high, 0);
  regs.write(Dma::transmit_ring, u32(eqos->rings.transmit_ring()));
  regs.write(Dma::transmit_ring_length, eqos_rings::kDescriptors - 1);
  regs.write(Dma::receive_ring_high, 0);
  regs.write(Dma::receive_ring, u32(eqos->rings.receive_ring()));
  regs.write(Dma::receive_ring_length, eqos_rings::kDescriptors - 1);

  regs.set(Dma::transmit_on, true);
  regs.set(Dma::receive_on, true);
  regs.set_bits(Mac::configuration, Mac::receiver | Mac::transmitter);
  regs.write(Dma::receive_tail, u32(eqos->rings.last_receive_descriptor()));
}

// Before the first start and after a stop, this does nothing and reports success; bring_up() calls
// it again after the reset. The first byte goes to the lowest bits: bytes 1 to 6 give 0x0605 in
// the high register and 0x04030201 in the low one.
int eqos_write_hwaddr(udevice *dev) {
  const eqos_priv *eqos = eqos_of(dev);
  if (!eqos->reg_access_ok) return 0;
  const u8 *address = plat<eth_pdata>(dev)->enetaddr;
  eqos->regs.write(Mac::address0_high, u32(address[5] << 8 | address[4]));
  eqos->regs.write(Mac::address0_low, u32(address[3]) << 24 | u32(address[2] << 16 | address[1] << 8 | address[0]));
  return 0;
}

// The order follows from dependencies: the PHY needs power to supply the clock that the DMA's
// reset waits for, the reset must come before the settings it would undo, and the MAC can take
// over the speed only once the link is up.
int bring_up(udevice *dev) {
  eqos_priv *eqos = eqos_of(dev);
  if (int error = eqos_phy_power_on_vexa(dev)) {
    dev_err(dev, "eqos_phy_power_on() failed: %d\n", error);
    return error;
  }
  udelay(10);
  eqos->reg_access_ok = true;
  // Only at the first start: if its reset of the DMA got stuck, that is still going on, and the PHY can't be reached.
  if (!std::exchange(eqos->phy_clock_restored, true)) restore_phy_clock(dev);
  if (int error = reset_dma(dev)) return error;
  // Bus clock cycles per microsecond, minus one: 125 MHz gives 124.
  eqos->regs.write(Mac::microsecond_ticks, u32(clk_get_rate(&eqos->clk_master_bus) / 1'000'000 - 1));
  // If the configuration of the PHY failed, the next start tries it again.
  if (!eqos->phy)
    if (int error = connect_phy(dev)) return error;
  int error = start_link(dev);
  if (!error && (error = eqos_adjust_link(dev))) dev_err(dev, "eqos_adjust_link() failed: %d\n", error);
  // `started` is still false, so eqos_stop() would return at once; the PHY must be shut down here.
  if (error) {
    phy_shutdown(eqos->phy);
    return error;
  }
  // The hardware reports each FIFO size as an exponent: 5 means 128 << 5 = 4096 bytes.
  const uint transmit_fifo = 128u << eqos->regs.get(Mac::transmit_fifo);
  set_up_queues(eqos->regs, transmit_fifo, 128u << eqos->regs.get(Mac::receive_fifo));
  set_up_mac(eqos);
  eqos_write_hwaddr(dev);
  start_dma(eqos, transmit_fifo);
  eqos->started = true;
  return 0;
}

int eqos_start(udevice *dev) {
  int error = bring_up(dev);
  if (error) dev_err(dev, "FAILED: %d\n", error);
  return error;
}

// --- Frames ---

int eqos_send(udevice *dev, void *packet, int length) {
  // rings.send() copies into a buffer of kBufferSize bytes without checking the length itself.
  if (length <= 0 || uint(length) > eqos_rings::kBufferSize) return -EINVAL;
  eqos_priv *eqos = eqos_of(dev);
  eqos->regs.write(Dma::transmit_tail, u32(eqos->rings.send(packet, uint(length))));
  // All frames use the same transmit buffer, so wait until the controller has released it; the
  // next call overwrites it.
  return wait_until([&] { return eqos->rings.is_sent(); }, kDrainTimeoutUs) ? 0 : -ETIMEDOUT;
}

// Only give_back() advances the ring, so calling this again before eqos_free_pkt() yields the same
// frame. A frame of length 0 must be freed as well, or it blocks those behind it.
int eqos_recv(udevice *dev, int, u8 **packetp) { return eqos_of(dev)->rings.receive(packetp); }

int eqos_free_pkt(udevice *dev, u8 *packet, int length) {
  eqos_priv *eqos = eqos_of(dev);
  // Frames can only be released in the order of their arrival, because give_back() acts on the
  // oldest one whatever the caller passes.
  if (!eqos->rings.is_oldest(packet)) return -EINVAL;
  // With two descriptors per cache line, releasing descriptor 0 or 2 yields 0 and leaves the tail
  // alone; 1 or 3 returns the pair and moves it.
  if (ulong tail = eqos->rings.give_back(uint(length))) eqos->regs.write(Dma::receive_tail, u32(tail));
  return 0;
}

// --- Stopping ---

// Discards received frames: without free buffers for the rest, the queue would never drain.
bool is_receive_queue_drained(udevice *dev) {
  u8 *packet;
  if (int length = eqos_recv(dev, 0, &packet); length >= 0) eqos_free_pkt(dev, packet, length);
  Mmio regs = eqos_of(dev)->regs;
  return !regs.get(Queue::frames_waiting) && !regs.get(Queue::receive_state);
}

// Each direction is stopped at its source first. The transmit DMA fetches nothing more while the
// MAC still sends what is queued; then the MAC is switched off, and the receive DMA keeps running
// until it has emptied the queue. Repeated calls return early.
void eqos_stop(udevice *dev) {
  eqos_priv *eqos = eqos_of(dev);
  if (!eqos->started) return;
  Mmio regs = eqos->regs;
  constexpr u32 kReading = 1;
  eqos->started = eqos->reg_access_ok = false;
  regs.set(Dma::transmit_on, false);
  // Frames that are still queued after the timeout are lost.
  (void)wait_until([&] { return !regs.get(Queue::transmit_waiting) && regs.get(Queue::reader) != kReading; },
                   kDrainTimeoutUs);
  regs.clear_bits(Mac::configuration, Mac::receiver | Mac::transmitter);
  (void)wait_until([&] { return is_receive_queue_drained(dev); }, kDrainTimeoutUs);
  regs.set(Dma::receive_on, false);
  phy_shutdown(eqos->phy);
}

// Reads no ROM: returns 0 if the platform data already holds a valid address, otherwise 1.
int eqos_read_rom_hwaddr(udevice *dev) { return !is_valid_ethaddr(plat<eth_pdata>(dev)->enetaddr); }

// --- Probing and removal ---

// Creates this controller's own MDIO bus, registered under the name of the device.
int create_mdio_bus(udevice *dev) {
  mii_dev *bus = mdio_alloc();
  if (!bus) {
    dev_err(dev, "mdio_alloc() failed\n");
    return -ENOMEM;
  }
  bus->read = eqos_mdio_read;
  bus->write = eqos_mdio_write;
  // Leads the MDIO functions to the registers, and lets eqos_remove() recognise the controller
  // that created the bus.
  bus->priv = dev;
  strlcpy(bus->name, dev->name, sizeof bus->name);
  if (int error = mdio_register(bus)) {
    dev_err(dev, "mdio_register() failed: %d\n", error);
    mdio_free(bus);
    return error;
  }
  eqos_of(dev)->mii = bus;
  return 0;
}

int eqos_probe(udevice *dev) {
  eqos_priv *eqos = eqos_of(dev);
  eqos->config = &kConfigurations[dev_get_driver_data(dev)];
  fdt_addr_t base = dev_read_addr(dev);
  if (base == FDT_ADDR_T_NONE) {
    dev_err(dev, "dev_read_addr() failed\n");
    return -ENODEV;
  }
  eqos->regs = Mmio{base};
  eqos->max_speed = dev_read_u32_default(dev, "max-speed", 0);

  // The guards undo a failed probe in reverse order, clocks stopped before they are freed. This
  // one is armed before the call because eqos_probe_resources_vexa() may fail with some clocks
  // already obtained.
  ScopeExit free_resources{[&] { eqos_remove_resources_vexa(dev); }};
  if (int error = eqos_probe_resources_vexa(dev)) {
    dev_err(dev, "eqos_probe_resources() failed: %d\n", error);
    return error;
  }
  if (int error = eqos_start_clks_vexa(dev)) {
    dev_err(dev, "eqos_start_clks() failed: %d\n", error);
    return error;
  }
  // Armed only after success, since eqos_start_clks_vexa() disables what it had enabled when it
  // fails.
  ScopeExit stop_clocks{[&] { eqos_stop_clks_vexa(dev); }};
  // Controllers can share a bus; one is created only if none is known for this device yet.
  eqos->mii = eth_phy_get_mdio_bus(dev);
  if (!eqos->mii)
    if (int error = create_mdio_bus(dev)) return error;
  eth_phy_set_mdio_bus(dev, eqos->mii);
  stop_clocks.dismiss();
  free_resources.dismiss();
  return 0;
}

int eqos_remove(udevice *dev) {
  mii_dev *bus = eqos_of(dev)->mii;
  eth_phy_set_mdio_bus(dev, nullptr);
  if (bus->priv == dev) {  // created by this controller, not by another one
    mdio_unregister(bus);
    mdio_free(bus);
  }
  eqos_stop_clks_vexa(dev);
  eqos_remove_resources_vexa(dev);
  return 0;
}

constexpr udevice_id eqos_ids[] = {
    {"zq,vexor1-dwmac", kVexor1}, {"zq,vexor13-dwmac", kVexor13}, {"zq,vexor25-dwmac", kVexor25}, {}};

constexpr eth_ops eqos_ops = {
    .start = eqos_start,
    .send = eqos_send,
    .recv = eqos_recv,
    .free_pkt = eqos_free_pkt,
    .stop = eqos_stop,
    .write_hwaddr = eqos_write_hwaddr,
    .read_rom_hwaddr = eqos_read_rom_hwaddr,
};

}  // namespace

// The rings and frame buffers are part of eqos_priv, so the private data itself must be memory
// suitable for DMA, hence DRVF_DMA_PRIV.
DRIVER(eth_eqos) = {
    .name = "eth_eqos",
    .id = UCLASS_ETH,
    .of_match = eqos_ids,
    .probe = eqos_probe,
    .remove = eqos_remove,
    .priv_auto = sizeof(eqos_priv),
    .plat_auto = sizeof(eth_pdata),
    .ops = &eqos_ops,
    // A running controller writes received frames to memory, so it must be stopped before that memory is reused.
    .flags = DRVF_DMA_PRIV | DRVF_ACTIVE_DMA,
};

}  // namespace tarn
