// Transfers. The host's small blocks are collected in a staging buffer, so that the medium is written in large pieces.
#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/console/log.h"
#include "common/dma/dma.h"
#include "common/hash/checksum.h"
#include "common/text/format.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "storage/dfu/dfu_media.h"

namespace tarn {
namespace {

constexpr ulong kUsualBufferSize = 8 * MiB, kBufferUnit = 16384;  // a multiple of every medium's block size

const dfu_service *current_service;

ulong wanted_buffer_size(const dfu_entity *dfu) {
  if (dfu->layout == DFU_SCRIPT) return kUsualBufferSize;  // a smaller buffer could split one of its commands
  ulong size = env_get_ulong("dfu_bufsiz", 0, 0);
  size = size ? align_up(std::min(size, 1 * GiB), kBufferUnit) : kUsualBufferSize;
  return dfu->max_buf_size ? std::min(size, dfu->max_buf_size) : size;
}

u8 *dfu_get_buf(const dfu_entity *dfu) {
  ulong size = wanted_buffer_size(dfu);
  if (dfu_current.buffer && dfu_current.buffer_size == size) return dfu_current.buffer;
  dfu_free_buf();
  dfu_current.buffer = dma_buffer(size).release();
  if (dfu_current.buffer) dfu_current.buffer_size = size;
  else printf("%s: Could not memalign 0x%lx bytes\n", __func__, size);
  return dfu_current.buffer;
}

bool wants_hash() {
  const char *algorithm = env_get("dfu_hash_algo");
  if (!algorithm) return false;
  if (!strcmp(algorithm, "crc32")) return true;
  log_err(LOGC_NONE, "DFU hash method: %s not supported!\n", algorithm);
  return false;
}

void add_to_hash(dfu_transfer *transfer, ByteView data) {
  if (dfu_current.hashing)
    transfer->crc = crc32(transfer->crc, reinterpret_cast<const u8 *>(data.data()), uint(data.size()));
}

int dfu_transaction_initiate(dfu_entity *dfu, bool read) {
  dfu_transfer *transfer = &dfu->transfer;
  if (transfer->inited) return 0;
  dfu_transaction_cleanup(dfu);
  if (!dfu_get_buf(dfu)) return -ENOMEM;
  dfu_current.hashing = wants_hash();
  u64 size = 0;
  if (read) {
    if (int error = dfu->ops->get_medium_size(dfu, &size); error < 0) return error;
  }
  transfer->inited = true;
  if (const auto initiated = dfu_get_service().initiated) initiated(dfu);
  transfer->r_left = size > transfer->offset ? size - transfer->offset : 0;
  return 0;
}

// Checks that no block was lost, and updates the expected number.
bool in_sequence(dfu_transfer *transfer, int number, const char *function) {
  if (transfer->i_blk_seq_num != number) {
    printf("%s: Wrong sequence number! [%d] [%d]\n", function, transfer->i_blk_seq_num, number);
    return false;
  }
  transfer->i_blk_seq_num = (number + 1) & 0xffff;
  return true;
}

int fail(dfu_entity *dfu, const char *message, int error) {
  dfu_transaction_cleanup(dfu);
  if (const auto failed = dfu_get_service().failed) failed(dfu, message);
  return error;
}

int dfu_write_buffer_drain(dfu_entity *dfu) {
  dfu_transfer *transfer = &dfu->transfer;
  if (!transfer->held) return 0;
  ByteView data = bytes_at(static_cast<const void *>(dfu_current.buffer), std::exchange(transfer->held, 0));
  add_to_hash(transfer, data);
  int error = dfu->ops->write_medium(dfu, transfer->offset, data);
  transfer->offset += data.size();
  puts("#");
  return error;
}

// Collects a block in the staging buffer. Only full buffers are written to the medium, apart from the last piece.
int gather(dfu_entity *dfu, ByteView block) {
  while (!block.empty()) {
    size_t part = std::min<size_t>(block.size(), dfu_current.buffer_size - dfu->transfer.held);
    memcpy(dfu_current.buffer + dfu->transfer.held, block.data(), part);
    dfu->transfer.held += part;
    block = block.subspan(part);
    if (dfu->transfer.held < dfu_current.buffer_size) break;
    if (int error = dfu_write_buffer_drain(dfu)) return error;
  }
  return 0;
}

// Reads the next piece from the medium. Returns 1, 0 at the end, or a negative error.
int refill(dfu_entity *dfu) {
  dfu_transfer *transfer = &dfu->transfer;
  size_t wanted = std::min<u64>(dfu_current.buffer_size, transfer->r_left);
  transfer->held = transfer->taken = 0;
  if (!wanted) return 0;
  s64 got = dfu->ops->read_medium(dfu, transfer->offset, bytes_at(static_cast<void *>(dfu_current.buffer), wanted));
  if (got <= 0) return int(got);
  transfer->held = size_t(got);
  transfer->offset += u64(got);
  transfer->r_left -= u64(got);
  puts("#");
  return 1;
}

int dfu_read_buffer_fill(dfu_entity *dfu, ByteSpan buffer) {
  dfu_transfer *transfer = &dfu->transfer;
  size_t done = 0;
  while (done < buffer.size()) {
    if (transfer->taken == transfer->held) {
      int more = refill(dfu);
      if (more < 0) return more;
      if (!more) break;
    }
    size_t part = std::min(buffer.size() - done, transfer->held - transfer->taken);
    memcpy(buffer.data() + done, dfu_current.buffer + transfer->taken, part);
    add_to_hash(transfer, buffer.subspan(done, part));
    transfer->taken += part;
    done += part;
  }
  return int(done);
}

// Calls use(dfu) with the alternate for an image, or null if there is none.
int with_alternate(const char *wanted, const char *interface, const char *devstring, auto use) {
  ScopeExit release{dfu_free_entities};
  if (int error = dfu_init_env_entities(interface, devstring)) return error;
  HeapPtr<char> name{strdup(wanted)};
  if (!name) return -ENOMEM;
  *strchrnul(name.get(), '@') = '\0';
  return use(dfu_get_entity(dfu_get_alt(name.get())));
}

}  // namespace

const dfu_service &dfu_get_service() {
  static constexpr dfu_service kNone = {};
  return current_service ? *current_service : kNone;
}
void dfu_set_service(const dfu_service *service) { current_service = service; }

void dfu_free_buf() {
  free(std::exchange(dfu_current.buffer, nullptr));
  dfu_current.buffer_size = 0;
}
ulong dfu_get_buf_size() { return dfu_current.buffer_size; }

void dfu_transaction_cleanup(dfu_entity *dfu) { dfu->transfer = {}; }

int dfu_write(dfu_entity *dfu, ByteView block, int blk_seq_num) {
  if (int error = dfu_transaction_initiate(dfu, false); error < 0) return error;
  if (!in_sequence(&dfu->transfer, blk_seq_num, __func__)) return fail(dfu, "Wrong sequence number", kDfuWrongSequence);
  if (block.size() > dfu_current.buffer_size) {
    log_err(LOGC_NONE, "Buffer overflow! (0x%p + 0x%x > 0x%p)\n", dfu_current.buffer, uint(block.size()),
            dfu_current.buffer + dfu_current.buffer_size);
    return fail(dfu, "Buffer overflow", -1);
  }
  int error = block.empty() ? dfu_write_buffer_drain(dfu) : gather(dfu, block);
  return error ? fail(dfu, "DFU write error", error) : 0;
}

int dfu_flush(dfu_entity *dfu) {
  int more;
  while ((more = dfu_flush_step(dfu)) > 0) {
  }
  return more;
}

int dfu_flush_step(dfu_entity *dfu) {
  int error = dfu_write_buffer_drain(dfu);
  if (error > 0) error = -EIO;  // the result of a script's command
  if (!error && dfu->ops->flush_medium) error = dfu->ops->flush_medium(dfu);
  if (error > 0) return error;
  if (error) return fail(dfu, "DFU write error", error);
  if (dfu_current.hashing) printf("\nDFU complete %s: 0x%08x\n", "crc32", dfu->transfer.crc);
  if (const auto flushed = dfu_get_service().flushed) flushed(dfu);
  dfu_transaction_cleanup(dfu);
  return 0;
}

int dfu_read(dfu_entity *dfu, ByteSpan buffer, int blk_seq_num) {
  if (int error = dfu_transaction_initiate(dfu, true); error < 0) return error;
  if (!in_sequence(&dfu->transfer, blk_seq_num, __func__)) return kDfuWrongSequence;
  int length = dfu_read_buffer_fill(dfu, buffer);
  if (length < 0) {
    printf("%s: Failed to fill buffer\n", __func__);
    return -1;
  }
  if (size_t(length) < buffer.size()) {
    if (dfu_current.hashing) printf("\nDFU complete %s: 0x%08x\n", "crc32", dfu->transfer.crc);
    puts("\nUPLOAD ... done\nCtrl+C to exit ...\n");
    dfu_transaction_cleanup(dfu);
  }
  return length;
}

int dfu_read_from(dfu_entity *dfu, u64 offset) {
  constexpr u64 kBlock = 512;  // cards can only be read from the start of a block
  dfu_transfer *transfer = &dfu->transfer;
  dfu_transaction_cleanup(dfu);
  if (int error = dfu_transaction_initiate(dfu, true); error < 0) return error;
  const u64 end = transfer->offset + transfer->r_left, skipped = offset % kBlock;
  transfer->offset = offset - skipped;
  transfer->r_left = end > offset ? end - transfer->offset : 0;
  if (!skipped) return 0;
  int more = refill(dfu);
  transfer->taken = std::min<u64>(transfer->held, skipped);
  return std::min(more, 0);
}

int dfu_write_from_mem_addr(dfu_entity *dfu, ByteView data) {
  if (!dfu_get_buf(dfu)) return -ENOMEM;
  for (int block = 0; !data.empty(); block++) {
    ByteView piece = data.first(std::min<size_t>(data.size(), dfu_current.buffer_size));
    if (int error = dfu_write(dfu, piece, block & 0xffff)) {
      log_err(LOGC_NONE, "DFU write failed\n");
      return error;
    }
    data = data.subspan(piece.size());
  }
  int error = dfu_flush(dfu);
  if (error) log_err(LOGC_NONE, "DFU flush failed!");
  puts("\n");
  return error;
}

int dfu_write_by_name(const char *dfu_entity_name, const void *addr, uint len, const char *interface,
                      const char *devstring) {
  return with_alternate(dfu_entity_name, interface, devstring, [=](dfu_entity *dfu) {
    if (dfu) return dfu_write_from_mem_addr(dfu, bytes_at(addr, len));
    log_err(LOGC_NONE, "Alt setting [%d] to write not found!", -ENODEV);
    return -ENODEV;
  });
}

int dfu_check_by_name(const char *dfu_entity_name, uint len, const char *interface, const char *devstring) {
  return with_alternate(dfu_entity_name, interface, devstring, [=](dfu_entity *dfu) {
    if (!dfu) return -ENODEV;
    if (dfu->layout == DFU_SCRIPT) return kDfuChangesPlaces;
    return dfu->ops->check_size ? dfu->ops->check_size(dfu, len) : 0;
  });
}

}  // namespace tarn
