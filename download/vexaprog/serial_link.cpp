// The programming service on a serial port. The host sends one-byte commands, each followed by its complement. The
// board acknowledges what it has understood, and has the host repeat damaged data.
#include <algorithm>
#include <cstring>

#include "arch/global_data.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "download/vexaprog/vexaprog.h"
#include "drivers/core/device.h"
#include "drivers/serial/serial.h"
#include "drivers/soc/soc.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

constexpr u8 ACK_BYTE = 0x79, NACK_BYTE = 0x1f, ABORT_BYTE = 0x5f;
constexpr u8 INIT_BYTE = 0x7f;
constexpr u8 kProtocolVersion = 0x03, kGetVersion = 0x40;
constexpr size_t kPacket = 256;
constexpr ulong kLongestGapMs = 30, kPauseMs = 3;

// --- Bytes ---

udevice *down_serial_dev;
u32 former_console_flags;

const dm_serial_ops *port() { return driver_ops<dm_serial_ops>(down_serial_dev); }

void put_byte(u8 byte) {
  while (port()->putc(down_serial_dev, char(byte)) == -EAGAIN) schedule();
}
void put_bytes(ByteView bytes) {
  for (std::byte byte : bytes) put_byte(u8(byte));
}

bool byte_waits() { return port()->pending(down_serial_dev, true) > 0; }
u8 get_waiting_byte() { return u8(port()->getc(down_serial_dev)); }

u8 get_byte() {
  while (!byte_waits())
    if (ctrlc()) return 0;
  return get_waiting_byte();
}

// Sends the result of a command. Discards pending input first: after an error, it is the useless rest of the command.
void vexaprog_serial_result(u8 result) {
  while (byte_waits()) get_waiting_byte();
  put_byte(result);
}

// Receives a number and its checksum. Returns false if the checksum is wrong.
bool get_word(u32 *word) {
  u8 bytes[5];
  for (u8 &byte : bytes) byte = get_byte();
  *word = *Reader{bytes_at(static_cast<const void *>(bytes), sizeof bytes)}.take<be32>();
  return (bytes[0] ^ bytes[1] ^ bytes[2] ^ bytes[3]) == bytes[4];
}

// Receives a number of bytes to transfer: one byte with that number less one, and its complement. Returns false if the
// two don't match.
bool get_count(size_t *count) {
  u8 number = get_byte(), complement = get_byte();
  *count = size_t{number} + 1;
  return (number ^ complement) == 0xff;
}

// --- Commands that return information ---

struct SerialCommand {
  u8 id;
  void (*run)(vexaprog_data *data);
};
std::span<const SerialCommand> commands();

void get_command(vexaprog_data *) {
  put_byte(u8(commands().size()));  // the number of bytes that follow, less one
  put_byte(kGetVersion);
  for (const SerialCommand &command : commands()) put_byte(command.id);
  vexaprog_serial_result(ACK_BYTE);
}

void get_version_command(vexaprog_data *) {
  put_byte(kProtocolVersion);
  vexaprog_serial_result(ACK_BYTE);
}

void get_id_command(vexaprog_data *) {
  u16 id = u16(get_cpu_dev());
  for (u8 byte : {u8(1), u8(id >> 8), u8(id)}) put_byte(byte);
  vexaprog_serial_result(ACK_BYTE);
}

void get_phase_command(vexaprog_data *data) {
  constexpr size_t kLongestMessage = 250;  // the length of the answer, 5 bytes more, must fit into a byte
  bool failed = data->phase == PHASE_RESET || data->phase == PHASE_DO_RESET;
  const char *message = failed ? vexaprog_get_error() : "";
  size_t length = std::min(strlen(message), kLongestMessage);
  le32 destination = data->phase == PHASE_FLASHLAYOUT ? u32(kLayoutAddress) : kNoAddress;
  put_byte(u8(5 + length));
  put_byte(u8(data->phase));
  put_bytes(bytes_at(static_cast<const void *>(&destination), sizeof destination));
  put_byte(u8(length));
  put_bytes(bytes_at(static_cast<const void *>(message), length));
  vexaprog_serial_result(ACK_BYTE);
  vexaprog_do_reset(data);
}

void read_memory_command(vexaprog_data *) {
  u32 address;
  size_t count;
  if (!get_word(&address)) return vexaprog_serial_result(NACK_BYTE);
  vexaprog_serial_result(ACK_BYTE);
  if (!get_count(&count) || count > memory_at(address)) return vexaprog_serial_result(NACK_BYTE);
  vexaprog_serial_result(ACK_BYTE);
  put_bytes(bytes_at(reinterpret_cast<const void *>(ulong{address}), count));
}

// --- Reading a partition back ---

// Moves the upload of a partition to this offset, unless the last read ended there.
int prepare_read(vexaprog_data *data, dfu_entity *dfu, u8 phase, u32 offset) {
  bool goes_on = dfu->transfer.inited && data->read_phase == phase && data->read_offset == offset;
  if (goes_on) return 0;
  if (int error = dfu_read_from(dfu, offset)) {
    vexaprog_error("DFU read init failed [%d] phase = %d offset = 0x%08x", error, phase, offset);
    return error;
  }
  data->read_offset = offset;
  data->read_phase = phase;
  return 0;
}

