// The loop that runs one protocol from start to end, and decides what happens if a device or a server doesn't respond.
#include <algorithm>
#include <climits>
#include <cstring>

#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "common/time/timing.h"
#include "env/env.h"
#include "env/load_address.h"
#include "lib/error_codes.h"
#include "net/eth_current.h"
#include "net/protocol.h"

namespace tarn {

u32 net_boot_file_size;
u8 net_ethaddr[ARP_HLEN];
const u8 net_bcast_ethaddr[ARP_HLEN] = {0xff, 0xff, 0xff, 0xff, 0xff, 0xff}, net_null_ethaddr[ARP_HLEN] = {};

namespace {

constexpr ulong kPauseAfterAllDevices = 10'000;

constinit Conversation idle{};
Conversation *current;  // null: the idle one

const NetProtocol *find(proto_t id) {
  auto protocols = net_protocol_entries();
  auto found = std::ranges::find(protocols, id, &NetProtocol::id);
  return found == protocols.end() ? nullptr : &*found;
}

int attempts_allowed() {
  const char *retry = env_get("netretry");
  if (conversation().request.only_try || !retry || !strcmp(retry, "no")) return 0;
  if (!strcmp(retry, "once")) return 1;
  if (!strcmp(retry, "yes")) return INT_MAX;
  return int(std::min<ulong>(simple_strtoul(retry, nullptr, 0), INT_MAX));
}

void give_up() {
  conversation().state = NETLOOP_FAIL;
  conversation().given_up = true;
}

enum class Prerequisites { kMet, kMissing, kRestarting };

Prerequisites net_check_prereq(const NetProtocol &protocol) {
  const char *missing = protocol.missing();
  if (!missing && protocol.needs_address && !net_ip.s_addr) missing = "`ipaddr' not set";
  if (missing) {
    printf("*** ERROR: %s\n", missing);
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

void start(const NetProtocol &protocol) {
  conversation().protocol = &protocol;
  protocol.start();
}

int finish() {
  if (net_boot_file_size) {
    printf("Bytes transferred = %u (%x hex)\n", net_boot_file_size, net_boot_file_size);
    env_set_hex("filesize", net_boot_file_size);
    env_set_hex("fileaddr", image_load_addr);
  }
  eth_halt();
  return int(std::min<u32>(net_boot_file_size, INT_MAX));  // a larger size must not look like an error
}

int abort_loop() {
  eth_halt();
  puts("\nAbort\n");
  return -EINTR;
}

void check_timer(Conversation &own) {
  if (!own.timer_length || get_timer(own.timer_start) <= own.timer_length) return;
  own.timer_length = 0;  // the protocol may arm it again
  if (own.protocol) own.protocol->time_out();
  else own.state = NETLOOP_RESTART;
}

// Returns net_loop()'s result when the protocol has ended. If it has to be restarted, returns 0 and leaves the state at
// NETLOOP_RESTART.
int run_protocol(Conversation &own) {
  for (;;) {
    if (arp_timeout_check()) own.timer_start = get_timer(0);  // the time spent waiting for ARP doesn't count
    (void)eth_rx();                                           // after errors, the protocol times out
    if (ctrlc()) return abort_loop();                         // also services the watchdog
    check_timer(own);
    if (own.state == NETLOOP_FAIL && !own.given_up) net_start_again();
    switch (own.state) {
      case NETLOOP_CONTINUE: break;
      case NETLOOP_RESTART: return 0;
      case NETLOOP_SUCCESS: return finish();
      case NETLOOP_FAIL: return own.refused ? -ENOENT : -ENONET;
    }
  }
}

// Runs the protocol once, without any state from an earlier attempt.
int attempt(Conversation &own, const NetProtocol &protocol) {
  own.state = NETLOOP_CONTINUE;
  own.protocol = nullptr;
  own.timer_length = 0;
  own.arp = {};
  net_init();
  switch (net_check_prereq(protocol)) {
    case Prerequisites::kMet:
      own.started = true;
      net_boot_file_size = 0;
      start(protocol);
      break;
    case Prerequisites::kMissing: eth_halt(); return -ENODEV;
    case Prerequisites::kRestarting: break;
  }
  return run_protocol(own);
}

}  // namespace

Conversation &conversation() { return current ? *current : idle; }

void net_init() {
  if (const u8 *address = eth_get_ethaddr()) memcpy(net_ethaddr, address, ARP_HLEN);
}

int net_loop(const NetRequest &request) {
  const NetProtocol *protocol = find(request.protocol);
  if (!protocol) return -ENONET;
  Conversation own{.request = request};
  ScopeExit restore{[outer = std::exchange(current, &own), address = net_ip] {
    current = outer;
    if (outer) (void)eth_init();           // if this fails, the outer protocol times out
    if (!net_ip.s_addr) net_ip = address;  // without a reply to DHCP, the old address stays
  }};
  if (request.protocol != PING) net_ping_ip = {};
  bootstage_mark_name(BOOTSTAGE_ID_ETH_START, "eth_start");
  eth_halt();
  eth_set_current();
  if (int error = eth_init(); error < 0) {
    eth_halt();
    return error;
  }
  own.all_tried = false;
  for (;;) {
    int result = attempt(own, *protocol);
    if (own.state != NETLOOP_RESTART || result) return result;
    own.restarted = true;
  }
}

void net_set_timeout(ulong milliseconds) {
  conversation().timer_start = get_timer(0);
  conversation().timer_length = milliseconds;
}

void net_start_again() {
  Conversation &own = conversation();
  own.arp = {};
  if (own.attempts > attempts_allowed()) {
    eth_halt();
    return give_up();
  }
  if (own.attempts < INT_MAX) own.attempts++;
  eth_halt();
  eth_try_another(!own.restarted);
  if (eth_init() == -EINTR) return give_up();  // the user doesn't want to wait for the link
  if (!own.all_tried) {
    own.state = NETLOOP_RESTART;
    return;
  }
  own.all_tried = false;
  if (!own.started) return give_up();
  own.protocol = nullptr;  // late replies are ignored
  own.state = NETLOOP_CONTINUE;
  net_set_timeout(kPauseAfterAllDevices);
}

bool net_continue_with(proto_t protocol) {
  const NetProtocol *next = find(protocol);
  Prerequisites prerequisites = next ? net_check_prereq(*next) : Prerequisites::kMissing;
  if (prerequisites == Prerequisites::kMet) start(*next);
  return prerequisites != Prerequisites::kMissing;
}

}  // namespace tarn
