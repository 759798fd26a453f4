// Programs and device trees are used from where a user or an image has put them, although that memory isn't allocated.
#include "tests/board/efi/memory_map.h"
#include "tests/board/efi/system_partition.h"
#include "tests/images.h"

namespace tarn {
namespace {

std::string bytes_of(const std::string &file) {
  const Bytes bytes = simboard::read_file(file);
  return {reinterpret_cast<const char *>(bytes.data()), bytes.size()};
}

class ImagesInFreeMemory : public testing::Test {
 protected:
  static constexpr uint64_t kFit = 0x90000000;

  ImagesInFreeMemory() {
    for (int i = 0; i < 10'000; ++i) content_ += std::to_string(i) + " ";
    card_.run("echo '/dts-v1/; / { content = \"" + content_ + "\"; };' | dtc -O dtb -o tree");
    tree_ = bytes_of(card_.folder + "/tree");
  }

  // Returns an image that gives these addresses for its program and its tree.
  std::string fit(uint64_t program, uint64_t tree) {
    auto part = [](const char *properties, const std::string &data, uint64_t place) {
      char text[300];
      std::snprintf(text, sizeof text,
                    "{ %s arch = \"arm64\"; compression = \"none\"; data-position = <%#lx>; data-size = <%zu>; "
                    "hash { algo = \"crc32\"; value = <%#x>; }; }; ",
                    properties, place - kFit, data.size(), crc_of(data));
      return std::string{text};
    };
    card_.run("echo '/dts-v1/; / { description = \"\"; timestamp = <1>; images { p " +
              part("type = \"kernel_noload\"; os = \"efi\"; load = <0>; entry = <0>;", program_, program) + "t " +
              part("type = \"flat_dt\";", tree_, tree) +
              "}; configurations { default = \"c\"; c { kernel = \"p\"; fdt = \"t\"; }; }; };' | dtc -q -O dtb -o fit");
    return bytes_of(card_.folder + "/fit");
  }

  // Returns whether programs get an intact copy of the tree.
  bool tree_arrived(Session &session) {
    const std::string tables = session.run_ok("efidebug tables");
    const size_t entry = tables.find("b1b621d5");
    if (entry == tables.npos) return false;
    const uint64_t place = std::stoull(tables.substr(tables.rfind('\n', entry) + 1), nullptr, 16);
    const auto copy = session.memory(place, tree_.size() + 0x1000);
    return std::string_view{reinterpret_cast<char *>(copy.data()), copy.size()}.find(content_) != std::string::npos;
  }

  static uint64_t top_of_fresh_board() {
    Session session = Session::booted();
    return end_of_free_memory(session);
  }

  SystemPartition card_;
  const uint64_t top_ = top_of_fresh_board();
  std::string program_ = bytes_of(GUEST_PROGRAMS "/program.bin"), tree_, content_;
};

TEST_F(ImagesInFreeMemory, AreReadBeforeTheirMemoryIsReused) {
  for (uint64_t distance : {0x0, 0x3000, 0x8000, 0x20000}) {
    for (bool program_is_last : {false, true}) {
      const uint64_t end = top_ - distance, program_room = padded(program_, 4096).size(),
                     tree_room = padded(tree_, 4096).size();
      const uint64_t program = end - program_room - (program_is_last ? 0 : tree_room);
      const uint64_t tree = end - tree_room - (program_is_last ? program_room : 0);
      Session session = Session::booted();
      session.write_memory(kFit, fit(program, tree));
      session.write_memory(program, program_);
      session.write_memory(tree, tree_);
      const std::string output = session.run_command("bootm 90000000");
      EXPECT_NE(output.find("## Application failed, r = 42"), output.npos) << std::hex << distance << output;
      EXPECT_TRUE(tree_arrived(session)) << std::hex << distance << program_is_last;

      char command[40];
      std::snprintf(command, sizeof command, "bootefi hello %lx", tree);
      session.write_memory(tree, tree_);
      session.run_ok(command);
      EXPECT_TRUE(tree_arrived(session)) << std::hex << distance << program_is_last;
    }
  }
}

// Users may give a size larger than the program's. The memory after the program must not matter, whether it is free or
// not.
TEST_F(ImagesInFreeMemory, LargeProgramsAreNotLoadedOverTheirFile) {
  constexpr size_t kSizeOfData = 296, kSize = 40 << 20;  // in the program's headers
  put_little_endian(program_, kSizeOfData, kSize);
  constexpr uint64_t kLow = 0x84800000;  // the free memory below is too small for the program
  for (uint64_t place : {kLow, top_ - kSize / 2}) {
    Session session = Session::booted();
    session.write_memory(place, program_);
    char command[60];
    std::snprintf(command, sizeof command, "bootefi %lx:%lx", place, top_ + 0x10000 - place);
    const std::string output = session.run_command(command);
    EXPECT_NE(output.find("## Application failed, r = 42"), output.npos) << command << "\n" << output;
  }
}

}  // namespace
}  // namespace tarn
