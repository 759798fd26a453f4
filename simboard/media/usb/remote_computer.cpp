// See remote_computer.h.
#include "simboard/media/usb/remote_computer.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <string>
#include <unistd.h>

#include <sys/socket.h>
#include <sys/un.h>
#include <usbredirparser.h>

namespace tarn::simboard {

namespace {

using Bytes = std::vector<std::byte>;
using Result = UsbComputer::Result;

// Offers the board's USB device to an emulator on a Unix socket, with the usbredir protocol. When
// a device is attached, its descriptors are read over cable_; attend() connects, and announces the
// device once these and the emulator's hello are there. The parser's callbacks turn requests into
// transfers on cable_, and the completions queue the replies, which flush() sends. A second
// connection, to the emulator's monitor, stops its clock while control transfers are open. Each
// reset, disconnection or loss of the device raises resets_, so that completions of earlier
// transfers are ignored.
constexpr uint8_t kAddress = 1;
// Entries without a value follow the one before: kGetDescriptor is 6 and kSetConfiguration is 9.
enum Request : uint8_t {
  kSetAddress = 5,
  kGetDescriptor,
  kGetConfiguration = 8,
  kSetConfiguration,
  kSetInterface = 11
};
// The descriptor's type is in the high byte and its index, here 0, in the low byte.
constexpr uint16_t kDeviceDescriptor = 0x100, kConfigurationDescriptor = 0x200;

// Reading past the end gives 0, so short or missing descriptors need no checks by the callers.
uint8_t byte(const Bytes &bytes, size_t at) { return at < bytes.size() ? std::to_integer<uint8_t>(bytes[at]) : 0; }
// USB descriptors are little-endian: the bytes 0x34, 0x12 give 0x1234.
uint16_t word(const Bytes &bytes, size_t at) { return uint16_t(byte(bytes, at) | byte(bytes, at + 1) << 8); }

uint8_t status_of(Result result) {
  return result == Result::kDone ? usb_redir_success : result == Result::kStalled ? usb_redir_stall : usb_redir_ioerror;
}

// The parser leaves the packet's data to the callback, which must free it with the parser's own
// function. The copy can then outlive the callback.
Bytes taken(usbredirparser *parser, uint8_t *data, int size) {
  auto *start = reinterpret_cast<std::byte *>(data);
  Bytes bytes(start, start + size);
  usbredirparser_free_packet_data(parser, data);
  return bytes;
}

// Returns null if `bytes` is empty: the parser drops replies to OUT requests if their data pointer isn't null.
uint8_t *pointer(Bytes &bytes) { return bytes.empty() ? nullptr : reinterpret_cast<uint8_t *>(bytes.data()); }

int connect_to(const std::filesystem::path &path) {
  sockaddr_un to{AF_UNIX, {}};
  const std::string name = path;
  // A name that fills sun_path completely is refused too, because the zero after it must fit.
  if (name.empty() || name.size() >= sizeof to.sun_path) return -1;
  memcpy(to.sun_path, name.data(), name.size());
  int descriptor = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (::connect(descriptor, reinterpret_cast<sockaddr *>(&to), sizeof to) == 0) return descriptor;
  close(descriptor);
  return -1;
}

}  // namespace

// `configuration` is filled last and stays empty until then, which attend() takes as "not ready to
// be announced".
struct RemoteComputer::Device {
  UsbSpeed speed;
  Bytes device, configuration;
};

// ---------------------------------------------------------------------------------------------------- the requests

struct RedirectionCallbacks {
  static RemoteComputer &self(void *remote) { return *static_cast<RemoteComputer *>(remote); }

