// The current Ethernet device: which one it is, and sending and receiving through it.
#pragma once

#include "lib/types.h"

namespace tarn {

struct udevice;

// The current device. If none is selected, selects the one with sequence number 0, or else the first.
udevice *eth_get_dev();
void eth_set_dev(udevice *dev);
// Finds a device by its name, or by "eth" and its sequence number. Devices that can't be probed are skipped.
udevice *eth_get_dev_by_name(const char *devname);
int eth_get_dev_index();  // -1 without a device
const char *eth_get_name();
u8 *eth_get_ethaddr();
extern int eth_errno;  // why there is no current device

// The environment determines the current device: "ethact", or else "ethprime". "ethrotate" is "no" if the loader must
// not switch to another device.
void eth_set_current();
void eth_current_changed();  // updates "ethact"
void eth_set_current_to_next();
void eth_try_another(bool first_restart);

// All of these use the current device. If it doesn't start, eth_init tries the others.
[[nodiscard]] int eth_init();
void eth_halt();
void eth_halt_state_only();
bool eth_is_active(const udevice *dev);
[[nodiscard]] int eth_send(void *packet, int length);
[[nodiscard]] int eth_rx();  // passes a burst of received frames to the network stack

int eth_initialize();                 // at start-up; returns the number of devices
void eth_write_hwaddr(udevice *dev);  // prints a warning if it fails

}  // namespace tarn
