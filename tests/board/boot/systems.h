// Small systems in signed images with every kind of part. Tests can rearrange an image as an attacker without the key
// could, start it, and check what the loader hands over.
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

using Pieces = std::map<uint64_t, std::string>;  // contents of memory by address
using Layout = std::map<std::string, uint64_t>;  // addresses of the parts' data

// A FIT image whose data is moved out of its tree, so that each part's data can be anywhere in memory.
class TakenApart {
 public:
  static constexpr uint64_t kFile = 0x89800000;  // "loadaddr", where the image is loaded

  explicit TakenApart(const Bytes &image);

  const std::map<std::string, std::string> &data() const { return data_; }
  // Returns the rearranged image, or nothing if parts overlap. Parts that aren't in `layout` follow the tree. If
  // `end_of_tree` is given, the tree claims the file up to that address.
  std::optional<Pieces> laid(Layout layout = {}, uint64_t end_of_tree = 0) const;

 private:
  Bytes tree_;
  std::map<std::string, std::string> data_;
};

struct Kind {
  const char *name, *packer, *type = "kernel";
  uint64_t load = 0x8f800000;
  uint32_t memory = 110'000;  // needed by the kernel, whose file is a little smaller
  size_t blank = 70'000;      // zero bytes in the kernel, which compress well
  bool may_lie_anywhere = true;
  bool has_overlay = false, has_load_addresses = false, has_packed_tree = false;

  friend void PrintTo(const Kind &kind, std::ostream *out) { *out << kind.name; }
};

class Systems : public SecuredBoards {
 protected:
  static constexpr uint64_t kRamdiskLoad = 0x93000000, kTreeLoad = 0x94000000;  // with Kind::has_load_addresses
  // Reserved by the system's device tree. Ramdisk and tree go to the highest free blocks below the end of this range.
  static constexpr Range kTrace{0x8fff0000, 0x90000000};

  struct Start {
    bool happened = false;
    std::string output, faults;
    Range kernel{}, ramdisk{}, tree{};

    std::string last_output() const { return output.substr(std::min(output.size(), output.rfind("Data Start:"))); }
  };

  Systems() : SecuredBoards("-3") {}  // a small exponent, so that signatures are checked quickly

  // Returns a signed image with a kernel, a ramdisk, a tree and these loadables, by their load addresses. Loadables at
  // odd page numbers are compressed. The tree also reserves `log`, as for data that another processor writes while the
  // system runs.
  Bytes system(const Kind &kind, const Pieces &loadables, const Range &log = {0xa8000000, 0xa8001000});
  static bool is_packed(uint64_t load) { return load >> 12 & 1; }
  // If parts of a system are in each other's way, the loader moves some of them. Returns a system whose loadables and
  // log already occupy the addresses to which the loader would move kernel and ramdisk with this `layout`.
  Bytes system_on_refuges(const Kind &kind, const Layout &layout);

  // Returns a board with these pieces in its memory that is about to run the commands.
  virtual std::unique_ptr<Session> board_with(const Pieces &pieces, const std::string &commands = "bootm") = 0;
  // Runs the board until it has started the last system made, and checks what it hands over.
  Start start(Session &session) const;

  std::string kernel_, ramdisk_, tree_;
  Pieces loadables_;
  std::vector<Range> reserved_;

 private:
  std::string packed(const std::string &data, const std::string &packer);

  uint32_t kernel_memory_ = 0;
  std::map<std::string, std::string> said_;  // contents of the signed tree
};

}  // namespace tarn
