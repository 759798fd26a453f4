// Raw Ethernet frames, and the network boot protocol, of which applications only read the stored packets.
#pragma once

#include "efi/api/types.h"

namespace tarn {

// Defines two ways to the network. With the simple network protocol an application sends and
// receives whole frames itself: start and then initialize take the interface from stopped through
// started to initialized, where transmit and receive work, and shutdown and stop lead back. The
// mode record shows the current state and addresses. The boot protocol serves only as a container
// for stored packets, which applications read through its mode pointer.
struct efi_event;

enum efi_simple_network_state : u32 { EFI_NETWORK_STOPPED, EFI_NETWORK_STARTED, EFI_NETWORK_INITIALIZED };

constexpr u32 EFI_SIMPLE_NETWORK_RECEIVE_INTERRUPT = 1, EFI_SIMPLE_NETWORK_TRANSMIT_INTERRUPT = 2;

struct efi_simple_network_mode {
  efi_simple_network_state state;
  // hwaddr_size tells how many leading bytes of the address fields below count, 6 for Ethernet.
  u32 hwaddr_size, media_header_size, max_packet_size, nvram_size, nvram_access_size;
  u32 receive_filter_mask, receive_filter_setting, max_mcast_filter_count, mcast_filter_count;
  // Only the first mcast_filter_count entries are in use, and max_mcast_filter_count can't exceed
  // the 16 that fit here.
  efi_mac_address mcast_filter[16];
  efi_mac_address current_address, broadcast_address, permanent_address;
  u8 if_type;
  bool mac_changeable, multitx_supported, media_present_supported, media_present;
};

struct efi_simple_network {
  u64 revision;
  efi_status_t (*start)(efi_simple_network *self);
  efi_status_t (*stop)(efi_simple_network *self);
  efi_status_t (*initialize)(efi_simple_network *self, size_t extra_rx, size_t extra_tx);
  efi_status_t (*reset)(efi_simple_network *self, int extended_verification);
  efi_status_t (*shutdown)(efi_simple_network *self);
  efi_status_t (*receive_filters)(efi_simple_network *self, u32 enable, u32 disable, int reset_mcast_filter,
                                  size_t mcast_filter_count, efi_mac_address *mcast_filter);
  efi_status_t (*station_address)(efi_simple_network *self, int reset, efi_mac_address *new_mac);
  efi_status_t (*statistics)(efi_simple_network *self, int reset, size_t *size, void *table);
  efi_status_t (*mcastiptomac)(efi_simple_network *self, int ipv6, efi_ip_address *ip, efi_mac_address *mac);
  efi_status_t (*nvdata)(efi_simple_network *self, int read_write, size_t offset, size_t buffer_size, char *buffer);
  // A non-null tx_buffer receives the address of a frame whose transmission is finished, or null
  // if there is none.
  efi_status_t (*get_status)(efi_simple_network *self, u32 *int_status, void **tx_buffer);
  // The buffer must stay untouched until get_status hands it back. With header_size 0 the frame
  // already contains its header; otherwise the header is filled in from source, destination and
  // protocol.
  efi_status_t (*transmit)(efi_simple_network *self, size_t header_size, size_t buffer_size, void *buffer,
                           efi_mac_address *source, efi_mac_address *destination, u16 *protocol);
  // buffer_size is the capacity on entry and the frame's length on return; if the buffer is too
  // small, it holds the size needed.
  efi_status_t (*receive)(efi_simple_network *self, size_t *header_size, size_t *buffer_size, void *buffer,
                          efi_mac_address *source, efi_mac_address *destination, u16 *protocol);
  efi_event *wait_for_packet;
  efi_simple_network_mode *mode;
  // Private to the loader, after the standard's members:
  u32 int_status;
};

struct efi_pxe_packet {
  u8 packet[1472];
};
struct efi_pxe_mode {
  u8 started, ipv6_available, ipv6_supported, using_ipv6, bis_supported, bis_detected, auto_arp, send_guid;
  u8 dhcp_discover_valid, dhcp_ack_received, proxy_offer_received, pxe_discover_valid, pxe_reply_received;
  u8 pxe_bis_reply_received, icmp_error_received, tftp_error_received, make_callbacks;
  u8 ttl, tos;
  // Brings the 19 single bytes before it to 20, so that the addresses start on a multiple of 4.
  u8 pad;
  efi_ip_address station_ip, subnet_mask;
  // A packet is meaningful only if its flag above is set, such as dhcp_ack_received for dhcp_ack.
  efi_pxe_packet dhcp_discover, dhcp_ack, proxy_offer, pxe_discover, pxe_reply, pxe_bis_reply;
  // The rest is always zero: the ARP, route and error state of a PXE client, which this loader doesn't have.
  u32 ip_filter[33];
  u32 arp_cache_entries;
  u8 arp_cache[8][48];
  u32 route_table_entries;
  u8 route_table[8][48];
  u8 icmp_error[504];
  u8 tftp_error[128];
};
// None of these operations is supported, so their parameters aren't declared.
using efi_pxe_operation = efi_status_t (*)();
struct efi_pxe_base_code_protocol {
  u64 revision;
  // The number and order of these 12 pointers matter even so, as they place mode at offset 8 + 12
  // * 8 = 104.
  efi_pxe_operation start, stop, dhcp, discover, mtftp, udp_write, udp_read, set_ip_filter, arp, set_parameters,
      set_station_ip, set_packets;
  efi_pxe_mode *mode;
};

inline constexpr efi_guid_t efi_net_guid = "a19832b9-ac25-11d3-9a2d-0090273fc14d"_guid;
inline constexpr efi_guid_t efi_pxe_base_code_protocol_guid = "03c4e603-ac28-11d3-9a2d-0090273fc14d"_guid;

}  // namespace tarn
