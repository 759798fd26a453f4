// The octal memory interface as a bus for SPI memories: what its two sources share.
#pragma once

#include "drivers/spi/spi_mem.h"
#include "omi.h"

namespace tarn {

constexpr int kOspiChipSelects = 2;

struct vexa_ospi_flash {
  u64 str_idcode;  // the identification, read slowly; 0: not yet
  u64 dtr_idcode;  // how it looks with eight lines and both clock edges
  bool is_spi_nor;
  bool is_str_calibration;  // one is running
  bool dtr_calibration_done_once;
  bool octal_dtr;
};

struct vexa_ospi_priv {
  udevice *omi_dev;
  vexa_ospi_flash flash[kOspiChipSelects];
  int cs_used;  // -1: none yet

  vexa_ospi_flash &used_flash() { return flash[cs_used]; }
};

[[nodiscard]] int vexa_ospi_send(udevice *omi_dev, const spi_mem_op *op, omi_mode mode);
[[nodiscard]] int vexa_ospi_set_clock(udevice *bus, uint hz);

// The search for delays with which data arrives right: with one clock edge, and with both.
[[nodiscard]] int vexa_ospi_str_calibration(udevice *bus);
[[nodiscard]] int vexa_ospi_dtr_calibration(udevice *bus);
[[nodiscard]] int vexa_ospi_readid(udevice *omi_dev);

}  // namespace tarn
