/*
 * Simulates a USB bus with hubs and disks, so that the real host code can run without hardware.
 * The driver's operations reach the bus through a static pointer, so a bus must exist while they
 * are used. Each transfer moves the clock, may meet an injected fault, and is passed to the device
 * that the root hub finds at its address. A disk command arrives in a bulk packet or a control
 * request and leaves data, an expected length and a status behind, which the following bulk
 * transfers use up in that order.
 */
#include "fake_bus.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {

namespace {

template <class Record>
Bytes bytes_of(const Record &record) {
  // Copies the record as it lies in memory, so its layout must be that of the wire.
  auto *start = reinterpret_cast<const u8 *>(&record);
  return Bytes(start, start + sizeof record);
}

template <class Record>
Record record_from(const Bytes &bytes) {
  // Bytes that are missing stay zero, and surplus ones are ignored.
  Record record{};
  memcpy(static_cast<void *>(&record), bytes.data(), std::min(bytes.size(), sizeof record));
  return record;
}

Bytes device_descriptor(u8 device_class, u8 protocol, u8 first_string) {
  // The three strings have consecutive numbers, 1, 2 and 3 for a disk. Zero means that a device
  // has none, as for hubs.
  u8 second = first_string ? 2 : 0, third = first_string ? 3 : 0;
  return {18, 1, 0, 2, device_class, 0, protocol, 64, 0x34, 0x12, 0x78, 0x56, 1, 2, first_string, second, third, 1};
}

}  // namespace

// Answers the standard requests. The hub and the disk handle their own requests first and pass the
// rest on to this.
Answer FakeUsbDevice::control(const devrequest &setup, const Bytes &) {
  if (setup.requesttype == 0 && setup.request == USB_REQ_SET_ADDRESS) {
    address = setup.value;
    return {};
  }
  if (setup.requesttype == 0 && setup.request == USB_REQ_SET_FEATURE) test_mode = setup.index;
  // Other requests without an answer, such as choosing a configuration, succeed without effect,
  // whether they are for the device, an interface or an endpoint.
  if (setup.requesttype == 0 || setup.requesttype == 1 || setup.requesttype == 2) return {};
  if (setup.requesttype != USB_DIR_IN || setup.request != USB_REQ_GET_DESCRIPTOR) return {.stall = true};
  int index = setup.value & 0xff;
  switch (setup.value >> 8) {
    case USB_DT_DEVICE: return {device_descriptor};
    case USB_DT_CONFIG: return {configuration};
    case USB_DT_STRING: {
      if (!index) return {{4, USB_DT_STRING, 9, 4}};
      // Checked first, because the subscript below would add an empty string for an unknown
      // number.
      if (!strings.contains(index)) return {.stall = true};
      // Each character takes two bytes, so "Maker" gives a length of 2 + 2 * 5 = 12.
      Bytes text = {u8(2 + 2 * strings[index].size()), USB_DT_STRING};
      for (char c : strings[index]) text.insert(text.end(), {u8(c), 0});
      return {text};
    }
  }
  return {.stall = true};
}

FakeUsbHub::FakeUsbHub(int ports, u8 protocol) : ports(ports), states(ports) {
  // The namespace is needed because the member of the same name hides the function.
  device_descriptor = tarn::device_descriptor(USB_CLASS_HUB, protocol, 0);
  configuration = {9, 2, 25, 0, 1, 1, 0, 0x40, 0, 9, 4, 0, 0, 1, 9, 0, 0, 0, 7, 5, 0x81, 3, 8, 0, 255};
}

// Ports count from 1. The device is connected and powered, but it is enabled only by a reset of
// the port.
void FakeUsbHub::plug(int port, std::shared_ptr<FakeUsbDevice> device) {
  ports[port - 1] = device;
  states[port - 1] = {u16(USB_PORT_STAT_CONNECTION | USB_PORT_STAT_POWER), u16(USB_PORT_STAT_C_CONNECTION)};
}

Answer FakeUsbHub::control(const devrequest &setup, const Bytes &data) {
  // The direction bit is masked out, so reading a port's status and changing its features both go
  // there.
  if ((setup.requesttype & 0x7f) == USB_RT_PORT) return port_request(setup);
  if (setup.requesttype == (USB_DIR_IN | USB_RT_HUB)) {
    if (setup.request == USB_REQ_GET_STATUS) return {{0, 0, 0, 0}};
    Bytes descriptor = {descriptor_length, 0x29, u8(ports.size()), 0, 0, 10, 0, 0, 0xff};
    // A shorter length cuts the descriptor off, a longer one fills it up with zeros.
    descriptor.resize(descriptor_length);
    return {descriptor};
  }
  return FakeUsbDevice::control(setup, data);
}