  static int read(void *remote, uint8_t *data, int size) {  // called until it returns 0
    ssize_t got = recv(self(remote).link_, data, size_t(size), MSG_DONTWAIT);
    if (got > 0) return int(got);
    // Having no data yet is no error. A closed connection, where recv() returns 0, must give -1,
    // or the parser would take it for a pause.
    return got < 0 && errno == EAGAIN ? 0 : -1;
  }
  static int write(void *remote, uint8_t *data, int size) {
    // With MSG_NOSIGNAL, a closed connection gives an error, on which flush() disconnects, instead
    // of a SIGPIPE that would end the process.
    return int(send(self(remote).link_, data, size_t(size), MSG_NOSIGNAL));
  }
  static void hello(void *remote, usb_redir_hello_header *) { self(remote).heard_hello_ = true; }
  static void reset(void *remote) { self(remote).reset(); }

  // The protocol has separate messages for configurations and alternate settings, so this and the
  // next two functions build the standard control requests themselves. What the reply needs is
  // copied from the header, which is gone when the transfer completes.
  static void set_configuration(void *remote, uint64_t id, usb_redir_set_configuration_header *head) {
    uint8_t number = head->configuration;
    self(remote).control(setup_packet(0, kSetConfiguration, number, 0, 0), {}, [=](Result result, Bytes) {
      usb_redir_configuration_status_header status{status_of(result), number};
      usbredirparser_send_configuration_status(self(remote).parser_, id, &status);
    });
  }
  static void get_configuration(void *remote, uint64_t id) {
    self(remote).control(setup_packet(0x80, kGetConfiguration, 0, 0, 1), {}, [=](Result result, Bytes data) {
      // If no data came, byte() reports configuration 0, which means unconfigured.
      usb_redir_configuration_status_header status{status_of(result), byte(data, 0)};
      usbredirparser_send_configuration_status(self(remote).parser_, id, &status);
    });
  }
  static void set_alt_setting(void *remote, uint64_t id, usb_redir_set_alt_setting_header *head) {
    uint8_t interface = head->interface, alternate = head->alt;
    // The request type 1 addresses an interface. The alternate setting is the request's value and
    // the interface is its index.
    self(remote).control(setup_packet(1, kSetInterface, alternate, interface, 0), {}, [=](Result result, Bytes) {
      usb_redir_alt_setting_status_header status{status_of(result), interface, alternate};
      usbredirparser_send_alt_setting_status(self(remote).parser_, id, &status);
    });
  }

  static void control_packet(void *remote, uint64_t id, usb_redir_control_packet_header *head, uint8_t *data,
                             int size) {
    usb_redir_control_packet_header asked = *head;
    self(remote).control(
        setup_packet(asked.requesttype, asked.request, asked.value, asked.index, asked.length),
        taken(self(remote).parser_, data, size),
        [=](Result result, Bytes received) {
          usb_redir_control_packet_header answer = asked;
          answer.status = status_of(result);
          // Replies to OUT requests carry no data; once cleared, pointer() passes null for it.
          // Replies to IN requests give the size that was really received.
          if (!(answer.endpoint & UsbComputer::kIn)) received.clear();
          else answer.length = uint16_t(received.size());
          usbredirparser_send_control_packet(self(remote).parser_, id, &answer, pointer(received),
                                             int(received.size()));
        },
        id);
  }

  static void bulk_packet(void *remote, uint64_t id, usb_redir_bulk_packet_header *head, uint8_t *data, int size) {
    RemoteComputer &computer = self(remote);
    const usb_redir_bulk_packet_header asked = *head;
    computer.others_++;
    auto finished = [remote, id, asked, session = computer.resets_](Result result, Bytes moved) {
      RemoteComputer &computer = self(remote);
      // This must come first: after a reset the counters have restarted from 0, and after a
      // disconnection parser_ is null or belongs to a new connection.
      if (computer.resets_ != session) return;
      computer.others_--;
      usb_redir_bulk_packet_header answer = asked;
      answer.status = status_of(result);
      // The size is split over two 16-bit fields: 70000 bytes become length 4464 and length_high
      // 1.
      if (!(answer.endpoint & UsbComputer::kIn)) moved.clear();
      else answer.length = uint16_t(moved.size()), answer.length_high = uint16_t(moved.size() >> 16);
      usbredirparser_send_bulk_packet(computer.parser_, id, &answer, pointer(moved), int(moved.size()));
    };
    computer.cable_.submit({.endpoint = asked.endpoint,
                            .setup = {},
                            .data = taken(computer.parser_, data, size),
                            .length = size_t(asked.length) | size_t(asked.length_high) << 16,
                            .finished = finished,
                            .id = id});
  }

