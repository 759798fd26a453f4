// The description of the hardware, read by the tool that system administrators use.
#include <cstdlib>
#include <cstring>
#include <unistd.h>

#include "tests/board/session.h"

namespace tarn {
namespace {

TEST(Smbios, TablesAreUnderstoodByDmidecode) {
  Session session = Session::booted();
  session.run_ok("setenv efi_selftest list; bootefi selftest");  // brings UEFI up
  constexpr uint64_t start = 0x80000000, size = 1 << 30;
  auto memory = session.memory(start, size);
  std::string_view text{reinterpret_cast<const char *>(memory.data()), memory.size()};
  size_t place = text.rfind("_DMI_") - 16;  // "_DMI_" is in the middle of the entry point
  ASSERT_EQ(text.substr(place, 4), "_SM_");

  // Make a dump in the tool's format: the entry point, followed at offset 0x20 by the table, whose address in the entry
  // point has to be changed.
  std::string dump{text.substr(place, 32)};
  uint16_t length;
  uint32_t address, moved = 32;
  memcpy(&length, &dump[22], 2);
  memcpy(&address, &dump[24], 4);
  dump += text.substr(address - start, length);
  auto sum = [&](size_t from, size_t to) {
    uint8_t result = 0;
    for (; from < to; ++from) result = uint8_t(result + dump[from]);
    return result;
  };
  EXPECT_EQ(sum(0, 31), 0);
  EXPECT_EQ(sum(16, 31), 0);
  memcpy(&dump[24], &moved, 4);
  dump[21] = char(dump[21] - sum(16, 31));
  dump[4] = char(dump[4] - sum(0, 31));

  char name[] = "/tmp/smbiosXXXXXX";
  int file = mkstemp(name);
  ASSERT_EQ(write(file, dump.data(), dump.size()), ssize_t(dump.size()));
  close(file);
  std::string report = output_of(std::string{"PATH=$PATH:/usr/sbin dmidecode --from-dump "} + name + " 2>&1");
  unlink(name);
  EXPECT_NE(report.find("Vendor: Q-Tarn"), std::string::npos) << report;
  EXPECT_NE(report.find("End Of Table"), std::string::npos) << report;
  for (const char *complaint : {"WARNING", "Invalid", "Wrong", "BROKEN", "TRUNCATED"})
    EXPECT_EQ(report.find(complaint), std::string::npos) << report;
  std::string serial = session.run_command("printenv serial#").substr(strlen("serial#="));
  EXPECT_NE(report.find("Serial Number: " + serial), std::string::npos) << report;
}

}  // namespace
}  // namespace tarn
