// The "mdio" command: accesses any register of a PHY, including those of clause 45 and those that need the PHY driver's
// own functions.
#include <cstring>

#include "cmd/number_range.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/net/phy/phy.h"
#include "lib/error_codes.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

struct Request {
  char operation;
  bool extended;
  bool has_devices;  // false: registers as in clause 22
  NumberRange addresses, devices, registers;
  u16 data;
};
Request last;  // the last command's operands: the defaults for those that are omitted

struct Access {
  mii_dev *bus;
  const Request &request;

  int read(int address, int devad, int reg) const {
    phy_device *phy = bus->phymap[address];
    if (request.extended) return phy && phy->drv->readext ? phy->drv->readext(phy, address, devad, reg) : -ENOSYS;
    return phy ? phy_read_mmd(phy, devad, reg) : bus->read(bus, address, devad, reg);
  }
  int write(int address, int devad, int reg) const {
    phy_device *phy = bus->phymap[address];
    u16 data = request.data;
    if (request.extended)
      return phy && phy->drv->writeext ? phy->drv->writeext(phy, address, devad, reg, data) : -ENOSYS;
    return phy ? phy_write_mmd(phy, devad, reg, data) : bus->write(bus, address, devad, reg, data);
  }

  // Calls `act` for each requested register, up to the first failure.
  template <class Act>
  int for_each_register(Act act) const {
    const int first = request.has_devices ? int(request.devices.first) : MDIO_DEVAD_NONE;
    const int end = request.has_devices ? int(request.devices.last) : MDIO_DEVAD_NONE;
    for (int devad = first; devad <= end; devad++)
      for (uint reg = request.registers.first; reg <= request.registers.last; reg++)
        if (act(devad, int(reg)) < 0) return CMD_RET_FAILURE;
    return CMD_RET_SUCCESS;
  }
};

int read_registers(mii_dev *bus, const Request &request) {
  const Access access{bus, request};
  printf("Reading from bus %s\n", bus->name);
  for (uint address = request.addresses.first; address <= request.addresses.last; address++) {
    printf("PHY at address %x:\n", address);
    auto show = [&](int devad, int reg) {
      int value = access.read(int(address), devad, reg);
      if (value < 0) {
        puts("Error\n");
        return value;
      }
      if (devad >= 0) printf("%d.", devad);
      printf("%d - 0x%x\n", reg, value & 0xffff);
      return 0;
    };
    if (access.for_each_register(show)) return CMD_RET_FAILURE;
  }
  return CMD_RET_SUCCESS;
}

int write_registers(mii_dev *bus, const Request &request) {
  const Access access{bus, request};
  for (uint address = request.addresses.first; address <= request.addresses.last; address++)
    if (access.for_each_register([&](int devad, int reg) { return access.write(int(address), devad, reg); }))
      return CMD_RET_FAILURE;
  return CMD_RET_SUCCESS;
}

// "<register>" or "<device>.<register>"
bool parse_registers(char *text, Request *request) {
  char *dot = strrchr(text, '.');
  request->has_devices = dot;
  if (!dot) return request->registers.parse(text);
  *dot = 0;
  bool valid = request->devices.parse(text);
  *dot = '.';
  return valid && request->registers.parse(dot + 1);
}

// "<bus> <address>", "<Ethernet device>" or "<address>"
bool parse_phy(int count, char *const words[], mii_dev **bus, Request *request) {
  if (count > 2) return false;
  if (count == 2) {
    *bus = miiphy_get_dev_by_name(words[0]);
    return *bus && request->addresses.parse(words[1]);
  }
  phy_device *phy = mdio_phydev_for_ethname(words[0]);
  if (!phy) return request->addresses.parse(words[0]);
  *bus = phy->bus;
  request->addresses = {uint(phy->addr), uint(phy->addr)};
  return true;
}

// For "rx" and "wx": finds an Ethernet device's PHY, whose driver must have functions for extended registers.
bool select_extended(const char *ethname, mii_dev **bus, Request *request) {
  phy_device *phy = ethname ? mdio_phydev_for_ethname(ethname) : nullptr;
  if (!phy) return false;
  if (request->operation == 'w' ? !phy->drv->writeext : !phy->drv->readext) {
    puts("PHY does not have extended functions\n");
    return false;
  }
  *bus = phy->bus;
  request->addresses = {uint(phy->addr), uint(phy->addr)};
  return true;
}

// Parses the operands from the last one to the first, because the first ones are optional.
bool parse(int argc, char *const argv[], mii_dev **bus, Request *request) {
  if (request->extended && !select_extended(argc > 2 ? argv[2] : nullptr, bus, request)) return false;
  int left = argc - 2;
  const bool writes = request->operation == 'w', reads = request->operation == 'r';
  if (writes && left > 0) {
    Numbers numbers{argc, argv};
    request->data = u16(numbers.hex(1 + left--));
    if (numbers.refused()) return false;
  }
  if ((writes || reads) && left > 0 && !parse_registers(argv[1 + left--], request)) return false;
  return left <= 0 || parse_phy(left, argv + 2, bus, request);
}

int do_mdio(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2 || !argv[1][0] || !strchr("lrw", argv[1][0])) return CMD_RET_USAGE;
  Request request = last;
  request.operation = argv[1][0];
  request.extended = argv[1][1] == 'x';
  mii_dev *bus = mdio_get_current_dev();
  if (!parse(argc, argv, &bus, &request)) return CMD_RET_FAILURE;
  if (!bus) {
    puts("No MDIO bus found\n");
    return CMD_RET_FAILURE;
  }
  if (request.operation == 'l') {
    mdio_list_devices();
    return CMD_RET_SUCCESS;
  }
  if (request.addresses.last >= PHY_MAX_ADDR) {
    puts("Incorrect PHY address. Range should be 0-31\n");
    return CMD_RET_FAILURE;
  }
  (void)miiphy_set_current_dev(bus->name);  // can't fail: the bus exists
  last = request;
  return request.operation == 'r' ? read_registers(bus, request) : write_registers(bus, request);
}

}  // namespace

COMMAND(mdio) = {
    .name = "mdio",
    .maxargs = 6,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mdio,
    .usage = "MDIO utility commands",
    .help =
        "list\t\t\t- List MDIO buses\n"
        "mdio read <phydev> [<devad>.]<reg> - read PHY's register at <devad>.<reg>\n"
        "mdio write <phydev> [<devad>.]<reg> <data> - write PHY's register at <devad>.<reg>\n"
        "mdio rx <phydev> [<devad>.]<reg> - read PHY's extended register at <devad>.<reg>\n"
        "mdio wx <phydev> [<devad>.]<reg> <data> - write PHY's extended register at <devad>.<reg>\n"
        "<phydev> may be:\n"
        "   <busname>  <addr>\n"
        "   <addr>\n"
        "   <eth name>\n"
        "<addr> <devad>, and <reg> may be ranges, e.g. 1-5.4-0x1f.",
};

}  // namespace tarn
