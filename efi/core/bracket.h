// Calls between the loader and applications. The loader keeps the address of its global data in register x18, which
// applications may use for themselves, so each call in either direction exchanges its value.
#pragma once

#include <utility>

#include "lib/types.h"

namespace tarn {

struct global_data;

// __efi_entry_check() sets the register for the loader, and returns whether an application's code was running.
// __efi_exit_check() sets it for an application, and returns whether one is running now.
bool __efi_entry_check();
bool __efi_exit_check();
// The application's value of the register, which __efi_exit_check() restores.
extern global_data *app_gd;

// Exists while the loader executes a call from an application, and then restores the caller's register value.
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

namespace detail {

template <auto function>
struct EfiService;
template <class Result, class... Parameters, Result (*function)(Parameters...)>
struct EfiService<function> {
  static Result call(Parameters... parameters) {
    EfiEntry entry;
    return function(parameters...);
  }
};

}  // namespace detail

// The wrapper through which applications call a function: .read = efi_service<read>. The loader itself calls read().
template <auto function>
inline constexpr auto efi_service = &detail::EfiService<function>::call;

// Calls an application's function. Functions in a protocol's structure must be called like this, too, because any of
// them may be an application's or an efi_service.
template <class Result, class... Parameters, class... Arguments>
Result efi_call(Result (*function)(Parameters...), Arguments... arguments) {
  struct InApplication {
    global_data *caller = app_gd;
    InApplication() { __efi_exit_check(); }
    ~InApplication() {
      __efi_entry_check();
      app_gd = caller;
    }
  } in_application;
  return function(arguments...);
}

}  // namespace tarn
