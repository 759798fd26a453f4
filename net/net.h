// The network: Ethernet devices, their addresses, and loading files.
#pragma once

#include "lib/text/net_address.h"
#include "lib/types.h"

namespace tarn {

struct cmd_tbl;
struct udevice;

int eth_initialize();
int eth_get_dev_index();
const char *eth_get_name();

// MAC addresses in the environment: "ethaddr", "eth1addr", ...
int eth_env_get_enetaddr_by_index(const char *base_name, int index, u8 *enetaddr);
int eth_env_set_enetaddr_by_index(const char *base_name, int index, const u8 *enetaddr);

enum proto_t : int { BOOTP, RARP, ARP, TFTPGET, DHCP, PING };
int net_loop(proto_t protocol);
int dhcp_run(ulong addr, const char *fname, bool autoload);
int do_tftpb(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);
void copy_filename(char *dst, const char *src, int size);

extern char net_boot_file_name[1024];
extern in_addr net_ip;
extern ulong tftp_timeout_ms;
extern int tftp_timeout_count_max;

}  // namespace tarn
