// What the protocols share: one transmit buffer, one timer, one handler for datagrams, and the way a protocol ends.
#pragma once

#include "net/net.h"
#include "net/packets.h"

namespace tarn {

constexpr int kPacketBufferSize = 1536;

extern net_loop_state net_state;  // a protocol ends the loop by changing it

// Frames are built in the transmit buffer; the payload of a datagram stands behind net_eth_hdr_size() + 28 bytes.
extern u8 *net_tx_packet;
extern u8 *net_rx_packet;  // the frame being processed
extern int net_rx_packet_len;
extern u8 net_server_ethaddr[ARP_HLEN];
extern be16 net_our_vlan, net_native_vlan;  // VLAN_NONE: none

constexpr u16 VLAN_NONE = 0xfff, VLAN_IDMASK = 0xfff;

using rxhand_f = void(u8 *payload, unsigned dport, in_addr sip, unsigned sport, unsigned length);
using thand_f = void();

void net_set_udp_handler(rxhand_f *f);
rxhand_f *net_get_arp_handler();
// One timer: calls `f` once after `iv` milliseconds; 0 disarms it.
void net_set_timeout_handler(ulong iv, thand_f *f);
void net_clear_handlers();
void net_restart_timer();  // the time that has passed does not count
void net_handle_udp(u8 *payload, unsigned dport, in_addr sip, unsigned sport, unsigned length);
void net_handle_arp_reply(u8 *packet, in_addr sip, unsigned length);
void net_check_timer();

// Begins again on another device, or after a pause, as far as "netretry" allows; otherwise the loop fails.
int net_start_again();
extern int net_restart_wrap;  // the devices were all tried
// After DHCP: loads the boot file, unless "autoload" forbids it.
void net_auto_load();
// How much of a text from the network may be shown: up to its end, or to a control character, which terminals obey.
size_t net_text_length(ByteView text);
int net_parse_bootfile(in_addr *ipaddr, char *filename, int max_len);
int is_serverip_in_cmd();  // whether the file name begins with the server's address
u16 string_to_vlan(const char *s);

// Headers. Each function returns or assumes the size of the Ethernet header, which a VLAN makes longer.
int net_eth_hdr_size();
int net_set_ether(u8 *xet, const u8 *dest_ethaddr, uint prot);
int net_update_ether(ethernet_hdr *et, const u8 *addr, uint prot);  // turns a received frame into the reply
void net_set_ip_header(u8 *pkt, in_addr dest, in_addr source, u16 pkt_len, u8 proto);
void net_set_udp_header(u8 *pkt, in_addr dest, int dport, int sport, int len);

// `ether` is the receiver's address; all zero, it is found by ARP and written there, so it must outlive the call.
// 0: sent. 1: waits for ARP.
int net_send_udp_packet(u8 *ether, in_addr dest, int dport, int sport, int payload_len);
int net_send_ip_packet(u8 *ether, in_addr dest, int dport, int sport, int payload_len, int proto);
// For a frame that is sent from inside a handler.
u8 *net_get_async_tx_pkt_buf();

void arp_init();
void arp_request();
void arp_raw_request(in_addr source_ip, const u8 *target_ethaddr, in_addr target_ip);
int arp_timeout_check();  // 1 while a resolution is pending
void arp_receive(ethernet_hdr *et, u8 *packet, int len);
bool arp_is_waiting();
void arp_cancel();
// Sends the frame in the transmit buffer as soon as the way to `dest` is known.
void arp_send_later(in_addr dest, u8 *ether, int frame_size);
extern u8 *arp_tx_packet;

void ping_start();
void ping_receive(ethernet_hdr *et, ip_hdr *ip, int len);
void ping_timeout_handler();

void bootp_reset();
void bootp_request();
inline void dhcp_request() { bootp_request(); }
void tftp_start(proto_t protocol);

}  // namespace tarn
