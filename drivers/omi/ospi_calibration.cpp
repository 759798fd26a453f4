// Above 50 MHz, the sampling point must be calibrated. The chip's ID, read once at low speed, is the reference: the
// delay block is set so that the same ID is read at full speed.
#include <cstring>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "ospi.h"

namespace tarn {
namespace {

constexpr u8 kMacronix = 0xc2;
constexpr u8 kReadId = 0x9f;

struct Id {
  u8 bytes[8];
};
Id bytes_of(u64 idcode) { return __builtin_bit_cast(Id, idcode); }

// In octal DTR mode, Macronix chips send each byte of the ID twice.
u64 expected_dtr_id(u64 idcode) {
  Id id = bytes_of(idcode), doubled;
  if (id.bytes[0] != kMacronix) return idcode;
  for (int i = 0; i < 8; i++) doubled.bytes[i] = id.bytes[i / 2];
  return __builtin_bit_cast(u64, doubled);
}

int read_str_id(udevice *omi_dev, vexa_ospi_flash *flash) {
  alignas(u64) u64 id = 0;
  spi_mem_op op = {.cmd = {.opcode = kReadId},
                   .dummy = {.nbytes = u8(!flash->is_spi_nor), .buswidth = 1},
                   .data = {.buswidth = 1, .dir = SPI_MEM_DATA_IN, .nbytes = sizeof id, .buf = {.in = &id}}};
  if (int error = vexa_ospi_send(omi_dev, &op, kIndirectRead)) return error;
  if (flash->str_idcode) return id == flash->str_idcode ? 0 : -EIO;
  flash->str_idcode = id;
  if (flash->is_spi_nor) flash->dtr_idcode = expected_dtr_id(id);
  return 0;
}

int read_dtr_id(udevice *omi_dev, const vexa_ospi_flash *flash) {
  if (!flash->octal_dtr || !flash->is_spi_nor || bytes_of(flash->str_idcode).bytes[0] != kMacronix) return -EOPNOTSUPP;
  u64 id = 0;
  spi_mem_op op = {
      .cmd = {.nbytes = 2, .buswidth = 8, .dtr = true, .opcode = 0x9f60},
      .addr = {.nbytes = 4, .buswidth = 8, .dtr = true},
      .dummy = {.nbytes = 8, .buswidth = 8, .dtr = true},
      .data = {.buswidth = 8, .dtr = true, .dir = SPI_MEM_DATA_IN, .nbytes = sizeof id, .buf = {.in = &id}}};
  if (int error = vexa_ospi_send(omi_dev, &op, kIndirectRead)) return error;
  return id == flash->dtr_idcode ? 0 : -EIO;
}

ulong bus_frequency(udevice *omi_dev) {
  ulong prescaler = omi_regs(omi_dev).get(Omi::prescaler);
  return (plat<vexa_omi_plat>(omi_dev)->clock_rate + prescaler) / (prescaler + 1);
}

// Calibrates twice, with normal sampling and with sampling half a clock cycle later, and keeps the setting with the
// wider window.
int find_str_delay(udevice *omi_dev) {
  Mmio regs = omi_regs(omi_dev);
  u8 early_window = 0, late_window = 0;
  u32 early_setting = 0;
  int early_error = vexa_omi_dlyb_configure(omi_dev, false, 0);
  if (!early_error) early_error = vexa_omi_dlyb_find_tap(omi_dev, true, &early_window);
  if (!early_error) vexa_omi_dlyb_get_cr(omi_dev, &early_setting);
  vexa_omi_dlyb_stop(omi_dev);

  int late_error = vexa_omi_dlyb_configure(omi_dev, false, 0);
  regs.set(Omi::late_sampling, true);
  if (!late_error) late_error = vexa_omi_dlyb_find_tap(omi_dev, true, &late_window);
  if (early_error && late_error) {
    dev_info(omi_dev, "Calibration phase failed\n");
    return late_error;
  }
  if (!late_error && late_window > early_window) return 0;
  regs.set(Omi::late_sampling, false);
  vexa_omi_dlyb_stop(omi_dev);
  return vexa_omi_dlyb_set_cr(omi_dev, early_setting);
}

}  // namespace

int vexa_ospi_readid(udevice *omi_dev) {
  vexa_ospi_flash &flash = priv<vexa_ospi_priv>(priv<vexa_omi_priv>(omi_dev)->dev)->used_flash();
  return flash.is_str_calibration ? read_str_id(omi_dev, &flash) : read_dtr_id(omi_dev, &flash);
}

int vexa_ospi_str_calibration(udevice *bus) {
  auto *ospi = priv<vexa_ospi_priv>(bus);
  udevice *omi_dev = ospi->omi_dev;
  vexa_ospi_flash &flash = ospi->used_flash();
  flash.is_str_calibration = true;
  ScopeExit done{[&] { flash.is_str_calibration = false; }};

  ulong wanted = bus_frequency(omi_dev);
  if (int error = vexa_ospi_set_clock(bus, kOmiSafeFrequency)) return error;
  const vexa_ospi_flash known = flash;
  flash.str_idcode = 0;
  if (!vexa_ospi_readid(omi_dev)) {
    if (int error = vexa_ospi_set_clock(bus, uint(wanted))) return error;
    if (known.str_idcode && flash.str_idcode != known.str_idcode) {
      // A different ID: the chip was just switched to octal DTR mode. Its next command, the first one in that mode,
      // starts the DTR calibration.
      flash = known;
      return 0;
    }
    if (wanted <= kOmiSafeFrequency || !find_str_delay(omi_dev)) return 0;
  }
  dev_info(omi_dev, "Set flash frequency to a safe value (%d Hz)\n", int(kOmiSafeFrequency));
  vexa_omi_dlyb_stop(omi_dev);
  omi_regs(omi_dev).set(Omi::late_sampling, false);
  return vexa_ospi_set_clock(bus, kOmiSafeFrequency);
}

int vexa_ospi_dtr_calibration(udevice *bus) {
  udevice *omi_dev = priv<vexa_ospi_priv>(bus)->omi_dev;
  omi_regs(omi_dev).set(Omi::delay_bypass, false);
  return vexa_omi_calibrate(omi_dev, bus_frequency(omi_dev));
}

}  // namespace tarn
