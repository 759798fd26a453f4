// The octal memory interface as a bus for SPI memories: shared by ospi.cpp and ospi_calibration.cpp.
#pragma once

#include "drivers/spi/spi_mem.h"
#include "omi.h"

namespace tarn {

constexpr int kOspiChipSelects = 2;

struct vexa_ospi_flash {
  u64 str_idcode;  // the chip's ID, read at low speed; 0: not read yet
  u64 dtr_idcode;  // the same ID as the chip sends it in octal DTR mode
  bool is_spi_nor;
  bool is_str_calibration;  // a single data rate (STR) calibration is running
  bool dtr_calibration_done_once;
  bool octal_dtr;
};

struct vexa_ospi_priv {
  udevice *omi_dev;
  vexa_ospi_flash flash[kOspiChipSelects];
  int cs_used;  // -1: none; the next claim calibrates again

  vexa_ospi_flash &used_flash() { return flash[cs_used]; }
};

[[nodiscard]] int vexa_ospi_send(udevice *omi_dev, const spi_mem_op *op, omi_mode mode);
[[nodiscard]] int vexa_ospi_set_clock(udevice *bus, uint hz);

// Calibrate the delays for single (STR) and for double data rate (DTR).
[[nodiscard]] int vexa_ospi_str_calibration(udevice *bus);
[[nodiscard]] int vexa_ospi_dtr_calibration(udevice *bus);
[[nodiscard]] int vexa_ospi_readid(udevice *omi_dev);

}  // namespace tarn
