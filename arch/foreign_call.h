// Calls into code that was built separately and may change x18, which holds the address of the global data. Code that
// changes it must not call back into functions that need the global data.
#pragma once

#include "arch/arm/cpu/armv8/cpu.h"
#include "lib/types.h"

namespace tarn {

#ifdef __aarch64__
extern "C" u64 foreign_call(const void *function, u64 a0, u64 a1, u64 a2, u64 a3, u64 a4, u64 a5, u64 a6);

template <class Result, class... Parameters, class... Arguments>
Result call_foreign(Result (*function)(Parameters...), Arguments... arguments) {
  static_assert(sizeof...(Parameters) == sizeof...(Arguments) && sizeof...(Arguments) <= 7);
  u64 words[7] = {u64(static_cast<Parameters>(arguments))...};
  return Result(foreign_call(reinterpret_cast<const void *>(function), words[0], words[1], words[2], words[3], words[4],
                             words[5], words[6]));
}
#else
template <class Result, class... Parameters, class... Arguments>
Result call_foreign(Result (*function)(Parameters...), Arguments... arguments) {
  return function(arguments...);
}
#endif

// Calls a program in memory. If the user has switched off the data cache, the MMU is still on: dcache_disable()
// switches it off, too, as such programs expect.
template <class Result, class... Parameters, class... Arguments>
Result call_program(Result (*program)(Parameters...), Arguments... arguments) {
  if (dcache_status()) flush_dcache_all();  // parts of the program may only be in the cache
  else dcache_disable();
  invalidate_icache_all();  // may hold an earlier program that was at the same address
  Result result = call_foreign(program, arguments...);
  if (!dcache_status()) dcache_bypass();  // turns the MMU on again, also if the program has disabled the cache itself
  return result;
}

}  // namespace tarn
