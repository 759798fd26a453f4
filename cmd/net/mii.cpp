// The "mii" command: accesses the standard registers of the PHYs on the current MDIO bus.
#include "drivers/net/phy/mii.h"

#include <cstring>

#include "cmd/number_range.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "mii_dump.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// The operands of the last command. They are the defaults for those that are omitted.
struct Request {
  NumberRange addresses, registers;
  u16 data, mask;
};
Request last;

// One register of a PHY.
struct Target {
  const char *bus;
  u8 address, reg;

  bool read(u16 *value) const { return !miiphy_read(bus, address, reg, value); }
  bool write(u16 value) const { return !miiphy_write(bus, address, reg, value); }
  int report(const char *operation) const {
    printf("Error %s the PHY addr=%02x reg=%02x\n", operation, address, reg);
    return CMD_RET_FAILURE;
  }
};

// Calls `act` for every requested register, and `end_of_address` after the last one of each PHY.
template <class Act, class End>
int for_each_register(const char *bus, const Request &request, Act act, End end_of_address) {
  int result = CMD_RET_SUCCESS;
  for (uint address = request.addresses.first; address <= request.addresses.last; address++) {
    for (uint reg = request.registers.first; reg <= request.registers.last; reg++)
      if (act(Target{bus, u8(address), u8(reg)})) result = CMD_RET_FAILURE;
    end_of_address();
  }
  return result;
}

int show_info(const char *bus, NumberRange addresses) {
  for (uint i = addresses.first; i <= addresses.last; i++) {
    u8 address = u8(i), model, revision;
    uint oui;
    if (miiphy_info(bus, address, &oui, &model, &revision)) continue;
    printf("PHY 0x%02X: OUI = 0x%04X, Model = 0x%02X, Rev = 0x%02X, %3dbase%s, %s\n", address, oui, model, revision,
           miiphy_speed(bus, address), miiphy_is_1000base_x(bus, address) ? "X" : "T",
           miiphy_duplex(bus, address) == FULL ? "FDX" : "HDX");
  }
  return CMD_RET_SUCCESS;
}

int read_registers(const char *bus, const Request &request) {
  const bool alone = request.addresses.is_single() && request.registers.is_single();
  const bool table = !request.addresses.is_single() && !request.registers.is_single();
  auto show = [&](const Target &target) -> int {
    u16 value;
    if (!target.read(&value)) return target.report("reading from");
    if (!alone) printf("addr=%02x reg=%02x data=", target.address, target.reg);
    printf("%04X\n", value);
    return CMD_RET_SUCCESS;
  };
  return for_each_register(bus, request, show, [&] {
    if (table) putc('\n');
  });
}

int write_registers(const char *bus, const Request &request) {
  auto write = [&](const Target &target) -> int {
    return target.write(request.data) ? CMD_RET_SUCCESS : target.report("writing to");
  };
  return for_each_register(bus, request, write, [] {});
}

int modify_registers(const char *bus, const Request &request) {
  auto modify = [&](const Target &target) -> int {
    u16 old;
    if (!target.read(&old)) return target.report("reading from");
    u16 wanted = u16((request.data & request.mask) | (old & ~request.mask));
    return target.write(wanted) ? CMD_RET_SUCCESS : target.report("writing to");
  };
  return for_each_register(bus, request, modify, [] {});
}

int dump_registers(const char *bus, const Request &request) {
  if (request.registers.last >= kDumpedRegisters) {
    puts("The MII dump command only formats the standard MII registers, 0-5, 9-a.\n");
    return CMD_RET_FAILURE;
  }
  int result = CMD_RET_SUCCESS;
  for (uint address = request.addresses.first; address <= request.addresses.last; address++) {
    u16 values[kDumpedRegisters];
    bool complete = true;
    for (uint reg = request.registers.first; reg <= request.registers.last; reg++) {
      Target target{bus, u8(address), u8(reg)};
      if (target.read(&values[reg])) continue;
      result = target.report("reading from");
      complete = false;
    }
    if (complete) mii_dump(values, request.registers);
  }
  return result;
}

int select_device(int argc, char *const argv[]) {
  if (argc > 2) return miiphy_set_current_dev(argv[2]) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
  miiphy_listdev();
  return CMD_RET_SUCCESS;
}

bool parse(int argc, char *const argv[], Request *request) {
  if (argc > 2 && !request->addresses.parse(argv[2])) return false;
  if (argc > 3 && (!request->registers.parse(argv[3]) || request->registers.last > 0xff)) return false;
  Numbers numbers{argc, argv};
  request->data = u16(numbers.hex(4, request->data));
  request->mask = u16(numbers.hex(5, request->mask));
  return numbers.valid();
}

int run(const char *operation, const char *bus, const Request &request, bool any_address) {
  switch (operation[0]) {
    case 'i': return show_info(bus, any_address ? NumberRange{0, PHY_MAX_ADDR - 1} : request.addresses);
    case 'r': return read_registers(bus, request);
    case 'w': return write_registers(bus, request);
    case 'm': return modify_registers(bus, request);
    case 'd': return operation[1] == 'u' ? dump_registers(bus, request) : CMD_RET_USAGE;
  }
  return CMD_RET_USAGE;
}

int do_mii(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  if (!strncmp(argv[1], "de", 2)) return select_device(argc, argv);
  Request request = last;
  if (!parse(argc, argv, &request)) return CMD_RET_USAGE;
  if (request.addresses.last >= PHY_MAX_ADDR) {
    printf("Incorrect PHY address. Range should be 0-31\n");
    return CMD_RET_USAGE;
  }
  const char *bus = miiphy_get_current_dev();
  if (!miiphy_get_active_dev(bus)) return CMD_RET_FAILURE;
  int result = run(argv[1], bus, request, argc == 2);
  if (result != CMD_RET_USAGE) last = request;
  return result;
}

}  // namespace

COMMAND(mii) = {
    .name = "mii",
    .maxargs = 6,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mii,
    .usage = "MII utility commands",
    .help =
        "device                            - list available devices\n"
        "mii device <devname>                  - set current device\n"
        "mii info   <addr>                     - display MII PHY info\n"
        "mii read   <addr> <reg>               - read  MII PHY <addr> register <reg>\n"
        "mii write  <addr> <reg> <data>        - write MII PHY <addr> register <reg>\n"
        "mii modify <addr> <reg> <data> <mask> - modify MII PHY <addr> register <reg>\n"
        "                                        updating bits identified in <mask>\n"
        "mii dump   <addr> <reg>               - pretty-print <addr> <reg> (0-5 only)\n"
        "Addr and/or reg may be ranges, e.g. 2-7.",
};

}  // namespace tarn
