// The USB host controllers of the board are those of a system emulator, with its hubs, sticks and disks. The emulator
// is started when the firmware first accesses a controller, and ends with the board, a reset or the return to a saved
// state.
#pragma once

#include <filesystem>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "simboard/clock.h"
#include "simboard/media/planned_faults.h"
#include "simboard/memory.h"
#include "simboard/soc/usb/dram_copy.h"
#include "simboard/soc/usb/emulator.h"

namespace tarn::simboard {

enum class UsbController { kEhci, kOhci, kXhci };

// A USB stick or disk: high speed at the host port, super speed at the dual-role port, full speed behind a hub.
struct UsbDisk {
  enum class Port { kHost, kDualRole };
  std::filesystem::path image;  // the firmware's writes change this file
  Port port = Port::kHost;
  bool behind_hub = false;
  unsigned block_size = 512;
  bool read_only = false;
  // Counted from when the emulator got the disk, the `at`-th read or write fails, and with `lasting` all later ones.
  struct Failure {
    unsigned at = 0;  // 0: none fails
    bool lasting = false;
    unsigned among = kReads | kWrites;
  } failure = {};
};

class UsbMachine {
 public:
  static constexpr unsigned kSockets = 2;  // of each port; the hub goes into the last one

  UsbMachine(Clock &clock, Memory &memory, Caches &caches) : clock_(clock), memory_(memory), caches_(caches) {}

  // These can be called at any time. Disks stay plugged in when the board returns to a saved state.
  using Plugged = unsigned;
  Plugged plug_in(UsbDisk disk);
  void unplug(Plugged disk);
  void unplug_all();

  uint32_t read(UsbController controller, uint32_t offset, unsigned width);
  void write(UsbController controller, uint32_t offset, unsigned width, uint32_t value);

  // Whether the controller is working on its lists in memory.
  bool runs(UsbController controller);

  // Lets the controllers catch up with the board's time; returns when to do so again.
  Nanoseconds attend();
  void stop();

 private:
  struct Device {
    Plugged number;
    UsbDisk disk;
    std::string socket = {};  // in the emulator; empty while that isn't running
  };

  void start();
  void catch_up();
  void add(Device &device);
  std::string socket_for(const UsbDisk &disk, const std::string &bus);

  Clock &clock_;
  Memory &memory_;
  Caches &caches_;
  std::unique_ptr<Emulator> emulator_;
  std::unique_ptr<DramCopy> copy_;
  Nanoseconds reached_ = 0, last_write_ = 0;
  std::list<Device> plugged_;
  Plugged next_ = 1;
  std::vector<std::string> hubs_;  // the buses that have one
};

}  // namespace tarn::simboard
