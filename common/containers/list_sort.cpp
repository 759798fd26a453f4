// A stable merge sort that needs no memory apart from the links.
#include "common/containers/list_sort.h"

#include "common/text/format.h"

namespace tarn {
namespace {

constexpr int kMaxLevel = 20;

using Compare = int (*)(void *, const list_head *, const list_head *);

// Merges two null-terminated lists; `a` holds the earlier records.
list_head *merge(void *context, Compare compare, list_head *a, list_head *b) {
  list_head head{}, *tail = &head;
  while (a && b) {
    list_head *&smaller = compare(context, a, b) <= 0 ? a : b;
    tail = tail->next = smaller;
    smaller = smaller->next;
  }
  tail->next = a ? a : b;
  return head.next;
}

}  // namespace

void list_sort(void *context, list_head *list, Compare compare) {
  if (list_empty(list)) return;
  list->prev->next = nullptr;
  // parts[n] is empty or a sorted list of 2^n records; the last one can be longer.
  list_head *parts[kMaxLevel + 1]{};
  for (list_head *entry = list->next; entry;) {
    list_head *next = entry->next, *part = entry;
    part->next = nullptr;
    int level = 0;
    for (; parts[level]; ++level) {
      part = merge(context, compare, parts[level], part);
      parts[level] = nullptr;
      if (level == kMaxLevel) break;
    }
    if (level == kMaxLevel) printf("list passed to list_sort() too long for efficiency\n");
    parts[level] = part;
    entry = next;
  }
  list_head *sorted = nullptr;
  for (list_head *part : parts) {
    if (part) sorted = merge(context, compare, part, sorted);
  }

  list_head *previous = list;
  list->next = sorted;
  for (list_head *entry = sorted; entry; entry = entry->next) {
    // Gives the callback a chance to service the watchdog during a long walk.
    compare(context, entry, entry);
    entry->prev = previous;
    previous = entry;
  }
  previous->next = list;
  list->prev = previous;
}

}  // namespace tarn
