// Small systems with every kind of part in signed images, taken apart and laid anew as somebody without the key can do
// it, and a look at what the loader hands over of them.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tests/board/boot/signed_images.h"

namespace tarn {

struct Range {
  uint64_t start, end;
  uint64_t size() const { return end - start; }
  bool overlaps(const Range &other) const { return start < other.end && other.start < end; }
};

std::string hex(uint64_t number);
inline std::string_view text_of(std::span<const std::byte> bytes) {
  return {reinterpret_cast<const char *>(bytes.data()), bytes.size()};
}

using Pieces = std::map<uint64_t, std::string>;  // what lies where in memory
using Layout = std::map<std::string, uint64_t>;  // where the data of parts begin

class TakenApart {
 public:
  static constexpr uint64_t kFile = 0x89800000;  // "loadaddr", to which the image comes

  explicit TakenApart(const Bytes &image);

  const std::map<std::string, std::string> &data() const { return data_; }
  // Parts that the layout doesn't name follow the tree, which may claim more of the file than it needs. Nothing when
  // two parts want the same place.
  std::optional<Pieces> laid(Layout layout = {}, uint64_t end_of_tree = 0) const;

 private:
  Bytes tree_;
  std::map<std::string, std::string> data_;
};

struct Kind {
  const char *name, *packer, *type = "kernel";
  uint64_t load = 0x8f800000;
  uint32_t memory = 110'000;  // the kernel's, which is a little smaller itself
  size_t blank = 70'000;      // bytes in it, which pack well
  bool may_lie_anywhere = true;
  bool has_overlay = false, has_load_addresses = false, has_packed_tree = false;

  friend void PrintTo(const Kind &kind, std::ostream *out) { *out << kind.name; }
};

class Systems : public SecuredBoards {
 protected:
  static constexpr uint64_t kRamdiskLoad = 0x93000000, kTreeLoad = 0x94000000;  // where they have load addresses
  // Ramdisk and tree go to the highest free place below the end of this, which the system's tree reserves.
  static constexpr Range kTrace{0x8fff0000, 0x90000000};

  struct Start {
    bool happened = false;
    std::string output, faults;
    Range kernel{}, ramdisk{}, tree{};

    std::string last_output() const { return output.substr(std::min(output.size(), output.rfind("Data Start:"))); }
  };

  Systems() : SecuredBoards("-3") {}  // signatures of such keys are checked quickly

  // A signed image with a kernel, a ramdisk, a tree and these loadables, by their load addresses: those at odd pages
  // are packed. Others write to `log` while the system runs.
  Bytes system(const Kind &kind, const Pieces &loadables, const Range &log = {0xa8000000, 0xa8001000});
  static bool is_packed(uint64_t load) { return load >> 12 & 1; }
  // What is in a kernel's way, and a kernel that can't stay, have to go somewhere else. That is where this one has its
  // log and its loadables. `layout` brings the ramdisk into the way.
  Bytes system_on_refuges(const Kind &kind, const Layout &layout);

  // A board with this in its memory that is about to run commands.
  virtual std::unique_ptr<Session> board_with(const Pieces &pieces, const std::string &commands = "bootm") = 0;
  // Lets it start the last system that was made.
  Start start(Session &session) const;

  std::string kernel_, ramdisk_, tree_;
  Pieces loadables_;
  std::vector<Range> reserved_;

 private:
  std::string packed(const std::string &data, const std::string &packer);

  uint32_t kernel_memory_ = 0;
  std::map<std::string, std::string> said_;  // by the signed tree
};

}  // namespace tarn
