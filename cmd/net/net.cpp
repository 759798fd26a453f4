// The commands that load files over the network, "ping", and "net", which shows the network devices.
#include "net/net.h"

#include <optional>

#include "boot/bootm.h"
#include "boot/image.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "net/eth_current.h"
#include "net/fetch.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// Parses the operands. Returns nothing if there are too many.
std::optional<FetchRequest> read_request(proto_t protocol, int argc, char *const argv[]) {
  FetchRequest request{.network = {protocol}, .address = env_get_hex("loadaddr", image_load_addr)};
  if (argc > 3) return std::nullopt;
  if (argc < 2) return request;
  ulong address;
  bool is_address = argc == 3 || parse_ulong(argv[1], 16, &address);
  if (is_address) request.address = leading_hex(argv[1]);
  if (argc == 3 || !is_address) request.file = argv[argc - 1];
  return request;
}

int netboot_common(proto_t proto, int argc, char *const argv[]) {
  auto request = read_request(proto, argc, argv);
  if (!request) {
    bootstage_error_name(BOOTSTAGE_ID_NET_START, "netboot_common");
    return CMD_RET_USAGE;
  }
  auto size = net_fetch(*request);
  if (!size) return CMD_RET_FAILURE;
  if (!*size) return CMD_RET_SUCCESS;
  int result = bootm_maybe_autostart();
  if (result) bootstage_error_name(BOOTSTAGE_ID_NET_DONE_ERR, "netboot_common");
  else bootstage_mark_name(BOOTSTAGE_ID_NET_DONE, "netboot_common");
  return result;
}

int do_bootp(const cmd_tbl *, int, int argc, char *const argv[]) { return netboot_common(BOOTP, argc, argv); }
int do_dhcp(const cmd_tbl *, int, int argc, char *const argv[]) { return netboot_common(DHCP, argc, argv); }

int do_tftpb(const cmd_tbl *, int, int argc, char *const argv[]) {
  bootstage_mark_name(BOOTSTAGE_KERNELREAD_START, "tftp_start");
  int result = netboot_common(TFTPGET, argc, argv);
  bootstage_mark_name(BOOTSTAGE_KERNELREAD_STOP, "tftp_done");
  return result;
}

int do_ping(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  net_ping_ip = string_to_ip(argv[1]);
  if (!net_ping_ip.s_addr) return CMD_RET_USAGE;
  if (net_loop(PING) < 0) {
    printf("ping failed; host %s is not alive\n", argv[1]);
    return CMD_RET_FAILURE;
  }
  printf("host %s is alive\n", argv[1]);
  return CMD_RET_SUCCESS;
}

// --- "net" ---

int do_net_list(const cmd_tbl *, int, int, char *const[]) {
  const int current = eth_get_dev_index();
  for (const udevice &dev : devices(UCLASS_ETH)) {
    u8 address[ARP_HLEN];
    eth_env_get_enetaddr_by_index("eth", dev_seq(&dev), address);
    printf("eth%d : %s %pM %s\n", dev_seq(&dev), dev.name, address, current == dev_seq(&dev) ? "active" : "");
  }
  return CMD_RET_SUCCESS;
}

int do_net_stats(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  udevice *dev;
  if (uclass_get_device_by_name(UCLASS_ETH, argv[1], &dev)) {
    printf("Could not find device %s\n", argv[1]);
    return CMD_RET_FAILURE;
  }
  const auto *ops = driver_ops<eth_ops>(dev);
  if (!ops->get_sset_count || !ops->get_strings || !ops->get_stats) {
    printf("Driver does not implement stats dump!\n");
    return CMD_RET_FAILURE;
  }
  int count = ops->get_sset_count(dev);
  if (count < 0) return CMD_RET_FAILURE;
  auto names = HeapPtr<char>::zeroed(size_t(count) * ETH_GSTRING_LEN + 1);
  auto values = HeapPtr<u64>::zeroed(size_t(count) + 1);
  if (!names || !values) return CMD_RET_FAILURE;
  ops->get_strings(dev, reinterpret_cast<u8 *>(names.get()));
  ops->get_stats(dev, values.get());
  for (int i = 0; i < count; i++)
    printf("  %.*s: %llu\n", ETH_GSTRING_LEN, &names[size_t(i) * ETH_GSTRING_LEN], values[i]);
  return CMD_RET_SUCCESS;
}

constexpr cmd_tbl kSubcommands[] = {
    {.name = "list", .maxargs = 1, .cmd_rep = cmd_always_repeatable, .cmd = do_net_list},
    {.name = "stats", .maxargs = 2, .cmd_rep = cmd_always_repeatable, .cmd = do_net_stats},
};

int run_net(const cmd_tbl *, int flag, int argc, char *const argv[], int *repeatable) {
  return cmd_run_subcommand(kSubcommands, flag, argc, argv, repeatable);
}

}  // namespace

constexpr char kLoadHelp[] = "[loadAddress] [[hostIPaddr:]bootfilename]";

COMMAND(bootp) = {
    .name = "bootp",
    .maxargs = 3,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_bootp,
    .usage = "boot image via network using BOOTP/TFTP protocol",
    .help = kLoadHelp,
};

COMMAND(dhcp) = {
    .name = "dhcp",
    .maxargs = 3,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_dhcp,
    .usage = "boot image via network using DHCP/TFTP protocol",
    .help = kLoadHelp,
};

COMMAND(tftpboot) = {
    .name = "tftpboot",
    .maxargs = 3,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_tftpb,
    .usage = "load file via network using TFTP protocol",
    .help = kLoadHelp,
};

COMMAND(ping) = {
    .name = "ping",
    .maxargs = 2,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_ping,
    .usage = "send ICMP ECHO_REQUEST to network host",
    .help = "pingAddress",
};

COMMAND(net) = {
    .name = "net",
    .maxargs = 3,
    .cmd_rep = run_net,
    .cmd = cmd_discard_repeatable,
    .usage = "NET sub-system",
    .help = "list - list available devices\nstats <device> - dump statistics for specified device\n",
    .complete = complete_subcommand<kSubcommands>,
};

}  // namespace tarn
