// See options.h.
#include "simboard/options.h"

#include <charconv>
#include <stdexcept>
#include <string_view>

#include "simboard/device_tree.h"

namespace tarn::simboard {

// Turns the command line into `Options` and stops with an exception at the first argument that it
// can't accept. `parse_options` goes through the arguments in order: options that just name a file
// are looked up in `kFileOptions`, the others have their own branch and often a parser above it.
// What depends on several options, such as the default boot medium, conflicts and the bounds of
// dumps, is settled after the loop, so the order of the arguments doesn't matter there. The loader
// image and the device tree are read last.
const char kUsage[] =
    R"(simboard [options]     the board's console is standard input and output; Ctrl-] quits
  --image FILE         loader image (default: the one just built)
  --dtb FILE           device tree whose address is passed in x0; with "appended" instead of a file name, the default
                       tree is put right after the loader image, and x0 is 0
  --ram SIZE           size of the RAM: 512M to 4G, in steps of 2M (default 1G)
  --el N               exception level at entry: 1, 2 (default) or 3
  --reg ADDR=VALUE     preset a 32-bit register or backup register (repeatable)
  --load FILE@ADDR     put a file into memory before the start (repeatable)
  --sd FILE            insert an SD card with the contents of an image file (mmc 0); the board writes to the file
  --emmc FILE          the same for the eMMC (mmc 1); its boot areas and settings are kept beside the file
  --nor FILE           the same for the SPI NOR flash (16, 32 or 64 MiB; a missing file is created with 16 MiB, erased)
  --hyperflash FILE    fit a 64 MiB HyperFlash; a new file is blank
  --spi-nand FILE      fit a 128 MiB SPI NAND (W25N01GV); each page of 2048 bytes is followed by its 64 spare bytes
  --nand FILE          fit a raw NAND chip, chosen by the file's size; a new file has 128 MiB with pages of 2048 + 64
  --usb-stick FILE     plug in a USB stick with the contents of an image file, which the board writes to (repeatable;
                       all but the first are behind a hub)
  --usb3-stick FILE    the same at the other port, which is then a SuperSpeed host
  --usb-host SOCKET[,MONITOR]
                       connect the board's USB device port to a qemu virtual machine. SOCKET is the Unix socket at
                       which qemu's "usb-redir" device listens. If MONITOR is qemu's QMP socket, the virtual machine is
                       paused while the board processes a control transfer, so that this doesn't time out
  --panel NAME         the display's panel: lvds (800x480, default), otm8009a (480x800), rm68200 or hx8394 (720x1280),
                       or none
  --screenshot FILE    write what the display shows at the end, as PNG or (FILE.ppm) PPM
  --boot-from MEDIUM   the medium that the board was started from, as the earlier boot stage tells the loader: sd, emmc,
                       nor, hyperflash, spi-nand, nand, usb or none (default: the first of these cards and flash chips
                       that is present)
  --power-cut N        cut the power after the N-th block, page or word written to any medium, and exit with 5
  --tftp DIR           serve the files in a folder from the network's TFTP server, 10.0.2.2
  --boot-file NAME     the file that the network's DHCP server offers
  --tap NAME           plug the Ethernet port into this TAP device instead; the board then follows the wall clock
  --pcap FILE          record the frames on the Ethernet cable
  --dump ADDR,LEN,FILE write memory to a file at the end (repeatable)
  --handover DIR       on entry into an operating system, write DIR/ram.bin and DIR/regs.json
  --real-time          follow the wall clock instead of the virtual one
  --limit SECONDS      give up after this much virtual time, and exit with 3
  --no-reboot          exit with 2 at a reset instead of starting again
  --stats FILE         at the end, write a table with the number of instructions executed and the virtual time at
                       certain points of the run, such as the first prompt
  --trace FILE         at the end, write the addresses of the last basic blocks executed
  --profile FILE       write how many instructions each basic block executed (see scripts/profile)

Exits with 3 when the firmware has given up in an endless loop and no watchdog resets the board.
Exits with 4 and a report when the firmware breaks a rule of the hardware.
Exits with 0 after a power-off by the firmware, on entry into an operating system, when Ctrl-] is pressed, or when
standard input has ended and the firmware has waited for input for 5 virtual seconds. Waiting takes no real time, unless
more input may still arrive.
Numbers are decimal, or hexadecimal with 0x. Commands can be piped in, after a key that stops the countdown:
  printf '\nversion\npoweroff\n' | simboard
)";

