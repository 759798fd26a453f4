// The network client: net_loop() runs a protocol from start to end over the current Ethernet device, without
// interrupts.
#pragma once

#include <optional>

#include "common/text/net_address.h"
#include "drivers/net/eth.h"
#include "lib/types.h"

namespace tarn {

enum proto_t : int {
  BOOTP,
  RARP,
  ARP,
  TFTPGET,
  DHCP,
  DHCP6,
  PING,
  PING6,
  DNS,
  NFS,
  CDP,
  NETCONS,
  SNTP,
  TFTPSRV,
  TFTPPUT,
  LINKLOCAL,
  FASTBOOT_UDP,
  FASTBOOT_TCP,
  WOL,
  UDP,
  NCSI,
  WGET,
  RS,
};

enum net_loop_state : int { NETLOOP_CONTINUE, NETLOOP_RESTART, NETLOOP_SUCCESS, NETLOOP_FAIL };

struct NetRequest {
  proto_t protocol;
  std::optional<bool> autoload = {};  // whether DHCP continues with the boot file; default: the variable "autoload"
  bool no_retries = false;            // fail after the first time-out
};

// Runs one protocol. Returns the number of bytes received or a negative error: -EINTR after Ctrl-C, -ENODEV if a device
// or a setting is missing, -ENOENT if the server rejects the request for a file, -ENONET if the protocol fails
// otherwise, or the error of eth_init(). Calls can be nested: the outer protocol pauses, and continues afterwards.
[[nodiscard]] int net_loop(const NetRequest &request);
[[nodiscard]] inline int net_loop(proto_t protocol) { return net_loop(NetRequest{protocol}); }
void net_init();

// Settings from the user or from a server. Addresses are 0 if unknown.
extern in_addr net_ip, net_gateway, net_netmask, net_server_ip, net_dns_server;
extern char net_hostname[32], net_root_path[64];
extern char net_boot_file_name[1024];
extern bool net_boot_file_name_explicit;  // given on the command line: servers can't replace it
extern u32 net_boot_file_size;            // received by the last transfer
extern in_addr net_ping_ip;               // the host to ping
extern int tftp_timeout_count_max;

extern u8 net_ethaddr[ARP_HLEN];
extern const u8 net_bcast_ethaddr[ARP_HLEN], net_null_ethaddr[ARP_HLEN];

// If this is set, it gets all received frames, and the network stack gets none.
extern void (*push_packet)(void *packet, int length);
// Processes a frame from a device, in the device's buffer.
void net_process_received_packet(u8 *in_packet, int len);

// Copies a file name. Omits a leading quote and ends at a closing one; the result is always terminated.
void copy_filename(char *dst, const char *src, int size);
constexpr int kIpTextSize = 16;
void ip_to_string(in_addr x, char *s);

}  // namespace tarn
