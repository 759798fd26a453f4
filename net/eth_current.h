// The current Ethernet device: which one it is, and sending and receiving through it.
#pragma once

#include "lib/types.h"

namespace tarn {

struct udevice;

// The current device. Without a choice it is the one with sequence 0, else the first.
udevice *eth_get_dev();
void eth_set_dev(udevice *dev);
// By its name, or as "eth" and its sequence number. Devices that cannot be probed are passed over.
udevice *eth_get_dev_by_name(const char *devname);
int eth_get_dev_index();  // -1 without a device
const char *eth_get_name();
u8 *eth_get_ethaddr();
extern int eth_errno;  // why there is no current device

// The choice by the environment: "ethact", else "ethprime"; "ethrotate" allows to move on.
void eth_set_current();
void eth_current_changed();
void eth_set_current_to_next();
void eth_try_another(bool first_restart);

// All on the current device; eth_init moves on to others when it does not start.
[[nodiscard]] int eth_init();
void eth_halt();
void eth_halt_state_only();
bool eth_is_active(const udevice *dev);
[[nodiscard]] int eth_send(void *packet, int length);
[[nodiscard]] int eth_rx();  // one burst of frames to the network stack

int eth_initialize();                 // at start-up; returns the number of devices
void eth_write_hwaddr(udevice *dev);  // tells the user when it fails

}  // namespace tarn
