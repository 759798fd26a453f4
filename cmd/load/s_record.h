// Lines of Motorola S-Records.
#pragma once

#include "lib/types.h"

namespace tarn {

enum srec_type : int {
  SREC_HEADER = 0,
  SREC_DATA2 = 1,  // data with an address of 2, 3 or 4 bytes
  SREC_DATA3 = 2,
  SREC_DATA4 = 3,
  SREC_COUNT = 5,
  SREC_END4 = 7,  // end, with the start address
  SREC_END3 = 8,
  SREC_END2 = 9,
  SREC_EMPTY = 10,  // no record in the line
  SREC_E_BADTYPE = -1,
  SREC_E_NOSREC = -2,  // a character that isn't a hexadecimal digit
  SREC_E_BADCHKS = -3,
};

constexpr int SREC_MAXBINLEN = 255;

// Returns the record's type, or a negative error. `data` must have space for SREC_MAXBINLEN bytes.
[[nodiscard]] int srec_decode(const char *input, int *count, ulong *addr, u8 *data);

}  // namespace tarn
