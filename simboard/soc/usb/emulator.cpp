// See emulator.h.
#include "simboard/soc/usb/emulator.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>

namespace tarn::simboard {

namespace {

// Runs a system emulator as a child process and drives it over three sockets: ask() carries
// register accesses, manage() adds and removes devices, and debug() controls the processor. Each
// sends one request and waits for its answer. The constructor sets up the shared RAM, starts the
// process and waits for its greeting before it sends commands. Emulated time moves on in
// pass_time(), which lets the processor run a countdown up to a breakpoint.
constexpr char kProgram[] = "qemu-system-aarch64";

// The address of a slot's PCI configuration, and where we map the registers of its device.
constexpr uint64_t kConfiguration = 0x4010000000, kSlotSize = 0x8000, kWindow = 0x10000000, kWindowSize = 0x10000;
constexpr uint64_t kCommand = 0x04, kFirstBlock = 0x10;
constexpr uint32_t kAnswersAndReachesMemory = 6;

// A program that counts the word after it down to 0. The emulator's clock is set to 1024 ns per instruction.
constexpr uint32_t kCountdown[] = {0x18000080, 0x71000400, 0x54ffffe1, 0x14000000};
// The breakpoint is on the fourth word, 12 bytes in, and the counter follows the program at 16.
// This is 128 MiB into the RAM, which must therefore be larger.
constexpr uint64_t kCountdownAddress = 0x48000000, kCountdownEnd = kCountdownAddress + 12;
constexpr uint64_t kCounter = kCountdownAddress + 16;
// A round is two instructions of 1024 ns, so time passes in units of 2048 ns. This must agree with
// shift=10 in the emulator's options, as 2^10 is 1024.
constexpr Nanoseconds kRound = 2 * 1024;

std::string hex(uint64_t value) { return join("0x", std::hex, value); }
char letter(unsigned width) { return width == 4 ? 'l' : width == 2 ? 'w' : 'b'; }

std::string quoted(const std::string &text) {
  std::string result = "\"";
  for (char c : text) {
    if (c == '"' || c == '\\') result += '\\';
    result += c;
  }
  return result + '"';
}

}  // namespace

Emulator::Emulator(uint64_t size, const std::vector<std::string> &devices) {
  int ram = memfd_create("emulator-ram", MFD_CLOEXEC);
  log_ = memfd_create("emulator-log", MFD_CLOEXEC);
  if (ram < 0 || log_ < 0 || ftruncate(ram, off_t(size)) != 0) fail("has no memory");
  void *mapped = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_NORESERVE, ram, 0);
  if (mapped == MAP_FAILED) fail("has no memory");
  ram_ = {static_cast<std::byte *>(mapped), size};

  auto socket = [](const char *name, const EmulatorLink &link) {
    return join("socket,id=", name, ",fd=", link.their_end());
  };
  std::vector<std::string> words = {
      kProgram, "-nodefaults", "-S", "-display", "none", "-cpu", "cortex-a53", "-M", "virt,memory-backend=ram"};
  words.insert(words.end(), {"-icount", "shift=10,align=off,sleep=off"});
  // The machine gets its size in whole MiB but the memory object gets it in bytes, so the size
  // must be a multiple of 1 MiB for them to agree.
  words.insert(words.end(), {"-m", join(size >> 20, "M"), "-object"});
  words.push_back(join("memory-backend-file,id=ram,size=", size, ",mem-path=/dev/fd/", ram, ",share=on"));
  words.insert(words.end(), {"-chardev", socket("registers", registers_)});
  words.insert(words.end(), {"-object", "qtest,id=qtest,chardev=registers,log=/dev/null"});
  words.insert(words.end(), {"-chardev", socket("devices", devices_), "-mon", "chardev=devices,mode=control"});
  words.insert(words.end(), {"-chardev", socket("processor", processor_), "-gdb", "chardev:processor"});
  for (const std::string &device : devices) words.insert(words.end(), {"-device", device});
  const int inherited[] = {ram, registers_.their_end(), devices_.their_end(), processor_.their_end()};
  start(words, inherited);
  close(ram);
  // As long as we hold copies of the other ends, the emulator's exit doesn't close the
  // connections, and a read would wait until its timeout.
  for (EmulatorLink *link : {&registers_, &devices_, &processor_}) link->handed_over();

  if (devices_.receive_until('\n').empty()) fail("does not start; is it installed?");  // it greets first
  manage("qmp_capabilities");
  memcpy(ram_.data() + (kCountdownAddress - kRamBase), kCountdown, sizeof kCountdown);
  debug("?");
  debug(join("Z0,", std::hex, kCountdownEnd, ",4"));
}

Emulator::~Emulator() { end(); }

