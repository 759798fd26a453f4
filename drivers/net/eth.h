// Ethernet devices: what a driver implements, and the addresses that the environment gives them.
//
//   constexpr eth_ops kOps = {.start = start, .send = send, .recv = recv, .free_pkt = free_pkt, .stop = stop};
//   DRIVER(my_mac) = {.id = UCLASS_ETH, .plat_auto = sizeof(eth_pdata), .ops = &kOps, .flags = DRVF_ACTIVE_DMA, ...};
#pragma once

#include "common/text/net_address.h"
#include "drivers/core/device.h"
#include "lib/types.h"

namespace tarn {

// The platform data of every Ethernet device; the driver declares its size. After the probe, the class determines
// `enetaddr` and writes it to the controller.
struct eth_pdata {
  phys_addr_t iobase;
  u8 enetaddr[ARP_HLEN];
  int phy_interface;
  int max_speed;
  void *priv_pdata;
};

enum eth_recv_flags : int {
  ETH_RECV_CHECK_DEVICE = 1,  // the first poll of a burst
};

struct eth_ops {
  int (*start)(udevice *dev);
  int (*send)(udevice *dev, void *packet, int length);
  // Returns the length of a received frame and stores the address of the driver's buffer in *packetp. Returns 0 or
  // -EAGAIN if there is none.
  int (*recv)(udevice *dev, int flags, u8 **packetp);
  // Called after each `recv` that returned 0 or more, unless the device has been stopped since.
  int (*free_pkt)(udevice *dev, u8 *packet, int length);
  void (*stop)(udevice *dev);
  int (*mcast)(udevice *dev, const u8 *enetaddr, int join);
  int (*write_hwaddr)(udevice *dev);     // -ENOSYS counts as success
  int (*read_rom_hwaddr)(udevice *dev);  // fills `enetaddr`
  int (*set_promisc)(udevice *dev, bool enable);
  int (*get_sset_count)(udevice *dev);
  void (*get_strings)(udevice *dev, u8 *data);  // ETH_GSTRING_LEN bytes for each name
  void (*get_stats)(udevice *dev, u64 *data);
};
constexpr int ETH_GSTRING_LEN = 32;

enum eth_state_t : int {
  ETH_STATE_INIT,     // probed
  ETH_STATE_PASSIVE,  // stopped
  ETH_STATE_ACTIVE,   // started
};

// The class's record of each device.
struct eth_device_priv {
  eth_state_t state;
  bool running;     // the driver's `start` succeeded and `stop` was not called since
  u32 transitions;  // counts starts and stops
};

struct eth_uclass_priv {
  udevice *current;
  bool no_bootdevs;  // create no boot devices
};

// MAC addresses in the environment: "ethaddr", "eth1addr", ...
int eth_env_get_enetaddr_by_index(const char *base_name, int index, u8 *enetaddr);
int eth_env_set_enetaddr_by_index(const char *base_name, int index, const u8 *enetaddr);
bool eth_mac_skip(int index);

}  // namespace tarn
