// Messages for error numbers.
#pragma once

namespace tarn {

// Returns the message for a negative error, "Success" for 0 and positive values.
const char *errno_str(int error);

}  // namespace tarn