Answer FakeUsbHub::port_request(const devrequest &setup) {
  if (!setup.index || setup.index > ports.size()) return {.stall = true};
  usb_port_status &state = states[setup.index - 1];
  FakeUsbDevice *device = ports[setup.index - 1].get();
  const usb_port_status connected = {USB_PORT_STAT_CONNECTION | USB_PORT_STAT_POWER, USB_PORT_STAT_C_CONNECTION};
  if (setup.request == USB_REQ_GET_STATUS) {
    // A reconnection shows when the host next asks for the status. It happens once, and the port
    // must then be reset again because the enable bit is gone.
    if (device && reconnects_at_us && clock_us >= reconnects_at_us) state = connected, reconnects_at_us = 0;
    return {bytes_of(state)};
  }
  if (setup.request == USB_REQ_CLEAR_FEATURE) {
    // The change features are numbered in the order of their bits: 20, the end of a reset, is 20 -
    // 16 = bit 4.
    if (setup.value >= USB_PORT_FEAT_C_CONNECTION)
      state.wPortChange = state.wPortChange & ~(1 << (setup.value - USB_PORT_FEAT_C_CONNECTION));
    if (setup.value == USB_PORT_FEAT_ENABLE) {
      state.wPortStatus = state.wPortStatus & ~USB_PORT_STAT_ENABLE;
      if (device) device->enabled = false;
    }
    return {};
  }
  // What is left is treated as setting a feature.
  if (setup.value == USB_PORT_FEAT_POWER && short_circuit)
    state.wPortChange = state.wPortChange | USB_PORT_STAT_C_OVERCURRENT;
  if (setup.value == USB_PORT_FEAT_POWER && device) {
    // Each remaining trip turns a power-on into an overcurrent that clears the port. With two
    // trips, the third power-on connects the device again.
    if (trips > 0) state = {0, USB_PORT_STAT_C_OVERCURRENT}, trips--;
    else if (!state.wPortStatus) state = connected;
  }
  if (setup.value != USB_PORT_FEAT_RESET || !device) return {};
  device->reset();
  // The first `slow_resets` resets never complete: the port shows neither the enable bit nor the
  // change that the host waits for.
  if (device->resets <= slow_resets) return {};
  // Indexed by the device's speed. Full speed has no bit of its own, so it shares the zero.
  u16 speeds[] = {0, USB_PORT_STAT_LOW_SPEED, 0, USB_PORT_STAT_HIGH_SPEED, 0, USB_PORT_STAT_SUPER_SPEED};
  state.wPortStatus = state.wPortStatus | USB_PORT_STAT_ENABLE | speeds[device->speed];
  state.wPortChange = state.wPortChange | USB_PORT_STAT_C_RESET;
  return {};
}

// Searches this hub and then, port by port, everything behind it; the first match wins. A disabled
// hub hides all devices below it. Null means that nobody answers at this address.
FakeUsbDevice *FakeUsbHub::find(int wanted) {
  if (FakeUsbDevice *self = FakeUsbDevice::find(wanted)) return self;
  for (auto &device : ports)
    if (FakeUsbDevice *found = enabled && device ? device->find(wanted) : nullptr) return found;
  return nullptr;
}

FakeUsbDisk::FakeUsbDisk(u32 blocks, u32 block_size, usb_device_speed speed)
    : FakeUsbDevice{speed}, last_block{blocks - 1}, block_size{block_size}, data(size_t{blocks} * block_size) {
  // i * 7 alone repeats every 256 bytes, which would make all sectors equal. Adding the sector's
  // number makes neighbours differ: sector 0 starts with 0, sector 1 with 1.
  for (size_t i = 0; i < data.size(); i++) data[i] = u8(i * 7 + i / 512);
  device_descriptor = tarn::device_descriptor(0, 0, 1);
  configuration = {9,    2, 32, 0, 1,    1, 0, 0x80, 50, 9, 4, 0, 0, 2, 8, 6,
                   0x50, 0, 7,  5, 0x81, 2, 0, 2,    0,  7, 5, 2, 2, 0, 2, 0};
  strings = {{1, "Maker"}, {2, "Stick"}, {3, "0815"}};
}

