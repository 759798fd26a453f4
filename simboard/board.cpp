// See board.h. The components on the board, and what the earlier boot stage does before it enters the loader.
#include "simboard/board.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <fstream>
#include <sstream>
#include <stdexcept>

#include "simboard/device_tree.h"
#include "simboard/media/chips/i2c_eeprom.h"
#include "simboard/media/flash/spi_nor.h"
#include "simboard/media/network/user_network.h"

namespace tarn::simboard {

namespace {

constexpr uint32_t kUsartClock = 64'000'000;

constexpr struct {
  const char *name;
  uint64_t base;
} kUsarts[] = {
    {"usart1", 0x40330000}, {"usart2", 0x400e0000}, {"usart3", 0x400f0000},
    {"uart4", 0x40100000},  {"uart5", 0x40110000},  {"usart6", 0x40220000},
    {"uart7", 0x40370000},  {"uart8", 0x40380000},  {"uart9", 0x402c0000},
};

constexpr uint32_t kCardClock = 200'000'000;
constexpr unsigned kCardSwitch = 12;     // line of bank D
constexpr unsigned kNandProtection = 5;  // line of bank J, active low
// The position gives the name: the first slot becomes sdmmc1. attach() finds the wiring by name,
// so the order matters.
constexpr uint64_t kCardSlots[] = {0x48220000, 0x48230000, 0x48240000};

constexpr uint32_t kI2cClock = 64'000'000;
// Named by position, too, from i2c1 to i2c8.
constexpr uint64_t kI2cBuses[] = {0x40120000, 0x40130000, 0x40140000, 0x40150000,
                                  0x40160000, 0x40170000, 0x40180000, 0x46040000};

std::string hex(uint64_t value) {
  std::ostringstream text;
  text << "0x" << std::hex << value;
  return text.str();
}

}  // namespace

Bytes read_file(const std::filesystem::path &path) {
  // Opened at the end, so that tellg() gives the size.
  std::ifstream in(path, std::ios::binary | std::ios::ate);
  // Opening a directory can succeed on some systems, so a good stream alone isn't enough.
  if (!in || std::filesystem::is_directory(path)) throw std::runtime_error("cannot read " + path.string());
  Bytes bytes(size_t(in.tellg()));
  in.seekg(0);
  if (!in.read(reinterpret_cast<char *>(bytes.data()), std::streamsize(bytes.size())))
    throw std::runtime_error("cannot read " + path.string());
  return bytes;
}

Board::Board(BoardOptions options)
    : memory(options.ram),
      psci(nullptr),
      secure_watchdog(nullptr),
      scmi(nullptr),
      cpu(clock, memory, firmware),
      caches(memory, cpu, rules),
      bus(memory, caches),
      options_(std::move(options)) {
  // `firmware` will own the services. The plain pointers are taken before the move and remain
  // valid, because moving a unique_ptr leaves the object where it is. From here on, use
  // `options_`: `options` has been moved from.
  auto psci_service = std::make_unique<Psci>(options_.psci);
  psci = psci_service.get();
  auto watchdog_service = std::make_unique<WatchdogService>(clock);
  secure_watchdog = watchdog_service.get();
  firmware.add(std::move(watchdog_service));
  // Gives the clock the earliest time at which a watchdog or one of the three devices needs
  // attention again. All four are asked each time, and the watchdogs may end the run.
  clock.set_alarm([this] {
    return std::min({look_at_watchdogs(), ethernet.attend(), usb.attend(), usb_port.attend()});
  });
  // Completes the report of a broken rule and ends the run. Instruction and return address (x30)
  // are translated by link_address(), so they can be looked up in the program file even after the
  // loader has relocated itself.
  rules.set_found([this](std::string &report, std::optional<uint64_t> where) {
    uint64_t pc = link_address(cpu.accessing_instruction(rules.access() ? rules.access() : where));
    if (where) report += ", address " + hex(*where);
    report += ", instruction at " + hex(pc) + " of the program file, return address " + hex(link_address(cpu.x(30)));
    cpu.end_run(Cpu::Stop::kViolation);
  });
  firmware.add(std::move(psci_service));
  firmware.add(std::make_unique<FuseService>(bsec, bus));
  auto scmi_server = std::make_unique<ScmiServer>();
  scmi = scmi_server.get();
  supply.set_firmware(*scmi);
  display.set_firmware(*scmi);
  for (UsbTransceiver *transceiver : {&usb_transceiver1, &usb_transceiver2}) transceiver->set_firmware(*scmi);
  firmware.add(std::move(scmi_server));
  firmware.add(std::make_unique<ScmiDoorbell>(*scmi, sram));
  auto mailbox = std::make_unique<ScmiMailbox>(*scmi, sram, ipcc);
  scmi_mailbox = mailbox.get();
  firmware.add(std::move(mailbox));
  // Must come after the SCMI server is created, because one of the applications takes a reference
  // to it.
  add_secure_os();
  for (Peripheral *peripheral : std::initializer_list<Peripheral *>{
           &bsec,          &tamp,         &rifsc,    &rcc,         &syscfg,       &sram,        &rng,         &rtc,
           &watchdog,      &ipcc,         &ethernet, &usb_host,    &usb_port,     &spi,         &octal1,      &octal2,
           &octal_manager, &octal_window, &fmc,      &nand_window, &display.ltdc, &display.dsi, &display.lvds})
    attach(*peripheral);
  for (auto &[name, base] : kUsarts) {
    auto port = std::make_unique<Usart>(name, base, kUsartClock, clock);
    attach(*port);
    usarts_[base] = std::move(port);
  }
  for (char bank : std::string_view("ABCDEFGHIJKZ")) {
    // Banks A to K are 0x10000 apart, so D is at 0x44240000 + 3 * 0x10000 = 0x44270000. Z lies
    // elsewhere and has 10 lines instead of 16.
    uint64_t base = bank == 'Z' ? 0x46200000 : 0x44240000 + (bank - 'A') * 0x10000;
    gpio_banks_[bank] =
        std::make_unique<Gpio>(std::string("gpio") + char(std::tolower(bank)), base, clock, bank == 'Z' ? 10 : 16);
    attach(*gpio_banks_[bank]);
  }
  // The lines of the two push-buttons have pull-up resistors. A pressed button pulls its line low.
  gpio('D').add_resistor(2, true);
  gpio('G').add_resistor(8, true);
  for (uint64_t base : kI2cBuses) {
    i2c_buses_.push_back(std::make_unique<I2c>("i2c" + std::to_string(i2c_buses_.size() + 1), base, kI2cClock, clock));
    attach(*i2c_buses_.back());
  }
  for (uint64_t base : kCardSlots) {
    std::string name = "sdmmc" + std::to_string(card_slots_.size() + 1);
    card_slots_.push_back(std::make_unique<Sdmmc>(name, base, kCardClock, clock, bus, power));
    attach(*card_slots_.back());
  }
  for (unsigned line : {4, 5}) spi.add_chip_select(gpio('I'), line);
  gpio('I').changed = [this](unsigned line, bool level) { spi.line_changed(gpio('I'), line, level); };
  // Wirings are compared by address, not by content. Each peripheral that attach() gave this
  // wiring is reset, which may be more than one.
  rcc.peripheral_reset = [this](const Wiring &wiring) {
    for (Peripheral *peripheral : peripherals_)
      if (peripheral->wiring == &wiring) peripheral->reset_line();
  };
  // Takes the same path as a reset through the RCC's own registers. A name without wiring is
  // ignored.
  scmi->peripheral_reset = [this](std::string_view name) {
    if (const Wiring *wiring = wiring_of(name)) rcc.peripheral_reset(*wiring);
  };
  // A peripheral describes its unfinished work, or returns null if it has none. Peripherals on
  // other wirings aren't asked.
  rcc.clock_stops = [this](const Wiring &wiring) {
    for (Peripheral *peripheral : peripherals_)
      if (const char *work = peripheral->wiring == &wiring ? peripheral->at_work() : nullptr)
        rules.violation(peripheral->name, std::string("its clock is switched off although ") + work);
  };
  cpu.set_leaving([this](bool with_caches_on) {
    // With the caches off, the operating system sees what is in RAM, so lines not yet written back
    // would be lost to it.
    if (!with_caches_on) caches.check_written_back();
    for (Peripheral *peripheral : peripherals_)
      if (const char *rest = peripheral->left_undone())
        rules.violation(peripheral->name, std::string("an operating system is entered although ") + rest);
  });
  ethernet.plug_into(std::make_shared<UserNetwork>());
  console().has_other_work = [this] { return ethernet.is_in_use(); };
  // A card in the slot closes a switch that pulls the line low.
  gpio('D').add_resistor(kCardSwitch, true);
  // Without a card nothing drives the line and the pull-up resistor makes it high.
  sd_slot().card_switch = [this](bool present) {
    gpio('D').drive(kCardSwitch, present ? std::optional(false) : std::nullopt);
  };
  power.set_cut_handler([this] { cpu.request_stop(); });
  i2c(1).connect(std::make_unique<I2cEeprom>(0x50, I2cEeprom::kLarge, clock));
  i2c(1).connect(std::make_unique<I2cEeprom>(0x57, I2cEeprom::kSmall, clock));
  cpu.connect(caches);
  cpu.set_rules(rules);
  cpu.manage_dirty_state(options_.hardware_dirty_state);
  // These changes are made once, in the board's own copy of the tree, which start() then loads at
  // each start.
  set_memory_size(options_.tree, options_.ram);
  if (options_.usb_dual_role_host) set_text(options_.tree, "usb@48300000", "dr_mode", "host");
  display.connect(options_.panel, gpio('K'), options_.tree);
  gpio('J').changed = [this](unsigned line, bool) {
    if (line == kNandProtection) protect_nand();
  };
  fit_flash_memories();
}

// Each interface has its own kind of flash memory. Its device tree node is enabled only if the chip is fitted.
void Board::fit_flash_memories() {
  if (options_.hyperflash) {
    connect(std::make_shared<HyperFlash>(HyperFlash::kS26hl512t, clock));
    enable_node(options_.tree, "memory-controller@40430000");
  }
  if (options_.spi_nand) {
    connect(std::make_shared<SpiNand>(spi_nand_shape("W25N01GV")));
    enable_node(options_.tree, "spi@40440000");
  }
  if (options_.spi_nor) {
    // Erased flash memory reads as ones, so this is an empty chip of 16 MiB.
    spi.connect(0, std::make_shared<SpiNor>(Image(16 << 20, std::byte(0xff))));
    enable_node(options_.tree, "spi-nor@0");
  }
  if (options_.nand) {
    connect(std::make_shared<RawNand>(raw_nand_shape("ONFI-1G-X8")));
    enable_node(options_.tree, "memory-controller@48200000");
  }
}

void Board::connect(std::shared_ptr<HyperFlash> flash) {
  flash->connect(power);
  octal1.connect(std::move(flash));
}

void Board::connect(std::shared_ptr<SpiNand> nand) {
  // All settings are made before the last line, which moves the pointer away and leaves `nand`
  // null.
  nand->connect(power);
  nand->rules = &rules;
  nand->wait_is_over = [this] { clock.end_of_wait(); };
  octal2.connect(0, std::move(nand));
}

void Board::connect(std::shared_ptr<RawNand> nand) {
  fmc.connect(0, std::move(nand));
  // The GPIO handler reports changes only, so a newly fitted chip needs the line's present level.
  protect_nand();
}

void Board::protect_nand() {
  // The line is active low: a low level means that writing is forbidden. Without a chip there is
  // nothing to tell.
  if (RawNand *nand = fmc.chip(0)) nand->set_write_protect(!gpio('J').level(kNandProtection));
}

void Board::add_secure_os() {
  // Only the start of a reset counts, as one pulse. The hold below is passed on in both
  // directions.
  rcc.microcontroller_reset = [this](bool asserted) {
    if (asserted) coprocessor.reset_pulse();
  };
  rcc.microcontroller_hold = [this](bool asserted) { coprocessor.hold_boot(asserted); };

  constexpr size_t kScmiChannel = 0x80;  // after the doorbell's channel
  auto os = std::make_unique<SecureOs>(memory);
  secure_os = os.get();
  device_enumeration = &os->install(std::make_unique<DeviceEnumeration>());
  os->install(std::make_unique<ScmiApplication>(
      *scmi, [this] { return sram.bytes(kScmiChannel, ScmiDoorbell::kChannelSize); }));
  random_numbers = &os->install(std::make_unique<RandomNumbers>());
  os->install(std::make_unique<FuseApplication>(bsec));
  os->install(std::make_unique<FuseImageApplication>(bsec));
  os->install(std::make_unique<RemoteProcessor>(coprocessor));
  firmware.add(std::move(os));
}

// A user can have several ranges, hence the multimap. Shared buffers appear as one entry per page,
// and a running coprocessor counts with its whole memory.
std::multimap<std::string, MemoryRange> Board::memory_in_use() const {
  std::multimap<std::string, MemoryRange> users;
  for (const Peripheral *peripheral : peripherals_)
    for (const MemoryRange &range : peripheral->memory_in_use()) users.emplace(peripheral->name, range);
  for (const auto &[handle, buffer] : secure_os->state.shared)
    for (uint64_t page : buffer.pages) users.emplace("secure OS", MemoryRange{page, NormalMemory::kPage});
  if (coprocessor.running()) users.emplace("coprocessor", MemoryRange{Coprocessor::kMemory, Coprocessor::kMemorySize});
  return users;
}

Nanoseconds Board::look_at_watchdogs() {
  Nanoseconds next = std::min(watchdog.bites_at(), secure_watchdog->bites_at());
  // A watchdog bites at the exact time, not one step later. Before that, the alarm is simply set
  // to that time.
  if (clock.now() < next) return next;
  milestone("watchdog");
  cpu.end_run(Cpu::Stop::kReset);
  // The run is over, so the watchdogs ask for no further alarm. Returning the time that has passed
  // would make it due at once.
  return Iwdg::kNever;
}

// Connects a peripheral to the rules, the processor and, if it has wiring, the supply. Its address
// is kept, so it must stay in place as long as the board uses it. The order of calls also fixes
// its place in a snapshot.
void Board::attach(Peripheral &peripheral) {
  peripheral.rules = &rules;
  peripheral.abort_access = [this](uint64_t address, bool write) { cpu.abort_access(address, write); };
  peripheral.wiring = wiring_of(peripheral.name);
  if (peripheral.wiring) peripheral.supply = &supply;
  cpu.attach(peripheral);
  peripherals_.push_back(&peripheral);
}

Peripheral &Board::add(std::unique_ptr<Peripheral> peripheral) {
  attach(*peripheral);
  further_.push_back(std::move(peripheral));
  return *further_.back();
}

bool Board::preset(uint64_t address, uint32_t value) {
  for (Peripheral *peripheral : peripherals_) {
    // The first comparison must come first: below the base, the unsigned difference would wrap
    // around to a huge number.
    if (address < peripheral->base || address - peripheral->base >= peripheral->size) continue;
    peripheral->preset(uint32_t(address - peripheral->base), value);
    return true;
  }
  // An address that belongs to no peripheral may still be RAM, where the value is stored as four
  // bytes.
  if (!memory.contains(address, 4)) return false;
  load(address, std::as_bytes(std::span(&value, 1)));
  return true;
}

void Board::load(uint64_t address, std::span<const std::byte> bytes) {
  // Checked before anything is copied, so a load that doesn't fit changes nothing.
  if (!memory.contains(address, bytes.size()))
    throw std::runtime_error(std::to_string(bytes.size()) + " bytes at " + hex(address) +
                             " do not fit into the board's RAM, " + hex(kRamBase) + " to " +
                             hex(kRamBase + memory.size() - 1));
  std::ranges::copy(bytes, memory.at(address, bytes.size()).begin());
  memory_changed(address, bytes.size());
}

// Must follow each change of RAM that bypasses the processor. Otherwise it could go on with
// instructions or cache contents from before the change.
void Board::memory_changed(uint64_t address, uint64_t length) {
  cpu.memory_changed(address, length);
  cpu.forget_instructions(address, length);
  caches.forget(address, length);
}

// Puts the board into the state in which the earlier boot stage enters the loader. RAM is cleared
// only at power-on. Loading comes after the resets, and later loads replace earlier ones where
// they overlap.
void Board::start(Reset kind) {
  if (kind == Reset::kPowerOn) {
    power.power_on();
    memory.clear([this](uint64_t address, uint64_t length) { cpu.memory_changed(address, length); });
  }
  rules.forget();
  caches.restart();
  clock.alarm_changed();
  for (Peripheral *peripheral : peripherals_) peripheral->reset(kind);
  firmware.reset();

  load(kLoaderAddress, options_.image);
  uint64_t behind = kLoaderAddress + options_.image.size();
  if (options_.rubbish_behind_image) {
    // Fills the RAM from the end of the image up to 0x8faf0000. It has to come before the tree,
    // because an appended tree starts at the same address and would be overwritten.
    Bytes rubbish(0x8fb00000 - 0x10000 - behind);
    // A fixed start value gives the same bytes in every run. The top eight bits of each 32-bit
    // step are used: the first step gives 87628868, so the first byte is 5.
    uint32_t random = 12345;
    for (std::byte &byte : rubbish) byte = std::byte((random = random * 1664525 + 1013904223) >> 24);
    load(behind, rubbish);
  }
  uint64_t tree = kTreeAddress;
  if (options_.tree_place == TreePlace::kAppended) tree = behind;
  if (options_.tree_place == TreePlace::kBelowLoader) tree = kLoaderAddress - 0x20000;
  load(tree, options_.tree);
  for (auto &[address, bytes] : options_.loads) load(address, bytes);
  for (auto &[address, value] : options_.presets) {
    // After a reset without loss of power, the registers of `tamp` keep what was last stored in
    // them, so their presets are skipped. An address below the base wraps around and counts as
    // outside.
    bool survived = kind != Reset::kPowerOn && address - Tamp::kBase < tamp.size;
    if (!survived && !preset(address, value)) throw std::runtime_error("there is no register at " + hex(address));
  }

  // An appended tree is announced in neither register: both are 0, and the loader has to find it
  // behind its image.
  bool in_x0 = options_.tree_place == TreePlace::kInX0 || options_.tree_place == TreePlace::kBelowLoader;
  cpu.start(options_.exception_level, kLoaderAddress, in_x0 ? tree : 0,
            options_.tree_place == TreePlace::kInX2 ? tree : 0);
  milestone("entry");
}

// Translates an address in a relocated copy of the loader to the matching address in the program
// file. An address outside any copy is returned unchanged. The image must have at least the 0x28
// bytes that are compared.
uint64_t Board::link_address(uint64_t address) {
  // The relocated copy starts at a page boundary with the image's header, which relocation doesn't change.
  constexpr uint64_t kPage = 4096, kHead = 0x28;
  // The search goes back page by page. For an address 0x1234 behind the copy's start, it tries
  // offset 0x1000, then finds the header at 0 and returns kLoaderAddress + 0x1234. No address in
  // the copy is further back than this number of pages.
  uint64_t pages = options_.image.size() / kPage;
  for (uint64_t start = address & ~(kPage - 1), n = 0; n <= pages && memory.contains(start, kHead); start -= kPage, n++)
    if (std::ranges::equal(memory.at(start, kHead), std::span(options_.image).first(kHead)))
      return address - start + kLoaderAddress;
  return address;
}

void Board::milestone(const std::string &name) {
  // The first time counts: a later start doesn't move "entry".
  if (std::ranges::find(milestones_, name, &Milestone::name) != milestones_.end()) return;
  milestones_.push_back({name, clock.state.instructions, clock.now()});
}

// The state of the peripherals is stored without names, in the order of `peripherals_`. A snapshot
// therefore fits only a board with the same peripherals attached in the same order.
struct Board::Snapshot {
  std::shared_ptr<Memory::Saved> memory;
  std::shared_ptr<Cpu::Saved> cpu;
  Caches::Pages caches;
  Clock::State clock;
  PowerSupply::State power;
  std::vector<std::any> peripherals, firmware;
};

std::shared_ptr<const Board::Snapshot> Board::save() {
  auto snapshot = std::make_shared<Snapshot>();
  snapshot->memory = memory.save();
  snapshot->cpu = cpu.save();
  snapshot->caches = caches.save();
  snapshot->clock = clock.state;
  snapshot->power = power.state;
  for (Peripheral *peripheral : peripherals_) snapshot->peripherals.push_back(peripheral->save());
  snapshot->firmware = firmware.save();
  return snapshot;
}

void Board::restore(const Snapshot &snapshot) {
  memory.restore(snapshot.memory, [this](uint64_t address, uint64_t length) { cpu.memory_changed(address, length); });
  rules.forget();
  cpu.restore(*snapshot.cpu);
  caches.restore(snapshot.caches);
  clock.state = snapshot.clock;
  // The alarm was computed for the replaced time, so the clock is told once the saved time is in
  // place.
  clock.alarm_changed();
  power.state = snapshot.power;
  // If a peripheral was added after the snapshot, at() throws std::out_of_range instead of reading
  // past the end.
  for (size_t i = 0; i < peripherals_.size(); i++) peripherals_[i]->restore(snapshot.peripherals.at(i));
  firmware.restore(snapshot.firmware);
}

}  // namespace tarn::simboard
