// ARP: finds the Ethernet address for an IPv4 address, and answers such requests from other hosts.
#include <cstring>
#include <utility>

#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "net/eth_current.h"
#include "net/protocol.h"

namespace tarn {

alignas(64) u8 arp_tx_packet[kPacketBufferSize];

namespace {

constexpr ulong kTimeout = 5000;
constexpr int kMostRequests = 4;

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
  net_send_frame(packet, size);
}

void send_waiting_frame(const arp_hdr *arp) {
  memcpy(reinterpret_cast<ethernet_hdr *>(net_tx_packet)->et_dest, arp->sender_mac, ARP_HLEN);
  int size = std::exchange(conversation().arp, {}).frame_size;
  net_send_frame(net_tx_packet, size);
}

}  // namespace

bool arp_is_waiting() { return conversation().arp.wanted.s_addr != 0; }

void arp_send_later(in_addr dest, u8 *ether, int frame_size) {
  conversation().arp = {.wanted = dest, .answer = ether, .frame_size = frame_size, .tries = 1, .start = get_timer(0)};
  arp_request();
}

void arp_request() {
  ArpQuery &query = conversation().arp;
  query.asked = query.wanted;
  if ((net_ip.s_addr ^ query.wanted.s_addr) & net_netmask.s_addr) {
    if (net_gateway.s_addr) query.asked = net_gateway;
    else puts("## Warning: gatewayip needed but not set\n");
  }
  arp_raw_request(net_ip, net_null_ethaddr, query.asked);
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
  net_send_frame(arp_tx_packet, header + int(sizeof *arp));
}

int arp_timeout_check() {
  ArpQuery &query = conversation().arp;
  if (!arp_is_waiting()) return 0;
  if (get_timer(query.start) <= kTimeout) return 1;
  if (++query.tries > kMostRequests) {
    puts("\nARP Retry count exceeded; starting again\n");
    query.tries = 0;
    conversation().state = NETLOOP_FAIL;
  } else {
    query.start = get_timer(0);
    arp_request();
  }
  return 1;
}

void arp_receive(ethernet_hdr *et, ByteSpan packet) {
  auto *arp = reinterpret_cast<arp_hdr *>(packet.data());
  if (packet.size() < sizeof *arp) {
    printf("bad length %d < %d\n", int(packet.size()), int(sizeof *arp));
    return;
  }
  if (arp->ar_hrd != ARP_ETHER || arp->ar_pro != PROT_IP || arp->ar_hln != ARP_HLEN || arp->ar_pln != sizeof(in_addr) ||
      !net_ip.s_addr || arp->target_ip.s_addr != net_ip.s_addr)
    return;
  if (arp->ar_op == ARPOP_REQUEST) return answer(et, arp);
  const ArpQuery &query = conversation().arp;
  if (arp->ar_op != ARPOP_REPLY || !arp_is_waiting() || arp->sender_ip.s_addr != query.asked.s_addr) return;
  if (query.answer) memcpy(query.answer, arp->sender_mac, ARP_HLEN);
  send_waiting_frame(arp);
}

}  // namespace tarn
