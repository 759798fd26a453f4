// See handover.h.
#include "simboard/handover.h"

#include <fstream>
#include <stdexcept>
#include <utility>

namespace tarn::simboard {

// Saves RAM and registers after the loader has handed over. Each used range of memory is written
// at its offset from the start of RAM, which leaves holes between ranges, and the JSON is put
// together by hand. Either file raises an exception if it cannot be written.
void write_handover(Board &board, const std::filesystem::path &folder) {
  std::filesystem::create_directories(folder);
  std::ofstream ram(folder / "ram.bin", std::ios::binary | std::ios::trunc);
  board.memory.for_each_used([&](uint64_t address, std::span<const std::byte> bytes) {
    ram.seekp(std::streamoff(address - kRamBase));
    ram.write(reinterpret_cast<const char *>(bytes.data()), std::streamsize(bytes.size()));
  });
  ram.close();
  // Checked after closing, because buffered data may fail to reach the disk only then.
  if (!ram) throw std::runtime_error("cannot write " + (folder / "ram.bin").string());
  // Extends the file over unused memory at the end, which no write has reached.
  std::filesystem::resize_file(folder / "ram.bin", board.memory.size());

  std::ofstream registers(folder / "regs.json", std::ios::trunc);
  registers << "{\"pc\": " << board.cpu.pc();
  for (unsigned i = 0; i < 31; i++) registers << ", \"x" << i << "\": " << board.cpu.x(i);
  registers << ", \"sp\": " << board.cpu.sp();
  registers << ", \"exception_level\": " << board.cpu.exception_level() << ", \"sctlr\": " << board.cpu.sctlr()
            << ", \"elr\": " << board.cpu.read_system_register({4, 4, 0, 1}) << ", \"memory_in_use\": [";
  // Empty before the first entry, a comma before later ones.
  const char *separator = "";
  for (const auto &[user, range] : board.memory_in_use())
    registers << std::exchange(separator, ", ") << "[\"" << user << "\", " << range.start << ", " << range.size << "]";
  registers << "]}\n";
  registers.close();
  if (!registers) throw std::runtime_error("cannot write " + (folder / "regs.json").string());
}

}  // namespace tarn::simboard
