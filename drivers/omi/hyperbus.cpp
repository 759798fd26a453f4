// The octal memory interface with a HyperFlash. Ordinary reads are plain loads from the memory-mapped window. The
// window doesn't support writes, so the driver of memory-mapped flash sends commands, reads the status and writes data
// through the controller, one 16-bit word at a time.
#include <algorithm>
#include <bit>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/mtd/flash.h"
#include "lib/error_codes.h"
#include "omi.h"

namespace tarn {
namespace {

struct Latency {
  static constexpr Field access_time{Omi::hlcr, 15, 8};
  static constexpr Bit write_zero{Omi::hlcr, 1};
};

constexpr u32 kHyperBus = 4;           // memory type
constexpr u32 kProtocol = 0x2c003c00;  // eight lines and double data rate for address and data, and a data strobe
constexpr ulong kLargestPrescaler = 255;
constexpr ulong kSecond = 1'000'000'000;

struct vexa_hb_plat {
  ulong flash_freq;
  u32 tacc;  // access time in ns
  u32 cs;
  bool wzl;  // writes without latency
};

struct vexa_hb_priv {
  udevice *dev, *omi_dev;
  ulong real_flash_freq;
};

int move_word(udevice *omi_dev, ulong addr, u16 *value, bool read) {
  Mmio regs = omi_regs(omi_dev);
  regs.set(Omi::mode, read ? kIndirectRead : kIndirectWrite);
  regs.write(Omi::address, u32(addr - plat<vexa_omi_plat>(omi_dev)->mm_base));
  if (int error = vexa_omi_tx_poll(omi_dev, value, sizeof *value, read)) return error;
  return vexa_omi_wait_cmd(omi_dev);
}

int vexa_hb_xfer(udevice *dev, ulong addr, u16 *value, bool read) {
  udevice *omi_dev = priv<vexa_hb_priv>(dev)->omi_dev;
  int error = vexa_omi_abort(omi_dev);
  if (error) {
    dev_err(omi_dev, "%s abort timeout:%d\n", __func__, error);
  } else {
    error = move_word(omi_dev, addr, value, read);
    if (error) vexa_omi_abort(omi_dev);
  }
  // Even after an error: all other code reads the flash through the window.
  omi_regs(omi_dev).set(Omi::mode, kMemoryMapped);
  memory_barrier();  // the window is another device than the registers, so only this keeps their order
  return error;
}

u16 load16(ulong addr) { return *reinterpret_cast<volatile u16 *>(addr); }

bool vexa_hb_test_cfi(ulong window) {
  flash_write16(0xf0, window);
  flash_write16(0x98, window + 0xaa);
  bool found = load16(window + 0x20) == 'Q' && load16(window + 0x22) == 'R' && load16(window + 0x24) == 'Y';
  flash_write16(0xf0, window);
  flash_write16(0xff, window);
  return found;
}

bool vexa_hb_test_sfdp(ulong window) {
  flash_write16(0xf0, window);
  flash_write16(0xaa, window + 0xaaa);
  flash_write16(0x55, window + 0x554);
  flash_write16(0x90, window + 0xaaa);
  bool found = load16(window) == ('S' | 'F' << 8) && load16(window + 2) == ('D' | 'P' << 8);
  flash_write16(0xf0, window);
  return found;
}

int vexa_hb_check_transfer(udevice *omi_dev) {
  auto *omi = plat<vexa_omi_plat>(omi_dev);
  return (omi->jedec_flash ? vexa_hb_test_sfdp : vexa_hb_test_cfi)(omi->mm_base) ? 0 : -EIO;
}

void vexa_hb_init(udevice *dev) {
  auto *hb = priv<vexa_hb_priv>(dev);
  auto *flash = plat<vexa_hb_plat>(dev);
  auto *omi = plat<vexa_omi_plat>(hb->omi_dev);
  Mmio regs = omi_regs(hb->omi_dev);
  regs.set(Omi::enable, true);
  regs.set(Omi::chip_select, flash->cs & 1);
  regs.write(Omi::dcr1, Omi::device_size(std::countr_zero(omi->mm_size)) | Omi::memory_type(kHyperBus));
  ulong prescaler = std::min((omi->clock_rate + flash->flash_freq - 1) / flash->flash_freq - 1, kLargestPrescaler);
  hb->real_flash_freq = omi->clock_rate / (prescaler + 1);
  regs.set(Omi::prescaler, u32(prescaler));
  regs.write(Omi::data_length, sizeof(u16) - 1);
  ulong period = std::max(kSecond / hb->real_flash_freq, 1ul);
  regs.write(Omi::hlcr,
             Latency::access_time(u32((flash->tacc + period - 1) / period)) | Latency::write_zero(flash->wzl));
  regs.write(Omi::ccr, kProtocol);
  regs.set(Omi::mode, kMemoryMapped);
}

int vexa_hb_calibrate(udevice *dev) {
  auto *hb = priv<vexa_hb_priv>(dev);
  return vexa_omi_calibrate(hb->omi_dev, hb->real_flash_freq);
}

int vexa_hb_probe(udevice *dev) {
  auto *hb = priv<vexa_hb_priv>(dev);
  udevice *omi_dev = hb->omi_dev = dev_get_parent(dev);
  hb->dev = priv<vexa_omi_priv>(omi_dev)->dev = dev;
  auto *omi = plat<vexa_omi_plat>(omi_dev);
  if (!omi->mm_size) {
    dev_err(dev, "Memory-map region not found\n");
    return -EINVAL;
  }
  if (!omi->dlyb_base) {
    dev_err(dev, "Incorrect delay block base address\n");
    return -EINVAL;
  }
  if (int error = vexa_omi_start(omi_dev, "HyperBus clock")) return error;
  priv<vexa_omi_priv>(omi_dev)->check_transfer = vexa_hb_check_transfer;
  vexa_hb_init(dev);
  flash_set_window({omi->mm_base, omi->mm_size, dev, vexa_hb_xfer});
  int error = vexa_hb_calibrate(dev);
  if (error) flash_set_window({});
  return error;
}

int vexa_hb_remove(udevice *) {
  flash_set_window({});
  return 0;
}

int vexa_hb_of_to_plat(udevice *dev) {
  auto *flash = plat<vexa_hb_plat>(dev);
  ofnode node = dev_read_first_subnode(dev);
  if (int error = ofnode_read_u32(node, "reg", &flash->cs)) {
    dev_err(dev, "could not retrieve reg property: %d\n", error);
    return error;
  }
  flash->flash_freq = ofnode_read_u32_default(node, "zq,max-frequency", 0);
  if (!flash->flash_freq) {
    dev_err(dev, "Can't find zq,max-frequency property\n");
    return -ENOENT;
  }
  flash->tacc = ofnode_read_u32_default(node, "zq,tacc-ns", 0);
  flash->wzl = ofnode_read_bool(node, "zq,wzl");
  return 0;
}

}  // namespace

DRIVER(vexa_hyperbus) = {
    .name = "vexa_hyperbus",
    .id = UCLASS_MTD,
    .bind = dm_scan_fdt_dev,
    .probe = vexa_hb_probe,
    .remove = vexa_hb_remove,
    .of_to_plat = vexa_hb_of_to_plat,
    .priv_auto = sizeof(vexa_hb_priv),
    .plat_auto = sizeof(vexa_hb_plat),
};

}  // namespace tarn
