// Crossing the border between the loader and an application. The loader keeps the address of its global data in a
// register that applications may use for themselves, so each crossing exchanges it.
#pragma once

#include <utility>

#include "lib/types.h"

namespace tarn {

struct global_data;

// The steps themselves. The results tell whether the loader was outside the UEFI layer before, and is now.
bool __efi_entry_check();
bool __efi_exit_check();
// The application's value of the register: where the next exit returns to.
extern global_data *app_gd;

// A service that an application calls begins with one of these. It remembers the caller's own register value, because
// an application that is called back in the meantime has another one.
class EfiEntry {
 public:
  EfiEntry() {
    __efi_entry_check();
    caller_ = app_gd;
  }
  EfiEntry(const EfiEntry &) = delete;
  ~EfiEntry() {
    app_gd = caller_;
    __efi_exit_check();
  }

 private:
  global_data *caller_;
};

// Calls a function of an application, or one of our own through the door that is made for applications.
template <class Result, class... Parameters, class... Arguments>
Result efi_call(Result (*function)(Parameters...), Arguments... arguments) {
  struct Away {
    global_data *caller = app_gd;
    Away() { __efi_exit_check(); }
    ~Away() {
      __efi_entry_check();
      app_gd = caller;
    }
  } away;
  return function(arguments...);
}

}  // namespace tarn
