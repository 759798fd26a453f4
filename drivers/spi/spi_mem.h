// Commands to memories on a SPI bus: one record describes command, address, dummy and data phase, and the layer lets
// the controller execute it or splits it into plain transfers.
#pragma once

#include "drivers/spi/spi.h"

namespace tarn {

enum spi_mem_data_dir : u8 { SPI_MEM_NO_DATA, SPI_MEM_DATA_IN, SPI_MEM_DATA_OUT };

struct spi_mem_op {
  struct {
    u8 nbytes = 1;
    u8 buswidth = 1;
    bool dtr = false;
    u16 opcode;  // if it has two bytes, the high one is sent first
  } cmd;
  struct {
    u8 nbytes;
    u8 buswidth;
    bool dtr;
    u64 val;
  } addr;
  struct {
    u8 nbytes;
    u8 buswidth;
    bool dtr;
  } dummy;
  struct {
    u8 buswidth;
    bool dtr;
    bool dtr_swab16;
    spi_mem_data_dir dir;
    u32 nbytes;
    union {
      void *in;
      const void *out;
    } buf;
  } data;
};

struct spi_controller_mem_ops {
  int (*adjust_op_size)(spi_slave *slave, spi_mem_op *op);
  bool (*supports_op)(spi_slave *slave, const spi_mem_op *op);
  int (*exec_op)(spi_slave *slave, const spi_mem_op *op);
};

bool spi_mem_supports_op(spi_slave *slave, const spi_mem_op *op);
bool spi_mem_default_supports_op(spi_slave *slave, const spi_mem_op *op);
bool spi_mem_dtr_supports_op(spi_slave *slave, const spi_mem_op *op);  // for controllers with double transfer rate
bool spi_mem_check_buswidth(spi_slave *slave, const spi_mem_op *op);
[[nodiscard]] int spi_mem_exec_op(spi_slave *slave, const spi_mem_op *op);
// Shortens the data to what one operation can transfer.
[[nodiscard]] int spi_mem_adjust_op_size(spi_slave *slave, spi_mem_op *op);

}  // namespace tarn