// Replaces the configuration by one with a third endpoint, for interrupts, and so with 7 more
// bytes. The host notices only when it reads the descriptors again.
void FakeUsbDisk::speak(u8 protocol) {
  configuration = {9,    2, 39, 0, 1, 1, 0, 0x80, 50, 9, 4, 0, 0, 3, 8,    US_SC_UFI, protocol, 0, 7, 5,
                   0x81, 2, 0,  2, 0, 7, 5, 2,    2,  0, 2, 0, 7, 5, 0x83, 3,         2,        0, 1};
}

Answer FakeUsbDisk::control(const devrequest &setup, const Bytes &bytes) {
  if (setup.requesttype == 0xa1 && setup.request == US_BBB_GET_MAX_LUN) {
    // The answer is the highest unit number, not the count. A device with one unit may refuse the
    // request.
    if (units == 1) return {.stall = true};
    return {{u8(units - 1)}};
  }
  if (setup.requesttype == 0x21 && setup.request == US_ADSC) {
    // The signature stays zero, which tells run() that the command came without a wrapper. The
    // unit is then in the top three bits of byte 1: 0x20 selects unit 1.
    umass_bbb_cbw command{};
    std::copy_n(bytes.begin(), std::min<size_t>(bytes.size(), 12), command.CBWCDB);
    command.bCBWLUN = command.CBWCDB[1] >> 5;
    run(command);
    return {};
  }
  if (setup.requesttype == 0x21 && setup.request == US_BBB_RESET) {
    status_due_ = false;
    answer_.clear();
    expected_ = 0;
    return {};
  }
  return FakeUsbDevice::control(setup, bytes);
}

void FakeUsbDisk::exchange(const Bytes &card) {
  data = card;
  last_block = card.size() / block_size - 1;
  exchanged_ = true;
  // Data that is still being written to the old card is lost.
  if (expected_ && write_into_ == &data) {
    // The remaining bytes are still accepted and counted in bulk(), but go nowhere, so host and
    // disk stay in step until the failed status.
    write_into_ = nullptr;
    status_.bCSWStatus = CSWSTATUS_FAILED;
  }
}

// Sets the status for this command and keeps the reason until the host asks for it with a sense
// request.
void FakeUsbDisk::fail(scsi_sense_key key, u8 code, u8 qualifier) {
  status_.bCSWStatus = CSWSTATUS_FAILED;
  sense_[2] = key;
  sense_[12] = code;
  sense_[13] = qualifier;
}

