// The DHCP client: asks for an address by broadcast and accepts the first valid offer. When the server has confirmed
// it, the client ends or continues with the boot file.
#include "net/bootp.h"

#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/events/event.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "common/time/timing.h"
#include "env/env.h"
#include "net/eth_current.h"

namespace tarn {
namespace {

enum dhcp_state_t { SELECTING, REQUESTING, BOUND };

constexpr ulong kFirstInterval = 250, kLongestInterval = 2000, kDefaultPatience = 28'000, kPatienceForAck = 5000;
constexpr size_t kLongestFrame = 1522;

struct Exchange {
  dhcp_state_t state;
  u32 ids[4];  // of the latest discovery messages, the oldest first
  unsigned num_ids;
  int tries;
  ulong start, interval, patience;
  in_addr server;

  void add_id(u32 id) {
    if (num_ids == std::size(ids)) {
      std::shift_left(std::begin(ids), std::end(ids), 1);
      num_ids--;
    }
    ids[num_ids++] = id;
  }
  bool knows(u32 id) const { return std::find(ids, ids + num_ids, id) != ids + num_ids; }
};
constinit Exchange exchange{};

void send(u32 id, int message_type, in_addr server_ip, in_addr requested_ip) {
  memset(net_tx_packet, 0, kLongestFrame);
  int header = net_set_ether(net_tx_packet, net_bcast_ethaddr, PROT_IP);
  u8 *ip = net_tx_packet + header;
  auto *bp = reinterpret_cast<bootp_hdr *>(ip + sizeof(ip_udp_hdr));
  bp->bp_op = kBootRequest;
  bp->bp_htype = kHardwareEthernet;
  bp->bp_hlen = ARP_HLEN;
  bp->bp_id = id;
  bp->bp_secs = u16(get_timer(exchange.start) / 1000);
  memcpy(bp->bp_chaddr, net_ethaddr, ARP_HLEN);
  copy_filename(bp->bp_file, net_boot_file_name, sizeof bp->bp_file);
  int length = int(kWithoutOptions) + dhcp_extended(bp->bp_vend, message_type, server_ip, requested_ip);
  net_set_udp_header(ip, {0xffffffff}, kBootpServerPort, kBootpClientPort, length);
  net_send_frame(net_tx_packet, header + int(sizeof(ip_udp_hdr)) + length);
}

void bootp_request();

void bootp_timeout_handler() {
  if (get_timer(exchange.start) >= exchange.patience) {
    puts("\nRetry time exceeded; starting again\n");
    net_start_again();
    return;
  }
  exchange.interval = std::min(exchange.interval * 2, kLongestInterval);
  bootp_request();
}

bool is_for_us(const bootp_hdr *bp, unsigned dest, unsigned src, unsigned len) {
  return dest == kBootpClientPort && src == kBootpServerPort && len >= kWithoutOptions && bp->bp_op == kBootReply &&
         bp->bp_htype == kHardwareEthernet && bp->bp_hlen == ARP_HLEN && exchange.knows(bp->bp_id) &&
         !memcmp(bp->bp_chaddr, net_ethaddr, ARP_HLEN) && bp->bp_yiaddr.s_addr;
}

DhcpReply take_settings(bootp_hdr *bp, unsigned len) {
  DhcpReply reply = dhcp_packet_process_options(bp, len);
  event_dhcp_reply announcement{bp, int(len)};
  (void)event_notify(EVT_DHCP_REPLY, &announcement, sizeof announcement);  // listeners can't refuse it
  return reply;
}

void accept_offer(bootp_hdr *bp, unsigned len) {
  exchange.server = take_settings(bp, len).server;
  exchange.state = REQUESTING;
  net_set_timeout(kPatienceForAck);
  send(bp->bp_id, DHCP_REQUEST, exchange.server, bp->bp_yiaddr);
}

void bind(bootp_hdr *bp, unsigned len) {
  DhcpReply reply = take_settings(bp, len);
  if (bp->bp_siaddr.s_addr) net_server_ip = bp->bp_siaddr;
  Conversation &own = conversation();
  memcpy(own.server_ethaddr, reinterpret_cast<const ethernet_hdr *>(own.frame.data())->et_src, ARP_HLEN);
  if (!(reply.overload & 1) && *bp->bp_file && !net_boot_file_name_explicit) {
    size_t length = net_text_length(bytes_at(bp->bp_file, sizeof bp->bp_file));
    memcpy(net_boot_file_name, bp->bp_file, length);
    net_boot_file_name[length] = '\0';
  }
  if (*net_boot_file_name) env_set("bootfile", net_boot_file_name);
  net_ip = bp->bp_yiaddr;
  exchange.state = BOUND;
  printf("DHCP client bound to address %pI4 (%lu ms)\n", &net_ip, get_timer(exchange.start));
  net_set_timeout(0);
  bootstage_mark_name(BOOTSTAGE_ID_BOOTP_STOP, "bootp_stop");
  if (!own.request.autoload.value_or(env_get_yesno("autoload") != 0)) {
    own.state = NETLOOP_SUCCESS;
    return;
  }
  if (net_continue_with(TFTPGET)) return;
  puts("Cannot autoload with TFTPGET\n");
  own.state = NETLOOP_FAIL;
}

void dhcp_handler(const UdpMessage &message) {
  auto *bp = reinterpret_cast<bootp_hdr *>(message.payload.data());
  unsigned len = unsigned(message.payload.size());
  if (!is_for_us(bp, message.to_port, message.from_port, len)) return;
  if (exchange.state == SELECTING) return accept_offer(bp, len);
  if (exchange.state == REQUESTING && dhcp_message_type(dhcp_options(bp, len)) == DHCP_ACK) bind(bp, len);
}

void bootp_request() {
  bootstage_mark_name(BOOTSTAGE_ID_BOOTP_START, "bootp_start");
  exchange.patience = env_get_ulong("bootpretryperiod", 10, kDefaultPatience);
  printf("BOOTP broadcast %d\n", ++exchange.tries);
  be32 tail;  // of the MAC address, so that boards that start at the same time use different ids
  memcpy(&tail, net_ethaddr + 2, sizeof tail);
  u32 id = tail + u32(get_timer(0));
  exchange.add_id(id);
  net_set_timeout(exchange.interval);
  exchange.state = SELECTING;
  send(id, DHCP_DISCOVER, {}, {});
}

void start() {
  exchange = {.start = get_timer(0), .interval = kFirstInterval};
  net_ip = {};
  bootp_request();
}

}  // namespace

// BOOTP is handled as DHCP.
NET_PROTOCOL(bootp) = {
    .id = BOOTP,
    .needs_address = false,
    .start = start,
    .receive = dhcp_handler,
    .time_out = bootp_timeout_handler,
};
NET_PROTOCOL(dhcp) = {
    .id = DHCP,
    .needs_address = false,
    .start = start,
    .receive = dhcp_handler,
    .time_out = bootp_timeout_handler,
};

}  // namespace tarn
