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

// As long as one lives, the loader works for an application. It remembers that caller's own register value, because an
// application that is called back in the meantime has another one.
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

// The door to a function for applications: .read = efi_service<read>. The loader itself calls read().
template <auto function>
inline constexpr auto efi_service = &detail::EfiService<function>::call;

// Calls a function of an application, or whatever a protocol's record holds.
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
