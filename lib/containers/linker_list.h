// Static registration: fixed-size records that the linker collects from all files into one table per list, in ascending
// order of entry name. Each table must be defined in arch/arm/cpu/armv8/linker_lists.lds.
//
// The header that owns a record type declares its list once with LINKER_LIST(type, list). This also defines a function
// that returns the records and is named after the list: driver_entries() for the list `driver`. Any file adds a record
// with LINKER_LIST_ENTRY(type, list, name) = {...};
#pragma once

#include <span>

// clang-format off
#define LINKER_LIST(Type, list)                                                                       \
  extern "C" [[gnu::visibility("hidden")]] const Type q_tarn_list_##list##_start[];                   \
  extern "C" [[gnu::visibility("hidden")]] const Type q_tarn_list_##list##_end[];                     \
  inline std::span<const Type> list##_entries() {                                                     \
    return {q_tarn_list_##list##_start, q_tarn_list_##list##_end};                                    \
  }

// Without the explicit alignment, the compiler could add padding between the records.
#define LINKER_LIST_ENTRY(Type, list, entry)                                                          \
  extern const Type list##_entry_##entry;                                                             \
  [[gnu::used, gnu::aligned(alignof(Type)), gnu::section(".q_tarn_list." #list "." #entry)]]          \
  constinit const Type list##_entry_##entry
// clang-format on