namespace {

// The message is meant for the user, so it should say what was wrong with the input. Because this
// never returns, callers need no value to return after it.
[[noreturn]] void refuse(const std::string &message) { throw std::runtime_error(message); }

// What the earlier boot stage leaves in a backup register: the kind of medium in bits 12 to 15, its number in 8 to 11.
constexpr uint64_t kBootContext = 0x46010280;
// The first six entries must stay in the order of `files` in `first_medium`, which uses the same
// index for both. Example of a value: 0x7100 for "spi-nand" is kind 7, number 1.
constexpr struct {
  std::string_view name;
  uint32_t context;
} kBootMedia[] = {{"sd", 0x1100},       {"emmc", 0x2200}, {"nor", 0x4100}, {"hyperflash", 0x8100},
                  {"spi-nand", 0x7100}, {"nand", 0x3100}, {"usb", 0x6100}, {"none", 0}};

// Names must match exactly, including case. "none" is a valid name with the value 0, so an unknown
// name has to be refused rather than answered with 0.
uint32_t boot_context(std::string_view name) {
  for (auto &[medium, context] : kBootMedia)
    if (medium == name) return context;
  refuse("the board cannot boot from \"" + std::string(name) + "\"");
}

// Picks the default for --boot-from. Example: with --nand and --nor, the entry at index 2 is the
// first that is set, so the result is "nor" whatever the order on the command line. USB sticks
// aren't considered; without a card or flash file the result is "none".
std::string_view first_medium(const Options &options) {
  const std::optional<std::filesystem::path> *files[] = {&options.sd,         &options.emmc,     &options.nor,
                                                         &options.hyperflash, &options.spi_nand, &options.nand};
  for (size_t i = 0; i < std::size(files); i++)
    if (*files[i]) return kBootMedia[i].name;
  return "none";
}

// Accepts a number only if it fills the whole text; `what` names it in the message. A leading zero
// doesn't mean octal: "010" is ten.
uint64_t parse_number(std::string_view text, const char *what) {
  std::string_view digits = text;
  int base = 10;
  if (digits.starts_with("0x") || digits.starts_with("0X")) {
    digits.remove_prefix(2);
    base = 16;
  }
  uint64_t value = 0;
  // Stops at the first character that is no digit of this base, so "12k" is refused because `end`
  // isn't the end of the text. A minus sign and values beyond 64 bits are refused as well, and the
  // check for empty digits catches a bare "0x".
  auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, base);
  if (digits.empty() || error != std::errc() || end != digits.data() + digits.size())
    refuse("\"" + std::string(text) + "\" is not a valid " + what);
  return value;
}

uint64_t parse_size(std::string_view text) {
  uint64_t unit = 1;
  if (text.ends_with('M') || text.ends_with('m')) unit = 1 << 20;
  if (text.ends_with('G') || text.ends_with('g')) unit = 1 << 30;
  // Without a suffix the number counts bytes. Hexadecimal digits include neither M nor G, so a
  // suffix can't be confused with a digit; a lone "M" leaves an empty number, which is refused.
  std::string_view number = unit == 1 ? text : text.substr(0, text.size() - 1);
  uint64_t count = parse_number(number, "size");
  constexpr uint64_t kSmallest = 512ull << 20, kLargest = 4ull << 30, kStep = 2 << 20;
  // The division comes first, so that the products after it can't overflow. Examples: "4G" is just
  // allowed, as 4 isn't more than 4 GiB / 1 GiB; "513M" is within the range but no multiple of 2
  // MiB; "512" means 512 bytes and is too small.
  if (count > kLargest / unit || count * unit < kSmallest || count * unit % kStep)
    refuse("the size of the RAM must be 512M to 4G, in steps of 2M, not \"" + std::string(text) + "\"");
  return count * unit;
}

double parse_limit(std::string_view text) {
  double seconds = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), seconds);
  // Written as `!(seconds > 0)` so that "nan", which `from_chars` accepts, is refused too. The
  // upper bound also excludes "inf".
  if (error != std::errc() || end != text.data() + text.size() || !(seconds > 0) || seconds > 1e9)
    refuse("\"" + std::string(text) + "\" is not a valid time in seconds");
  return seconds;
}

