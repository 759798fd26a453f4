// Resets a chip. After that, the chip uses the slowest timing mode until it is switched to a faster one.
#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

// The chip is switched before the controller, so if the chip's command fails, the controller keeps
// its old timing. Without a hook or a chosen interface there is nothing to switch, which counts as
// success.
int nand_setup_data_interface(nand_chip *chip, int chipnr) {
  constexpr int kTimingModeFeature = 0x01;
  if (!chip->setup_data_interface || !chip->data_interface) return 0;
  if (chip->onfi_version && chip->onfi_params.opt_cmd & nand_onfi_params::kSetGetFeatures) {
    const u8 mode[4] = {u8(chip->onfi_timing_mode_default)};
    if (int error = chip->onfi_set_features(chip, kTimingModeFeature, mode)) return error;
  }
  return chip->setup_data_interface(chip, chipnr, chip->data_interface);
}

int nand_reset(nand_chip *chip, int chipnr) {
  mtd_info *mtd = &chip->mtd;
  // The controller must slow down before the reset, because a reset chip no longer follows a
  // faster mode.
  if (chip->setup_data_interface) {
    int error = chip->setup_data_interface(chip, chipnr, nand_get_default_data_interface());
    if (error) {
      log_err(UCLASS_MTD, "nand_base: Failed to configure data interface to SDR timing mode 0\n");
      return error;
    }
  }
  chip->select_chip(mtd, chipnr);
  int error = nand_reset_op(chip);
  // Deselects the chip before the error is looked at, so a failed reset doesn't leave it selected.
  chip->select_chip(mtd, -1);
  if (error) return error;

  chip->select_chip(mtd, chipnr);
  error = nand_setup_data_interface(chip, chipnr);
  chip->select_chip(mtd, -1);
  return error;
}

}  // namespace tarn
