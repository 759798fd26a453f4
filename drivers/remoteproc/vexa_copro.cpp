// The SoC's auxiliary microcontroller. Its firmware is loaded and started either by the secure OS, which checks it, or
// directly through the reset lines. The address and size of the firmware's resource table are stored in two cells of
// non-volatile storage.
#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/misc/misc.h"
#include "drivers/remoteproc/remoteproc.h"
#include "drivers/reset/reset.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"
#include "rproc_optee.h"

namespace tarn {
namespace {

struct vexa_copro_privdata {
  reset_ctl mcu_reset, hold_boot;
  ulong rsc_table_addr, rsc_table_size;
  nvmem_cell rsc_t_addr_cell, rsc_t_size_cell;  // their device is null if the board has no such cell
  rproc_optee trproc;
};

enum Processor : u32 { kVexor1M4 = 0, kVexor2M33 = 1 };

vexa_copro_privdata *data_of(const udevice *dev) { return priv<vexa_copro_privdata>(dev); }

int find_cell(udevice *dev, const char *name, nvmem_cell *cell) {
  int error = nvmem_cell_get_by_name(dev, name, cell);
  if (!error) return 0;
  *cell = {};
  return error == -ENODATA || error == -ENOENT ? 0 : error;
}

int write_cell(nvmem_cell *cell, ulong value) {
  le32 word = value;
  return cell->nvmem ? nvmem_cell_write(cell, &word, sizeof(word)) : 0;
}

int publish_resource_table(vexa_copro_privdata *data) {
  if (int error = write_cell(&data->rsc_t_addr_cell, data->rsc_table_addr)) return error;
  return write_cell(&data->rsc_t_size_cell, data->rsc_table_size);
}

int assert_line(udevice *dev, reset_ctl *line, const char *name) {
  int error = reset_assert(line);
  if (error) dev_err(dev, "Unable to assert %s (ret=%d)\n", name, error);
  return error;
}

int halt(udevice *dev) {
  vexa_copro_privdata *data = data_of(dev);
  if (int error = assert_line(dev, &data->hold_boot, "hold boot")) return error;
  return assert_line(dev, &data->mcu_reset, "reset line");
}

int get_reset_lines(udevice *dev) {
  if (int error = reset_get_by_name(dev, "mcu_rst", &data_of(dev)->mcu_reset)) {
    dev_err(dev, "failed to get reset (%d)\n", error);
    return error;
  }
  int error = reset_get_by_name(dev, "hold_boot", &data_of(dev)->hold_boot);
  if (error) dev_err(dev, "failed to get hold boot (%d)\n", error);
  return error;
}

int delegate_to_optee(udevice *dev) {
  int error = rproc_optee_open(&data_of(dev)->trproc);
  if (error) dev_err(dev, "failed to delegate to OP-TEE\n");
  else dev_info(dev, "delegate the firmware management to OP-TEE\n");
  return error;
}

int vexa_copro_probe(udevice *dev) {
  vexa_copro_privdata *data = data_of(dev);
  data->trproc.proc_id = dev_get_driver_data(dev);
  if (data->trproc.proc_id == kVexor2M33) {
    if (int error = find_cell(dev, "rsc-tbl-addr", &data->rsc_t_addr_cell)) return error;
    if (int error = find_cell(dev, "rsc-tbl-size", &data->rsc_t_size_cell)) return error;
  }
  bool is_delegated = device_is_compatible(dev, "zq,vexor1-m4-tee") || device_is_compatible(dev, "zq,vexor2-m33-tee");
  return is_delegated ? delegate_to_optee(dev) : get_reset_lines(dev);
}

int vexa_copro_remove(udevice *dev) {
  rproc_optee *trproc = &data_of(dev)->trproc;
  return trproc->tee ? rproc_optee_close(trproc) : 0;
}

// Translates an address of the processor to a physical address. Returns 0 on failure.
ulong translate(udevice *dev, ulong address) {
  be32 cell = address;
  u64 translated = dev_translate_dma_address(dev, &cell);
  if (translated != FDT_ADDR_T_NONE) return translated;
  dev_err(dev, "Unable to convert address %ld\n", address);
  return 0;
}

ulong vexa_copro_device_to_phys(udevice *dev, ulong da, ulong size) {
  ulong start = translate(dev, da);
  return start && translate(dev, da + size - 1) ? start : 0;
}

void *vexa_copro_device_to_virt(udevice *dev, ulong da, ulong size) {
  return reinterpret_cast<void *>(vexa_copro_device_to_phys(dev, da, size));
}

int vexa_copro_load(udevice *dev, ulong addr, ulong size) {
  vexa_copro_privdata *data = data_of(dev);
  if (data->trproc.tee) return rproc_optee_load(&data->trproc, addr, size);
  if (int error = halt(dev)) return error;
  ulong table = 0, table_size = 0;
  int error = rproc_elf32_load_rsc_table(dev, addr, size, &table, &table_size);
  if (error && error != -ENODATA) return error;
  data->rsc_table_addr = table_size ? vexa_copro_device_to_phys(dev, table, table_size) : 0;
  data->rsc_table_size = table_size;
  return rproc_elf32_load_image(dev, addr, size);
}

int vexa_copro_stop(udevice *dev) {
  vexa_copro_privdata *data = data_of(dev);
  if (int error = data->trproc.tee ? rproc_optee_stop(&data->trproc) : halt(dev)) return error;
  data->rsc_table_addr = data->rsc_table_size = 0;
  switch (data->trproc.proc_id) {
    case kVexor1M4: return -EOPNOTSUPP;
    case kVexor2M33: return publish_resource_table(data);
    default: return 0;
  }
}

// Releases the hold-boot line, which starts the processor. Asserts it again at once, so that the processor doesn't
// start by itself after its next reset.
int release(udevice *dev) {
  reset_ctl *hold_boot = &data_of(dev)->hold_boot;
  if (int error = reset_deassert(hold_boot)) {
    dev_err(dev, "Unable to deassert hold boot (ret=%d)\n", error);
    return error;
  }
  assert_line(dev, hold_boot, "hold boot");
  return 0;
}

int start_by_optee(vexa_copro_privdata *data) {
  if (int error = rproc_optee_get_rsc_table(&data->trproc, &data->rsc_table_addr, &data->rsc_table_size)) return error;
  return rproc_optee_start(&data->trproc);
}

int vexa_copro_start(udevice *dev) {
  vexa_copro_privdata *data = data_of(dev);
  if (int error = data->trproc.tee ? start_by_optee(data) : release(dev)) return error;
  switch (data->trproc.proc_id) {
    case kVexor1M4: return -EOPNOTSUPP;
    case kVexor2M33: {
      int error = publish_resource_table(data);
      if (error) vexa_copro_stop(dev);
      return error;
    }
    default: return 0;
  }
}

int vexa_copro_is_running(udevice *dev) { return -EOPNOTSUPP; }

constexpr dm_rproc_ops vexa_copro_ops = {
    .load = vexa_copro_load,
    .start = vexa_copro_start,
    .stop = vexa_copro_stop,
    .reset = vexa_copro_stop,
    .is_running = vexa_copro_is_running,
    .device_to_virt = vexa_copro_device_to_virt,
};

constexpr udevice_id vexa_copro_ids[] = {
    {"zq,vexor1-m4", kVexor1M4},
    {"zq,vexor1-m4-tee", kVexor1M4},
    {"zq,vexor2-m33-tee", kVexor2M33},
    {},
};

}  // namespace

DRIVER(vexa_copro) = {
    .name = "vexa_copro",
    .id = UCLASS_REMOTEPROC,
    .of_match = vexa_copro_ids,
    .probe = vexa_copro_probe,
    .remove = vexa_copro_remove,
    .priv_auto = sizeof(vexa_copro_privdata),
    .ops = &vexa_copro_ops,
    .flags = DRVF_OS_PREPARE,
};

}  // namespace tarn
