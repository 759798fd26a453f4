// The loader's version.
#pragma once

#define Q_TARN_RELEASE "2023.10-vexor-r3.1-vsk1"

namespace tarn {

// "Q-Tarn 2023.10-vexor-r3.1-vsk1 (Oct 20 2026 - 13:59:51 +0000)"
extern const char version_string[];

}  // namespace tarn
