// The formats of packets, from the Ethernet header up to UDP and ICMP.
#pragma once

#include "common/text/net_address.h"
#include "lib/bytes.h"

namespace tarn {

constexpr u16 PROT_IP = 0x0800, PROT_ARP = 0x0806, PROT_VLAN = 0x8100;
constexpr u8 IPPROTO_ICMP = 1, IPPROTO_UDP = 17;

struct ethernet_hdr {
  u8 et_dest[ARP_HLEN], et_src[ARP_HLEN];
  be16 et_protlen;
};
static_assert(sizeof(ethernet_hdr) == 14);

struct vlan_ethernet_hdr {
  u8 vet_dest[ARP_HLEN], vet_src[ARP_HLEN];
  be16 vet_vlan_type, vet_tag, vet_type;
};
static_assert(sizeof(vlan_ethernet_hdr) == 18);

// Frames can have a length in place of the type, which is in the SNAP header instead. Values below kSmallestType are
// lengths.
constexpr u16 kSmallestType = 1514;
struct e802_hdr {
  u8 et_dest[ARP_HLEN], et_src[ARP_HLEN];
  be16 et_protlen;
  u8 et_dsap, et_ssap, et_ctl, et_snap1, et_snap2, et_snap3;
  be16 et_prot;
};
static_assert(sizeof(e802_hdr) == 22);

// Checksums are little-endian, because compute_ip_checksum() adds little-endian words. This gives the right bytes in
// memory.
struct ip_hdr {
  u8 ip_hl_v, ip_tos;
  be16 ip_len, ip_id, ip_off;
  u8 ip_ttl, ip_p;
  le16 ip_sum;
  in_addr ip_src, ip_dst;
};
static_assert(sizeof(ip_hdr) == 20);

struct ip_udp_hdr : ip_hdr {
  be16 udp_src, udp_dst, udp_len, udp_xsum;
};
static_assert(sizeof(ip_udp_hdr) == 28);

constexpr u16 ARP_ETHER = 1, ARPOP_REQUEST = 1, ARPOP_REPLY = 2;
struct arp_hdr {
  be16 ar_hrd, ar_pro;
  u8 ar_hln, ar_pln;
  be16 ar_op;
  u8 sender_mac[ARP_HLEN];
  in_addr sender_ip;
  u8 target_mac[ARP_HLEN];
  in_addr target_ip;
};
static_assert(sizeof(arp_hdr) == 28);

constexpr u8 ICMP_ECHO_REPLY = 0, ICMP_REDIRECT = 5, ICMP_ECHO_REQUEST = 8, ICMP_REDIR_HOST = 1;
struct icmp_hdr {
  u8 type, code;
  le16 checksum;
  union {
    struct {
      be16 id, sequence;
    } echo;
    in_addr gateway;
  } un;
};
static_assert(sizeof(icmp_hdr) == 8);

}  // namespace tarn
