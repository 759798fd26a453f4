// The file system of flash memory. It cannot be mounted yet.
#include "fs/ubifs/ubifs.h"

namespace tarn {

bool ubifs_is_mounted() { return false; }

}  // namespace tarn
