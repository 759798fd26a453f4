// The DHCP client: asks for an address by broadcast, takes the first acceptable offer, and ends or goes on to the boot
// file when the server has confirmed it.
#include "net/bootp.h"

#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "common/time/timing.h"
#include "efi/efi_loader.h"
#include "env/env.h"

namespace tarn {
namespace {

enum dhcp_state_t { INIT, SELECTING, REQUESTING, BOUND } dhcp_state;

constexpr ulong kFirstInterval = 250, kLongestInterval = 2000, kDefaultPatience = 28'000, kPatienceForAck = 5000;
constexpr size_t kLongestFrame = 1522;

u32 bootp_ids[4];  // of the latest discoveries, the oldest first
unsigned bootp_num_ids;
int bootp_try;
ulong bootp_start, bootp_timeout, time_taken_max;
in_addr dhcp_server_ip;

void bootp_add_id(u32 id) {
  if (bootp_num_ids == std::size(bootp_ids)) {
    std::shift_left(std::begin(bootp_ids), std::end(bootp_ids), 1);
    bootp_num_ids--;
  }
  bootp_ids[bootp_num_ids++] = id;
}

bool bootp_match_id(u32 id) { return std::find(bootp_ids, bootp_ids + bootp_num_ids, id) != bootp_ids + bootp_num_ids; }

void send(u32 id, int message_type, in_addr server_ip, in_addr requested_ip) {
  memset(net_tx_packet, 0, kLongestFrame);
  int header = net_set_ether(net_tx_packet, net_bcast_ethaddr, PROT_IP);
  u8 *ip = net_tx_packet + header;
  auto *bp = reinterpret_cast<bootp_hdr *>(ip + sizeof(ip_udp_hdr));
  bp->bp_op = kBootRequest;
  bp->bp_htype = kHardwareEthernet;
  bp->bp_hlen = ARP_HLEN;
  bp->bp_id = id;
  bp->bp_secs = u16(get_timer(bootp_start) / 1000);
  memcpy(bp->bp_chaddr, net_ethaddr, ARP_HLEN);
  copy_filename(bp->bp_file, net_boot_file_name, sizeof bp->bp_file);
  int length = int(kWithoutOptions) + dhcp_extended(bp->bp_vend, message_type, server_ip, requested_ip);
  net_set_udp_header(ip, {0xffffffff}, kBootpServerPort, kBootpClientPort, length);
  eth_send(net_tx_packet, header + int(sizeof(ip_udp_hdr)) + length);
}

void bootp_timeout_handler() {
  if (get_timer(bootp_start) >= time_taken_max) {
    puts("\nRetry time exceeded; starting again\n");
    net_start_again();
    return;
  }
  bootp_timeout = std::min(bootp_timeout * 2, kLongestInterval);
  bootp_request();
}

bool is_for_us(const bootp_hdr *bp, unsigned dest, unsigned src, unsigned len) {
  return dest == kBootpClientPort && src == kBootpServerPort && len >= kWithoutOptions && bp->bp_op == kBootReply &&
         bp->bp_htype == kHardwareEthernet && bp->bp_hlen == ARP_HLEN && bootp_match_id(bp->bp_id) &&
         !memcmp(bp->bp_chaddr, net_ethaddr, ARP_HLEN) && bp->bp_yiaddr.s_addr;
}

DhcpReply take_settings(bootp_hdr *bp, unsigned len) {
  DhcpReply reply = dhcp_packet_process_options(bp, len);
  efi_net_set_dhcp_ack(bp, int(len));
  return reply;
}

void accept_offer(bootp_hdr *bp, unsigned len) {
  dhcp_server_ip = take_settings(bp, len).server;
  dhcp_state = REQUESTING;
  net_set_timeout_handler(kPatienceForAck, bootp_timeout_handler);
  send(bp->bp_id, DHCP_REQUEST, dhcp_server_ip, bp->bp_yiaddr);
}

void bind(bootp_hdr *bp, unsigned len) {
  DhcpReply reply = take_settings(bp, len);
  if (bp->bp_siaddr.s_addr) net_server_ip = bp->bp_siaddr;
  memcpy(net_server_ethaddr, reinterpret_cast<ethernet_hdr *>(net_rx_packet)->et_src, ARP_HLEN);
  if (!(reply.overload & 1) && *bp->bp_file && !net_boot_file_name_explicit) {
    size_t length = net_text_length(bytes_at(bp->bp_file, sizeof bp->bp_file));
    memcpy(net_boot_file_name, bp->bp_file, length);
    net_boot_file_name[length] = '\0';
  }
  if (*net_boot_file_name) env_set("bootfile", net_boot_file_name);
  net_ip = bp->bp_yiaddr;
  dhcp_state = BOUND;
  printf("DHCP client bound to address %pI4 (%lu ms)\n", &net_ip, get_timer(bootp_start));
  net_set_timeout_handler(0, nullptr);
  bootstage_mark_name(BOOTSTAGE_ID_BOOTP_STOP, "bootp_stop");
  net_auto_load();
}

void dhcp_handler(u8 *pkt, unsigned dest, in_addr, unsigned src, unsigned len) {
  auto *bp = reinterpret_cast<bootp_hdr *>(pkt);
  if (!is_for_us(bp, dest, src, len)) return;
  switch (dhcp_state) {
    case SELECTING: return accept_offer(bp, len);
    case REQUESTING:
      if (dhcp_message_type(dhcp_options(bp, len)) == DHCP_ACK) bind(bp, len);
      return;
    case BOUND: return;
    case INIT: puts("DHCP: INVALID STATE\n");
  }
}

}  // namespace

void bootp_reset() {
  bootp_num_ids = 0;
  bootp_try = 0;
  bootp_start = get_timer(0);
  bootp_timeout = kFirstInterval;
}

void bootp_request() {
  bootstage_mark_name(BOOTSTAGE_ID_BOOTP_START, "bootp_start");
  time_taken_max = env_get_ulong("bootpretryperiod", 10, kDefaultPatience);
  printf("BOOTP broadcast %d\n", ++bootp_try);
  be32 tail;  // of our address: other boards that start at the same moment use other ids
  memcpy(&tail, net_ethaddr + 2, sizeof tail);
  u32 id = tail + u32(get_timer(0));
  bootp_add_id(id);
  net_set_timeout_handler(bootp_timeout, bootp_timeout_handler);
  dhcp_state = SELECTING;
  net_set_udp_handler(dhcp_handler);
  send(id, DHCP_DISCOVER, {}, {});
}

}  // namespace tarn
