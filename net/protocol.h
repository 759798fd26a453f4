// What a protocol is to the loop that runs it, the conversation that it leads, and how its frames are built.
#pragma once

#include "lib/containers/linker_list.h"
#include "net/eth_current.h"
#include "net/net.h"
#include "net/packets.h"

namespace tarn {

constexpr int kPacketBufferSize = 1536;

// The payload lies in the device's receive buffer, only as long as the protocol looks at it.
struct UdpMessage {
  ByteSpan payload;
  unsigned to_port;
  in_addr from;
  unsigned from_port;
};

// A protocol registers itself: NET_PROTOCOL(ping) = {.id = PING, ...};
struct NetProtocol {
  proto_t id;
  // What the user has to set first, null when nothing is missing. Our own address is asked for by the loop.
  const char *(*missing)() = [] { return static_cast<const char *>(nullptr); };
  bool needs_address = true;
  void (*start)();
  void (*receive)(const UdpMessage &message) = [](const UdpMessage &) {};
  void (*time_out)();
};
LINKER_LIST(NetProtocol, net_protocol)
#define NET_PROTOCOL(entry) LINKER_LIST_ENTRY(::tarn::NetProtocol, net_protocol, entry)

// A frame that waits in the transmit buffer until the receiver's Ethernet address is known.
struct ArpQuery {
  in_addr wanted;  // 0: nothing waits
  in_addr asked;   // the same, or the gateway
  u8 *answer;      // the Ethernet address goes there, too, unless null
  int frame_size;
  int tries;
  ulong start;
};

struct Conversation {
  NetRequest request;
  const NetProtocol *protocol;      // hears datagrams and time-outs; null while the loop pauses
  net_loop_state state;             // a protocol ends the loop by changing it
  ulong timer_start, timer_length;  // in milliseconds; 0: no timer
  ByteSpan frame;                   // being processed
  u8 server_ethaddr[ARP_HLEN];
  ArpQuery arp;

  int attempts = 1;
  bool restarted;
  bool started;    // the protocol, on some device
  bool all_tried;  // the devices, back to the first that failed
  bool given_up;
  bool refused;  // the server has no such file, or not for us
};
// The one that is led now. Outside of net_loop it is one that nobody listens to.
Conversation &conversation();

// One timer: `time_out` is called once after so many milliseconds; 0 disarms it.
void net_set_timeout(ulong milliseconds);
// Hands over to another protocol. False after a message when something is missing for it.
[[nodiscard]] bool net_continue_with(proto_t protocol);
// Begins again on another device, or after a pause, as far as "netretry" allows; otherwise the loop fails.
void net_start_again();
inline void net_fail() {
  eth_halt();
  conversation().state = NETLOOP_FAIL;
}

extern be16 net_our_vlan, net_native_vlan;  // VLAN_NONE: none
constexpr u16 VLAN_NONE = 0xfff, VLAN_IDMASK = 0xfff;

// How much of a text from the network may be shown: up to its end, or to a control character, which terminals obey.
size_t net_text_length(ByteView text);
[[nodiscard]] int net_parse_bootfile(in_addr *ipaddr, char *filename, int max_len);
int is_serverip_in_cmd();  // whether the file name begins with the server's address
u16 string_to_vlan(const char *s);

// Frames are built in the transmit buffer; the payload of a datagram stands behind net_eth_hdr_size() + 28 bytes.
extern u8 net_tx_packet[kPacketBufferSize];

// Headers. Each function returns or assumes the size of the Ethernet header, which a VLAN makes longer.
int net_eth_hdr_size();
int net_set_ether(u8 *xet, const u8 *dest_ethaddr, uint prot);
int net_update_ether(ethernet_hdr *et, const u8 *addr,
                     uint prot);  // turns a received frame into the reply
void net_set_ip_header(u8 *pkt, in_addr dest, in_addr source, u16 pkt_len, u8 proto);
void net_set_udp_header(u8 *pkt, in_addr dest, int dport, int sport, int len);

// `ether` is the receiver's address; all zero, it is found by ARP and written there, so it must outlive the call.
// 0: sent. 1: waits for ARP.
[[nodiscard]] int net_send_udp_packet(u8 *ether, in_addr dest, int dport, int sport, int payload_len);
[[nodiscard]] int net_send_ip_packet(u8 *ether, in_addr dest, int dport, int sport, int payload_len, int proto);
// A frame that can't be sent is as good as lost on its way: whoever waits for an answer asks again.
inline void net_send_frame(void *frame, int size) { (void)eth_send(frame, size); }
// For a frame that is sent from inside a handler.
u8 *net_get_async_tx_pkt_buf();

void arp_request();
void arp_raw_request(in_addr source_ip, const u8 *target_ethaddr, in_addr target_ip);
int arp_timeout_check();  // 1 while a resolution is pending
void arp_receive(ethernet_hdr *et, ByteSpan packet);
bool arp_is_waiting();
// Sends the frame in the transmit buffer as soon as the way to `dest` is known.
void arp_send_later(in_addr dest, u8 *ether, int frame_size);
extern u8 arp_tx_packet[kPacketBufferSize];

// `packet` begins with the IPv4 header.
void ping_receive(ethernet_hdr *et, ByteSpan packet);

}  // namespace tarn
