// See machine.h.
#include "simboard/soc/usb/machine.h"

#include <algorithm>
#include <stdexcept>

namespace tarn::simboard {

namespace {

// Keeps an emulator with three USB controllers in step with the board. The first register access
// starts it and adds the disks that are already plugged in. Before an access, catch_up() lets the
// emulator's time follow the board's clock, and attend() does the same between accesses. Memory is
// exchanged through a DramCopy, which is asked to take in changes after time has passed or a
// register was written. The list of disks outlives the emulator, so stop() only has to forget
// their sockets.
constexpr unsigned kEhciSlot = 2, kOhciSlot = 3, kXhciSlot = 4;  // in the order of UsbController
constexpr unsigned kHubSockets = 8;
constexpr Nanoseconds kLongestStep = 200 * kMillisecond;  // a longer gap means an idle bus, and the rest is skipped

// Wraps the emulator's description of an image file in a layer that makes the n-th access fail. The layer has numbered
// states: each access that counts takes it to the next one.
std::string failing(const UsbDisk::Failure &failure, const std::string &file) {
  if (!failure.at) return file;
  std::string steps, errors;
  auto add = [](std::string &list, const std::string &rule) { list += (list.empty() ? "{" : ",{") + rule + "}"; };
  for (auto [operation, name] : {std::pair(kReads, "read"), std::pair(kWrites, "write")}) {
    if (!(failure.among & operation)) continue;
    const std::string event = join("\"event\":\"", name, "_aio\",\"state\":");
    // With `at` 3, the rules lead from state 1 to 2 and from 2 to 3, where the error waits. A
    // lasting failure stays in state 3 and repeats; otherwise the third access moves on to 4,
    // which has no rules. Reads and writes share the state, so they are counted together.
    for (unsigned state = 1; state <= failure.at; state++)
      add(steps, join(event, state, ",\"new_state\":", state == failure.at && failure.lasting ? state : state + 1));
    add(errors, join(event, failure.at, ",\"iotype\":\"", name, "\",\"once\":", failure.lasting ? "false" : "true"));
  }
  return join("{\"driver\":\"blkdebug\",\"set-state\":[", steps, "],\"inject-error\":[", errors, "],\"image\":", file,
              "}");
}

unsigned slot(UsbController controller) { return kEhciSlot + unsigned(controller); }

}  // namespace

void UsbMachine::start() {
  emulator_ = std::make_unique<Emulator>(
      kRamBase - Emulator::kRamBase + memory_.size(),
      std::vector{join("ich9-usb-ehci1,id=ehci,addr=", kEhciSlot),
                  join("pci-ohci,id=ohci,masterbus=ehci.0,firstport=0,num-ports=", kSockets, ",addr=", kOhciSlot),
                  join("qemu-xhci,id=xhci,p2=", kSockets, ",p3=", kSockets, ",addr=", kXhciSlot)});
  for (unsigned slot : {kEhciSlot, kOhciSlot, kXhciSlot}) emulator_->connect(slot);
  copy_ = std::make_unique<DramCopy>(caches_, emulator_->ram().subspan(kRamBase - Emulator::kRamBase));
  reached_ = last_write_ = clock_.now();
  for (Device &device : plugged_) add(device);
}

void UsbMachine::stop() {
  // The copy works on the emulator's RAM, so it has to go before the emulator unmaps that.
  copy_.reset();
  emulator_.reset();
  hubs_.clear();
  for (Device &device : plugged_) device.socket.clear();
}

void UsbMachine::catch_up() {
  constexpr Nanoseconds kShortestStep = 20 * kMicrosecond;
  const Nanoseconds now = clock_.now();
  // A short gap isn't lost: `reached_` stays as it is, and the time adds up until a step is worth
  // its cost.
  if (now < reached_ + kShortestStep) return;
  // After a gap of 500 ms, the emulator runs for 200 ms, but `reached_` still becomes the present,
  // so the other 300 ms are never made up.
  emulator_->pass_time(std::min(now - reached_, kLongestStep));
  reached_ = now;
  copy_->take_in_recent();
}

// Called often after the firmware has started something, and then less and less.
Nanoseconds UsbMachine::attend() {
  if (!emulator_) return ~Nanoseconds(0);
  catch_up();
  // The pause grows by an eighth of the time since the last register write: 20 microseconds right
  // after it, 1.02 ms when 8 ms have passed.
  return reached_ + 20 * kMicrosecond + (reached_ - last_write_) / 8;
}

uint32_t UsbMachine::read(UsbController controller, uint32_t offset, unsigned width) {
  if (!emulator_) start();
  catch_up();
  return emulator_->read(slot(controller), offset, width);
}

void UsbMachine::write(UsbController controller, uint32_t offset, unsigned width, uint32_t value) {
  if (!emulator_) start();
  catch_up();
  emulator_->write(slot(controller), offset, width, value);
  copy_->take_in_recent();
  last_write_ = reached_;
  // The write has made the next call of attend() due sooner, so the clock must ask for the time
  // again.
  clock_.alarm_changed();
}

bool UsbMachine::runs(UsbController controller) {
  if (!emulator_) return false;
  const unsigned place = slot(controller);
  if (controller == UsbController::kOhci) return (emulator_->read(place, 4, 4) >> 6 & 3) == 2;
  // EHCI and xHCI keep the length of their first register block in its lowest byte, and the status
  // register is 4 bytes into the next block: a length of 0x20 gives 0x24. The bit tested there
  // says that the controller has halted, hence the negation.
  const uint32_t status = (emulator_->read(place, 0, 4) & 0xff) + 4;
  return !(emulator_->read(place, status, 4) >> (controller == UsbController::kEhci ? 12 : 0) & 1);
}

UsbMachine::Plugged UsbMachine::plug_in(UsbDisk disk) {
  if (!std::filesystem::exists(disk.image)) throw std::runtime_error("cannot read " + disk.image.string());
  plugged_.push_back({next_++, std::move(disk)});
  if (emulator_) add(plugged_.back());
  return plugged_.back().number;
}

void UsbMachine::unplug(Plugged number) {
  auto device = std::ranges::find(plugged_, number, &Device::number);
  if (device == plugged_.end()) return;
  // An empty socket means that the emulator doesn't know the disk, and taking it off the list is
  // enough.
  if (!device->socket.empty()) {
    emulator_->manage("device_del", Emulator::settings({{"id", join("disk", number)}}));
    copy_->take_in_recent();
  }
  plugged_.erase(device);
}

void UsbMachine::unplug_all() {
  while (!plugged_.empty()) unplug(plugged_.front().number);
}

// Returns the first free socket, at the port or at its hub.
std::string UsbMachine::socket_for(const UsbDisk &disk, const std::string &bus) {
  bool has_hub = std::ranges::find(hubs_, bus) != hubs_.end();
  if (disk.behind_hub && !has_hub) {
    emulator_->manage("device_add",
                      Emulator::settings({{"driver", "usb-hub"}, {"bus", bus}, {"port", std::to_string(kSockets)}}));
    hubs_.push_back(bus);
  }
  // Once a hub is there, it occupies the last socket, which leaves one for disks plugged in
  // directly. Sockets behind it are named after it, from "2.1" to "2.8".
  const unsigned count = disk.behind_hub ? kHubSockets : kSockets - has_hub;
  for (unsigned number = 1; number <= count; number++) {
    std::string socket = disk.behind_hub ? join(kSockets, ".", number) : std::to_string(number);
    // Both ports use the same socket names, so the port must be compared too. The disk being added
    // has no socket yet and doesn't match.
    auto is_in_it = [&](const Device &other) { return other.disk.port == disk.port && other.socket == socket; };
    if (std::ranges::none_of(plugged_, is_in_it)) return socket;
  }
  throw std::runtime_error("there is no free USB socket for " + disk.image.string());
}

void UsbMachine::add(Device &device) {
  const UsbDisk &disk = device.disk;
  const std::string bus = disk.port == UsbDisk::Port::kHost ? "ehci.0" : "xhci.0";
  const std::string image = join("image", device.number), file = std::filesystem::absolute(disk.image);
  std::string socket = socket_for(disk, bus);
  emulator_->manage(
      "blockdev-add",
      Emulator::settings({{"driver", "raw"}, {"node-name", image}}) +
          join(",\"read-only\":", disk.read_only ? "true" : "false", ",\"cache\":{\"no-flush\":true}") + ",\"file\":" +
          failing(disk.failure,
                  "{" + Emulator::settings({{"driver", "file"}, {"locking", "off"}, {"filename", file}}) + "}"));
  const std::string name = join("disk", device.number);
  if (disk.block_size == 512) {
    emulator_->manage("device_add",
                      Emulator::settings(
                          {{"driver", "usb-storage"}, {"id", name}, {"drive", image}, {"bus", bus}, {"port", socket}}));
  } else {
    // usb-storage supports only the usual block size. For others, the device is built from parts, and plugged in when
    // it is complete.
    emulator_->manage("device_add",
                      Emulator::settings({{"driver", "usb-bot"}, {"id", name}, {"bus", bus}, {"port", socket}}));
    emulator_->manage(
        "device_add",
        Emulator::settings({{"driver", "scsi-hd"}, {"drive", image}, {"bus", name + ".0"}}) +
            join(",\"lun\":0,\"logical_block_size\":", disk.block_size, ",\"physical_block_size\":", disk.block_size));
    emulator_->manage(
        "qom-set",
        Emulator::settings({{"path", "/machine/peripheral/" + name}, {"property", "attached"}}) + ",\"value\":true");
  }
  // Set last, since a socket marks the disk as present in the emulator, for unplug() and for the
  // search for free sockets.
  device.socket = std::move(socket);
}

}  // namespace tarn::simboard
