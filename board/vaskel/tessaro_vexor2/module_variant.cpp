// Removes from a device tree what a module variant doesn't have.
#include "module_variant.h"

#include <cstring>

#include <libfdt.h>

#include "common/console/log.h"
#include "devicetree/flat_tree_map.h"
#include "drivers/core/device.h"
#include "drivers/soc/soc.h"
#include "lib/bytes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

// Backup registers that the earlier boot stage fills with the order code.
struct BackupRegisters {
  static constexpr Reg32 variant_a{0x1d0}, variant_b{0x1d4};
};

constexpr u32 kInterruptToCpu0 = 0x108;  // third cell of an interrupt specifier

void remove_graphics(void *fdt) {
  remove_node(fdt, "/thermal-zones/cpu-thermal/trips/gpu-alert");
  remove_node(fdt, "/thermal-zones/cpu-thermal/cooling-maps/map1");
  // One of the clock controller's inputs comes from the display. A phandle of 0 marks it as missing.
  constexpr int kDisplayClockCell = 632;
  set_cell(fdt, "/soc@0/clock-controller@44200000", "clocks", kDisplayClockCell, 0);
  remove_node(fdt, PERIPHERAL_BUS "/dsi@48000000");
  remove_node(fdt, PERIPHERAL_BUS "/lvds@48060000");
  remove_node(fdt, PERIPHERAL_BUS "/vdec@480d0000");
  remove_node(fdt, PERIPHERAL_BUS "/venc@480e0000");
  remove_node(fdt, PERIPHERAL_BUS "/gpu@48280000", "Cannot remove /%s : %d\n");
}

void remove_single_core_nodes(void *fdt) {
  remove_node(fdt, "/cpus/cpu@1");
  remove_node(fdt, "/psci/power-domain-cpu1");
  for (int offset : {8, 20, 32, 44}) set_cell(fdt, "/timer", "interrupts", offset, kInterruptToCpu0);
  remove_node(fdt, "/soc@0/cpu-debug@4a310000");
  remove_node(fdt, "/soc@0/cti@4a320000");
  remove_node(fdt, "/soc@0/etm@4a340000");
  remove_node(fdt, "/soc@0/funnel@4a020000/in-ports/port@1");
  set_cell(fdt, "/interrupt-controller@4ac00000", "interrupts", 8, kInterruptToCpu0);
  set_cell(fdt, "/firmware/optee", "interrupts", 8, kInterruptToCpu0);
  remove_node(fdt, PERIPHERAL_BUS "/can@402d0000");
  remove_node(fdt, PERIPHERAL_BUS "/can@402e0000");
  remove_node(fdt, PERIPHERAL_BUS "/can@402f0000");
  remove_node(fdt, PERIPHERAL_BUS "/eth2@482d0000");
}

// Finds a node that is about to be changed. The index of flat_tree_map.h must be dropped before a change, but is kept
// if there is no such node: that is often the case, and the index makes the next search fast.
int find_for_edit(void *fdt, const char *path) {
  int node = flat_path(fdt, path);
  if (node >= 0) forget_flat_tree_map();
  return node;
}

void set_memory_size(void *fdt, u64 size) {
  int node = find_for_edit(fdt, "/memory@80000000");
  be64 reg[] = {0x80000000, size};
  if (node >= 0) fdt_setprop(fdt, node, "reg", reg, sizeof(reg));
}

}  // namespace

ModuleVariant ModuleVariant::read() {
  Mmio regs{kBackupRegisters};
  u32 a = regs.read(BackupRegisters::variant_a), b = regs.read(BackupRegisters::variant_b);
  return {a, b};
}

u64 ModuleVariant::ram_size() const {
  switch (memory()) {
    case '0':
    case '4': return 512 * MiB;
    case '1':
    case '5': return 1 * GiB;
    case '3': return 4 * GiB;
    default: return 0;
  }
}

void remove_node(void *fdt, const char *path, const char *message) {
  int node = find_for_edit(fdt, path);
  if (node == -FDT_ERR_NOTFOUND) return;
  int error = node < 0 ? node : fdt_del_node(fdt, node);
  if (error) log_err(LOGC_BOARD, runtime_format(message), path + 1, error);
}

void set_cell(void *fdt, const char *path, const char *property, int offset, u32 value) {
  int node = find_for_edit(fdt, path);
  be32 cell = value;
  if (node >= 0)
    fdt_setprop_inplace_namelen_partial(fdt, node, property, strlen(property), offset, &cell, sizeof(cell));
}

void disable_node(void *fdt, const char *path) {
  int node = find_for_edit(fdt, path);
  if (node == -FDT_ERR_NOTFOUND) return;
  if (node < 0 || fdt_setprop_string(fdt, node, "status", "disabled"))
    log_err(LOGC_BOARD, "Cannot disabled %s\n", path + 1);
}

void remove_absent_hardware(void *fdt, const ModuleVariant &variant) {
  if (!variant.has_switch()) remove_node(fdt, PERIPHERAL_BUS "/ttt-sw@4c000000", "Cannot remove %s node\n");
  if (!variant.has_gpu()) remove_graphics(fdt);
  if (variant.has_one_core()) remove_single_core_nodes(fdt);
  if (!variant.has_crypto()) {
    remove_node(fdt, PERIPHERAL_BUS "/crypto@42030000");
    remove_node(fdt, PERIPHERAL_BUS "/crypto@42040000");
  }
}

void disable_second_ethernet(void *fdt) {
  remove_node(fdt, PERIPHERAL_BUS "/eth1@482c0000/mdio1");
  disable_node(fdt, PERIPHERAL_BUS "/eth1@482c0000");
}

void fit_loader_tree(void *fdt, const ModuleVariant &variant) {
  if (u64 size = variant.ram_size()) set_memory_size(fdt, size);
  remove_absent_hardware(fdt, variant);
  if (variant.has_one_core()) {
    // Sets the second interrupt and its core to 0. In the operating system's tree, fit_os_tree() removes them.
    for (int offset : {12, 16, 20}) set_cell(fdt, "/arm-pmu", "interrupts", offset, 0);
    set_cell(fdt, "/arm-pmu", "interrupt-affinity", 4, 0);
  }
  if (!variant.has_second_phy()) disable_second_ethernet(fdt);
}

}  // namespace tarn
