// Stable sorting of linked lists.
#pragma once

#include "lib/containers/list.h"

namespace tarn {

// `compare` returns a positive number if `a` belongs after `b`.
void list_sort(void *context, list_head *list, int (*compare)(void *context, const list_head *a, const list_head *b));

}  // namespace tarn
