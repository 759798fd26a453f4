// See systems.h.
#include "tests/board/boot/systems.h"

#include <algorithm>
#include <random>
#include <sstream>

#include <libfdt.h>

#include "tests/images.h"

namespace tarn {
namespace {

// Returns data that is partly repetitive and partly random, so that compressors use all their encodings.
std::string content(size_t size, unsigned seed) {
  // The fixed seed makes the same call return the same bytes in each run, so a failure can be
  // repeated.
  std::mt19937 random(seed);
  std::vector<std::string> words(60);
  // Each word has 4 to 23 random bytes, zero bytes included.
  for (std::string &word : words)
    for (size_t n = 4 + random() % 20; n; n--) word += char(random());
  std::string text;
  // About three in ten pieces are a single random byte and the others repeat one of the 60 words.
  // The last piece may run past the size, so the text is cut afterwards.
  while (text.size() < size)
    text += random() % 10 < 3 ? std::string(1, char(random())) : words[random() % words.size()];
  return text.substr(0, size);
}

// Returns the contents of a device tree, except for the ramdisk's address and random seeds, which differ with each
// start.
std::map<std::string, std::string> said_by(const void *tree, const Range &ramdisk = {}) {
  // A key is the node's path, a space and the property's name, as in "/chosen bootargs". Two trees
  // can then be compared whatever the order of their nodes.
  std::map<std::string, std::string> said;
  for (int node = 0, depth = 0; node >= 0 && depth >= 0; node = fdt_next_node(tree, node, &depth)) {
    char path[256];
    // A path that doesn't fit ends the walk, and only what was found before it is returned.
    if (fdt_get_path(tree, node, path, sizeof path)) break;
    int property;
    fdt_for_each_property_offset(property, tree, node) {
      const char *name;
      int size;
      const void *value = fdt_getprop_by_offset(tree, property, &name, &size);
      const std::string_view what{name};
      if (!what.contains("initrd") && !what.contains("seed"))
        said[path + std::string{" "} + name] = {static_cast<const char *>(value), size_t(size)};
    }
  }
  // Reservations get keys with their address, so kTrace becomes "reserved 0x8fff0000" with the
  // value "0x10000". The ramdisk's entry is left out only if start and size both match.
  for (int i = 0; i < fdt_num_mem_rsv(tree); i++) {
    uint64_t start, size;
    fdt_get_mem_rsv(tree, i, &start, &size);
    if (start != ramdisk.start || size != ramdisk.size()) said["reserved " + hex(start)] = hex(size);
  }
  return said;
}

// Reads a big-endian number of whatever length the property has, so cells of 4 or 8 bytes both
// work. A missing node or property gives 0.
uint64_t chosen_number(const void *tree, const char *property) {
  int size;
  auto *bytes = static_cast<const uint8_t *>(fdt_getprop(tree, fdt_path_offset(tree, "/chosen"), property, &size));
  uint64_t value = 0;
  for (int i = 0; bytes && i < size; i++) value = value << 8 | bytes[i];
  return value;
}

}  // namespace

// Zero becomes "0" without a prefix, since showbase adds "0x" only to other numbers.
std::string hex(uint64_t number) {
  std::ostringstream text;
  text << std::hex << std::showbase << number;
  return text.str();
}

// The 4096 spare bytes make room for the properties that are added to each part before its data is
// deleted or the tree is packed.
TakenApart::TakenApart(const Bytes &image) : tree_(image.size() + 4096) {
  void *tree = tree_.data();
  fdt_open_into(image.data(), tree, int(tree_.size()));
  int node;
  fdt_for_each_subnode(node, tree, fdt_path_offset(tree, "/images")) {
    int size;
    const char *data = static_cast<const char *>(fdt_getprop(tree, node, "data", &size));
    // The data must be copied before the property is deleted, because the pointer leads into the
    // tree that is being edited.
    data_[fdt_get_name(tree, node, nullptr)] = {data, size_t(size)};
    fdt_delprop(tree, node, "data");
    fdt_setprop_u32(tree, node, "data-size", uint32_t(size));
    // This is a placeholder. It has its final size already, so that laid() can overwrite it in
    // place without moving anything in the tree.
    fdt_setprop_u32(tree, node, "data-position", 0);
  }
  fdt_pack(tree);
  tree_.resize(fdt_totalsize(tree));
}

std::optional<Pieces> TakenApart::laid(Layout layout, uint64_t end_of_tree) const {
  Bytes tree = tree_;
  Pieces pieces;
  // Parts without a given address are put one after another behind the tree, in the order of their
  // names. Parts with an address don't advance `next`, so the two sorts can collide, which the
  // checks below detect.
  uint64_t next = kFile + tree.size();
  for (auto &[name, data] : data_) {
    if (!layout.contains(name)) {
      // Rounds up to a multiple of 8: 0x89801235 becomes 0x89801238.
      layout[name] = next = (next + 7) & ~7;
      next += data.size();
    }
    const int node = fdt_path_offset(tree.data(), ("/images/" + name).c_str());
    fdt_setprop_inplace_u32(tree.data(), node, "data-position", uint32_t(layout[name] - kFile));
    // A map keeps just one piece for an address, so a second part at the same address has to be
    // caught here.
    if (!pieces.emplace(layout[name], data).second) return {};
  }
  // Changes only the size in the tree's header. The piece in memory keeps its real length.
  if (end_of_tree) fdt_set_totalsize(tree.data(), uint32_t(end_of_tree - kFile));
  pieces.emplace(kFile, text_of(tree));
  uint64_t end = kFile;
  // The pieces come sorted by address, so comparing each with the end of the one before finds
  // every overlap. As `end` begins at kFile, parts below the tree are refused too. Parts that just
  // touch are fine.
  for (auto &[start, data] : pieces) {
    if (start < end) return {};
    end = start + data.size();
  }
  return pieces;
}

std::string Systems::packed(const std::string &data, const std::string &packer) {
  const std::map<std::string, std::string> commands{
      {"none", "cat"}, {"gzip", "gzip -nc"}, {"lz4", "lz4 -q -B4 -c"}, {"lzo", "lzop -c"}, {"lzma", "lzma -0c"}};
  // Each call overwrites the same file, so the result must be fetched before the next call. An
  // unknown packer throws in at().
  write("unpacked", data);
  return tool(commands.at(packer) + " unpacked");
}

Bytes Systems::system(const Kind &kind, const Pieces &loadables, const Range &log) {
  // What start() later expects is kept in members, so it can check only the system that was made
  // last.
  loadables_ = loadables;
  reserved_ = {kTrace, log};
  ramdisk_ = content(20'000, 1);
  kernel_memory_ = kind.memory;
  // The kernel never runs: only its header has to be valid.
  kernel_ = std::string(64, '\0') + content(30'000, 2) + std::string(kind.blank, '\0') + "the end, the end, the end";
  // These are fields of the arm64 image header: at 16 the memory that the kernel needs, at 24 its
  // flags, at 56 the magic number. Bit 3 of the flags, set in 0xa but not in 2, allows any place
  // in memory. By default the file has 64 + 30,000 + 70,000 + 25 = 100,089 bytes, less than the
  // 110,000 it claims.
  put_little_endian(kernel_, 16, kernel_memory_);
  put_little_endian(kernel_, 24, kind.may_lie_anywhere ? 0xa : 2);
  kernel_.replace(56, 4, "ARMd");

  // This file must exist before dtc runs, because the tree includes it.
  write("more", content(40'000, 3));
  // The upper cells of the log's address and size are fixed at 0, so the log has to lie below 4
  // GiB.
  write("tree.source", "/dts-v1/; /memreserve/ " + hex(kTrace.start) + " " + hex(kTrace.size()) + R"(; / {
      #address-cells = <2>; #size-cells = <2>; model = "a board for tests";
      chosen { bootargs = "signed"; };
      more { data = /incbin/("more"); };
      reserved-memory { #address-cells = <2>; #size-cells = <2>; ranges; log { reg = <0 )" +
                           hex(log.start) + " 0 " + hex(log.size()) + ">; }; }; };");
  write("overlay.source", R"(/dts-v1/; /plugin/; &{/chosen} { overlay = "signed"; };)");
  tree_ = tool("dtc -q -O dtb tree.source");
  said_ = said_by(tree_.data());

  std::vector<Part> parts;
  // The part's name is also the name of the file with its packed data. A load address of 0 means
  // that the part gets neither load nor entry address.
  auto add = [&](const std::string &name, const std::string &type, const std::string &data, const std::string &packer,
                 uint64_t load = 0) {
    write(name, packed(data, packer));
    const std::string addresses = load ? "load = <" + hex(load) + ">; entry = <" + hex(load) + ">;" : "";
    parts.push_back(
        {name,
         R"(arch = "arm64"; os = "linux"; type = ")" + type + R"("; compression = ")" + packer + "\"; " + addresses,
         name});
  };
  add("kernel", kind.type, kernel_, kind.packer, kind.load);
  add("ramdisk", "ramdisk", ramdisk_, "none", kind.has_load_addresses ? kRamdiskLoad : 0);
  add("tree", "flat_dt", tree_, kind.has_packed_tree ? "gzip" : "none", kind.has_load_addresses ? kTreeLoad : 0);
  std::string list = R"(kernel = "kernel"; ramdisk = "ramdisk"; fdt = "tree")";
  if (kind.has_overlay) {
    add("overlay", "flat_dt", tool("dtc -q -O dtb overlay.source"), "none");
    // The overlay's property is expected in the tree at handover, although the signed base tree
    // lacks it. The length of 7 counts the zero byte that ends strings in device trees.
    said_["/chosen overlay"] = std::string{"signed\0", 7};
    list += R"(, "overlay")";
  }
  const char *separator = "; loadables = ";
  for (auto &[load, data] : loadables) {
    // There are only two names, so a system can have one loadable at an even page and one at an
    // odd page.
    const std::string name = is_packed(load) ? "packed" : "plain";
    add(name, "firmware", data, is_packed(load) ? kind.packer : "none", load);
    list += separator + ("\"" + name + "\"");
    separator = ", ";
  }
  return image(parts, list + ";", {"sha256"});
}

Bytes Systems::system_on_refuges(const Kind &kind, const Layout &layout) {
  // The first system has no loadables and only shows where the loader puts things. The second call
  // of system() replaces the expected contents, so a later start() checks the second system.
  const TakenApart scout{system(kind, {})};
  const std::unique_ptr<Session> session = board_with(scout.laid(layout).value());
  const Start start = this->start(*session);
  const bool has_moved = start.happened && start.kernel.start != kind.load;
  const uint64_t kernel = has_moved ? start.kernel.start : 0x96000000;
  uint64_t ramdisk = 0x97000000;
  // The ramdisk is searched for in memory because start() gives no address if the loader refused
  // to start. Blocks that begin below kTrace.end are skipped, among them the image file at kFile.
  session->board().memory.for_each_used([&](uint64_t address, std::span<const std::byte> bytes) {
    const size_t copy = text_of(bytes).find(ramdisk_);
    if (copy != std::string::npos && address >= kTrace.end && !kind.has_load_addresses) ramdisk = address + copy;
  });
  // Bit 12 chooses the packing: cleared, the first loadable is stored plain; set, the second is
  // compressed. The first ends at offset 9,000 = 0x2328, before the log at 0x3000.
  ramdisk &= ~0x1000;
  return system(kind, {{ramdisk, content(9'000, 4)}, {kernel | 0x1000, content(10'000, 5) + std::string(30'000, '\0')}},
                {ramdisk + 0x3000, ramdisk + 0x4000});
}

Systems::Start Systems::start(Session &session) const {
  simboard::Memory &memory = session.board().memory;
  auto reserved = [&] {
    std::string bytes;
    for (const Range &range : reserved_) bytes += text_of(memory.at(range.start, range.size()));
    return bytes;
  };
  // Taken before the loader runs, to be compared after the handover.
  const std::string reserved_before = reserved();
  const size_t printed = session.transcript().size();
  session.board().cpu.stop_at_handover(true);
  Start start{.happened = session.run_to_end() == Session::End::kHandover};
  start.output = session.transcript().substr(printed);
  std::erase(start.output, '\r');

  auto expect = [&](bool good, const std::string &fault) {
    if (!good) start.faults += fault + "; ";
  };
  expect(!session.board().cpu.exceptions_taken(), "the loader has crashed");
  if (!start.happened) {
    // A refusal must be explained on the console. Missing first letters let a text match in either
    // case, as "rror" does for "Error" and "error".
    constexpr const char *kMessages[] = {"rror", "ERROR", "orrupt", "Could not", "Bad ", "too large"};
    expect(std::ranges::any_of(kMessages, [&](auto *text) { return start.output.contains(text); }), "no error message");
    return start;
  }

  const uint64_t entry = session.board().cpu.pc(), tree = session.board().cpu.x(0);
  // The order matters: the header must lie in memory before its size can be read, and the whole
  // tree must lie there before it is checked in full.
  const void *blob = memory.contains(tree, sizeof(fdt_header)) ? memory.at(tree, 0).data() : nullptr;
  if (!blob || fdt_check_header(blob) || !memory.contains(tree, fdt_totalsize(blob)) ||
      fdt_check_full(blob, fdt_totalsize(blob))) {
    expect(false, "the tree is damaged");
    return start;
  }
  // This covers the memory the kernel asks for, not just its file, so that the overlap check below
  // includes the space behind the file.
  start.kernel = {entry, entry + kernel_memory_};
  start.tree = {tree, tree + fdt_totalsize(blob)};
  start.ramdisk = {chosen_number(blob, "linux,initrd-start"), chosen_number(blob, "linux,initrd-end")};

  auto holds = [&](uint64_t address, const std::string &data) {
    return memory.contains(address, data.size()) && text_of(memory.at(address, data.size())) == data;
  };
  expect(holds(entry, kernel_), "the kernel is damaged");
  expect(start.ramdisk.size() == ramdisk_.size() && holds(start.ramdisk.start, ramdisk_), "the ramdisk is damaged");
  for (auto &[load, data] : loadables_) expect(holds(load, data), "the loadable at " + hex(load) + " is damaged");
  expect(reserved() == reserved_before, "reserved memory has changed");
  auto said = said_by(blob, start.ramdisk);
  // Only what was signed is looked up, so the loader may add entries but not change or drop any.
  for (auto &[what, value] : said_)
    expect(said.contains(what) && said[what] == value, "the tree has another value for " + what);

  std::vector<std::pair<std::string, Range>> owners{
      {"kernel", start.kernel}, {"ramdisk", start.ramdisk}, {"tree", start.tree}};
  for (const Range &range : reserved_) owners.emplace_back("reserved memory", range);
  for (auto &[load, data] : loadables_) owners.emplace_back("loadable", Range{load, load + data.size()});
  // Compares each pair once. A fault is only noted, so one start can report several.
  for (size_t i = 0; i < owners.size(); i++)
    for (size_t j = 0; j < i; j++)
      expect(!owners[i].second.overlaps(owners[j].second), owners[j].first + " and " + owners[i].first + " overlap");
  return start;
}

}  // namespace tarn