DumpRequest parse_dump(std::string_view text) {
  // Only the first two commas separate, so the file name may contain more of them. If the first is
  // missing, `second` is `npos` as well, and one check covers both.
  size_t first = text.find(','), second = first == text.npos ? first : text.find(',', first + 1);
  if (second == text.npos || second + 1 == text.size()) refuse("--dump needs ADDR,LEN,FILE");
  // Whether the range lies in the RAM is checked after all options are known, because --ram may
  // still follow.
  return {parse_number(text.substr(0, first), "address"),
          parse_number(text.substr(first + 1, second - first - 1), "length"), text.substr(second + 1)};
}

void add_preset(BoardOptions &board, std::string_view text) {
  size_t equals = text.find('=');
  if (equals == text.npos) refuse("--reg needs ADDR=VALUE");
  // Parsed with 64 bits, so that a value that is too large is refused and not cut off to its lower
  // half.
  uint64_t content = parse_number(text.substr(equals + 1), "register value");
  if (content > 0xffffffff) refuse("a register holds 32 bits");
  board.presets.emplace_back(parse_number(text.substr(0, equals), "address"), uint32_t(content));
}

void add_load(BoardOptions &board, std::string_view text) {
  size_t at = text.rfind('@');
  if (at == text.npos) refuse("--load needs FILE@ADDR");
  board.loads.emplace_back(parse_number(text.substr(at + 1), "address"), read_file(text.substr(0, at)));
}

// The options whose value is just a file name. If the file is the contents of a flash chip, `chip` is the setting that
// adds this chip to the board.
constexpr struct FileOption {
  std::string_view name;
  // A pointer to the member that receives the file name, so that one branch in `parse_options`
  // serves the whole table. A new option of this kind needs an entry here and a line in `kUsage`.
  std::optional<std::filesystem::path> Options::*file;
  // Null if the file adds no chip, as for the cards and the output files.
  bool BoardOptions::*chip = nullptr;
} kFileOptions[] = {
    {"--sd", &Options::sd},
    {"--emmc", &Options::emmc},
    {"--nor", &Options::nor, &BoardOptions::spi_nor},
    {"--hyperflash", &Options::hyperflash, &BoardOptions::hyperflash},
    {"--spi-nand", &Options::spi_nand, &BoardOptions::spi_nand},
    {"--nand", &Options::nand, &BoardOptions::nand},
    {"--pcap", &Options::pcap},
    {"--screenshot", &Options::screenshot},
    {"--handover", &Options::handover},
    {"--stats", &Options::stats},
    {"--trace", &Options::trace},
    {"--profile", &Options::profile},
};

// Returns null for other options, which `parse_options` then compares one by one.
const FileOption *find_file_option(std::string_view name) {
  for (const FileOption &option : kFileOptions)
    if (option.name == name) return &option;
  return nullptr;
}

}  // namespace