int vexaprog_read(vexaprog_data *data, u8 phase, u32 offset, ByteSpan buffer) {
  if (phase == PHASE_OTP) return vexaprog_otp_read(data, offset, buffer);
  if (phase == PHASE_PMIC) return vexaprog_pmic_read();
  if (data->dfu_seq) vexaprog_error("DFU write pending for phase %d, seq %d", data->phase, data->dfu_seq);
  else if (!phase || phase > PHASE_LAST_USER) vexaprog_error("read failed : phase %d is invalid", phase);
  if (data->phase == PHASE_RESET) return -EINVAL;
  const vexaprog_part_t *part = vexaprog_find_part(data, phase);
  dfu_entity *dfu = part ? dfu_get_entity(part->alt_id) : nullptr;
  if (!dfu) {
    vexaprog_error("read failed : phase %d is unknown", phase);
    return -EINVAL;
  }
  if (int error = prepare_read(data, dfu, phase, offset)) return error;
  int length = dfu_read(dfu, buffer, dfu->transfer.i_blk_seq_num);
  if (length < 0) {
    vexaprog_error("DFU read failed [%d] phase = %d offset = 0x%08x", length, phase, offset);
    return length;
  }
  bool end = size_t(length) < buffer.size();
  data->read_offset = end ? 0 : offset + u32(length);
  if (end) data->read_phase = PHASE_END;
  return length;
}

void read_partition_command(vexaprog_data *data) {
  u8 bytes[6], checksum = 0;
  for (u8 &byte : bytes) checksum ^= byte = get_byte();
  if (checksum) return vexaprog_serial_result(NACK_BYTE);
  vexaprog_serial_result(ACK_BYTE);
  size_t count;
  if (!get_count(&count)) return vexaprog_serial_result(NACK_BYTE);
  std::byte packet[kPacket] = {};
  u32 offset = *Reader{bytes_at(static_cast<const void *>(bytes + 1), 4)}.take<be32>();
  int length = data->phase == PHASE_RESET ? -EINVAL : vexaprog_read(data, bytes[0], offset, {packet, count});
  if (length <= 0) return vexaprog_serial_result(ABORT_BYTE);
  vexaprog_serial_result(ACK_BYTE);
  put_bytes({packet, count});
}

// --- Ending a phase ---

// Ends the current phase, after the host has sent all of its data. Returns false if that fails.
bool end_current_phase(vexaprog_data *data) {
  if (data->phase >= PHASE_END) {
    data->phase = PHASE_DO_RESET;
    return true;
  }
  bool layout = data->phase == PHASE_FLASHLAYOUT;
  dfu_entity *dfu = vexaprog_current_entity(data);
  if (!dfu) return false;
  if (int error = dfu_flush(dfu)) {
    vexaprog_error("DFU flush failed [%d]", error);
    return false;
  }
  data->dfu_seq = 0;
  printf("\n  received length = 0x%x\n", data->cursor);
  // An error is stored: the host reads it when it asks for the next phase.
  if (layout && data->phase == PHASE_FLASHLAYOUT) (void)vexaprog_dfu_init(data);
  return true;
}

bool start(vexaprog_data *data, u32 address) {
  switch (address) {
    case PHASE_OTP: return !vexaprog_otp_start(data);
    case PHASE_PMIC: return !vexaprog_pmic_start();
    // Selects the phase even if it is the current one. To end it and reset the board, the host sends kNoAddress.
    case PHASE_END:
    case PHASE_RESET:
      data->phase = address;
      data->cur_part = nullptr;
      data->dfu_seq = 0;
      return true;
  }
  if (address == kNoAddress || address == data->phase) return end_current_phase(data);
  if (address > 0xff) (void)vexaprog_start_application(address);  // the command fails even if the application returns
  else vexaprog_error("invalid received phase id %d, current phase is %d", address, data->phase);
  return false;
}

void start_command(vexaprog_data *data) {
  u32 address;
  if (!get_word(&address)) return vexaprog_serial_result(NACK_BYTE);
  vexaprog_serial_result(start(data, address) ? ACK_BYTE : ABORT_BYTE);
}

// --- Packets ---

struct Packet {
  std::byte data[kPacket];
  size_t size;
  ByteView bytes() const { return {data, size}; }
};

// Receives a packet and its checksum. The host sends them without pauses, so a byte that doesn't arrive soon is lost.
bool get_packet(u32 number, Packet *packet) {
  u8 count = get_byte(), checksum = count;
  packet->size = size_t{count} + 1;
  for (size_t i = 0; i <= packet->size; i++) {
    ulong start = get_timer(0);
    while (!byte_waits()) {
      if (get_timer(start) <= kLongestGapMs && !ctrlc()) continue;
      printf("transmission error on packet %d, byte %zd\n", number, i);
      return false;
    }
    u8 byte = get_waiting_byte();
    if (i < packet->size) packet->data[i] = std::byte{byte};
    checksum ^= byte;
  }
  if (!checksum) return true;
  printf("checksum error on packet %d\n", number);
  return false;
}

