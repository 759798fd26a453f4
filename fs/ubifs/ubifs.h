// The file system of flash memory.
#pragma once

namespace tarn {

bool ubifs_is_mounted();

}  // namespace tarn
