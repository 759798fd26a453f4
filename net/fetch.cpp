#include "net/fetch.h"

#include "common/time/bootstage.h"
#include "env/env.h"
#include "env/load_address.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Stores the settings received from the network in the environment.
void update_environment() {
  struct {
    const char *name;
    in_addr address;
  } const addresses[] = {{"gatewayip", net_gateway},
                         {"netmask", net_netmask},
                         {"ipaddr", net_ip},
                         {"serverip", net_server_ip},
                         {"dnsip", net_dns_server}};
  for (auto &[name, address] : addresses) {
    if (!address.s_addr) continue;
    char text[kIpTextSize];
    ip_to_string(address, text);
    env_set(name, text);
  }
  if (*net_hostname) env_set("hostname", net_hostname);
  if (*net_root_path) env_set("rootpath", net_root_path);
}

}  // namespace

std::expected<u32, int> net_fetch(const FetchRequest &request) {
  image_load_addr = request.address;
  net_boot_file_name_explicit = request.file;
  copy_filename(net_boot_file_name, request.file ? request.file : env_get("bootfile"), sizeof net_boot_file_name);
  bootstage_mark_name(BOOTSTAGE_ID_NET_START, "netboot_common");
  if (int result = net_loop(request.network); result < 0) {
    bootstage_error_name(BOOTSTAGE_ID_NET_NETLOOP_OK, "netboot_common");
    return std::unexpected{result};
  }
  bootstage_mark_name(BOOTSTAGE_ID_NET_NETLOOP_OK, "netboot_common");
  update_environment();
  if (net_boot_file_size) bootstage_mark_name(BOOTSTAGE_ID_NET_LOADED, "netboot_common");
  else bootstage_error_name(BOOTSTAGE_ID_NET_LOADED, "netboot_common");
  return net_boot_file_size;
}

int dhcp_run(ulong addr, const char *fname, bool autoload) {
  FetchRequest request{.network = {DHCP, autoload}, .address = env_get_hex("loadaddr", image_load_addr)};
  if (autoload) {
    request.address = addr;
    request.file = fname;
  }
  return net_fetch(request) ? 0 : -ENOENT;
}

}  // namespace tarn
