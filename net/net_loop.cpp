// The loop that runs one protocol from start to end, and its policy when a device or a server does not answer.
#include <algorithm>
#include <climits>
#include <cstring>

#include "boot/image.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "common/time/timing.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "net/protocol.h"

namespace tarn {

net_loop_state net_state;
u32 net_boot_file_size;
u8 net_ethaddr[ARP_HLEN], net_server_ethaddr[ARP_HLEN];
const u8 net_bcast_ethaddr[ARP_HLEN] = {0xff, 0xff, 0xff, 0xff, 0xff, 0xff}, net_null_ethaddr[ARP_HLEN] = {};
int net_restart_wrap;

namespace {

constexpr ulong kPauseAfterAllDevices = 10'000;
constexpr size_t kAlignment = 64;

// The transmit buffer is the first of the pool; the rest belongs to nobody, since drivers have receive buffers.
constexpr size_t kPacketBuffers = 5;
u8 net_pkt_buf[kAlignment + kPacketBuffers * kPacketBufferSize];

int net_try_count;
bool net_restarted, net_dev_exists, retries_used_up;

void net_init_loop() {
  if (const u8 *address = eth_get_ethaddr()) memcpy(net_ethaddr, address, ARP_HLEN);
}

int attempts_allowed() {
  const char *retry = env_get("netretry");
  if (!retry || !strcmp(retry, "no")) return 0;
  if (!strcmp(retry, "once")) return 1;
  if (!strcmp(retry, "yes")) return INT_MAX;
  return int(std::min<ulong>(simple_strtoul(retry, nullptr, 0), INT_MAX));
}

void start_again_timeout_handler() { net_state = NETLOOP_RESTART; }

void give_up() {
  net_state = NETLOOP_FAIL;
  retries_used_up = true;
}

enum class Prerequisites { kMet, kMissing, kRestarting };

Prerequisites net_check_prereq(proto_t protocol) {
  if (protocol == TFTPGET && !net_server_ip.s_addr && !is_serverip_in_cmd()) {
    puts("*** ERROR: `serverip' not set\n");
    return Prerequisites::kMissing;
  }
  if (protocol == PING && !net_ping_ip.s_addr) {
    puts("*** ERROR: ping address not given\n");
    return Prerequisites::kMissing;
  }
  if ((protocol == TFTPGET || protocol == PING) && !net_ip.s_addr) {
    puts("*** ERROR: `ipaddr' not set\n");
    return Prerequisites::kMissing;
  }
  if (!is_zero_ethaddr(net_ethaddr)) return Prerequisites::kMet;
  int device = eth_get_dev_index();
  if (device < 0) {
    puts("*** ERROR: No ethernet found.\n");
    return Prerequisites::kMissing;
  }
  if (device) printf("*** ERROR: `eth%daddr' not set\n", device);
  else puts("*** ERROR: `ethaddr' not set\n");
  net_start_again();
  return Prerequisites::kRestarting;
}

void start(proto_t protocol) {
  net_dev_exists = true;
  net_boot_file_size = 0;
  switch (protocol) {
    case DHCP:
    case BOOTP:
      bootp_reset();
      net_ip = {};
      return bootp_request();
    case TFTPGET: return tftp_start(TFTPGET);
    case PING: return ping_start();
    default: return give_up();
  }
}

int finish() {
  net_clear_handlers();
  if (net_boot_file_size) {
    printf("Bytes transferred = %u (%x hex)\n", net_boot_file_size, net_boot_file_size);
    env_set_hex("filesize", net_boot_file_size);
    env_set_hex("fileaddr", image_load_addr);
  }
  eth_halt();
  return int(std::min<u32>(net_boot_file_size, INT_MAX));  // what is larger is no failure
}

int abort_loop() {
  arp_cancel();
  net_clear_handlers();
  eth_halt();
  puts("\nAbort\n");
  return -EINTR;
}

// Until the protocol has ended or begins again.
int run_protocol() {
  for (;;) {
    if (arp_timeout_check()) net_restart_timer();
    eth_rx();
    if (ctrlc()) return abort_loop();  // also serves the watchdog
    net_check_timer();
    if (net_state == NETLOOP_FAIL && !retries_used_up) net_start_again();
    switch (net_state) {
      case NETLOOP_CONTINUE: break;
      case NETLOOP_RESTART: return 0;
      case NETLOOP_SUCCESS: return finish();
      case NETLOOP_FAIL:
        net_clear_handlers();
        arp_cancel();
        return -ENONET;
    }
  }
}

}  // namespace

void net_init() {
  if (!net_tx_packet) {
    ulong start = reinterpret_cast<ulong>(net_pkt_buf);
    net_tx_packet = net_pkt_buf + (-start & (kAlignment - 1));
    arp_init();
    net_clear_handlers();
  }
  net_init_loop();
}

int net_loop(proto_t protocol) {
  ScopeExit restore{[outer = net_state, address = net_ip] {
    net_state = outer;
    if (!net_ip.s_addr) net_ip = address;  // a DHCP server that is silent takes away no address
  }};
  if (protocol != PING) net_ping_ip = {};
  net_try_count = 1;
  net_restarted = net_dev_exists = retries_used_up = false;
  bootstage_mark_name(BOOTSTAGE_ID_ETH_START, "eth_start");
  net_init();
  eth_halt();
  eth_set_current();
  if (int error = eth_init(); error < 0) {
    eth_halt();
    return error;
  }
  net_restart_wrap = 0;
  for (;;) {
    net_state = NETLOOP_CONTINUE;
    arp_cancel();  // what an earlier transfer or attempt has left
    net_clear_handlers();
    net_init_loop();
    switch (net_check_prereq(protocol)) {
      case Prerequisites::kMet: start(protocol); break;
      case Prerequisites::kMissing: eth_halt(); return -ENODEV;
      case Prerequisites::kRestarting: break;
    }
    int result = run_protocol();
    if (net_state != NETLOOP_RESTART || result) return result;
    net_restarted = true;
  }
}

int net_start_again() {
  arp_cancel();
  if (int allowed = attempts_allowed(); net_try_count > allowed) {
    eth_halt();
    give_up();
    return -ETIMEDOUT;
  }
  if (net_try_count < INT_MAX) net_try_count++;
  eth_halt();
  eth_try_another(!net_restarted);
  int result = eth_init();
  if (result == -EINTR) {  // the user does not want to wait for the link
    give_up();
    return result;
  }
  if (!net_restart_wrap) {
    net_state = NETLOOP_RESTART;
    return result;
  }
  net_restart_wrap = 0;
  if (!net_dev_exists) {
    give_up();
    return result;
  }
  net_set_timeout_handler(kPauseAfterAllDevices, start_again_timeout_handler);
  net_set_udp_handler(nullptr);
  net_state = NETLOOP_CONTINUE;
  return result;
}

void net_auto_load() {
  if (env_get_yesno("autoload") == 0) {
    net_state = NETLOOP_SUCCESS;
    return;
  }
  switch (net_check_prereq(TFTPGET)) {
    case Prerequisites::kMet: return tftp_start(TFTPGET);
    case Prerequisites::kMissing:
      puts("Cannot autoload with TFTPGET\n");
      net_state = NETLOOP_FAIL;
      return;
    case Prerequisites::kRestarting: return;
  }
}

}  // namespace tarn
