// Texts of error numbers.
#pragma once

namespace tarn {

// The text of a negative error; "Success" for 0 and positive values.
const char *errno_str(int error);

}  // namespace tarn
