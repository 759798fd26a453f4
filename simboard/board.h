// The whole simulated board: switch it on, let it run, look into it, save and restore it.
#pragma once

#include <cstddef>
#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "simboard/bus.h"
#include "simboard/clock.h"
#include "simboard/cpu/cpu.h"
#include "simboard/firmware/scmi_mailbox.h"
#include "simboard/firmware/scmi_server.h"
#include "simboard/firmware/secure_firmware.h"
#include "simboard/firmware/secure_os.h"
#include "simboard/firmware/trusted_services.h"
#include "simboard/firmware/watchdog_service.h"
#include "simboard/media/chips/power_supply.h"
#include "simboard/media/flash/spi_nand.h"
#include "simboard/memory.h"
#include "simboard/rules.h"
#include "simboard/soc/buses/gpio.h"
#include "simboard/soc/buses/i2c.h"
#include "simboard/soc/buses/spi.h"
#include "simboard/soc/buses/usart.h"
#include "simboard/soc/display/display.h"
#include "simboard/soc/memory/fmc2.h"
#include "simboard/soc/memory/octal_memory.h"
#include "simboard/soc/memory/sdmmc.h"
#include "simboard/soc/memory/sram.h"
#include "simboard/soc/network/ethernet_mac.h"
#include "simboard/soc/system/bsec.h"
#include "simboard/soc/system/coprocessor.h"
#include "simboard/soc/system/ipcc.h"
#include "simboard/soc/system/iwdg.h"
#include "simboard/soc/system/rcc.h"
#include "simboard/soc/system/rifsc.h"
#include "simboard/soc/system/rng.h"
#include "simboard/soc/system/rtc.h"
#include "simboard/soc/system/supply.h"
#include "simboard/soc/system/syscfg.h"
#include "simboard/soc/system/tamp.h"
#include "simboard/soc/usb/dwc3.h"
#include "simboard/soc/usb/machine.h"
#include "simboard/soc/usb/transceiver.h"
#include "simboard/soc/usb/usb_host.h"

namespace tarn::simboard {

constexpr uint64_t kLoaderAddress = 0x89800000;
// Above the loader's image and below its early stack.
constexpr uint64_t kTreeAddress = 0x8f000000;

constexpr uint32_t kOctalClock = 200'000'000;

using Bytes = std::vector<std::byte>;
Bytes read_file(const std::filesystem::path &path);  // throws with a message that names the file

enum class TreePlace { kInX0, kInX2, kAppended, kBelowLoader };

struct BoardOptions {
  Bytes image;
  Bytes tree;
  TreePlace tree_place = TreePlace::kInX0;
  uint64_t ram = uint64_t(1) << 30;
  int exception_level = 2;
  PsciVersion psci = PsciVersion::kVersion1Reset2;
  std::vector<std::pair<uint64_t, uint32_t>> presets;  // registers set at each start (backup ones only at power-on)
  std::vector<std::pair<uint64_t, Bytes>> loads;       // memory, filled at each start
  bool hardware_dirty_state = false;                   // a newer core, which updates dirty state in the page tables
  // The flash memories that are fitted. They are blank unless connect() replaces them.
  bool hyperflash = false, spi_nand = false, spi_nor = false, nand = false;
  Panel panel = Panel::kLvds;
  bool usb_dual_role_host = false;    // the dual-role port is wired as a host
  bool rubbish_behind_image = false;  // memory after the image isn't zero, as after a real power-on

  bool operator==(const BoardOptions &) const = default;
};

struct Milestone {
  std::string name;
  uint64_t instructions;
  Nanoseconds time;
};

class Board {
 public:
  explicit Board(BoardOptions options);

