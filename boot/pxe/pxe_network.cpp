// The configuration that a network server keeps for this board, under a name made from the board's addresses.
#include <algorithm>
#include <cstring>

#include "boot/pxe/pxe_utils.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "net/eth_current.h"
#include "net/fetch.h"
#include "pxe_menu.h"
#include "shell/command.h"

namespace tarn {
namespace {

constexpr const char *pxe_default_paths[] = {
    "default-arm-vexor-tessaro_vexor2",
    "default-arm-vexor",
    "default-arm",
    "default",
};

// Requests one name after another, but only as long as the server replies that there is no such file: waiting for a
// silent server each time would delay the boot by minutes.
class Search {
 public:
  Search(pxe_context *ctx, ulong address) : ctx_{ctx}, address_{address} {}

  int run() {
    by_uuid() || by_mac() || by_ip() || by_default();
    return result_;
  }

 private:
  bool ends_with(const char *name) {
    result_ = get_pxelinux_path(ctx_, name, address_);
    return result_ != -ENOENT && result_ != -ENAMETOOLONG;
  }
  bool by_uuid() {
    const char *uuid = from_env("pxeuuid");
    return uuid && ends_with(uuid);
  }
  bool by_mac() {
    char name[21];
    return format_mac_pxe(name, sizeof name) > 0 && ends_with(name);
  }
  // Shorter names stand for ranges of addresses.
  bool by_ip() {
    char name[9];
    snprintf(name, sizeof name, "%08X", u32{net_ip.s_addr});
    for (size_t length = 8; length; length--) {
      name[length] = 0;
      if (ends_with(name)) return true;
    }
    return false;
  }
  bool by_default() {
    return std::ranges::any_of(pxe_default_paths, [&](const char *name) { return ends_with(name); });
  }

  pxe_context *ctx_;
  ulong address_;
  int result_ = -ENOENT;
};

}  // namespace

int get_pxelinux_path(pxe_context *ctx, const char *file, ulong pxefile_addr_r) {
  char path[kLongestPxePath + 1];
  if (snprintf(path, sizeof path, "pxelinux.cfg/%s", file) >= int(sizeof path)) {
    printf("path (%s%s) too long, skipping\n", "pxelinux.cfg/", file);
    return -ENAMETOOLONG;
  }
  return get_pxe_file(ctx, path, pxefile_addr_r);
}

int format_mac_pxe(char *outbuf, size_t outbuf_len) {
  if (outbuf_len < 21) {
    printf("outbuf is too small (%zd < 21)\n", outbuf_len);
    return -ENOSPC;
  }
  u8 mac[ARP_HLEN];
  if (!eth_env_get_enetaddr_by_index("eth", eth_get_dev_index(), mac)) return -ENOENT;
  snprintf(outbuf, outbuf_len, "01-%02x-%02x-%02x-%02x-%02x-%02x", mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]);
  return 1;
}

int do_get_tftp(pxe_context *ctx, const char *file_path, char *file_addr, ulong *filesizep) {
  auto size = net_fetch({.address = hextoul(file_addr, nullptr), .file = file_path});
  if (!size) return size.error();
  *filesizep = ctx->pxe_file_size = *size;
  return 1;
}

int pxe_get(ulong pxefile_addr_r, char **bootdirp, ulong *sizep, bool use_ipv6) {
  cmd_tbl command{};
  pxe_context ctx;
  if (pxe_setup_ctx(&ctx, &command, do_get_tftp, nullptr, false, env_get("bootfile"), use_ipv6)) return -ENOMEM;
  ScopeExit destroy{[&] { pxe_destroy_ctx(&ctx); }};
  if (int result = Search{&ctx, pxefile_addr_r}.run(); result < 0) return result;
  *bootdirp = const_cast<char *>(env_get("bootfile"));
  *sizep = ctx.pxe_file_size;
  return 0;
}

}  // namespace tarn
