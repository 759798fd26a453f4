// See smt.h.
#include "smt.h"

#include <algorithm>
#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/console/log.h"
#include "common/time/timing.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

// Lays out SCMI messages in shared memory and takes responses out of it. In a channel, the free
// bit tells whose turn it is: writing a request clears it, and a response is read only once it is
// set again. A plain message has just a header word and payload, and its length travels with the
// call. Both forms share the argument checks, the header and the copying of payloads, and a
// response is cut to the caller's capacity.
struct Channel {
  static constexpr Reg32 status{4}, flags{16}, length{20}, header{24};
  static constexpr Bit free{status, 0}, failed{status, 1};
  static constexpr size_t payload = 28;
};

struct PlainMessage {
  static constexpr Reg32 header{0};
  static constexpr size_t payload = 4;
};

constexpr size_t kHeaderSize = 4;

Mmio registers(const scmi_smt *smt) { return Mmio{ulong(smt->buf)}; }

// The message number is in bits 0 to 7, the protocol in bits 10 to 17: protocol 0x14 with message
// 6 gives 0x5006.
u32 header_of(const scmi_msg *msg) { return (msg->protocol_id & 0xff) << 10 | (msg->message_id & 0xff); }

// The memory may be mapped as device memory, which only allows aligned accesses. Payloads start at a multiple of 4.
void write_payload(u8 *to, const u8 *from, size_t size) {
  for (; size >= 4; size -= 4, to += 4, from += 4) {
    u32 word;
    // The caller's buffer may be unaligned, hence memcpy on this side and a single word access on
    // the shared side. Seven bytes go as one word and three single bytes.
    memcpy(&word, from, 4);
    *reinterpret_cast<volatile u32 *>(to) = word;
  }
  while (size--) *static_cast<volatile u8 *>(to++) = *from++;
}

void read_payload(u8 *to, const u8 *from, size_t size) {
  for (; size >= 4; size -= 4, to += 4, from += 4) {
    u32 word = *reinterpret_cast<const volatile u32 *>(from);
    memcpy(to, &word, 4);
  }
  while (size--) *to++ = *static_cast<const volatile u8 *>(from++);
}

// A null pointer is accepted only together with size 0.
int check_arguments(const scmi_msg *msg) {
  return (!msg->in_msg && msg->in_msg_sz) || (!msg->out_msg && msg->out_msg_sz) ? -EINVAL : 0;
}

// The first comparison keeps the subtractions from wrapping around. Request and response are
// checked separately because they occupy the same place: with 128 bytes and a payload at 28, each
// may have 100.
bool has_room(const scmi_smt *smt, size_t payload, const scmi_msg *msg) {
  return smt->size >= payload && msg->in_msg_sz <= smt->size - payload && msg->out_msg_sz <= smt->size - payload;
}

// `length` counts the header word and the payload.
int take_response(const u8 *payload, size_t length, scmi_msg *msg) {
  // A shorter length would wrap around in the subtraction below.
  if (length < kHeaderSize) return -EPROTO;
  // Newer versions of the protocols add fields at the end of responses.
  msg->out_msg_sz = std::min(msg->out_msg_sz, length - kHeaderSize);
  // With length 12 and capacity 4, 4 of the 8 payload bytes are copied; with length 8 and capacity
  // 16, out_msg_sz becomes 4.
  read_payload(msg->out_msg, payload, msg->out_msg_sz);
  return 0;
}

}  // namespace

int scmi_dt_get_smt_buffer(udevice *dev, scmi_smt *smt) {
  ofnode_phandle_args args;
  if (int err = dev_read_phandle_with_args(dev, "shmem", nullptr, 0, 0, &args)) return err;
  resource area;
  if (int err = ofnode_read_resource(args.node, 0, &area)) return err;
  smt->size = resource_size(&area);
  if (smt->size < Channel::payload) {
    dev_err(dev, "Shared memory buffer too small\n");
    return -EINVAL;
  }
  smt->buf = reinterpret_cast<u8 *>(area.start);
  if (!smt->buf) return -ENOMEM;
  if (dcache_status()) {
    // The cache is switched off in whole 2 MiB blocks, so neighbouring data in them loses it too.
    // area.end is inclusive, hence the 1: 0x10200400 to 0x102007ff becomes 0x10200000 up to
    // 0x10400000.
    constexpr ulong kBlock = 2 * MiB;
    ulong start = align_down(area.start, kBlock);
    mmu_set_region_dcache_behaviour(start, align_up(area.end + 1, kBlock) - start, DCACHE_OFF);
  }
  return 0;
}

int scmi_write_msg_to_smt(udevice *, scmi_smt *smt, scmi_msg *msg) {
  if (int err = check_arguments(msg)) return err;
  Mmio regs = registers(smt);
  // While the bit is clear, the memory still belongs to an earlier request and must not be
  // overwritten.
  if (!regs.get(Channel::free)) return -EBUSY;
  if (!has_room(smt, Channel::payload, msg)) return -ETOOSMALL;
  // Takes the channel. The transports notify the server only after this function has returned,
  // when the message is complete.
  regs.set(Channel::free, false);
  regs.write(Channel::flags, 0);  // no interrupt: the response is polled for
  regs.write(Channel::length, msg->in_msg_sz + kHeaderSize);
  regs.write(Channel::header, header_of(msg));
  write_payload(smt->buf + Channel::payload, msg->in_msg, msg->in_msg_sz);
  return 0;
}

int scmi_read_resp_from_smt(udevice *dev, scmi_smt *smt, scmi_msg *msg) {
  Mmio regs = registers(smt);
  if (!regs.get(Channel::free)) {
    dev_err(dev, "Channel unexpectedly busy\n");
    return -EBUSY;
  }
  if (regs.get(Channel::failed)) {
    dev_err(dev, "Channel error reported, reset channel\n");
    return -ECOMM;
  }
  // The server supplies this length, but the copy is limited by out_msg_sz, which has_room checked
  // when the request was written.
  return take_response(smt->buf + Channel::payload, regs.read(Channel::length), msg);
}

// A timeout of 0 means to wait forever. After -ETIMEDOUT the channel is still taken, so further
// requests get -EBUSY until the server frees it.
int scmi_wait_resp_from_smt(udevice *dev, scmi_smt *smt, scmi_msg *msg, ulong timeout_us) {
  auto answered = [regs = registers(smt)] { return regs.get(Channel::free); };
  if (timeout_us) {
    if (!wait_until(answered, timeout_us)) return -ETIMEDOUT;
  } else {
    while (!answered()) {
    }
  }
  return scmi_read_resp_from_smt(dev, smt, msg);
}

// Clears only the error bit; the free bit is the server's to set.
void scmi_clear_smt_channel(scmi_smt *smt) { registers(smt).set(Channel::failed, false); }

// There is no status word to check here, so the caller must make sure that the buffer isn't in
// use.
int scmi_msg_to_smt_msg(scmi_smt *smt, scmi_msg *msg, size_t *buf_size) {
  if (int err = check_arguments(msg)) return err;
  if (!has_room(smt, PlainMessage::payload, msg)) return -ETOOSMALL;
  registers(smt).write(PlainMessage::header, header_of(msg));
  write_payload(smt->buf + PlainMessage::payload, msg->in_msg, msg->in_msg_sz);
  *buf_size = msg->in_msg_sz + kHeaderSize;
  return 0;
}

// `buf_size` includes the header word, whose content isn't compared with the request.
int scmi_msg_from_smt_msg(scmi_smt *smt, scmi_msg *msg, size_t buf_size) {
  return take_response(smt->buf + PlainMessage::payload, buf_size, msg);
}

}  // namespace tarn
