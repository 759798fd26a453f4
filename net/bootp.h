// The messages of BOOTP and DHCP.
#pragma once

#include "net/protocol.h"

namespace tarn {

constexpr int kBootpServerPort = 67, kBootpClientPort = 68;
constexpr u8 kBootRequest = 1, kBootReply = 2, kHardwareEthernet = 1;
constexpr u8 DHCP_DISCOVER = 1, DHCP_REQUEST = 3, DHCP_ACK = 5;

struct bootp_hdr {
  u8 bp_op, bp_htype, bp_hlen, bp_hops;
  be32 bp_id;
  be16 bp_secs, bp_spare1;
  in_addr bp_ciaddr, bp_yiaddr, bp_siaddr, bp_giaddr;
  u8 bp_chaddr[16];
  char bp_sname[64], bp_file[128];
  u8 bp_vend[312];
};
static_assert(sizeof(bootp_hdr) == 548);
constexpr unsigned kWithoutOptions = offsetof(bootp_hdr, bp_vend);

// The options of a reply that concern the exchange itself. Other settings are stored in the variables of net/net.h.
struct DhcpReply {
  u8 message_type;  // 0 if there is none
  u8 overload;      // bit 0: bp_file holds options, bit 1: bp_sname does
  in_addr server;
};

// `length` is that of the whole message, which may be shorter than bootp_hdr. Returns an empty view if there are no
// options.
ByteView dhcp_options(const bootp_hdr *bp, unsigned length);
u8 dhcp_message_type(ByteView options);
DhcpReply dhcp_packet_process_options(const bootp_hdr *bp, unsigned length);
// Writes the options to `e`, which must be as large as bp_vend, and returns their length.
int dhcp_extended(u8 *e, int message_type, in_addr server_ip, in_addr requested_ip);

}  // namespace tarn
