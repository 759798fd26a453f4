// Where the environment is stored, which the board decides.
#pragma once

namespace tarn {

enum env_location : int {
  ENVL_UNKNOWN,
  ENVL_EEPROM,
  ENVL_EXT4,
  ENVL_FAT,
  ENVL_FLASH,
  ENVL_MMC,
  ENVL_NAND,
  ENVL_NVRAM,
  ENVL_ONENAND,
  ENVL_REMOTE,
  ENVL_SPI_FLASH,
  ENVL_UBI,
  ENVL_NOWHERE,
};

enum env_operation : int { ENVOP_GET_CHAR, ENVOP_INIT, ENVOP_LOAD, ENVOP_SAVE, ENVOP_ERASE };

env_location env_get_location(env_operation op, int prio);

}  // namespace tarn
