// ICMP echo: pings a host, and answers the pings of other hosts.
#include <cstring>

#include "common/console/console.h"
#include "common/hash/checksum.h"
#include "common/text/format.h"
#include "net/eth_current.h"
#include "net/protocol.h"

namespace tarn {

in_addr net_ping_ip;

namespace {

constexpr ulong kPatience = 10'000;
u16 ping_seq_number;

void answer(ethernet_hdr *et, ByteSpan packet) {
  auto *ip = reinterpret_cast<ip_hdr *>(packet.data());
  int size = int(reinterpret_cast<u8 *>(ip) - reinterpret_cast<u8 *>(et)) + int(packet.size());
  if (!net_ip.s_addr || size > kPacketBufferSize) return;
  net_update_ether(et, et->et_src, PROT_IP);
  ip->ip_sum = 0;
  ip->ip_off = 0;
  ip->ip_dst = ip->ip_src;
  ip->ip_src = net_ip;
  ip->ip_sum = compute_ip_checksum(ip, sizeof *ip);
  auto *icmp = reinterpret_cast<icmp_hdr *>(ip + 1);
  icmp->type = ICMP_ECHO_REPLY;
  icmp->checksum = 0;
  icmp->checksum = compute_ip_checksum(icmp, uint(packet.size() - sizeof *ip));
  u8 *reply = net_get_async_tx_pkt_buf();
  memcpy(reply, et, size_t(size));
  net_send_frame(reply, size);
}

void ping_start() {
  printf("Using %s device\n", eth_get_name());
  net_set_timeout(kPatience);
  int header = net_set_ether(net_tx_packet, net_null_ethaddr, PROT_IP);
  constexpr u16 kSize = sizeof(ip_hdr) + sizeof(icmp_hdr);
  net_set_ip_header(net_tx_packet + header, net_ping_ip, net_ip, kSize, IPPROTO_ICMP);
  auto *icmp = reinterpret_cast<icmp_hdr *>(net_tx_packet + header + sizeof(ip_hdr));
  *icmp = {.type = ICMP_ECHO_REQUEST, .un = {.echo = {.id = 0, .sequence = ping_seq_number++}}};
  icmp->checksum = compute_ip_checksum(icmp, sizeof *icmp);
  arp_send_later(net_ping_ip, nullptr, header + kSize);
}

}  // namespace

void ping_receive(ethernet_hdr *et, ByteSpan packet) {
  auto *ip = reinterpret_cast<const ip_hdr *>(packet.data());
  u8 type = reinterpret_cast<const icmp_hdr *>(ip + 1)->type;
  if (type == ICMP_ECHO_REQUEST) answer(et, packet);
  else if (type == ICMP_ECHO_REPLY && net_ping_ip.s_addr && ip->ip_src.s_addr == net_ping_ip.s_addr)
    conversation().state = NETLOOP_SUCCESS;
}

NET_PROTOCOL(ping) = {
    .id = PING,
    .missing = [] { return net_ping_ip.s_addr ? nullptr : "ping address not given"; },
    .start = ping_start,
    .time_out = net_fail,
};

}  // namespace tarn
