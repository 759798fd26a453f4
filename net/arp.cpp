// Finds the Ethernet address behind an IPv4 address, and tells ours to others.
#include <cstring>
#include <utility>

#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "net/protocol.h"

namespace tarn {

u8 *arp_tx_packet;

namespace {

constexpr ulong kTimeout = 5000;
constexpr int kMostRequests = 4;
constexpr size_t kAlignment = 64;

u8 arp_tx_packet_buf[kPacketBufferSize + kAlignment];

in_addr net_arp_wait_packet_ip;  // whose address is wanted; 0: nobody's
in_addr net_arp_wait_reply_ip;   // who is asked for it: itself, or the gateway
u8 *arp_wait_packet_ethaddr;     // where the answer goes, too
int arp_wait_tx_packet_size, arp_wait_try;
ulong arp_wait_timer_start;

void answer(ethernet_hdr *et, arp_hdr *arp) {
  int header = net_update_ether(et, et->et_src, PROT_ARP);
  arp->ar_op = ARPOP_REPLY;
  memcpy(arp->target_mac, arp->sender_mac, ARP_HLEN);
  arp->target_ip = arp->sender_ip;
  memcpy(arp->sender_mac, net_ethaddr, ARP_HLEN);
  arp->sender_ip = net_ip;
  int size = header + int(sizeof *arp);
  u8 *packet = net_get_async_tx_pkt_buf();
  memcpy(packet, et, size_t(size));
  eth_send(packet, size);
}

void send_waiting_frame(const arp_hdr *arp) {
  memcpy(reinterpret_cast<ethernet_hdr *>(net_tx_packet)->et_dest, arp->sender_mac, ARP_HLEN);
  arp_cancel();
  eth_send(net_tx_packet, arp_wait_tx_packet_size);
}

}  // namespace

void arp_init() {
  arp_cancel();
  ulong start = reinterpret_cast<ulong>(arp_tx_packet_buf);
  arp_tx_packet = arp_tx_packet_buf + (-start & (kAlignment - 1));
}

bool arp_is_waiting() { return net_arp_wait_packet_ip.s_addr != 0; }

void arp_cancel() {
  net_arp_wait_packet_ip = net_arp_wait_reply_ip = {};
  arp_wait_packet_ethaddr = nullptr;
}

void arp_send_later(in_addr dest, u8 *ether, int frame_size) {
  net_arp_wait_packet_ip = dest;
  arp_wait_packet_ethaddr = ether;
  arp_wait_tx_packet_size = frame_size;
  arp_wait_try = 1;
  arp_wait_timer_start = get_timer(0);
  arp_request();
}

void arp_request() {
  net_arp_wait_reply_ip = net_arp_wait_packet_ip;
  if ((net_ip.s_addr ^ net_arp_wait_packet_ip.s_addr) & net_netmask.s_addr) {
    if (net_gateway.s_addr) net_arp_wait_reply_ip = net_gateway;
    else puts("## Warning: gatewayip needed but not set\n");
  }
  arp_raw_request(net_ip, net_null_ethaddr, net_arp_wait_reply_ip);
}

void arp_raw_request(in_addr source_ip, const u8 *target_ethaddr, in_addr target_ip) {
  int header = net_set_ether(arp_tx_packet, net_bcast_ethaddr, PROT_ARP);
  auto *arp = reinterpret_cast<arp_hdr *>(arp_tx_packet + header);
  *arp = {
      .ar_hrd = ARP_ETHER,
      .ar_pro = PROT_IP,
      .ar_hln = ARP_HLEN,
      .ar_pln = sizeof(in_addr),
      .ar_op = ARPOP_REQUEST,
      .sender_ip = source_ip,
      .target_ip = target_ip,
  };
  memcpy(arp->sender_mac, net_ethaddr, ARP_HLEN);
  memcpy(arp->target_mac, target_ethaddr, ARP_HLEN);
  eth_send(arp_tx_packet, header + int(sizeof *arp));
}

int arp_timeout_check() {
  if (!arp_is_waiting()) return 0;
  if (get_timer(arp_wait_timer_start) <= kTimeout) return 1;
  if (++arp_wait_try > kMostRequests) {
    puts("\nARP Retry count exceeded; starting again\n");
    arp_wait_try = 0;
    net_state = NETLOOP_FAIL;
  } else {
    arp_wait_timer_start = get_timer(0);
    arp_request();
  }
  return 1;
}

void arp_receive(ethernet_hdr *et, u8 *packet, int len) {
  auto *arp = reinterpret_cast<arp_hdr *>(packet);
  if (len < int(sizeof *arp)) {
    printf("bad length %d < %d\n", len, int(sizeof *arp));
    return;
  }
  if (arp->ar_hrd != ARP_ETHER || arp->ar_pro != PROT_IP || arp->ar_hln != ARP_HLEN || arp->ar_pln != sizeof(in_addr) ||
      !net_ip.s_addr || arp->target_ip.s_addr != net_ip.s_addr)
    return;
  if (arp->ar_op == ARPOP_REQUEST) return answer(et, arp);
  if (arp->ar_op != ARPOP_REPLY || !arp_is_waiting() || arp->sender_ip.s_addr != net_arp_wait_reply_ip.s_addr) return;
  if (arp_wait_packet_ethaddr) memcpy(arp_wait_packet_ethaddr, arp->sender_mac, ARP_HLEN);
  net_handle_arp_reply(packet, arp->sender_ip, unsigned(len));
  send_waiting_frame(arp);
}

}  // namespace tarn
