// Loading files over the network: settings that the environment and the boot commands share. There is no Ethernet
// device yet, so every transfer fails.
#include "net/net.h"

#include "common/shell/command.h"
#include "env/env_attributes.h"
#include "lib/error_codes.h"

namespace tarn {

char net_boot_file_name[1024];
in_addr net_ip;
ulong tftp_timeout_ms = 5000;
int tftp_timeout_count_max = 10;

int net_loop(proto_t protocol) { return -ENODEV; }
int dhcp_run(ulong addr, const char *fname, bool autoload) { return -ENOENT; }
int do_tftpb(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) { return CMD_RET_FAILURE; }

void copy_filename(char *dst, const char *src, int size) {
  if (src && *src == '"') {
    src++;
    size--;
  }
  for (; --size > 0 && src && *src && *src != '"'; src++) *dst++ = *src;
  *dst = '\0';
}

namespace {

int on_ipaddr(const char *name, const char *value, env_op op, int flags) {
  if (!(flags & HF_PROGRAMMATIC)) net_ip = string_to_ip(value);
  return 0;
}

}  // namespace

ENV_CALLBACK(ipaddr, on_ipaddr);

}  // namespace tarn