Options parse_options(int argc, char **argv, const std::filesystem::path &program_folder) {
  Options options;
  std::string boot_medium;
  std::filesystem::path image = program_folder / "q-tarn.bin", tree = program_folder / "vexor-board.dtb";
  for (int i = 1; i < argc; i++) {
    std::string_view option = argv[i];
    auto is = [&](std::string_view name) { return option == name; };
    // Moves `i` on to the value, so a branch must call this just once and keep the result if it
    // needs it twice. The next argument is taken as it is, even if it looks like an option; an
    // empty one is refused like a missing one.
    auto value = [&]() -> std::string_view {
      if (++i == argc || !*argv[i]) refuse(std::string(option) + " needs a value");
      return argv[i];
    };
    if (is("--help") || is("-h")) {
      options.help = true;
      // Returns before any default file is read, so that the help also works where these don't
      // exist. Later arguments are ignored, but a mistake before --help is still refused.
      return options;
    } else if (const FileOption *named = find_file_option(option)) {
      // `->` binds more tightly than `.*`: this is the member of `options` that `named->file`
      // points to. If an option is repeated, the last file counts.
      options.*named->file = value();
      if (named->chip) options.board.*named->chip = true;
    } else if (is("--image")) {
      image = value();
    } else if (is("--dtb")) {
      std::string_view file = value();
      // The default tree is still read at the end, only its place changes. A file that is really
      // called "appended" can be given as "./appended".
      if (file == "appended") options.board.tree_place = TreePlace::kAppended;
      else tree = file;
    } else if (is("--ram")) {
      options.board.ram = parse_size(value());
    } else if (is("--el")) {
      uint64_t level = parse_number(value(), "exception level");
      // Checked before the conversion to `int`, which could turn a huge number into a valid level.
      if (level < 1 || level > 3) refuse("the exception level is 1, 2 or 3");
      options.board.exception_level = int(level);
    } else if (is("--reg")) {
      add_preset(options.board, value());
    } else if (is("--load")) {
      add_load(options.board, value());
    } else if (is("--usb-stick")) {
      options.usb_sticks.push_back(value());
    } else if (is("--usb3-stick")) {
      options.usb3_sticks.push_back(value());
      options.board.usb_dual_role_host = true;
    } else if (is("--usb-host")) {
      std::string_view sockets = value();
      // Without a comma, `find` returns `npos` and `substr` takes everything. Example:
      // "usb.sock,qmp.sock" gives "usb.sock" here and "qmp.sock" as the monitor.
      options.usb_host = sockets.substr(0, sockets.find(','));
      if (sockets.contains(',')) options.usb_host_monitor = sockets.substr(sockets.find(',') + 1);
    } else if (is("--panel")) {
      std::string_view name = value();
      std::optional<Panel> panel = panel_named(name);
      if (!panel) refuse("there is no panel \"" + std::string(name) + "\"");
      options.board.panel = *panel;
    } else if (is("--boot-from")) {
      // Only noted here; the name is checked when it is looked up after the loop.
      boot_medium = value();
    } else if (is("--power-cut")) {
      options.power_cut = parse_number(value(), "number of blocks");
    } else if (is("--tftp")) {
      options.tftp = value();
      if (!std::filesystem::is_directory(*options.tftp)) refuse(options.tftp->string() + " is not a folder");
    } else if (is("--boot-file")) {
      options.boot_file = value();
    } else if (is("--tap")) {
      options.tap = value();
      options.real_time = true;
    } else if (is("--dump")) {
      options.dumps.push_back(parse_dump(value()));
    } else if (is("--real-time")) {
      options.real_time = true;
    } else if (is("--limit")) {
      options.limit = parse_limit(value());
    } else if (is("--no-reboot")) {
      options.reboot = false;
    } else {
      refuse("unknown option " + std::string(option) + " (--help lists them)");
    }
  }
  // Must wait until the loop has ended, because the default depends on which files were given.
  if (boot_medium.empty()) boot_medium = first_medium(options);
  // Inserted first, so that --reg can override it.
  options.board.presets.emplace(options.board.presets.begin(), kBootContext, boot_context(boot_medium));
  // The sticks of --usb-stick are at another port and don't conflict.
  if (!options.usb_host.empty() && !options.usb3_sticks.empty())
    refuse("--usb3-stick and --usb-host cannot be used together: they are the same port");
  if (!options.tap.empty() && (options.tftp || !options.boot_file.empty()))
    refuse("--tftp and --boot-file cannot be used with --tap: that network has its own servers");
  // The order of the comparisons keeps the unsigned subtractions from wrapping, and no sum of
  // address and length is formed that could overflow. Example: with 1 GiB of RAM, address
  // 0xbffff000 is at offset 0x3ffff000, which leaves a length of at most 4096.
  for (auto &dump : options.dumps)
    if (dump.address < kRamBase || dump.address - kRamBase > options.board.ram ||
        dump.length > options.board.ram - (dump.address - kRamBase))
      refuse("--dump reaches beyond the board's RAM");
  // Mistakes in the options are reported before these files are opened. The files of --load,
  // however, were already read in the loop.
  options.board.image = read_file(image);
  options.board.tree = read_file(tree);
  // Catches, for example, the source text of a tree given in place of its compiled form. The
  // default tree is checked too.
  if (!is_device_tree(options.board.tree))
    refuse(tree.string() + " is not a compiled device tree; compile one with: dtc -q -O dtb -o board.dtb board.dts");
  return options;
}

}  // namespace tarn::simboard