// Carries out a command up to its data phase: what is to be read is put into answer_, and for a
// write only the destination is noted. The transfers themselves happen in bulk().
void FakeUsbDisk::run(const umass_bbb_cbw &command) {
  const u8 *cdb = command.CBWCDB;
  u32 start = u32(cdb[2] << 24 | cdb[3] << 16 | cdb[4] << 8 | cdb[5]), count = u32(cdb[7] << 8 | cdb[8]);
  // Set before the checks, because fail() changes only the result in it. The host compares the tag
  // with that of its command.
  status_ = {umass_bbb_csw::kSignature, command.dCBWTag, 0, CSWSTATUS_GOOD};
  status_due_ = true;
  answer_.clear();
  char text[40];
  snprintf(text, sizeof text, "%02x %u+%u", cdb[0], start, count);
  const u8 unit = command.bCBWLUN;
  const bool present = unit ? unit <= more.size() : medium;
  // These two are answered without a medium too; otherwise the host couldn't learn why another
  // command failed.
  const bool about_medium = cdb[0] != SCSI_INQUIRY && cdb[0] != SCSI_REQ_SENSE;
  if (about_medium && !present) return fail(SENSE_NOT_READY, 0x3a);
  if (about_medium && clock_us < (unit ? others_turn_at_us : turns_at_us)) return fail(SENSE_NOT_READY, 0x04, 0x01);
  if (about_medium && stopped) {
    // Only the start command with byte 4 set to 1 ends this state, and it then succeeds below.
    stopped = cdb[0] != SCSI_START_STOP || cdb[4] != 1;
    if (stopped) return fail(SENSE_NOT_READY, 0x04, 0x02);
  }
  if (about_medium && clock_us < new_until_us) exchanged_ = true;
  // An exchange is reported once, and only after the checks above have passed, so it stays pending
  // while the disk isn't ready.
  if (about_medium && !unit && std::exchange(exchanged_, false)) return fail(SENSE_UNIT_ATTENTION, 0x28);
  // Calculated in 64 bits, so a start near the end of the 32-bit range can't wrap around. The
  // second limit matters when the disk claims more blocks than its data has.
  bool inside =
      u64{start} + count <= last_block + 1 && present && (u64{start} + count) * block_size <= contents(unit).size();
  switch (cdb[0]) {
    case SCSI_INQUIRY:
      answer_ = Bytes(36, ' ');
      answer_[0] = 0;
      answer_[1] = removable ? 0x80 : 0;
      memcpy(&answer_[8], "Maker   Stick           1.0 ", 28);
      return;
    case SCSI_TST_U_RDY:
    case SCSI_START_STOP: return;
    case SCSI_SYNC_CACHE: cached = false; return;
    case SCSI_REQ_SENSE:
      answer_ = Bytes(sense_, sense_ + 18);
      answer_[0] = 0x70;
      // Reading the reason clears it, so a second request reports no error.
      std::fill(std::begin(sense_), std::end(sense_), 0);
      return;
    case SCSI_RD_CAPAC: {
      // A last block beyond 32 bits is reported as 0xffffffff, which tells the host to use the
      // longer command.
      be32 numbers[] = {u32(std::min<u64>(last_block, 0xffffffff)), block_size};
      answer_ = bytes_of(numbers);
      return;
    }
    case SCSI_RD_CAPAC16: {
      if (command.bCDBLength != 16 || cdb[1] != 0x10 || cdb[13] != 32) return fail(SENSE_ILLEGAL_REQUEST, 0x24);
      answer_ = bytes_of(be64{last_block});
      answer_.resize(32);
      return;
    }
    case SCSI_READ10:
    case SCSI_WRITE10:
      // Since SCSI-3, the bits that once named the unit ask for protection that only few disks have.
      if (command.dCBWSignature && cdb[1] >> 5) return fail(SENSE_ILLEGAL_REQUEST, 0x24);
      // Recorded before the range check, so refused accesses are listed as well. Reading 8 blocks
      // from 2048 gives "28 2048+8".
      commands.push_back(text);
      if (!inside) status_.bCSWStatus = CSWSTATUS_FAILED;
      else if (cdb[0] == SCSI_READ10)
        answer_ = Bytes(&contents(unit)[u64{start} * block_size],
                        &contents(unit)[u64{start} * block_size] + u64{count} * block_size);
      else {
        cached = true;
        write_into_ = &contents(unit);
        // From here on, bulk() takes packets as data until this many bytes have arrived.
        expected_ = size_t{count} * block_size;
        write_to_ = u64{start} * block_size;
      }
      return;
  }
  status_.bCSWStatus = CSWSTATUS_FAILED;
}

Answer FakeUsbDisk::bulk(u8 endpoint, bool in, const Bytes &bytes) {
  constexpr u8 kStatusEndpoint = 3;
  if (in && endpoint == kStatusEndpoint) return {{status_.bCSWStatus, 0}};
  if (endpoint != (in ? ep_in : ep_out)) return {.stall = true};
  if (!in) {
    // Data goes first: while some is expected, even a packet with the size of a command is data.
    if (expected_) {
      size_t taken = std::min(expected_, bytes.size());
      if (write_into_) std::copy_n(bytes.begin(), taken, write_into_->begin() + write_to_);
      write_to_ += taken;
      expected_ -= taken;
    } else if (bytes.size() == sizeof(umass_bbb_cbw)) {
      const auto command = record_from<umass_bbb_cbw>(bytes);
      // Refused before run(), so no status becomes due for it.
      if (rejects_long_commands && command.bCDBLength == 16) return {.stall = true};
      run(command);
    } else {
      return {.stall = true};
    }
    return {};
  }
  if (!answer_.empty()) {
    // The host's buffer limits each piece, and the rest waits for the next transfer.
    auto end = answer_.begin() + std::min(room, answer_.size());
    Bytes piece(answer_.begin(), end);
    answer_.erase(answer_.begin(), end);
    // If the last piece fills the buffer exactly, the host can't see the end from its length. 1024
    // bytes read in pieces of 512 are then followed by an empty packet.
    if (answer_.empty()) empty_packet_due_ = sends_empty_packets && piece.size() == room;
    return {piece};
  }
  if (std::exchange(empty_packet_due_, false)) return {};
  // A status is handed out once for each command; another read is refused.
  if (!std::exchange(status_due_, false)) return {.stall = true};
  // A copy, so that spoiling it changes only what the host receives.
  umass_bbb_csw status = status_;
  if (spoil) spoil(status);
  return {bytes_of(status)};
}

