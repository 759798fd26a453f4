// Driver of the memory controller's external bus. Its children are memories on the four banks, which it sets up, and
// the NAND controller, which has a driver of its own.
#include "drivers/memory/vexa_fmc2_ebi.h"

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/memory/vexa_fmc2.h"
#include "lib/error_codes.h"

namespace tarn {

// What differs between the generations of the controller. The last two functions may be null,
// which means that there is nothing to check.
struct vexa_fmc2_ebi_data {
  vexa_fmc2_props (*child_props)();
  Bit<u32> enable;  // of the whole memory controller
  int (*nwait_used_by_ctrls)(const vexa_fmc2_ebi *ebi);
  // Returns 0 if we may use the resource: 0 is the common configuration, bank + 1 a bank.
  int (*check_rif)(const vexa_fmc2_ebi *ebi, u32 resource);
};

namespace {

using Bank = Fmc2Bank;
using Common = Fmc2Common;

struct Status {
  static constexpr Reg32 reg{0x84};
  static constexpr Field not_ready{reg, 1, 0};
};

// Access rights for the parts of the controller. Part 0 is the configuration that all banks share, the others are the
// banks.
struct Isolation {
  // One bit for each part, in the order of their numbers.
  static constexpr Reg32 secure{0x300};
  // Each part has a pair of registers; those of part 2 start at 0x30c + 2 * 8 = 0x31c.
  static constexpr u32 first = 0x30c, stride = 8, count = 1 + FMC2_MAX_BANKS;
  static constexpr Reg32 configuration{0}, semaphore{4};  // of each part
  static constexpr Bit filtered{configuration, 0}, shared{configuration, 1}, shared_with_us{configuration, 17};
  static constexpr Field owner{configuration, 6, 4}, holder{semaphore, 6, 4};
  static constexpr Bit taken{semaphore, 0};
  // The number by which `owner` and `holder` refer to the processor that runs this code.
  static constexpr u32 us = 1;
};

// NWAIT is a single pin, so the external bus and the NAND controller can't both use it.
int vexa_fmc2_ebi_nwait_used_by_ctrls(const vexa_fmc2_ebi *ebi) {
  // FMC2_NAND is 4, so its bit is 0x10. Without the NAND controller, the banks have the pin to
  // themselves.
  if (!(ebi->bank_assigned & 1 << FMC2_NAND)) return 0;
  for (int cs = FMC2_EBI1; cs <= FMC2_EBI4; cs++) {
    bool assigned = ebi->bank_assigned & 1 << cs;
    // Either bit makes the bank use NWAIT: one for synchronous, the other for asynchronous
    // transfers.
    if (assigned && (ebi->bank(cs).read(Bank::control) & (Bank::wait_enabled | Bank::async_wait))) {
      log_err(UCLASS_NOP, "NWAIT signal connected to EBI and NAND controllers\n");
      return -EINVAL;
    }
  }
  return 0;
}

int vexa_fmc2_ebi_vexor25_check_rif(const vexa_fmc2_ebi *ebi, u32 resource) {
  if (resource >= Isolation::count) return -EINVAL;
  // No message for resource 0, the common configuration: the banks can be used without it.
  auto refuse = [&](const char *format, u32 compartment) {
    if (resource) log_err(UCLASS_NOP, runtime_format(format), resource, compartment);
    return -EACCES;
  };
  if (ebi->io_base.read(Isolation::secure) >> resource & 1) return refuse("resource %d is configured as secure\n", 0);
  Mmio regs{ebi->io_base.base() + Isolation::first + Isolation::stride * resource};
  // Without filtering, no compartment is shut out, and owner and semaphore don't matter.
  if (!regs.get(Isolation::filtered)) return 0;
  // A part that isn't shared has one fixed owner, and there is no semaphore to take.
  if (!regs.get(Isolation::shared)) {
    u32 owner = regs.get(Isolation::owner);
    if (owner == Isolation::us) return 0;
    if (resource) log_err(UCLASS_NOP, "static CID%d set for resource %d\n", owner, resource);
    return -EACCES;
  }
  if (!regs.get(Isolation::shared_with_us)) return refuse("CID1 is block-listed for resource %d\n", 0);
  // Another processor may take the semaphore between the test and this write, so the holder is
  // read back instead of assumed. If we held it already, that read also succeeds.
  if (!regs.get(Isolation::taken)) regs.set(Isolation::taken, true);
  u32 holder = regs.get(Isolation::holder);
  return holder == Isolation::us ? 0 : refuse("resource %d is already used by CID%d\n", holder);
}

int vexa_fmc2_ebi_parse_child(udevice *dev, vexa_fmc2_ebi *ebi, ofnode child) {
  u32 bank;
  if (int error = ofnode_read_u32(child, "reg", &bank)) {
    dev_err(dev, "could not retrieve reg property: %d\n", error);
    return error;
  }
  if (bank >= FMC2_MAX_BANKS) {
    dev_err(dev, "invalid reg value: %d\n", bank);
    return -EINVAL;
  }
  // Two nodes with the same `reg` would overwrite each other's settings, so the second is refused.
  if (ebi->bank_assigned & 1 << bank) {
    dev_err(dev, "bank already assigned: %d\n", bank);
    return -EINVAL;
  }
  if (ebi->data->check_rif) {
    // Resource 0 is the common configuration, hence the + 1: the NAND controller, bank 4, is
    // resource 5.
    if (int error = ebi->data->check_rif(ebi, bank + 1)) {
      dev_err(dev, "bank access failed: %d\n", error);
      return error;
    }
  }
  // The NAND controller's driver does its own setup; here its bank is merely recorded, for the
  // NWAIT check.
  if (bank != FMC2_NAND) {
    if (int error = vexa_fmc2_ebi_setup_cs(ebi, child, int(bank), ebi->data->child_props())) {
      dev_err(dev, "setup chip select %d failed: %d\n", bank, error);
      return error;
    }
  }
  // Set last, so that the mask contains just the banks whose access check and setup succeeded.
  ebi->bank_assigned |= 1 << bank;
  return 0;
}

int vexa_fmc2_ebi_parse_dt(udevice *dev, vexa_fmc2_ebi *ebi) {
  for (ofnode child : ofnode_subnodes(dev_ofnode(dev))) {
    if (!ofnode_is_enabled(child)) continue;
    if (int error = vexa_fmc2_ebi_parse_child(dev, ebi, child)) return error;
  }
  if (!ebi->bank_assigned) {
    dev_warn(dev, "no subnodes found, disable the driver.\n");
    return -ENODEV;
  }
  // Has to wait for the last child: the NAND node may come anywhere in the list, and the check
  // reads control registers that the setup of the banks has written.
  return ebi->data->nwait_used_by_ctrls ? ebi->data->nwait_used_by_ctrls(ebi) : 0;
}

// Indexes `variants`; the match table below hands the value over as driver data.
enum Variant : ulong { kVexor1, kVexor25 };

// The first generation's enable bit is bit 31 of the first bank's control register, the vexor25's
// is in the common configuration.
constexpr vexa_fmc2_ebi_data variants[] = {
    [kVexor1] = {.child_props = vexa_fmc2_child_props,
                 .enable = {Reg32{0x00}, 31},
                 .nwait_used_by_ctrls = vexa_fmc2_ebi_nwait_used_by_ctrls},
    [kVexor25] = {.child_props = vexa_fmc2_vexor25_child_props,
                  .enable = Common::enabled,
                  .check_rif = vexa_fmc2_ebi_vexor25_check_rif},
};

int vexa_fmc2_ebi_probe(udevice *dev) {
  auto *ebi = priv<vexa_fmc2_ebi>(dev);
  ebi->data = &variants[dev_get_driver_data(dev)];
  fdt_addr_t base = dev_read_addr(dev);
  if (base == FDT_ADDR_T_NONE) return -EINVAL;
  ebi->io_base = Mmio{base};
  if (int error = vexa_fmc2_start(dev, dev, &ebi->clk)) return error;
  // From here on, an early return stops the clock again; dismiss() below keeps it running after
  // success.
  ScopeExit stop{[&] { vexa_fmc2_stop(&ebi->clk); }};

  // Being refused the common configuration is no error by itself. Another processor may have set
  // it up, but then the controller must be ready already, because we can't enable it.
  ebi->access_granted = !ebi->data->check_rif || !ebi->data->check_rif(ebi, 0);
  if (!ebi->access_granted && ebi->io_base.get(Status::not_ready)) {
    dev_err(dev, "FMC2 is not ready to be used.\n");
    return -EACCES;
  }
  if (int error = vexa_fmc2_ebi_parse_dt(dev, ebi)) return error;
  // The controller is switched on after its banks have been programmed, and left alone if the
  // common configuration isn't ours.
  if (ebi->access_granted) ebi->io_base.set(ebi->data->enable, true);
  stop.dismiss();
  return 0;
}

constexpr udevice_id vexa_fmc2_ebi_match[] = {{"zq,vexor1-fmc2-ebi", kVexor1}, {"zq,vexor25-fmc2-ebi", kVexor25}, {}};

}  // namespace

DRIVER(vexa_fmc2_ebi) = {
    .name = "vexa_fmc2_ebi",
    .id = UCLASS_NOP,
    .of_match = vexa_fmc2_ebi_match,
    .bind = dm_scan_fdt_dev,
    .probe = vexa_fmc2_ebi_probe,
    .priv_auto = sizeof(vexa_fmc2_ebi),
};

}  // namespace tarn
