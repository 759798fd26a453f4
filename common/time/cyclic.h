// Periodic functions without threads or interrupts: code that waits or computes for a long time calls schedule(), which
// calls the functions that are due.
#pragma once

#include "lib/containers/list.h"
#include "lib/types.h"

namespace tarn {

struct cyclic_info {
  void (*func)(void *ctx);
  void *ctx;
  char *name;
  u64 delay_us;
  u64 start_time_us;
  u64 cpu_time_us;
  u64 run_cnt;
  u64 next_call;
  hlist_node list;
  bool already_warned;
};

// The first call happens on the next schedule(). Returns null if memory is exhausted.
cyclic_info *cyclic_register(void (*func)(void *ctx), u64 delay_us, const char *name, void *ctx);
int cyclic_unregister(cyclic_info *cyclic);
int cyclic_unregister_all();
hlist_head *cyclic_get_list();
void schedule();

// Passes the data to `work` in pieces of at most `chunk_size` bytes (0: in one piece), and calls schedule() after each.
template <class Work>
void in_chunks(const u8 *data, uint length, uint chunk_size, Work work) {
  while (length) {
    uint size = chunk_size && chunk_size < length ? chunk_size : length;
    work(data, size);
    data += size;
    length -= size;
    schedule();
  }
}

}  // namespace tarn