  const BoardOptions &options() const { return options_; }
  Clock clock;
  Rules rules;
  Memory memory;
  Bsec bsec;
  Tamp tamp;
  Rifsc rifsc;
  Rcc rcc{rifsc, clock};
  Supply supply{rcc, rifsc};
  Syscfg syscfg;
  Rng rng{clock};
  Rtc rtc{clock};
  Iwdg watchdog{"iwdg1", 0x44010000, clock};
  Ipcc ipcc;
  OctalInterface octal1{"ospi1", 0x40430000, kOctalClock, clock, syscfg, Syscfg::kDelayBlocks[0]};
  OctalInterface octal2{"ospi2", 0x40440000, kOctalClock, clock, syscfg, Syscfg::kDelayBlocks[1]};
  OctalManager octal_manager{octal1, octal2};
  OctalWindow octal_window{syscfg, octal1, octal2};
  Fmc2 fmc{clock, power};
  NandWindow nand_window{fmc};
  Sram sram{"sram", 0x0a040000, 0x1000};
  SecureFirmware firmware;
  // The following services are owned by `firmware`.
  Psci *psci;
  WatchdogService *secure_watchdog;
  ScmiServer *scmi;
  ScmiMailbox *scmi_mailbox;
  SecureOs *secure_os;
  DeviceEnumeration *device_enumeration;
  RandomNumbers *random_numbers;
  Cpu cpu;
  Caches caches;
  Bus bus;
  PowerSupply power;  // of the storage media; a cut stops the board
  Display display{bus, rcc, rifsc, syscfg, clock};
  Coprocessor coprocessor{bus};
  Spi spi{"spi1", 0x40230000, 100'000'000, clock, power};
  UsbMachine usb{clock, memory, caches};  // what is plugged into the board's USB ports
  UsbTransceiver usb_transceiver1{UsbTransceiver::kHost, rcc, syscfg};
  UsbTransceiver usb_transceiver2{UsbTransceiver::kDualRole, rcc, syscfg};
  UsbHost usb_host{0x482e0000, usb, usb_transceiver1};
  Dwc3 usb_port{0x48300000, clock, bus, usb_transceiver2, syscfg, usb};  // the dual-role port: host or device
  EthernetMac ethernet{"eth1", 0x482c0000, clock, bus, rcc, syscfg};

  Usart &console() { return usart(0x400e0000); }
  Usart &usart(uint64_t base) { return *usarts_.at(base); }
  Gpio &gpio(char bank) { return *gpio_banks_.at(bank); }  // 'A' to 'K', 'Z'
  I2c &i2c(unsigned number) { return *i2c_buses_.at(number - 1); }
  Sdmmc &sd_slot() { return *card_slots_.at(0); }
  Sdmmc &emmc_slot() { return *card_slots_.at(1); }
  // Replace the blank chip that was fitted because of BoardOptions.
  void connect(std::shared_ptr<HyperFlash> flash);
  void connect(std::shared_ptr<SpiNand> nand);
  void connect(std::shared_ptr<RawNand> nand);
  Peripheral &add(std::unique_ptr<Peripheral> peripheral);
  // Sets a register or a word of RAM as the earlier boot stage would have left it. Returns false if there is neither at
  // this address.
  bool preset(uint64_t address, uint32_t value);

  // The memory that peripherals, the secure OS and the coprocessor are still using, by the name of the user.
  std::multimap<std::string, MemoryRange> memory_in_use() const;

  // To be called after memory was changed by anything but the processor or a peripheral.
  void memory_changed(uint64_t address, uint64_t length);

  // (Re)starts the loader. A power-on also clears the RAM, and resets the backup registers.
  void start(Reset kind);
  Cpu::Stop run() { return cpu.run(); }

  // Converts an address in the loader's relocated copy to the address in the program file. Other addresses are returned
  // unchanged.
  uint64_t link_address(uint64_t address);

  void milestone(const std::string &name);  // only the first call with each name counts
  const std::vector<Milestone> &milestones() const { return milestones_; }

  struct Snapshot;
  std::shared_ptr<const Snapshot> save();
  void restore(const Snapshot &snapshot);

 private:
  void fit_flash_memories();
  void protect_nand();
  void attach(Peripheral &peripheral);
  void add_secure_os();
  Nanoseconds look_at_watchdogs();
  void load(uint64_t address, std::span<const std::byte> bytes);

  BoardOptions options_;
  std::map<uint64_t, std::unique_ptr<Usart>> usarts_;
  std::map<char, std::unique_ptr<Gpio>> gpio_banks_;
  std::vector<std::unique_ptr<I2c>> i2c_buses_;
  std::vector<std::unique_ptr<Sdmmc>> card_slots_;
  std::vector<std::unique_ptr<Peripheral>> further_;
  std::vector<Peripheral *> peripherals_;
  std::vector<Milestone> milestones_;
};

}  // namespace tarn::simboard
