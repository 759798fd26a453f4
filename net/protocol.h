// The interface between a protocol and the loop that runs it, the state of the running protocol, and functions that
// build frames.
#pragma once

#include "lib/containers/linker_list.h"
#include "net/eth_current.h"
#include "net/net.h"
#include "net/packets.h"

namespace tarn {

constexpr int kPacketBufferSize = 1536;

// The payload is in the device's receive buffer, and only valid during the call.
struct UdpMessage {
  ByteSpan payload;
  unsigned to_port;
  in_addr from;
  unsigned from_port;
};

// A protocol registers itself: NET_PROTOCOL(ping) = {.id = PING, ...};
struct NetProtocol {
  proto_t id;
  // Returns a message if the user has to set something first, otherwise null. The loop itself checks the board's
  // address.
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
  in_addr wanted;  // 0: no frame is waiting
  in_addr asked;   // `wanted`, or the gateway
  u8 *answer;      // unless null, the Ethernet address is stored there, too
  int frame_size;
  int tries;
  ulong start;
};

struct Conversation {
  NetRequest request;
  const NetProtocol *protocol;      // receives datagrams and time-outs; null during a pause
  net_loop_state state;             // a protocol changes this to end the loop
  ulong timer_start, timer_length;  // in milliseconds; 0: no timer
  ByteSpan frame;                   // the received frame that is being processed
  u8 server_ethaddr[ARP_HLEN];
  ArpQuery arp;

  int attempts = 1;
  bool restarted;
  bool started;    // the protocol was started on at least one device
  bool all_tried;  // all devices were tried: the first that failed is current again
  bool given_up;
  bool refused;  // the server rejected the request for the file
};
// The state of the running protocol. Outside of net_loop(), this is a dummy without a protocol.
Conversation &conversation();

// Sets the only timer: `time_out` is called once after this number of milliseconds. 0 disables it.
void net_set_timeout(ulong milliseconds);
// Continues with another protocol. If something is missing for it, prints a message and returns false.
[[nodiscard]] bool net_continue_with(proto_t protocol);
// Starts again on another device, or after a pause, if "netretry" allows it; otherwise the loop fails.
void net_start_again();
inline void net_fail() {
  eth_halt();
  conversation().state = NETLOOP_FAIL;
}

extern be16 net_our_vlan, net_native_vlan;  // VLAN_NONE: none
constexpr u16 VLAN_NONE = 0xfff, VLAN_IDMASK = 0xfff;

// The length of the part of a network text that can be printed: up to its end or to the first control character,
// because terminals would obey that.
size_t net_text_length(ByteView text);
[[nodiscard]] int net_parse_bootfile(in_addr *ipaddr, char *filename, int max_len);
int is_serverip_in_cmd();  // whether the file name begins with the server's address
u16 string_to_vlan(const char *s);

// Frames are built in the transmit buffer. The payload of a datagram starts at offset net_eth_hdr_size() + 28.
extern u8 net_tx_packet[kPacketBufferSize];

// Functions for headers. The first three return the size of the Ethernet header, which is larger with a VLAN.
int net_eth_hdr_size();
int net_set_ether(u8 *xet, const u8 *dest_ethaddr, uint prot);
int net_update_ether(ethernet_hdr *et, const u8 *addr, uint prot);  // turns a received header into that of the reply
void net_set_ip_header(u8 *pkt, in_addr dest, in_addr source, u16 pkt_len, u8 proto);
void net_set_udp_header(u8 *pkt, in_addr dest, int dport, int sport, int len);

// `ether` is the receiver's Ethernet address. If it is all zero, ARP finds it and stores it there, possibly after the
// call, so the buffer must remain valid. Returns 0 if the packet was sent, 1 if it waits for ARP.
[[nodiscard]] int net_send_udp_packet(u8 *ether, in_addr dest, int dport, int sport, int payload_len);
[[nodiscard]] int net_send_ip_packet(u8 *ether, in_addr dest, int dport, int sport, int payload_len, int proto);
// Errors are ignored: a frame that can't be sent is like one that gets lost on the network, and the protocol repeats
// its request.
inline void net_send_frame(void *frame, int size) { (void)eth_send(frame, size); }
// Returns the buffer for frames that are sent by a receive handler: the transmit buffer may hold a frame that waits for
// ARP.
u8 *net_get_async_tx_pkt_buf();

void arp_request();
void arp_raw_request(in_addr source_ip, const u8 *target_ethaddr, in_addr target_ip);
int arp_timeout_check();  // 1 while a resolution is pending
void arp_receive(ethernet_hdr *et, ByteSpan packet);
bool arp_is_waiting();
// Sends the frame in the transmit buffer as soon as ARP has found the Ethernet address for `dest`.
void arp_send_later(in_addr dest, u8 *ether, int frame_size);
extern u8 arp_tx_packet[kPacketBufferSize];

// `packet` begins with the IPv4 header.
void ping_receive(ethernet_hdr *et, ByteSpan packet);

}  // namespace tarn
