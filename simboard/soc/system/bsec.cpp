// The fuses of a module as it leaves the factory.
#include "simboard/soc/system/bsec.h"

namespace tarn::simboard {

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
    module.fuses[kMacAddresses + i / 4] |= uint32_t(address[i % 6]) << (i % 4 * 8);
  }
  return module;
}

}  // namespace tarn::simboard
