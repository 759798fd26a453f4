// The only source file whose object contains the build time.
#include "lib/version.h"

namespace tarn {

const char version_string[] = "Q-Tarn " Q_TARN_RELEASE " (" __DATE__ " - " __TIME__ " +0000)";

}  // namespace tarn
