// See bsec.h. The fuses of a module as it leaves the factory, and the image of all fuses for host tools.
#include "simboard/soc/system/bsec.h"

#include <cstring>

namespace tarn::simboard {

// Supplies the fuses of a new module and converts all fuses to and from a flat image. The image is
// a head followed by one ImageWord per fuse word; image writes this layout and program_image reads
// it, so the two must change together.
BsecState Bsec::new_module() {
  constexpr uint32_t kSerialNumber = 5, kPartNumber = 9, kRevision = 102, kPackage = 122, kMacAddresses = 247;
  BsecState module;
  module.fuses[kSerialNumber] = 0x0031002a;
  module.fuses[kSerialNumber + 1] = 0x32335119;
  module.fuses[kSerialNumber + 2] = 0x38363630;
  module.fuses[kPartNumber] = 0x00002000;
  module.fuses[kRevision] = 16;
  module.fuses[kPackage] = 3;
  for (uint32_t i = 0; i < 5 * 6; i++) {  // five locally administered addresses, packed back to back
    const uint8_t address[6] = {0x02, 0x54, 0x41, 0x52, 0x4e, uint8_t(1 + i / 6)};
    // Lower bytes come first: byte 6, the start of the second address, lands in bits 16 to 23 of
    // the second word.
    module.fuses[kMacAddresses + i / 4] |= uint32_t(address[i % 6]) << (i % 4 * 8);
  }
  return module;
}

namespace {

struct ImageWord {
  uint32_t value, state;
};
constexpr uint32_t kImageLocked = 1 << 30;

}  // namespace

std::vector<std::byte> Bsec::image() const {
  std::vector<std::byte> image(kImageSize);
  for (uint32_t i = 0; i < kWords; i++) {
    ImageWord word{state.fuses[i], is_locked(i) ? kImageLocked : 0};
    std::memcpy(&image[kImageHead + i * sizeof word], &word, sizeof word);
  }
  return image;
}

bool Bsec::program_image(std::span<const std::byte> image) {
  if (image.size() != kImageSize) return false;
  std::vector<ImageWord> words(kWords);
  std::memcpy(words.data(), &image[kImageHead], kWords * sizeof(ImageWord));
  // Checks every word before programming any, so a refused image changes nothing. Only new ones in
  // a locked word count: with 0x5 in the fuses, 0x4 passes and 0x6 does not.
  for (uint32_t i = 0; i < kWords; i++)
    if (is_locked(i) && words[i].value & ~state.fuses[i]) return false;
  for (uint32_t i = 0; i < kWords; i++) {
    program(i, words[i].value);
    if (words[i].state & kImageLocked) lock(i);
  }
  return true;
}

}  // namespace tarn::simboard
