// Signatures don't cover where the data of an image is in its file. An attacker who can write to a card could place
// data where the loader is going to write. Whatever was checked must reach the system unchanged.
#include <algorithm>
#include <cstdlib>
#include <random>

#include <zlib.h>

#include "tests/board/boot/systems.h"
#include "tests/images.h"

namespace tarn {
namespace {

constexpr uint64_t kFile = TakenApart::kFile, kKernel = Kind{}.load;

// Decompressors don't always notice that they have overwritten their input. Returns offsets of gzip data within its own
// output buffer at which decompression ends too early, but without an error.
std::vector<uint64_t> distances_of_early_ends(const std::string &packed, size_t size) {
  constexpr size_t kGzipHeader = 10;
  std::vector<uint64_t> distances;
  for (size_t distance = 64; distance < size && distances.size() < 3; distance += 97) {
    std::string memory(size + packed.size(), '\0');
    memory.replace(distance, packed.size(), packed);
    auto *start = reinterpret_cast<Bytef *>(memory.data());
    z_stream stream{.next_in = start + distance + kGzipHeader, .avail_in = uInt(packed.size() - kGzipHeader)};
    stream.next_out = start, stream.avail_out = uInt(size);
    inflateInit2(&stream, -MAX_WBITS);
    if (inflate(&stream, Z_FINISH) == Z_STREAM_END && stream.total_out < size) distances.push_back(distance);
    inflateEnd(&stream);
  }
  return distances;
}

// A board that starts only signed systems.
class SecuredBoard : public Systems {
 protected:
  // The unused parts of the loader's memory: the heap's free part, and everything below the stack.
  struct Unused {
    uint64_t stack;
    Range heap{};

    explicit Unused(Session &session) : stack{session.board().cpu.sp()} {
      uint64_t end = stack;
      session.board().memory.for_each_used([&](uint64_t address, std::span<const std::byte> bytes) {
        if (address > end && address - end > heap.size()) heap = {end, address};
        end = std::max(end, address + bytes.size());
      });
    }
  };

  SecuredBoard() : unused_{look_for_unused()} {}

  std::unique_ptr<Session> board_with(const Pieces &pieces, const std::string &commands) override {
    auto session = std::make_unique<Session>(board());
    for (auto &[address, data] : pieces) session->write_memory(address, data);
    give_commands(*session, commands + "; reset");
    return session;
  }

  std::shared_ptr<Session::Saved> board() {
    static const Bytes tree = control_tree("conf", kSecured);
    return before_loading(tree);
  }

  // Looks only once, before any system starts: pages that one session accesses count as used in later ones.
  Unused look_for_unused() {
    static const Unused unused{*std::make_unique<Session>(board())};
    return unused;
  }

  const Unused unused_;
};

class SecuredSystem : public SecuredBoard, public testing::WithParamInterface<Kind> {
 protected:
  using Places = std::vector<std::pair<std::string, Range>>;

  // Returns where the loader has written while it started a system, and the reserved memory.
  Places places(Session &session, const Start &start) {
    Places places{{"the kernel's destination", {kKernel, kKernel + kernel_.size()}},
                  {"the ramdisk's destination", start.ramdisk},
                  {"the tree's destination", start.tree},
                  {"reserved memory", kTrace}};
    if (start.kernel.start != kKernel) places.emplace_back("the kernel's other destination", start.kernel);
    if (GetParam().has_load_addresses) {
      places.emplace_back("the ramdisk's load address", Range{kRamdiskLoad, kRamdiskLoad + ramdisk_.size()});
      places.emplace_back("the tree's load address", Range{kTreeLoad, kTreeLoad + tree_.size()});
    }
    for (auto &[load, data] : loadables_)
      if (is_packed(load)) places.emplace_back("the loadable's destination", Range{load, load + data.size()});
    constexpr uint64_t kAround = 0x10000;
    const size_t unused = text_of(session.memory(unused_.stack - kAround, kAround)).find_first_not_of('\0');
    places.emplace_back("the stack", Range{unused_.stack - kAround + unused, unused_.stack});
    places.emplace_back("the heap", Range{unused_.heap.start, unused_.heap.start + kAround});
    return places;
  }