  static void cancel(void *remote, uint64_t id) { self(remote).cable_.cancel(id); }
};

RemoteComputer::RemoteComputer(std::filesystem::path socket, std::filesystem::path monitor)
    : socket_(std::move(socket)), monitor_(std::move(monitor)) {
  cable_.attached = [this](UsbSpeed speed) {
    // Only the speed is known here; present_device() starts the transfers that fetch the
    // descriptors.
    device_ = std::make_shared<Device>(speed);
    present_device();
  };
  cable_.detached = [this] { forget_device(); };
}

RemoteComputer::~RemoteComputer() {
  // A detachment reported while the members are being destroyed must not reach forget_device().
  cable_.detached = nullptr;
  disconnect();
}

// ---------------------------------------------------------------------------------------------------- the socket

void RemoteComputer::connect() {
  link_ = connect_to(socket_);
  // parser_ stays null, so attend() tries again at its next call. The monitor is optional: without
  // it, only hold_clock() has no effect.
  if (link_ < 0) return;
  orders_ = connect_to(monitor_);
  // The monitor accepts no other command before this one.
  if (orders_ >= 0) dprintf(orders_, "{\"execute\":\"qmp_capabilities\"}\n");
  parser_ = usbredirparser_create();
  parser_->priv = this;
  parser_->log_func = [](void *, int, const char *) {};
  parser_->read_func = RedirectionCallbacks::read;
  parser_->write_func = RedirectionCallbacks::write;
  parser_->hello_func = RedirectionCallbacks::hello;
  parser_->reset_func = RedirectionCallbacks::reset;
  parser_->set_configuration_func = RedirectionCallbacks::set_configuration;
  parser_->get_configuration_func = RedirectionCallbacks::get_configuration;
  parser_->set_alt_setting_func = RedirectionCallbacks::set_alt_setting;
  parser_->control_packet_func = RedirectionCallbacks::control_packet;
  parser_->bulk_packet_func = RedirectionCallbacks::bulk_packet;
  parser_->cancel_data_packet_func = RedirectionCallbacks::cancel;
  // An ability is used only if both ends declare it. Bulk transfers of 64 KiB and more depend on
  // usb_redir_cap_32bits_bulk_length, which makes length_high valid.
  uint32_t abilities[USB_REDIR_CAPS_SIZE] = {1 << usb_redir_cap_ep_info_max_packet_size |
                                             1 << usb_redir_cap_64bits_ids | 1 << usb_redir_cap_32bits_bulk_length |
                                             1 << usb_redir_cap_connect_device_version};
  // The flag declares this end as the one that has the device. The call also queues the hello,
  // which the next flush() sends.
  usbredirparser_init(parser_, "simboard", abilities, USB_REDIR_CAPS_SIZE, usbredirparser_fl_usb_host);
}

void RemoteComputer::disconnect() {
  // Must happen while the monitor is still connected, or the emulator would remain stopped.
  hold_clock(false);
  if (parser_) usbredirparser_destroy(parser_);
  parser_ = nullptr;
  for (int *descriptor : {&link_, &orders_}) {
    if (*descriptor >= 0) close(*descriptor);
    *descriptor = -1;
  }
  announced_ = heard_hello_ = false;
  // Completions that are still to come would otherwise use the destroyed parser. device_ is kept,
  // so attend() can connect again and announce the same device.
  resets_++, controls_ = others_ = 0;
}

void RemoteComputer::flush() {
  // A failed write destroys the parser, so the loop must end without testing its condition again.
  while (usbredirparser_has_data_to_write(parser_))
    if (usbredirparser_do_write(parser_)) return disconnect();
}

// Receives what has arrived. If the board has no transfers to process, waits a moment for the remote computer.
void RemoteComputer::exchange() {
  constexpr int kWait = 1;  // ms; the board's clock advances by about as much
  pollfd wait[] = {{link_, POLLIN, 0}, {orders_, POLLIN, 0}};
  // Waits only if no transfer is open and nothing is left to write. poll() ignores negative
  // descriptors, so a missing monitor does no harm.
  if (poll(wait, 2, controls_ + others_ || usbredirparser_has_data_to_write(parser_) ? 0 : kWait) <= 0) return;
  char heard[4096];
  // The monitor's answers are read only to be dropped. Receiving 0 bytes means that it has closed
  // the connection.
  if (wait[1].revents && recv(orders_, heard, sizeof heard, MSG_DONTWAIT) == 0) close(std::exchange(orders_, -1));
  // Reading runs the callbacks above, which may submit transfers. After a disconnection parser_ is
  // null, so the caller has to check it again.
  if (wait[0].revents && usbredirparser_do_read(parser_)) disconnect();
}

void RemoteComputer::hold_clock(bool held) {
  // Commands are sent only on a change, although attend() calls this each time.
  if (orders_ < 0 || clock_held_ == held) return;
  clock_held_ = held;
  dprintf(orders_, "{\"execute\":\"%s\"}\n", held ? "stop" : "cont");
}

Nanoseconds RemoteComputer::attend(UsbDeviceEnd &device, Nanoseconds now) {
  if (device_ && !parser_) connect();
  if (parser_) {
    // The hello is needed first because it tells the parser what the other end supports.
    // `announced_` prevents a repetition.
    if (heard_hello_ && !announced_ && device_ && !device_->configuration.empty()) announce(*device_);
    exchange();
  }
  // Comes after exchange(), so that requests just received are processed at once, and before
  // flush(), so that replies completed here leave in the same call.
  Nanoseconds next = cable_.attend(device, now);
  if (parser_) {
    // Any number of open control transfers counts as true. While stopped, the emulator's guest
    // can't run into a timeout because the board is slower than real time.
    hold_clock(controls_);
    flush();
  }
  return next;
}

void RemoteComputer::restart() {
  cable_.restart();
  forget_device();
}

void RemoteComputer::forget_device() {
  device_.reset();
  // `announced_` implies that there is a parser, since disconnect() clears both. The connection
  // stays open for the next device.
  if (announced_) usbredirparser_send_device_disconnect(parser_);
  announced_ = false;
  resets_++, controls_ = others_ = 0;
}

// ---------------------------------------------------------------------------------------------------- the device

void RemoteComputer::control(const UsbSetup &setup, Bytes data, Finished finished, uint64_t id) {
  const bool in = (setup[0] & std::byte(UsbComputer::kIn)) != std::byte(0);
  // The length is in bytes 6 and 7 of the setup packet, low byte first. It is only used for IN
  // requests; for OUT requests, `data` determines the size.
  const size_t length = std::to_integer<size_t>(setup[6]) | std::to_integer<size_t>(setup[7]) << 8;
  controls_++;
  cable_.submit({.setup = setup,
                 .data = std::move(data),
                 .length = in ? length : 0,
                 .finished =
                     [this, session = resets_, finished = std::move(finished)](Result result, Bytes received) {
                       // If a transfer was submitted when resets_ was 3 and it is now 4, controls_
                       // no longer includes it and must not be decremented.
                       if (resets_ != session) return;
                       controls_--;
                       finished(result, std::move(received));
                     },
                 .id = id});
}

// The emulator handles addresses itself and never sends one, so the device gets its address here.
void RemoteComputer::reset() {
  resets_++, controls_ = others_ = 0;
  cable_.reset_bus();
  control(setup_packet(0, kSetAddress, kAddress, 0, 0), {}, [this](Result result, Bytes) {
    // The device still completes this request at address 0, so the cable may switch to the new
    // address only afterwards.
    if (result == Result::kDone) cable_.set_address(kAddress);
  });
}

void RemoteComputer::present_device() {
  std::shared_ptr<Device> device = device_;
  // On failure `then` isn't called and the configuration stays empty, so the device isn't
  // announced. `to` refers to a member of the Device, which is valid while the session lasts:
  // forget_device() raises resets_ when it drops the device, and control() then ignores the
  // completion.
  auto read = [this](uint16_t what, uint16_t length, Bytes &to, std::function<void()> then) {
    control(setup_packet(0x80, kGetDescriptor, what, 0, length), {}, [&to, then](Result result, Bytes received) {
      if (result != Result::kDone) return;
      to = std::move(received);
      then();
    });
  };
  read(kDeviceDescriptor, 18, device->device, [=] {
    // More than the usual configuration needs; a device sends only as much as it has.
    constexpr uint16_t kAll = 4096;
    read(kConfigurationDescriptor, kAll, device->configuration, [] {});
  });
}

void RemoteComputer::announce(const Device &device) {
  usb_redir_interface_info_header interfaces{};
  usb_redir_ep_info_header endpoints{};
  // Entries 0 to 15 are the OUT endpoints and 16 to 31 the IN endpoints, so only 0 and 16, the two
  // directions of endpoint 0, start as control endpoints.
  for (int i = 0; i < 32; i++) endpoints.type[i] = i % 16 ? usb_redir_type_invalid : usb_redir_type_control;
  endpoints.max_packet_size[0] = endpoints.max_packet_size[16] = byte(device.device, 7);
  const Bytes &all = device.configuration;
  enum Kind : uint8_t { kInterface = 4, kEndpoint };
  uint8_t interface = 0;
  // Each descriptor starts with its length and type. A 9-byte configuration descriptor is thus
  // followed by the next one at 9. A length of 0 ends the loop, which would otherwise never
  // advance.
  for (size_t at = 0; at + 2 <= all.size() && byte(all, at); at += byte(all, at)) {
    if (byte(all, at + 1) == kInterface) {
      interface = byte(all, at + 2);
      const uint32_t i = interfaces.interface_count;
      // Only alternate setting 0 is listed, so that an interface with several settings counts
      // once. The second condition keeps the index within the header's arrays.
      if (byte(all, at + 3) || i >= std::size(interfaces.interface)) continue;
      interfaces.interface[i] = interface;
      interfaces.interface_class[i] = byte(all, at + 5);
      interfaces.interface_subclass[i] = byte(all, at + 6);
      interfaces.interface_protocol[i] = byte(all, at + 7);
      interfaces.interface_count++;
    } else if (byte(all, at + 1) == kEndpoint) {
      // The direction bit 0x80 becomes 16: address 0x81 gives entry 17, and 0x02 gives entry 2.
      const unsigned address = byte(all, at + 2), i = (address & 0xf) | (address & 0x80) >> 3;
      // The low two bits are the transfer type, with the same numbers as in usbredir.
      endpoints.type[i] = byte(all, at + 3) & 3;
      endpoints.interval[i] = byte(all, at + 6);
      endpoints.interface[i] = interface;
      endpoints.max_packet_size[i] = word(all, at + 4);
    }
  }
  usb_redir_device_connect_header connect{};
  connect.speed = device.speed == UsbSpeed::kHigh ? usb_redir_speed_high : usb_redir_speed_full;
  connect.device_class = byte(device.device, 4);
  connect.device_subclass = byte(device.device, 5);
  connect.device_protocol = byte(device.device, 6);
  connect.vendor_id = word(device.device, 8);
  connect.product_id = word(device.device, 10);
  connect.device_version_bcd = word(device.device, 12);
  // The interfaces and endpoints must be sent before the connection message, because the other end
  // uses them when it handles that message.
  usbredirparser_send_interface_info(parser_, &interfaces);
  usbredirparser_send_ep_info(parser_, &endpoints);
  usbredirparser_send_device_connect(parser_, &connect);
  announced_ = true;
}

}  // namespace tarn::simboard
