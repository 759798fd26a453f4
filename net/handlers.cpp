// What the running protocol has hooked into the loop: a handler for datagrams, one for ARP replies, and one timer.
#include "common/time/timing.h"
#include "net/protocol.h"

namespace tarn {
namespace {

void dummy_handler(u8 *, unsigned, in_addr, unsigned, unsigned) {}

rxhand_f *udp_packet_handler = dummy_handler, *arp_packet_handler = dummy_handler;
thand_f *time_handler;
ulong time_start, time_delta;

}  // namespace

void net_set_udp_handler(rxhand_f *f) { udp_packet_handler = f ? f : dummy_handler; }
rxhand_f *net_get_arp_handler() { return arp_packet_handler; }

void net_set_timeout_handler(ulong iv, thand_f *f) {
  time_handler = iv ? f : nullptr;
  time_start = get_timer(0);
  time_delta = iv;
}

void net_restart_timer() { time_start = get_timer(0); }

void net_clear_handlers() {
  udp_packet_handler = arp_packet_handler = dummy_handler;
  time_handler = nullptr;
}

void net_handle_udp(u8 *payload, unsigned dport, in_addr sip, unsigned sport, unsigned length) {
  udp_packet_handler(payload, dport, sip, sport, length);
}

void net_handle_arp_reply(u8 *packet, in_addr sip, unsigned length) { arp_packet_handler(packet, 0, sip, 0, length); }

void net_check_timer() {
  if (!time_handler || get_timer(time_start) <= time_delta) return;
  thand_f *handler = time_handler;
  time_handler = nullptr;  // it may arm the timer again
  handler();
}

}  // namespace tarn