  // No file can be loaded over the running loader.
  bool is_possible(const std::optional<Pieces> &pieces) const {
    return pieces && std::ranges::none_of(*pieces, [&](auto &piece) {
             const Range range{piece.first, piece.first + piece.second.size()};
             return range.overlaps({unused_.stack, unused_.heap.start}) || range.overlaps({unused_.heap.end, ~0ull});
           });
  }

  void expect_whole_or_refused(const Pieces &pieces, const std::string &name, const std::string &settings = "") {
    const Start start = this->start(*board_with(pieces, settings + "bootm"));
    EXPECT_EQ(start.faults, "") << name << "\n" << start.last_output();
  }

  // Returns a random layout. Some parts are near the start or end of a range in `places`, and the tree may claim more
  // of the file than it needs.
  static std::optional<Pieces> laid_by_chance(std::mt19937 &random, const TakenApart &image, const Places &places) {
    Layout layout;
    uint64_t end_of_tree = 0;
    for (auto &[part, data] : image.data()) {
      if (random() % 2) continue;
      const Range &place = places[random() % places.size()].second;
      layout[part] = (random() % 2 ? place.start : place.end) - data.size() * (random() % 3) / 2;
      if (random() % 2) layout[part] += random() % 8192 - 4096ull;
      if (random() % 8 == 0) end_of_tree = layout[part] + data.size();
    }
    return image.laid(layout, end_of_tree);
  }
};

TEST_P(SecuredSystem, StartsOnlyIfAllPartsAreIntact) {
  const TakenApart image{system_on_refuges(GetParam(), {{"ramdisk", kKernel}})};
  Places places;
  {
    const std::unique_ptr<Session> session = board_with(image.laid().value(), "bootm");
    const Start untouched = start(*session);
    ASSERT_TRUE(untouched.happened) << untouched.output;
    ASSERT_EQ(untouched.faults, "") << untouched.output;
    places = this->places(*session, untouched);
  }

  auto try_around = [&](const std::string &part, const std::string &place, const Range &range) {
    const std::pair<const char *, uint64_t> positions[] = {
        {" overlaps the start of ", range.start - image.data().at(part).size() + 64},
        {" starts together with ", range.start},
        {" overlaps the end of ", range.end - 64},
        {" directly follows ", range.end}};
    for (auto [position, address] : positions) {
      const auto pieces = image.laid({{part, part == "tree" ? (address + 7) & ~7 : address}});
      if (is_possible(pieces)) expect_whole_or_refused(*pieces, part + position + place);
    }
  };
  for (auto &[place, range] : places)
    for (const char *part : {"kernel", "ramdisk", "tree"}) try_around(part, place, range);
  auto unpack_over_itself = [&](const std::string &part, uint64_t load, size_t size) {
    if (GetParam().packer != std::string{"gzip"}) return;
    for (uint64_t distance : distances_of_early_ends(image.data().at(part), size))
      expect_whole_or_refused(image.laid({{part, load + distance}}).value(), part + " is unpacked over its data");
  };
  unpack_over_itself("kernel", kKernel, kernel_.size());
  for (auto &[load, data] : loadables_) {
    if (!is_packed(load)) continue;
    try_around("packed", "its own destination", {load, load + data.size()});
    unpack_over_itself("packed", load, data.size());
  }
  for (auto &[part, data] : image.data()) {
    Pieces pieces = image.laid().value();
    std::ranges::find(pieces, data, &Pieces::value_type::second)->second.back() ^= 1;
    expect_whole_or_refused(pieces, part + " is damaged");
  }

  // Random layouts, but the same in every run. LAYOUTS=1000 tries more of them.
  const char *seed = getenv("LAYOUT_SEED"), *times = getenv("LAYOUTS");
  const int first = seed ? atoi(seed) : 1, behind = first + (times ? atoi(times) : 20);
  for (int i = first; i < behind; i++) {
    const std::string name = "LAYOUT_SEED=" + std::to_string(i) + " LAYOUTS=1", text = name + GetParam().name;
    std::seed_seq start(text.begin(), text.end());
    std::mt19937 random(start);
    std::optional<Pieces> pieces;
    while (!is_possible(pieces)) pieces = laid_by_chance(random, image, places);
    constexpr char kStay[] = "setenv initrd_high ffffffffffffffff; setenv fdt_high ffffffffffffffff; ";
    expect_whole_or_refused(*pieces, name, random() % 4 ? "" : kStay);
  }
}

INSTANTIATE_TEST_SUITE_P(
    Kinds, SecuredSystem,
    testing::Values(
        Kind{.name = "plain", .packer = "none"}, Kind{.name = "noload", .packer = "none", .type = "kernel_noload"},
        Kind{.name = "gzip", .packer = "gzip", .has_overlay = true}, Kind{.name = "lz4", .packer = "lz4"},
        Kind{.name = "overItsImage", .packer = "gzip", .load = kFile},
        Kind{.name = "lzo", .packer = "lzo", .has_overlay = true, .has_packed_tree = true},
        Kind{.name = "lzma", .packer = "lzma", .memory = 8 << 20, .has_overlay = true, .has_load_addresses = true}),
    [](auto &info) { return std::string{info.param.name}; });

// Kernel and loadable already overlap in the signed system.
TEST_F(SecuredBoard, RejectsAKernelThatOverlapsALoadable) {
  for (uint64_t place : {kKernel + 0x2000, kKernel - 4}) {
    const TakenApart image{system({.packer = "none", .may_lie_anywhere = false}, {{place, "a loadable"}})};
    const Start start = this->start(*board_with(image.laid().value(), "bootm"));
    EXPECT_FALSE(start.happened);
    EXPECT_EQ(start.faults, "") << start.last_output();
  }
}

// The loader reserves kStack bytes for its stack (see arch_lmb_reserve()), so starting a system mustn't need more.
TEST_F(SecuredBoard, NeedsLittleStack) {
  constexpr uint64_t kStack = 0x4000;
  Pieces pieces = TakenApart{system({.packer = "gzip"}, {})}.laid().value();
  const std::string &below = pieces[unused_.stack - 0x10000] = std::string(0x10000 - kStack, 'x');
  const std::unique_ptr<Session> session = board_with(pieces, "bootm");
  EXPECT_EQ(start(*session).faults, "");
  EXPECT_EQ(text_of(session->memory(unused_.stack - 0x10000, below.size())), below);
}

// A script may choose the system to start. If only a part of it ran, it might choose another one.
TEST_F(SecuredBoard, RunsWholeScriptsOrNone) {
  write("script", "echo it begins\n#" + std::string(70'000, 'x') + "\necho it ends\n");
  const TakenApart script{image({{"script", "type = \"script\";", "script"}}, "script = \"script\";", {"sha256"})};
  const uint64_t heap = unused_.heap.start, elsewhere = 0xb0000000;
  for (uint64_t place : {elsewhere, unused_.stack - 80'000, heap, heap + 0x40, heap + 0x1000, heap + 0x8000}) {
    SCOPED_TRACE(hex(place));
    auto session = board_with(script.laid({{"script", place}}).value(), "source && echo it has run");
    EXPECT_EQ(session->run_to_end(), Session::End::kReset);
    auto says = [&](const char *line) { return session->transcript().contains(line + std::string{"\r\n"}); };
    EXPECT_EQ(says("it begins"), says("it has run")) << session->transcript();
    EXPECT_EQ(says("it ends"), says("it has run"));
    EXPECT_TRUE(says("it has run") || place != elsewhere);
  }
}

// A board without keys, which must start every system intact.
class OpenBoard : public Systems {
 protected:
  std::unique_ptr<Session> board_with(const Pieces &pieces, const std::string &commands) override {
    std::unique_ptr<Session> session{new Session(Session::booted())};
    for (auto &[address, data] : pieces) session->write_memory(address, data);
    session->type(commands + "\r");
    return session;
  }
  void expect_whole(const Pieces &pieces, const std::string &command = "bootm") {
    const Start start = this->start(*board_with(pieces, command));
    EXPECT_TRUE(start.happened) << start.last_output();
    EXPECT_EQ(start.faults, "") << start.last_output();
  }
};

TEST_F(OpenBoard, UnpacksKernelsThatOverlapTheirCompressedData) {
  const std::pair<const char *, uint8_t> packers[] = {{"gzip", 1}, {"lzma", 3}, {"lzo", 4}, {"lz4", 5}};
  for (auto [packer, compression] : packers) {
    const TakenApart image{system({.packer = packer}, {})};
    const std::string &data = image.data().at("kernel");
    std::vector<uint64_t> distances{64, 50'000, 0 - data.size() / 2};
    if (compression == 1) distances.push_back(distances_of_early_ends(data, kernel_.size()).at(0));
    for (uint64_t distance : distances) {
      SCOPED_TRACE(packer + (" " + std::to_string(int64_t(distance))));
      expect_whole(image.laid({{"kernel", kKernel + distance}}).value());
      const LegacyImage legacy{.compression = compression, .load = kKernel, .entry = kKernel};
      const uint64_t place = kKernel + distance - kLegacyHeader;
      expect_whole({{place, legacy.with(data)}, {0xa0000000, ramdisk_}, {0xa1000000, tree_}},
                   "bootm " + hex(place) + " a0000000:" + hex(ramdisk_.size()) + " a1000000");
    }
  }
}

// In the second case, the kernel's memory ends where the image starts, shortly before the ramdisk. In the last one, the
// ramdisk directly follows the unpacked kernel.
TEST_F(OpenBoard, DoesNotOverwriteRamdisksNearTheKernel) {
  const std::pair<Kind, Layout> cases[] = {
      {{.packer = "none"}, {{"ramdisk", kKernel}}},
      {{.packer = "lz4", .load = kFile - 0x8000, .memory = 0x8000, .blank = 0},
       {{"kernel", kFile + 0x10000}, {"packed", kFile + 0x20000}, {"plain", kFile + 0x30000}}},
      {{.packer = "lz4"}, {{"ramdisk", kKernel + 100'089}}}};
  for (auto &[kind, layout] : cases) {
    SCOPED_TRACE(kind.packer);
    expect_whole(TakenApart{system_on_refuges(kind, layout)}.laid(layout).value());
  }
}

// The loadable is in the highest block to which the ramdisk could move.
TEST_F(OpenBoard, MovesNoRamdiskOntoALoadable) {
  expect_whole(TakenApart{system({.packer = "none"}, {{kTrace.start - 0x2000, "a loadable"}})}.laid().value());
}

// A kernel that can't run elsewhere overwrites the loadable.
TEST_F(OpenBoard, WarnsIfTheKernelOverwritesALoadable) {
  for (const char *packer : {"none", "gzip"}) {
    for (uint64_t place : {kKernel + 0x2000, kKernel - 4}) {
      SCOPED_TRACE(packer);
      const TakenApart image{system({.packer = packer, .may_lie_anywhere = false}, {{place, "a loadable"}})};
      const Start start = this->start(*board_with(image.laid().value(), "bootm"));
      EXPECT_TRUE(start.happened);
      EXPECT_EQ(start.faults, "the loadable at " + hex(place) + " is damaged; kernel and loadable overlap; ");
      EXPECT_TRUE(start.output.contains("WARNING")) << start.last_output();
    }
  }
}

}  // namespace
}  // namespace tarn
