// The network client: one protocol at a time over the current Ethernet device, polled from start to end by net_loop().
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
  std::optional<bool> autoload = {};  // whether DHCP goes on to the boot file; else "autoload" decides
  bool only_try = false;              // the server either answers or is not there
};

// Runs one protocol. Returns the number of bytes received or a negative error: -EINTR after Ctrl-C, -ENODEV when
// something is missing, -ENONET when the protocol failed. A running protocol may start another one in between.
[[nodiscard]] int net_loop(const NetRequest &request);
[[nodiscard]] inline int net_loop(proto_t protocol) { return net_loop(NetRequest{protocol}); }
void net_init();

// What the user set or a server told. Addresses are 0 while they are not known.
extern in_addr net_ip, net_gateway, net_netmask, net_server_ip, net_dns_server;
extern char net_hostname[32], net_root_path[64];
extern char net_boot_file_name[1024];
extern bool net_boot_file_name_explicit;  // from the command line: no server may replace it
extern u32 net_boot_file_size;            // received by the last transfer
extern in_addr net_ping_ip;               // whom PING asks
extern int tftp_timeout_count_max;

extern u8 net_ethaddr[ARP_HLEN];
extern const u8 net_bcast_ethaddr[ARP_HLEN], net_null_ethaddr[ARP_HLEN];

// While set, every received frame goes there and nowhere else.
extern void (*push_packet)(void *packet, int length);
// A frame from a device; it is processed in the device's buffer.
void net_process_received_packet(u8 *in_packet, int len);

// Drops one leading quote and stops at a closing one; the result is always terminated.
void copy_filename(char *dst, const char *src, int size);
constexpr int kIpTextSize = 16;
void ip_to_string(in_addr x, char *s);

}  // namespace tarn
