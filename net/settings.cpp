// Converts addresses, VLANs and file names between their text form and that of the protocols.
#include <algorithm>
#include <cstring>

#include "common/text/format.h"
#include "env/env_attributes.h"
#include "net/net.h"
#include "net/protocol.h"

namespace tarn {

in_addr net_ip, net_gateway, net_netmask, net_server_ip, net_dns_server;
char net_boot_file_name[1024];
bool net_boot_file_name_explicit;
be16 net_our_vlan{0xffff}, net_native_vlan{0xffff};

void copy_filename(char *dst, const char *src, int size) {
  if (src && *src == '"') {
    src++;
    size--;
  }
  for (; --size > 0 && src && *src && *src != '"'; src++) *dst++ = *src;
  *dst = '\0';
}

size_t net_text_length(ByteView text) {
  auto is_control = [](std::byte c) { return u8(c) < ' ' || u8(c) == 0x7f; };
  return size_t(std::ranges::find_if(text, is_control) - text.begin());
}

int net_parse_bootfile(in_addr *ipaddr, char *filename, int max_len) {
  if (!*net_boot_file_name) return 0;
  const char *name = net_boot_file_name;
  if (const char *colon = strchr(name, ':')) {
    // The whole part before the colon must be an address, unlike in "10.0.0.1x:file".
    char server[kIpTextSize] = {};
    size_t length = size_t(colon - name);
    if (length < sizeof server) memcpy(server, name, length);
    if (in_addr address = string_to_ip(server); address.s_addr && strspn(server, "0123456789.") == length) {
      *ipaddr = address;
      name = colon + 1;
    }
  }
  strncpy(filename, name, size_t(max_len));
  filename[max_len - 1] = '\0';
  return 1;
}

int is_serverip_in_cmd() {
  in_addr server{};
  char file[sizeof net_boot_file_name];
  return net_parse_bootfile(&server, file, sizeof file) && server.s_addr;
}

void ip_to_string(in_addr x, char *s) {
  u32 address = x.s_addr;
  sprintf(s, "%d.%d.%d.%d", address >> 24, address >> 16 & 0xff, address >> 8 & 0xff, address & 0xff);
}

u16 string_to_vlan(const char *s) {
  if (!s || *s < '0' || *s > '9') return VLAN_NONE;
  return u16(dectoul(s, nullptr));
}

namespace {

// Changes by the loader itself are ignored: it copies these settings to the environment.
template <in_addr &address>
int on_address(const char *, const char *value, env_op, int flags) {
  if (!(flags & HF_PROGRAMMATIC)) address = string_to_ip(value);
  return 0;
}

template <be16 &vlan>
int on_vlan(const char *, const char *value, env_op, int flags) {
  if (!(flags & HF_PROGRAMMATIC)) vlan = string_to_vlan(value);
  return 0;
}

}  // namespace

ENV_CALLBACK(ipaddr, on_address<net_ip>);
ENV_CALLBACK(gatewayip, on_address<net_gateway>);
ENV_CALLBACK(netmask, on_address<net_netmask>);
ENV_CALLBACK(serverip, on_address<net_server_ip>);
ENV_CALLBACK(vlan, on_vlan<net_our_vlan>);
ENV_CALLBACK(nvlan, on_vlan<net_native_vlan>);

}  // namespace tarn
