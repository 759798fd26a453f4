// See trusted_services.h.
#include "simboard/firmware/trusted_services.h"

#include <cstring>
#include <string_view>

namespace tarn::simboard {

namespace {

using Kind = TeeParameter::Kind;

// Applications that the secure OS calls with a command number and typed parameters. Each invoke()
// first checks the command and the parameter kinds, then works on the simulated hardware or server
// behind it, leaves its output in the same parameters and returns a TeeResult. The random sequence
// and the place of the coprocessor's resource table are kept between calls; fuses, messages and
// firmware live in the objects that the applications refer to. For the coprocessor, loading
// records the table, and a later command reports it.
constexpr TeeUuid kEnumeration = {0x70, 0x11, 0xa6, 0x88, 0xdd, 0xde, 0x40, 0x53,
                                  0xa5, 0xa9, 0x7b, 0x3c, 0x4d, 0xdf, 0x13, 0xb8};
constexpr TeeUuid kScmi = {0xa8, 0xcf, 0xe4, 0x06, 0xd4, 0xf5, 0x4a, 0x2e,
                           0x9f, 0x8d, 0xa2, 0x5d, 0xc7, 0x54, 0xc0, 0x99};
constexpr TeeUuid kFuses = {0x94, 0xcf, 0x71, 0xad, 0x80, 0xe6, 0x40, 0xb5,
                            0xa7, 0xc6, 0x3d, 0xc5, 0x01, 0xeb, 0x28, 0x03};
constexpr TeeUuid kFuseImage = {0x5f, 0x0d, 0x2c, 0x1e, 0x8a, 0x37, 0x4b, 0x69,
                                0x91, 0x4c, 0x3e, 0xd6, 0x07, 0xb2, 0xa8, 0x55};
constexpr TeeUuid kRemoteProcessor = {0x80, 0xa4, 0xc2, 0x75, 0x0a, 0x47, 0x49, 0x05,
                                      0x82, 0x85, 0x14, 0x86, 0xa9, 0x77, 0x1a, 0x08};
// A service that the loader has no use for.
constexpr TeeUuid kFirmwareTpm = {0xbc, 0x50, 0xd9, 0x71, 0xd4, 0xc9, 0x42, 0xc4,
                                  0x82, 0xcb, 0x34, 0x3f, 0xb7, 0xf3, 0x78, 0x96};

// Copies a record out of the image if all of it lies inside. The offset is compared first, so the
// subtraction cannot wrap: in an image of 100 bytes, a 52-byte record at 60 fails because only 40
// bytes are left. Copying also allows records at unaligned offsets.
template <class Record>
bool read_at(std::span<const std::byte> image, uint64_t offset, Record *record) {
  if (offset > image.size() || image.size() - offset < sizeof *record) return false;
  std::memcpy(record, image.data() + offset, sizeof *record);
  return true;
}

// The 32-bit ELF records are copied straight from the file, so the order and width of the fields
// must match the format: 52 bytes here, 32 for a segment and 40 for a section, without padding.
struct ElfHeader {
  uint8_t identity[16];
  uint16_t type, machine;
  uint32_t version, entry, segments, sections, flags;
  uint16_t header_size, segment_size, segment_count, section_size, section_count, names;
};
struct ElfSegment {
  uint32_t type, offset, virtual_address, address, file_size, memory_size, flags, alignment;
};
struct ElfSection {
  uint32_t name, type, flags, address, offset, size, link, info, alignment, entry_size;
};

}  // namespace

DeviceEnumeration::DeviceEnumeration()
    : TrustedApplication(kEnumeration, Login::kAnybody),
      plain{RandomNumbers::kUuid, kScmi},
      with_supplicant{kFirmwareTpm} {}

// Command 0 returns `plain`, command 1 `with_supplicant`, as UUIDs of 16 bytes each without
// separators; two services make 32 bytes. The capacity is not compared here: the whole list is
// left in `bytes`, so a caller with too small a buffer still learns the size.
uint32_t DeviceEnumeration::invoke(uint32_t command, TeeParameters &parameters) {
  if (command > 1 || !are(parameters, {Kind::kMemoryOut})) return kTeeBadParameters;
  if (command == 0 && refuse_with) return refuse_with;
  auto list = std::as_bytes(std::span(command ? with_supplicant : plain));
  parameters[0].bytes.assign(list.begin(), list.end());
  return kTeeSuccess;
}

ScmiApplication::ScmiApplication(ScmiServer &server, std::function<std::span<std::byte>()> channel)
    : TrustedApplication(kScmi, Login::kKernel), server_(server), channel_(std::move(channel)) {}

// A caller first gets a handle with command 3, then passes it with each message. The handle is
// 0x40 plus the kind of channel, so 0x41 goes with command 1 (shared memory) and 0x42 with command
// 4 (message in parameters). No record of handles is kept, and one kind's handle is refused by the
// other's command.
uint32_t ScmiApplication::invoke(uint32_t command, TeeParameters &parameters) {
  constexpr uint64_t kChannel = 0, kSharedMemory = 1, kMessageBuffer = 2, kFirstHandle = 0x40;
  switch (command) {
    case 3: {
      if (!are(parameters, {Kind::kValueInOut}) || parameters[0].a != kChannel) return kTeeBadParameters;
      uint64_t kind = parameters[0].b;
      if (kind != kSharedMemory && kind != kMessageBuffer) return kTeeNotSupported;
      parameters[0].a = kFirstHandle + kind;
      return kTeeSuccess;
    }
    case 1:
      if (!are(parameters, {Kind::kValueIn}) || parameters[0].a != kFirstHandle + kSharedMemory)
        return kTeeBadParameters;
      // The message and its answer both travel through the channel's memory, so no parameter
      // changes.
      server_.serve_channel(channel_());
      return kTeeSuccess;
    case 4:
      if (!are(parameters, {Kind::kValueIn, Kind::kMemoryIn, Kind::kMemoryOut}) ||
          parameters[0].a != kFirstHandle + kMessageBuffer)
        return kTeeBadParameters;
      parameters[2].bytes = server_.answer(parameters[1].bytes);
      return kTeeSuccess;
    default: return kTeeNotSupported;
  }
}

uint32_t RandomNumbers::invoke(uint32_t command, TeeParameters &parameters) {
  if (command != 0) return kTeeNotSupported;
  if (!are(parameters, {Kind::kMemoryInOut})) return kTeeBadParameters;
  // The size of the result tells the caller how much it got: with a limit of 4096, a request for
  // 5000 bytes yields 4096, and a limit of 0 yields none, still with success.
  parameters[0].bytes.resize(std::min<size_t>(parameters[0].capacity, most_at_once));
  for (std::byte &byte : parameters[0].bytes) {
    // A linear congruential generator modulo 2^64, so runs are repeatable: from the initial state
    // 1, the first byte is 108. The top byte is used because the low bits of such a generator
    // repeat after short periods.
    sequence_ = sequence_ * 6364136223846793005 + 1442695040888963407;
    byte = std::byte(sequence_ >> 56);
  }
  return kTeeSuccess;
}

FuseApplication::FuseApplication(Bsec &bsec) : TrustedApplication(kFuses, Login::kKernel), bsec_(bsec) {}

// The first parameter holds the byte offset in `a` and the area in `b`; the size of the second
// gives the number of words. Offset 8 and size 8 mean words 2 and 3.
uint32_t FuseApplication::invoke(uint32_t command, TeeParameters &parameters) {
  constexpr uint32_t kRead = 0, kWrite = 1, kLocked = 1 << 30;
  enum Area : uint64_t { kShadow, kFuse, kLock };
  if (command > kWrite) return kTeeNotSupported;
  if (!are(parameters, {Kind::kValueIn, command == kRead ? Kind::kMemoryOut : Kind::kMemoryIn}))
    return kTeeBadParameters;
  uint64_t offset = parameters[0].a, area = parameters[0].b, size = parameters[1].capacity;
  // An offset just past the last word passes its own comparison, but then no words are left and
  // any non-zero size is refused. Checking the offset first keeps the subtraction from wrapping.
  if (offset % 4 || size % 4 || !size || area > kLock || offset / 4 > Bsec::kWords ||
      size / 4 > Bsec::kWords - offset / 4)
    return kTeeBadParameters;

  std::vector<std::byte> &bytes = parameters[1].bytes;
  bytes.resize(size);
  for (uint64_t at = 0; at < size; at += 4) {
    uint64_t word = (offset + at) / 4;
    uint32_t value;
    if (command == kRead) {
      value = area == kShadow ? *bsec_.read_shadow(word)
              : area == kFuse ? *bsec_.read_fuse(word)
                              : (bsec_.is_locked(word) ? kLocked : 0);
      std::memcpy(&bytes[at], &value, 4);
      continue;
    }
    std::memcpy(&value, &bytes[at], 4);
    // In the lock area only bit 30 counts. A word without it succeeds and changes nothing, so
    // locks cannot be removed this way.
    bool done = area == kShadow ? bsec_.write_shadow(word, value)
                : area == kFuse ? bsec_.program(word, value)
                                : !(value & kLocked) || bsec_.lock(word);
    // Words before the refused one stay written.
    if (!done) return kTeeAccessDenied;
  }
  return kTeeSuccess;
}

FuseImageApplication::FuseImageApplication(Bsec &bsec) : TrustedApplication(kFuseImage, Login::kAnybody), bsec_(bsec) {}

// The value parameter must be present, but its content is not used. Unlike the device list, a read
// checks the capacity itself and returns no part of the image if it is too small.
uint32_t FuseImageApplication::invoke(uint32_t command, TeeParameters &parameters) {
  constexpr uint32_t kRead = 0, kWrite = 1;
  if (command > kWrite) return kTeeNotSupported;
  if (!are(parameters, {Kind::kValueIn, command == kRead ? Kind::kMemoryOut : Kind::kMemoryIn}))
    return kTeeBadParameters;
  if (command == kWrite) return bsec_.program_image(parameters[1].bytes) ? kTeeSuccess : kTeeAccessDenied;
  if (parameters[1].capacity < Bsec::kImageSize) return kTeeShortBuffer;
  parameters[1].bytes = bsec_.image();
  return kTeeSuccess;
}

RemoteProcessor::RemoteProcessor(Coprocessor &coprocessor)
    : TrustedApplication(kRemoteProcessor, Login::kAnybody), coprocessor_(coprocessor) {}

namespace {
constexpr uint64_t kMicrocontroller = 1;
}

uint32_t RemoteProcessor::open(TeeParameters &parameters) {
  bool known = are(parameters, {Kind::kValueIn}) && parameters[0].a == kMicrocontroller;
  return known ? kTeeSuccess : kTeeBadParameters;
}

// The processor's number is checked again for every command, as open() stores nothing.
uint32_t RemoteProcessor::invoke(uint32_t command, TeeParameters &parameters) {
  if (parameters.empty() || parameters[0].kind != Kind::kValueIn || parameters[0].a != kMicrocontroller)
    return kTeeBadParameters;
  switch (command) {
    case 1:
      if (!are(parameters, {Kind::kValueIn, Kind::kMemoryIn})) return kTeeBadParameters;
      if (coprocessor_.running()) return kTeeAccessDenied;
      return load(parameters[1].bytes);
    case 2: coprocessor_.hold_boot(false); return coprocessor_.running() ? kTeeSuccess : kTeeItemNotFound;
    case 3:
      // Command 2 starts the coprocessor by releasing this hold, so it is set before the reset
      // pulse to keep the firmware from starting again.
      coprocessor_.hold_boot(true);
      coprocessor_.reset_pulse();
      return kTeeSuccess;
    case 4:
      if (!are(parameters, {Kind::kValueIn, Kind::kValueOut, Kind::kValueOut})) return kTeeBadParameters;
      // Each 64-bit number is split into a low half in `a` and a high half in `b`. Both pairs are
      // zero if the firmware has no table.
      parameters[1].a = uint32_t(table_.address);
      parameters[1].b = table_.address >> 32;
      parameters[2].a = uint32_t(table_.size);
      parameters[2].b = table_.size >> 32;
      return kTeeSuccess;
    default: return kTeeNotSupported;
  }
}

// Writes the loadable segments, then looks for the resource table. Segments are written one by
// one, so a failure leaves the earlier ones in place.
uint32_t RemoteProcessor::load(std::span<const std::byte> image) {
  ElfHeader header;
  // The ELF magic, followed by the marks for 32-bit and little-endian.
  if (!read_at(image, 0, &header) || std::memcmp(header.identity, "\177ELF\1\1", 6)) return kTeeBadParameters;
  for (unsigned i = 0; i < header.segment_count; i++) {
    ElfSegment segment;
    if (!read_at(image, header.segments + uint64_t(i) * header.segment_size, &segment)) return kTeeBadParameters;
    if (segment.type != 1) continue;
    // The sum needs 64 bits: 0xfffffff0 + 0x20 would wrap to 0x10 in 32. The second condition
    // keeps the copy below within `content`.
    if (uint64_t(segment.offset) + segment.file_size > image.size() || segment.file_size > segment.memory_size)
      return kTeeBadParameters;
    // Starts as zeros, so memory beyond the file's part is cleared: with 0x40 bytes in the file
    // and 0x100 in memory, the last 0xc0 are zero.
    std::vector<std::byte> content(segment.memory_size);
    std::ranges::copy(image.subspan(segment.offset, segment.file_size), content.begin());
    if (!coprocessor_.write(segment.address, content)) return kTeeAccessDenied;
  }

  // A table is optional, so from here on nothing makes the load fail, and an earlier firmware's
  // table is forgotten.
  table_ = {};
  ElfSection names;
  if (!read_at(image, header.sections + uint64_t(header.names) * header.section_size, &names)) return kTeeSuccess;
  for (unsigned i = 0; i < header.section_count; i++) {
    // The 16 characters include the final zero, so a longer name with the same beginning does not
    // match.
    constexpr std::string_view kTable(".resource_table\0", 16);
    ElfSection section;
    std::array<char, kTable.size()> name;
    if (!read_at(image, header.sections + uint64_t(i) * header.section_size, &section) ||
        !read_at(image, uint64_t(names.offset) + section.name, &name))
      continue;
    if (std::string_view(name.data(), name.size()) == kTable)
      table_ = {Coprocessor::translate(section.address), section.size};
  }
  return kTeeSuccess;
}

// Takes exactly the pair that save() makes; the coprocessor's state is restored here along with
// the table.
void RemoteProcessor::restore(const std::any &saved) {
  std::tie(table_, coprocessor_.state) = std::any_cast<const std::pair<Table, CoprocessorState> &>(saved);
}

}  // namespace tarn::simboard
