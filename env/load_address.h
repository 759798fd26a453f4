// The default address for loading files, and for commands that use them.
#pragma once

#include "lib/types.h"

namespace tarn {

extern ulong image_load_addr;  // from "loadaddr"; commands such as "tftpboot" and "loadb" change it, too

}  // namespace tarn
