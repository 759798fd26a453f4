// Asks a DHCP server for an address, with frames sent through the simple network protocol.
#include "efi/api/network.h"

#include <cstring>

#include "common/hash/checksum.h"
#include "efi/selftest/unit_test.h"
#include "net/bootp.h"

namespace tarn {
namespace {

constexpr u64 kSecond = 10000000;
constexpr u32 kTries = 10;

efi_simple_network *net;
efi_event *timer;
u32 net_ip_id;

struct Frame {
  ethernet_hdr eth;
  ip_udp_hdr ip;
  u8 bootp[364];
};
static_assert(sizeof(Frame) == 406);

int check_interface() {
  if (!net->mode) return efi_st_error("Mode not provided\n");
  if (net->mode->hwaddr_size != ARP_HLEN)
    return efi_st_error("HwAddressSize = %u, expected %u\n", net->mode->hwaddr_size, u32(ARP_HLEN));
  return net->wait_for_packet ? 0 : efi_st_error("WaitForPacket event missing\n");
}

int start() {
  if (net->mode->state == EFI_NETWORK_INITIALIZED && net->shutdown(net))
    return efi_st_error("Failed to shut down network adapter\n");
  if (net->mode->state == EFI_NETWORK_STARTED && net->stop(net))
    return efi_st_error("Failed to stop network adapter\n");
  efi_status_t status = net->start(net);
  if ((status && status != EFI_ALREADY_STARTED) || net->mode->state != EFI_NETWORK_STARTED)
    return efi_st_error("Failed to start network adapter\n");
  if (net->initialize(net, 0, 0) || net->mode->state != EFI_NETWORK_INITIALIZED)
    return efi_st_error("Failed to initialize network adapter\n");
  return 0;
}

int set_up() {
  net = nullptr;
  timer = nullptr;
  net_ip_id = 0;
  if (efi_st.boot->create_event(EVT_TIMER, TPL_CALLBACK, nullptr, nullptr, &timer)) {
    timer = nullptr;
    return efi_st_error("Failed to create event\n");
  }
  if (efi_st.boot->set_timer(timer, EFI_TIMER_PERIODIC, kSecond)) return efi_st_error("Failed to set timer\n");
  net = efi_st_locate<efi_simple_network>(efi_net_guid);
  if (!net) return efi_st_error("Failed to locate simple network protocol\n");
  return check_interface() || start();
}

int send_dhcp_discover() {
  static Frame frame;
  frame = {};
  const u8 *mac = net->mode->current_address.mac_addr;
  memset(frame.eth.et_dest, 0xff, ARP_HLEN);
  memcpy(frame.eth.et_src, mac, ARP_HLEN);
  frame.eth.et_protlen = PROT_IP;
  frame.ip.ip_hl_v = 0x45;
  frame.ip.ip_len = sizeof frame - sizeof frame.eth;
  frame.ip.ip_id = u16(++net_ip_id);
  frame.ip.ip_off = 0x4000;
  frame.ip.ip_ttl = 255;
  frame.ip.ip_p = IPPROTO_UDP;
  frame.ip.ip_dst.s_addr = 0xffffffff;
  frame.ip.ip_sum = compute_ip_checksum(&frame.ip, sizeof(ip_hdr));
  frame.ip.udp_src = kBootpClientPort;
  frame.ip.udp_dst = kBootpServerPort;
  frame.ip.udp_len = sizeof frame - sizeof frame.eth - sizeof(ip_hdr);

  bootp_hdr bootp{.bp_op = kBootRequest, .bp_htype = kHardwareEthernet, .bp_hlen = ARP_HLEN};
  memcpy(bootp.bp_chaddr, mac, ARP_HLEN);
  constexpr u8 options[] = {99, 130, 83, 99, 53, 1, DHCP_DISCOVER, 57, 2, 0x02, 0x40, 255};
  memcpy(bootp.bp_vend, options, sizeof options);
  memcpy(frame.bootp, &bootp, sizeof frame.bootp);

  if (net->transmit(net, 0, sizeof frame, &frame, nullptr, nullptr, nullptr))
    return efi_st_error("Sending a DHCP request failed\n");
  efi_st_printf("DHCP Discover\n");
  return 0;
}

bool is_broadcast(const efi_mac_address &address) {
  constexpr u8 broadcast[ARP_HLEN] = {0xff, 0xff, 0xff, 0xff, 0xff, 0xff};
  return !memcmp(address.mac_addr, broadcast, ARP_HLEN);
}

bool is_reply(const Frame &frame, const efi_mac_address &destination) {
  return (is_broadcast(destination) || !memcmp(destination.mac_addr, net->mode->current_address.mac_addr, ARP_HLEN)) &&
         frame.eth.et_protlen == PROT_IP && frame.ip.ip_hl_v == 0x45 && frame.ip.ip_p == IPPROTO_UDP &&
         frame.ip.udp_src == kBootpServerPort && frame.ip.udp_dst == kBootpClientPort && frame.bootp[0] == kBootReply;
}

void print_reply(const Frame &frame, const efi_mac_address &source, const efi_mac_address &destination) {
  u8 ip[4];
  memcpy(ip, &frame.ip.ip_src, sizeof ip);
  efi_st_printf("DHCP reply received from %u.%u.%u.%u (%pm) ", ip[0], ip[1], ip[2], ip[3], source.mac_addr);
  efi_st_printf("%s", is_broadcast(destination) ? "as broadcast message.\n" : "as unicast message.\n");
}

enum class Received { kReply, kNothing, kError };
Received receive_frames() {
  for (;;) {
    static struct {
      Frame frame;
      u8 more[1522 - sizeof(Frame)];
    } packet;
    packet = {};
    size_t size = sizeof packet;
    efi_mac_address source, destination;
    efi_status_t status = net->receive(net, nullptr, &size, &packet, &source, &destination, nullptr);
    if (status == EFI_NOT_READY) return Received::kNothing;
    if (status) {
      efi_st_error("Failed to receive packet");
      return Received::kError;
    }
    if (!is_reply(packet.frame, destination)) continue;
    print_reply(packet.frame, source, destination);
    return Received::kReply;
  }
}

int execute() {
  if (!net || !timer) return efi_st_error("Cannot execute test after setup failure\n");
  if (net->get_status(net, nullptr, nullptr)) return efi_st_error("Failed to get status");
  if (net->mode->media_present_supported && !net->mode->media_present)
    return efi_st_error("Network media is not connected");
  if (send_dhcp_discover()) return 1;
  for (u32 timeouts = 0;;) {
    efi_event *events[] = {timer, net->wait_for_packet};
    size_t index;
    if (efi_st.boot->wait_for_event(2, events, &index)) return efi_st_error("WaitForEvent failed\n");
    if (index == 0) {
      if (++timeouts == kTries) return efi_st_error("Timeout occurred\n");
      if (send_dhcp_discover()) return 1;
      continue;
    }
    Received received = receive_frames();
    if (received != Received::kNothing) return received == Received::kError;
  }
}

int tear_down() {
  int result = 0;
  if (timer) {
    if (efi_st.boot->set_timer(timer, EFI_TIMER_STOP, 0)) result = efi_st_error("Failed to stop timer");
    if (efi_st.boot->close_event(timer)) result = efi_st_error("Failed to close event");
  }
  if (!net) return result;
  if (net->shutdown(net)) result = efi_st_error("Failed to shut down network adapter\n");
  if (net->mode->state != EFI_NETWORK_STARTED) result = efi_st_error("Failed to shutdown network adapter\n");
  if (net->stop(net) || net->mode->state != EFI_NETWORK_STOPPED)
    result = efi_st_error("Failed to stop network adapter\n");
  return result;
}

}  // namespace

EFI_UNIT_TEST(snp) = {.name = "simple network protocol", .setup = set_up, .execute = execute, .teardown = tear_down};

}  // namespace tarn