FakeUsbBus *FakeUsbBus::current;

FakeUsbBus::FakeUsbBus() : root{2} {
  current = this;
  // The root hub has no parent whose port reset could enable it.
  root.enabled = true;
}
FakeUsbBus::~FakeUsbBus() { current = nullptr; }

int FakeUsbBus::transfer(usb_device *udev, usb_pipe pipe, void *buffer, int length, const devrequest *setup) {
  // The number passed on is the count before this transfer, so a test that remembers `transfers`
  // gets that same number for the next one.
  Fault fault = this->fault ? this->fault(transfers) : Fault::kNone;
  transfers++;
  // Every transfer takes a millisecond, so states that depend on time change while the host keeps
  // asking.
  clock_us += 1000;
  udev->act_len = 0;
  if (fault == Fault::kUnplugged)
    for (size_t i = 0; i < root.ports.size(); i++) root.ports[i] = nullptr, root.states[i] = {};
  FakeUsbDevice *device = root.find(int(pipe.device()));
  // The device isn't called here, so a lost command has no effect. With kStall, in contrast, it is
  // carried out and only its answer is replaced.
  if (fault == Fault::kNoAnswer || !device) {
    udev->status = USB_ST_CRC_ERR;
    return 0;
  }
  if (device->hangs) {
    clock_us += 5'000'000;
    return -ETIMEDOUT;
  }
  bool in = setup ? setup->requesttype & USB_DIR_IN : pipe.in();
  auto *bytes = static_cast<u8 *>(buffer);
  Bytes sent = in || !length ? Bytes{} : Bytes(bytes, bytes + length);
  // The device needs this in bulk() to know how much it may return at once.
  device->room = size_t(length);
  Answer answer = setup ? device->control(*setup, sent) : device->bulk(u8(pipe.endpoint()), in, sent);
  udev->status = answer.stall || fault == Fault::kStall ? ulong{USB_ST_STALLED} : 0;
  if (udev->status) return 0;
  if (!in) {
    udev->act_len = length;
    return 0;
  }
  if (fault == Fault::kShort) answer.data.resize(answer.data.size() / 2);
  if (fault == Fault::kGarbage)
    for (size_t i = 0; i < answer.data.size(); i++) answer.data[i] ^= u8(transfers * 31 + i * 17);
  // A control answer may be longer than the buffer: a request for 8 bytes of the device descriptor
  // gets 8 of its 18.
  udev->act_len = int(std::min<size_t>(answer.data.size(), size_t(length)));
  if (udev->act_len) memcpy(buffer, answer.data.data(), size_t(udev->act_len));
  return 0;
}

namespace {

int fake_control(udevice *, usb_device *udev, usb_pipe pipe, void *buffer, int length, devrequest *setup) {
  return FakeUsbBus::current->transfer(udev, pipe, buffer, length, setup);
}
int fake_bulk(udevice *, usb_device *udev, usb_pipe pipe, void *buffer, int length) {
  return FakeUsbBus::current->transfer(udev, pipe, buffer, length, nullptr);
}
int fake_interrupt(udevice *, usb_device *udev, usb_pipe pipe, void *buffer, int length, int, bool) {
  return FakeUsbBus::current->transfer(udev, pipe, buffer, length, nullptr);
}
int fake_limit(udevice *, size_t *size) {
  *size = FakeUsbBus::current->most_bytes;
  return 0;
}
int fake_probe(udevice *dev) {
  // Lets the host read the descriptor while the device still has address 0.
  uclass_priv<usb_bus_priv>(dev)->desc_before_addr = true;
  FakeUsbBus::current->root.reset();
  return 0;
}

// Allocating and freeing move one counter up and down, so a device that the host doesn't free
// remains visible in it.
constexpr dm_usb_ops fake_ops = {
    .control = fake_control,
    .bulk = fake_bulk,
    .interrupt = fake_interrupt,
    .alloc_device = [](udevice *, usb_device *) { return FakeUsbBus::current->devices++, 0; },
    .free_device = [](udevice *, usb_device *) { return FakeUsbBus::current->devices--, 0; },
    .get_max_xfer_size = fake_limit,
};
constexpr udevice_id fake_ids[] = {{"test,usb-bus"}, {}};

}  // namespace

DRIVER(fake_bus) = {.name = "fake_bus", .id = UCLASS_USB, .of_match = fake_ids, .probe = fake_probe, .ops = &fake_ops};

}  // namespace tarn
