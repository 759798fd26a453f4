// Scripts inside images.
#pragma once

#include "types.h"

namespace tarn {

// 0 and the script's text, 1 after a message, -1 when the format holds no scripts.
int image_locate_script(void *buf, int size, const char *fit_uname, const char *confname, char **datap, uint *lenp);

}  // namespace tarn