int write_to_partition(vexaprog_data *data, ByteView bytes) {
  dfu_entity *dfu = vexaprog_current_entity(data);
  if (!dfu) return -ENODEV;
  // The host starts again from the beginning: discard what is left of a previous transfer.
  if (!data->cursor) {
    dfu_transaction_cleanup(dfu);
    data->dfu_seq = 0;
    data->read_phase = PHASE_END;  // the data overwrites what was read ahead from other partitions
  }
  int error = dfu_write(dfu, bytes, data->dfu_seq);
  if (error) vexaprog_error("DFU write failed [%d] cnt: %d", -error & 0xff, data->dfu_seq);
  data->dfu_seq = (data->dfu_seq + 1) & 0xffff;
  return error;
}

int take_packet(vexaprog_data *data, u8 operation, ByteView bytes) {
  if (operation == PHASE_OTP) return vexaprog_otp_write(data, data->cursor, bytes);
  if (operation == PHASE_PMIC) return vexaprog_pmic_write(data, data->cursor, bytes);
  return write_to_partition(data, bytes);
}

void download_command(vexaprog_data *data) {
  u32 word;
  if (!get_word(&word)) return vexaprog_serial_result(NACK_BYTE);
  u8 operation = u8(word >> 24);
  u32 number = word & 0xffffff;
  if (operation && operation != PHASE_OTP && operation != PHASE_PMIC) return vexaprog_serial_result(NACK_BYTE);
  vexaprog_serial_result(ACK_BYTE);

  Packet packet;
  u32 expected = number ? data->packet_number + 1 : 0;
  if (!get_packet(number, &packet) || number != expected) {
    mdelay(kLongestGapMs);
    return vexaprog_serial_result(NACK_BYTE);
  }
  data->packet_number = number;
  if (!number) data->cursor = 0;
  if (take_packet(data, operation, packet.bytes()) < 0) return vexaprog_serial_result(ABORT_BYTE);
  data->cursor += u32(packet.size);
  vexaprog_serial_result(ACK_BYTE);
}

constexpr SerialCommand cmd_id[] = {
    {0x00, get_command},         {0x01, get_version_command},    {0x02, get_id_command}, {0x03, get_phase_command},
    {0x11, read_memory_command}, {0x12, read_partition_command}, {0x21, start_command},  {0x31, download_command},
};
std::span<const SerialCommand> commands() { return cmd_id; }

// --- The loop ---

void answer(vexaprog_data *data, u8 byte) {
  if (byte == INIT_BYTE) {
    puts("\nConnected\n");
    return vexaprog_serial_result(ACK_BYTE);
  }
  const SerialCommand *command = std::ranges::find(cmd_id, byte, &SerialCommand::id);
  if (command != std::end(cmd_id) && (byte ^ get_byte()) == 0xff) {
    vexaprog_serial_result(ACK_BYTE);
    return command->run(data);
  }
  mdelay(kPauseMs);
  vexaprog_serial_result(NACK_BYTE);
}

constexpr uint kUsualFrame = serial_config(SERIAL_PAR_NONE, SERIAL_8_BITS, SERIAL_ONE_STOP);
constexpr uint kFrame = serial_config(SERIAL_PAR_EVEN, SERIAL_8_BITS, SERIAL_ONE_STOP);
constexpr u32 kSilence = GD_FLG_SILENT | GD_FLG_DISABLE_CONSOLE;

// Restores the settings of the port and the console.
void restore_port() {
  while (port()->pending(down_serial_dev, false) > 0) schedule();
  port()->setconfig(down_serial_dev, kUsualFrame);
  gd->flags = (gd->flags & ~kSilence) | former_console_flags;
  down_serial_dev = nullptr;
}

}  // namespace

int vexaprog_serial_init(vexaprog_data *, int link_dev) {
  udevice *dev;
  if (uclass_get_device_by_seq(UCLASS_SERIAL, link_dev, &dev)) {
    printf("serial %d device not found\n", link_dev);
    return -ENODEV;
  }
  const auto *ops = driver_ops<dm_serial_ops>(dev);
  if (!ops || !ops->getc || !ops->putc || !ops->pending) {
    printf("serial %d = %s missing ops\n", link_dev, dev->name);
    return -ENODEV;
  }
  if (!ops->setconfig) {
    printf("serial %d = %s missing setconfig\n", link_dev, dev->name);
    return -ENODEV;
  }
  down_serial_dev = dev;
  former_console_flags = gd->flags & kSilence;
  flush();
  if (dev == gd->cur_serial_dev) gd->flags |= kSilence;  // the host would take messages for answers
  int error = ops->setconfig(dev, kFrame);
  if (error) restore_port();
  return error;
}

bool vexaprog_serial_loop(vexaprog_data *data) {
  vexaprog_serial_result(NACK_BYTE);
  clear_ctrlc();
  bool reset = false;
  while (!had_ctrlc() && !(reset = data->phase == PHASE_DO_RESET)) {
    u8 byte = get_byte();
    if (!had_ctrlc()) answer(data, byte);
    schedule();
  }
  restore_port();
  return reset;
}

}  // namespace tarn
