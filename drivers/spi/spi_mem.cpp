// See spi_mem.h.
#include "drivers/spi/spi_mem.h"

#include <algorithm>

#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

const dm_spi_ops *operations(const spi_slave *slave) { return driver_ops<dm_spi_ops>(dev_get_parent(slave->dev)); }
const spi_controller_mem_ops *mem_operations(const spi_slave *slave) { return operations(slave)->mem_ops; }

bool width_allowed(const spi_slave *slave, u8 width, bool transmits) {
  u32 mode = slave->mode;
  u32 dual = transmits ? SPIM_TX_DUAL : SPIM_RX_DUAL, quad = transmits ? SPIM_TX_QUAD : SPIM_RX_QUAD;
  u32 octal = transmits ? SPIM_TX_OCTAL : SPIM_RX_OCTAL;
  switch (width) {
    case 1: return true;
    case 2: return mode & (dual | quad);
    case 4: return mode & quad;
    case 8: return mode & octal;
    default: return false;
  }
}

// Plain transfers use one line in each direction, even if the device tree lists more.
bool fits_plain_transfers(const spi_mem_op *op) {
  return std::max({op->cmd.buswidth, op->addr.buswidth, op->dummy.buswidth, op->data.buswidth}) <= 1;
}

uint header_length(const spi_mem_op *op) { return op->cmd.nbytes + op->addr.nbytes + op->dummy.nbytes; }

// Command, address and dummy bytes as one transfer, the data as a second one.
int exec_by_transfers(spi_slave *slave, const spi_mem_op *op) {
  u8 header[2 + 8 + 255], *next = header;
  *next++ = u8(op->cmd.opcode);
  for (int i = std::min<int>(op->addr.nbytes, 8); i--;) *next++ = u8(op->addr.val >> (8 * i));
  next = std::fill_n(next, op->dummy.nbytes, 0xff);

  bool has_data = op->data.dir != SPI_MEM_NO_DATA && op->data.nbytes;
  int error = spi_xfer(slave, uint(next - header) * 8, header, nullptr, has_data ? SPIX_BEGIN : SPIX_BEGIN | SPIX_END);
  if (error || !has_data) return error;
  bool receives = op->data.dir == SPI_MEM_DATA_IN;
  return spi_xfer(slave, op->data.nbytes * 8, receives ? nullptr : op->data.buf.out,
                  receives ? op->data.buf.in : nullptr, SPIX_END);
}

}  // namespace

bool spi_mem_check_buswidth(spi_slave *slave, const spi_mem_op *op) {
  return width_allowed(slave, op->cmd.buswidth, true) &&
         (!op->addr.nbytes || width_allowed(slave, op->addr.buswidth, true)) &&
         (!op->dummy.nbytes || width_allowed(slave, op->dummy.buswidth, true)) &&
         (op->data.dir == SPI_MEM_NO_DATA || width_allowed(slave, op->data.buswidth, op->data.dir == SPI_MEM_DATA_OUT));
}

bool spi_mem_default_supports_op(spi_slave *slave, const spi_mem_op *op) {
  if (op->cmd.dtr || op->addr.dtr || op->dummy.dtr || op->data.dtr || op->cmd.nbytes != 1) return false;
  return spi_mem_check_buswidth(slave, op);
}

bool spi_mem_dtr_supports_op(spi_slave *slave, const spi_mem_op *op) {
  auto odd = [](const auto &phase) { return phase.buswidth == 8 && phase.nbytes % 2; };
  return !odd(op->cmd) && !odd(op->addr) && !odd(op->dummy) && spi_mem_check_buswidth(slave, op);
}

bool spi_mem_supports_op(spi_slave *slave, const spi_mem_op *op) {
  auto *ops = mem_operations(slave);
  if (ops && ops->supports_op) return ops->supports_op(slave, op);
  return spi_mem_default_supports_op(slave, op) && ((ops && ops->exec_op) || fits_plain_transfers(op));
}

int spi_mem_exec_op(spi_slave *slave, const spi_mem_op *op) {
  if (!spi_mem_supports_op(slave, op)) return -ENOTSUPP;
  int error = spi_claim_bus(slave);
  if (error < 0) return error;
  auto *ops = mem_operations(slave);
  error = ops && ops->exec_op ? ops->exec_op(slave, op) : -ENOTSUPP;
  if (error == -ENOTSUPP && fits_plain_transfers(op)) error = exec_by_transfers(slave, op);
  spi_release_bus(slave);
  return error;
}

int spi_mem_adjust_op_size(spi_slave *slave, spi_mem_op *op) {
  auto *ops = mem_operations(slave);
  if (ops && ops->adjust_op_size) return ops->adjust_op_size(slave, op);
  if (ops && ops->exec_op) return 0;
  uint length = header_length(op);
  if (slave->max_write_size && length > slave->max_write_size) return -EINVAL;
  if (op->data.dir == SPI_MEM_DATA_IN) {
    if (slave->max_read_size) op->data.nbytes = std::min(op->data.nbytes, slave->max_read_size);
  } else if (slave->max_write_size) {
    op->data.nbytes = std::min(op->data.nbytes, slave->max_write_size - length);
  }
  return op->data.nbytes ? 0 : -EINVAL;
}

}  // namespace tarn
