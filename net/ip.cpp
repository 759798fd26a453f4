// Ethernet, IPv4 and UDP: builds the headers of frames to send, and checks received ones. Malformed frames, and those
// for other hosts, are dropped silently.
#include <cstring>

#include "common/hash/checksum.h"
#include "common/text/format.h"
#include "lib/error_codes.h"
#include "net/eth_current.h"
#include "net/protocol.h"

namespace tarn {

alignas(64) u8 net_tx_packet[kPacketBufferSize];
void (*push_packet)(void *packet, int length);

namespace {

constexpr in_addr kBroadcast{0xffffffff};
constexpr u8 kVersion4WithoutOptions = 0x45;
constexpr u16 kDontFragment = 0x4000, kFragment = 0x3fff;  // the "more fragments" flag and the offset

u16 net_ip_id;

u16 vlan_id(be16 vlan) { return vlan & VLAN_IDMASK; }
bool has_vlan() { return vlan_id(net_our_vlan) != VLAN_NONE; }

}  // namespace

// ---------------------------------------------------------------------------------------------------- sending

int net_eth_hdr_size() { return has_vlan() ? sizeof(vlan_ethernet_hdr) : sizeof(ethernet_hdr); }

int net_set_ether(u8 *xet, const u8 *dest_ethaddr, uint prot) {
  auto *header = reinterpret_cast<vlan_ethernet_hdr *>(xet);
  memcpy(header->vet_dest, dest_ethaddr, ARP_HLEN);
  memcpy(header->vet_src, net_ethaddr, ARP_HLEN);
  if (!has_vlan()) {
    header->vet_vlan_type = u16(prot);
    return sizeof(ethernet_hdr);
  }
  header->vet_vlan_type = PROT_VLAN;
  header->vet_tag = vlan_id(net_our_vlan);
  header->vet_type = u16(prot);
  return sizeof(vlan_ethernet_hdr);
}

int net_update_ether(ethernet_hdr *et, const u8 *addr, uint prot) {
  memcpy(et->et_dest, addr, ARP_HLEN);
  memcpy(et->et_src, net_ethaddr, ARP_HLEN);
  if (et->et_protlen == PROT_VLAN) {
    reinterpret_cast<vlan_ethernet_hdr *>(et)->vet_type = u16(prot);
    return sizeof(vlan_ethernet_hdr);
  }
  if (et->et_protlen >= kSmallestType) {
    et->et_protlen = u16(prot);
    return sizeof(ethernet_hdr);
  }
  reinterpret_cast<e802_hdr *>(et)->et_prot = u16(prot);
  return sizeof(e802_hdr);
}

void net_set_ip_header(u8 *pkt, in_addr dest, in_addr source, u16 pkt_len, u8 proto) {
  auto *ip = reinterpret_cast<ip_hdr *>(pkt);
  *ip = {
      .ip_hl_v = kVersion4WithoutOptions,
      .ip_len = pkt_len,
      .ip_id = net_ip_id++,
      .ip_off = kDontFragment,
      .ip_ttl = 255,
      .ip_p = proto,
      .ip_src = source,
      .ip_dst = dest,
  };
  ip->ip_sum = compute_ip_checksum(ip, sizeof *ip);
}

void net_set_udp_header(u8 *pkt, in_addr dest, int dport, int sport, int len) {
  if (len & 1) pkt[sizeof(ip_udp_hdr) + size_t(len)] = 0;
  net_set_ip_header(pkt, dest, net_ip, u16(sizeof(ip_udp_hdr) + size_t(len)), IPPROTO_UDP);
  auto *udp = reinterpret_cast<ip_udp_hdr *>(pkt);
  udp->udp_src = u16(sport);
  udp->udp_dst = u16(dport);
  udp->udp_len = u16(len + 8);
  udp->udp_xsum = 0;  // not computed
}

int net_send_udp_packet(u8 *ether, in_addr dest, int dport, int sport, int payload_len) {
  return net_send_ip_packet(ether, dest, dport, sport, payload_len, IPPROTO_UDP);
}

int net_send_ip_packet(u8 *ether, in_addr dest, int dport, int sport, int payload_len, int proto) {
  const u8 *receiver = ether;
  if (!dest.s_addr || dest.s_addr == kBroadcast.s_addr) {
    dest = kBroadcast;
    receiver = net_bcast_ethaddr;
  }
  if (proto != IPPROTO_UDP) return -EINVAL;
  int header = net_set_ether(net_tx_packet, receiver, PROT_IP);
  net_set_udp_header(net_tx_packet + header, dest, dport, sport, payload_len);
  int size = header + int(sizeof(ip_udp_hdr)) + payload_len;
  if (!is_zero_ethaddr(receiver)) {
    net_send_frame(net_tx_packet, size);
    return 0;
  }
  arp_send_later(dest, ether, size);
  return 1;
}

u8 *net_get_async_tx_pkt_buf() { return arp_is_waiting() ? arp_tx_packet : net_tx_packet; }

// ---------------------------------------------------------------------------------------------------- receiving

namespace {

struct Payload {
  u16 type;
  u16 vlan;
  size_t offset;
};

// Returns false if the frame is shorter than its header, or belongs to a VLAN although none is configured.
bool find_payload(ByteView frame, Payload &payload) {
  u16 type = reinterpret_cast<const ethernet_hdr *>(frame.data())->et_protlen;
  if (type < kSmallestType) {
    if (frame.size() < sizeof(e802_hdr)) return false;
    payload = {reinterpret_cast<const e802_hdr *>(frame.data())->et_prot, VLAN_NONE, sizeof(e802_hdr)};
  } else if (type == PROT_VLAN) {
    if (frame.size() < sizeof(vlan_ethernet_hdr) || !has_vlan()) return false;
    auto *header = reinterpret_cast<const vlan_ethernet_hdr *>(frame.data());
    payload = {header->vet_type, vlan_id(header->vet_tag), sizeof(vlan_ethernet_hdr)};
  } else {
    payload = {type, VLAN_NONE, sizeof(ethernet_hdr)};
  }
  return true;
}

bool is_of_our_vlan(u16 vlan) {
  if (!has_vlan()) return true;
  return (vlan == VLAN_NONE ? vlan_id(net_native_vlan) : vlan) == vlan_id(net_our_vlan);
}

bool is_for_us(const ip_hdr &ip, size_t len) {
  if (len < sizeof ip || ip.ip_len > len || ip.ip_len < sizeof ip || ip.ip_hl_v != kVersion4WithoutOptions ||
      !ip_checksum_ok(&ip, sizeof ip) || ip.ip_off & kFragment)
    return false;
  return !net_ip.s_addr || ip.ip_dst.s_addr == net_ip.s_addr || ip.ip_dst.s_addr == kBroadcast.s_addr;
}

void receive_icmp(ethernet_hdr *frame, ip_hdr *ip) {
  if (ip->ip_len < sizeof *ip + sizeof(icmp_hdr)) return;
  auto *icmp = reinterpret_cast<const icmp_hdr *>(ip + 1);
  if (icmp->type != ICMP_REDIRECT) return ping_receive(frame, bytes_at(ip, ip->ip_len));
  if (icmp->code == ICMP_REDIR_HOST) printf(" ICMP Host Redirect to %pI4 ", &icmp->un.gateway);
}

void receive_udp(ip_hdr *ip) {
  if (ip->ip_len < sizeof(ip_udp_hdr)) return;
  auto *udp = static_cast<ip_udp_hdr *>(ip);
  if (udp->udp_len < 8 || udp->udp_len > ip->ip_len - sizeof(ip_hdr)) return;
  const NetProtocol *protocol = conversation().protocol;
  if (protocol) protocol->receive({bytes_at(udp + 1, udp->udp_len - 8u), udp->udp_dst, ip->ip_src, udp->udp_src});
}

}  // namespace

void net_process_received_packet(u8 *in_packet, int len) {
  if (len < int(sizeof(ethernet_hdr))) return;
  if (push_packet) return push_packet(in_packet, len);
  ByteSpan bytes = bytes_at(in_packet, size_t(len));
  conversation().frame = bytes;
  Payload payload;
  if (!find_payload(bytes, payload) || !is_of_our_vlan(payload.vlan)) return;
  auto *frame = reinterpret_cast<ethernet_hdr *>(in_packet);
  ByteSpan packet = bytes.subspan(payload.offset);
  if (payload.type == PROT_ARP) return arp_receive(frame, packet);
  auto *ip = reinterpret_cast<ip_hdr *>(packet.data());
  if (payload.type != PROT_IP || !is_for_us(*ip, packet.size())) return;
  if (ip->ip_p == IPPROTO_ICMP) receive_icmp(frame, ip);
  else if (ip->ip_p == IPPROTO_UDP) receive_udp(ip);
}

}  // namespace tarn
