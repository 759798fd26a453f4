// The list of periodic functions, and the loop that calls them.
#include "common/time/cyclic.h"

#include "arch/global_data.h"
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/time/timing.h"

namespace tarn {
namespace {

constexpr int kLongestCallUs = 1000;

cyclic_info *record(hlist_node *node) { return node ? container_of<&cyclic_info::list>(node) : nullptr; }

bool is_registered(const cyclic_info *cyclic) {
  for (hlist_node *node = cyclic_get_list()->first; node; node = node->next) {
    if (record(node) == cyclic) return true;
  }
  return false;
}

void call_when_due(cyclic_info *cyclic) {
  u64 now = get_timer_us(0);
  if (s64(now - cyclic->next_call) < 0) return;
  // The period is measured from start to start. After a delay, missed calls are not made up for.
  cyclic->next_call = now + cyclic->delay_us;
  cyclic->func(cyclic->ctx);
  if (!is_registered(cyclic)) return;

  u64 elapsed = get_timer_us(0) - now;
  cyclic->run_cnt++;
  cyclic->cpu_time_us += elapsed;
  if (elapsed > kLongestCallUs && !cyclic->already_warned) {
    log_err(LOGC_NONE, "cyclic function %s took too long: %lldus vs %dus max\n", cyclic->name, elapsed, kLongestCallUs);
    cyclic->already_warned = true;
  }
}

// A function that waits calls schedule() itself; that must not start a second pass.
void cyclic_run() {
  if (gd->flags & GD_FLG_CYCLIC_RUNNING) return;
  gd->flags |= GD_FLG_CYCLIC_RUNNING;
  for (cyclic_info *cyclic = record(cyclic_get_list()->first), *next; cyclic; cyclic = next) {
    next = record(cyclic->list.next);  // the function may unregister itself
    call_when_due(cyclic);
  }
  gd->flags &= ~GD_FLG_CYCLIC_RUNNING;
}

}  // namespace

cyclic_info *cyclic_register(void (*func)(void *ctx), u64 delay_us, const char *name, void *ctx) {
  auto cyclic = HeapPtr<cyclic_info>::zeroed();
  HeapPtr<char> name_copy{strdup(name)};
  if (!cyclic || !name_copy) return nullptr;
  cyclic->func = func;
  cyclic->ctx = ctx;
  cyclic->name = name_copy.release();
  cyclic->delay_us = delay_us;
  cyclic->start_time_us = get_timer_us(0);
  hlist_add_head(&cyclic->list, cyclic_get_list());
  return cyclic.release();
}

int cyclic_unregister(cyclic_info *cyclic) {
  hlist_del(&cyclic->list);
  free(cyclic->name);
  free(cyclic);
  return 0;
}

int cyclic_unregister_all() {
  while (cyclic_info *cyclic = record(cyclic_get_list()->first)) cyclic_unregister(cyclic);
  return 0;
}

hlist_head *cyclic_get_list() { return &gd->cyclic_list; }

void schedule() {
  if (gd) cyclic_run();
}

}  // namespace tarn