void Emulator::start(const std::vector<std::string> &words, std::span<const int> inherited) {
  std::vector<char *> arguments;
  for (const std::string &word : words) arguments.push_back(const_cast<char *>(word.c_str()));
  arguments.push_back(nullptr);
  const pid_t parent = getpid();
  process_ = fork();
  if (process_ < 0) fail("cannot be started");
  if (process_) return;
  // From here on, call nothing that takes a lock, such as malloc(): another thread may have held it at the fork.
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  // If the parent ended before prctl() took effect, its death signal will not come, and the
  // emulator would be left running.
  if (getppid() != parent) _exit(126);
  for (int descriptor : inherited) fcntl(descriptor, F_SETFD, 0);
  dup2(log_, STDERR_FILENO);
  execvp(kProgram, arguments.data());
  _exit(127);
}

void Emulator::end() {
  if (process_ > 0) {
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
  }
  process_ = -1;
  if (!ram_.empty()) munmap(ram_.data(), ram_.size());
  ram_ = {};
  if (log_ >= 0) close(log_);
  log_ = -1;
}

void Emulator::fail(const std::string &what) {
  char said[2000];
  // The emulator's stderr shares this descriptor's file position, so pread() reads from the start
  // without moving it. This must happen before end() closes the log.
  ssize_t size = log_ >= 0 ? pread(log_, said, sizeof said, 0) : 0;
  std::string report = join(kProgram, ", which emulates the USB host controllers, ", what);
  if (size > 0) report += ": " + std::string(said, size_t(size));
  end();
  // Don't throw an exception: it couldn't pass through the processor engine, which may have called this.
  fprintf(stderr, "\r\nsimboard: %s\r\n", report.c_str());
  exit(1);
}

std::string Emulator::ask(const std::string &command) {
  std::string answer = registers_.send(command + "\n") ? registers_.receive_until('\n') : "";
  if (!answer.starts_with("OK")) fail(answer.empty() ? "is gone" : "rejects " + command);
  // What follows "OK" is the value with a space before it, such as " 0x1f"; stoull() in read()
  // skips the space.
  return answer.substr(2);
}

uint32_t Emulator::read(unsigned slot, uint32_t offset, unsigned width) {
  uint64_t at = kWindow + slot * kWindowSize + offset;
  return uint32_t(std::stoull(ask(join("read", letter(width), " ", hex(at))), nullptr, 16));
}

void Emulator::write(unsigned slot, uint32_t offset, unsigned width, uint32_t value) {
  ask(join("write", letter(width), " ", hex(kWindow + slot * kWindowSize + offset), " ", hex(value)));
}

void Emulator::connect(unsigned slot) {
  const uint64_t at = kConfiguration + slot * kSlotSize;
  // The address of the registers is set first, so that the device doesn't begin to answer at
  // another one.
  ask(join("writel ", hex(at + kFirstBlock), " ", hex(kWindow + slot * kWindowSize)));
  ask(join("writew ", hex(at + kCommand), " ", kAnswersAndReachesMemory));
}

std::string Emulator::settings(Settings all) {
  std::string text;
  for (auto &[name, value] : all) text += (text.empty() ? "" : ",") + quoted(name) + ":" + quoted(value);
  return text;
}

void Emulator::manage(const std::string &what, const std::string &settings) {
  const std::string command = "{\"execute\":" + quoted(what) + ",\"arguments\":{" + settings + "}}";
  if (!devices_.send(command + "\n")) fail("is gone");
  for (;;) {  // events may arrive before the answer
    std::string answer = devices_.receive_until('\n');
    if (answer.empty()) fail("is gone");
    if (answer.starts_with("{\"return\"")) return;
    if (answer.starts_with("{\"error\"")) fail("rejects " + command + ": " + answer);
  }
}

void Emulator::debug(const std::string &command) {
  unsigned sum = 0;
  for (char c : command) sum += uint8_t(c);
  // The checksum is the low byte of the sum, written as two separate digits to keep a leading
  // zero: "?" becomes "$?#3f".
  std::string packet = join("$", command, "#", std::hex, sum >> 4 & 15, sum & 15);
  // An answer ends with '#' and two check digits, and an acknowledgement before it is read along
  // with it. After a "c" command it comes when the processor stops, so this wait lasts until the
  // requested time has passed.
  if (!processor_.send(packet) || processor_.receive_until('#', 2).empty()) fail("is gone");
  processor_.send("+");
}

void Emulator::pass_time(Nanoseconds time) {
  // At least one round runs, as a countdown that began at 0 would not stop there at once. The
  // remainder is dropped: 20 microseconds are 20000 / 2048, so 9 rounds. The count has to fit the
  // 32-bit word.
  const uint32_t rounds = uint32_t(std::max<Nanoseconds>(time / kRound, 1));
  memcpy(ram_.data() + (kCounter - kRamBase), &rounds, sizeof rounds);
  debug(join("c", std::hex, kCountdownAddress));
}

}  // namespace tarn::simboard
