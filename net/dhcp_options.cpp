// DHCP options: writes those of requests, and reads those of replies.
#include <algorithm>
#include <cstring>

#include "common/text/format.h"
#include "env/env.h"
#include "lib/text/uuid.h"
#include "net/bootp.h"

namespace tarn {

char net_hostname[32], net_root_path[64];

namespace {

constexpr u8 kMagicCookie[] = {99, 130, 83, 99};
constexpr u16 kLongestMessage = 576, kDefaultArchitecture = 0x16;
constexpr size_t kShortestVendorArea = 64;
constexpr size_t kLongestVendorClass = 251;  // fills the vendor area if all other options are present

enum Option : u8 {
  kPad = 0,
  kSubnetMask = 1,
  kRouter = 3,
  kDnsServer = 6,
  kHostName = 12,
  kDomainName = 15,
  kRootPath = 17,
  kBroadcastAddress = 28,
  kRequestedAddress = 50,
  kLeaseTime = 51,
  kOverload = 52,
  kMessageType = 53,
  kServerIdentifier = 54,
  kParameterRequest = 55,
  kMaximumSize = 57,
  kRenewalTime = 58,
  kRebindingTime = 59,
  kVendorClass = 60,
  kTftpServerName = 66,
  kBootFile = 67,
  kArchitecture = 93,
  kInterface = 94,
  kMachineId = 97,
  kEnd = 255,
};

class OptionWriter {
 public:
  explicit OptionWriter(ByteSpan room) : out_{room} { out_.put(kMagicCookie); }

  void add(Option code, const void *data, size_t size) {
    out_.put(code);
    out_.put(u8(size));
    out_.put_bytes(data, size);
  }
  template <class T>
  void add(Option code, const T &data) {
    add(code, &data, sizeof data);
  }
  size_t finish() {
    out_.put(kEnd);
    if (out_.position() < kShortestVendorArea) out_.fill(kShortestVendorArea - out_.position());
    return out_.written().size();
  }

 private:
  Writer out_;
};

void add_machine_id(OptionWriter &options) {
  const char *uuid = env_get("pxeuuid");
  if (!uuid) return;
  u8 id[17] = {};  // type 0, followed by the UUID
  if (!uuid_str_valid(uuid) || uuid_str_to_bin(uuid, id + 1, UUID_STR_FORMAT_STD)) {
    printf("Invalid pxeuuid: %s\n", uuid);
    return;
  }
  options.add(kMachineId, id);
}

// Calls `visit` for each complete option until it returns false.
template <class Visit>
void for_each_option(ByteView area, Visit visit) {
  Reader options{area};
  while (auto code = options.take<u8>()) {
    if (*code == kPad) continue;
    if (*code == kEnd) return;
    auto length = options.take<u8>();
    if (!length) return;
    auto data = options.take(*length);
    if (!data || !visit(*code, *data)) return;
  }
}

void take_address(in_addr &address, ByteView data) {
  if (data.size() >= sizeof address) memcpy(&address, data.data(), sizeof address);
}

void take_text(char *text, size_t size, ByteView data) {
  size_t length = std::min(net_text_length(data), size - 1);
  memcpy(text, data.data(), length);
  text[length] = '\0';
}

void take_limited_text(const char *what, char *text, size_t size, ByteView data) {
  if (data.size() >= size)
    printf("*** WARNING: %s is too long (%d - max: %d) - truncated\n", what, int(data.size()), int(size));
  take_text(text, size, data);
}

void dhcp_process_options(ByteView area, DhcpReply &reply) {
  for_each_option(area, [&](u8 code, ByteView data) {
    switch (code) {
      case kSubnetMask: take_address(net_netmask, data); break;
      case kRouter: take_address(net_gateway, data); break;
      case kDnsServer: take_address(net_dns_server, data); break;
      case kServerIdentifier: take_address(reply.server, data); break;
      case kOverload:
        if (!data.empty()) reply.overload = u8(data[0]);
        break;
      case kHostName: take_limited_text("Host Name", net_hostname, sizeof net_hostname, data); break;
      case kRootPath: take_limited_text("Root Path", net_root_path, sizeof net_root_path, data); break;
      case kBootFile:
        if (!net_boot_file_name_explicit) take_text(net_boot_file_name, sizeof net_boot_file_name, data);
        break;
      case kMessageType:
      case kDomainName:
      case kBroadcastAddress:
      case kLeaseTime:
      case kRenewalTime:
      case kRebindingTime:
      case kTftpServerName: break;
      default: printf("*** Unhandled DHCP Option in OFFER/ACK: %d\n", code);
    }
    return true;
  });
}

}  // namespace

int dhcp_extended(u8 *e, int message_type, in_addr server_ip, in_addr requested_ip) {
  OptionWriter options{bytes_at(e, sizeof bootp_hdr::bp_vend)};
  options.add(kMessageType, u8(message_type));
  options.add(kMaximumSize, be16{kLongestMessage});
  if (server_ip.s_addr) options.add(kServerIdentifier, server_ip);
  if (requested_ip.s_addr) options.add(kRequestedAddress, requested_ip);
  if (u16 architecture = u16(env_get_hex("bootp_arch", kDefaultArchitecture)))
    options.add(kArchitecture, be16{architecture});
  constexpr u8 kNetworkInterface[] = {1, 0, 0};
  options.add(kInterface, kNetworkInterface);
  add_machine_id(options);
  const char *vendor_class = env_get("bootp_vci");
  if (!vendor_class) vendor_class = "Q-Tarn.armv8";
  options.add(kVendorClass, vendor_class, strnlen(vendor_class, kLongestVendorClass));
  constexpr u8 kWanted[] = {kSubnetMask, kRouter, kDnsServer, kHostName, kRootPath};
  options.add(kParameterRequest, kWanted);
  return int(options.finish());
}

ByteView dhcp_options(const bootp_hdr *bp, unsigned length) {
  size_t present = std::min<size_t>(length, sizeof *bp) - kWithoutOptions;
  if (present < sizeof kMagicCookie || memcmp(bp->bp_vend, kMagicCookie, sizeof kMagicCookie)) return {};
  return bytes_at(bp->bp_vend, present).subspan(sizeof kMagicCookie);
}

u8 dhcp_message_type(ByteView area) {
  u8 type = 0;
  for_each_option(area, [&](u8 code, ByteView data) {
    if (code != kMessageType) return true;
    if (!data.empty()) type = u8(data[0]);
    return false;
  });
  return type;
}

DhcpReply dhcp_packet_process_options(const bootp_hdr *bp, unsigned length) {
  DhcpReply reply{};
  dhcp_process_options(dhcp_options(bp, length), reply);
  u8 overload = reply.overload;
  if (overload & 1) dhcp_process_options(bytes_at(bp->bp_file, sizeof bp->bp_file), reply);
  if (overload & 2) dhcp_process_options(bytes_at(bp->bp_sname, sizeof bp->bp_sname), reply);
  return reply;
}

}  // namespace tarn
