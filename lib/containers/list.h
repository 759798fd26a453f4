// Intrusive linked lists: the link is a member of the record, so that joining a list never allocates.
#pragma once

#include <bit>

#include "lib/types.h"

namespace tarn {

struct list_head {
  list_head *next, *prev;
};

// A singly linked list whose head is a single word. Each node also points to the link before it, so that it can be
// removed without the head.
struct hlist_node {
  hlist_node *next, **pprev;
};
struct hlist_head {
  hlist_node *first;
};

inline void INIT_LIST_HEAD(list_head *head) { head->next = head->prev = head; }

inline void list_add(list_head *entry, list_head *head) {
  entry->next = head->next;
  entry->prev = head;
  head->next->prev = entry;
  head->next = entry;
}

inline void list_add_tail(list_head *entry, list_head *head) { list_add(entry, head->prev); }

// Leaves the entry as an empty list, so that removing it twice is harmless.
inline void list_del(list_head *entry) {
  entry->prev->next = entry->next;
  entry->next->prev = entry->prev;
  INIT_LIST_HEAD(entry);
}

// A head that was never initialised is all zero; it counts as empty.
inline bool list_empty(const list_head *head) { return !head->next || head->next == head; }

inline void hlist_add_head(hlist_node *node, hlist_head *head) {
  node->next = head->first;
  if (head->first) head->first->pprev = &node->next;
  head->first = node;
  node->pprev = &head->first;
}

inline void hlist_del(hlist_node *node) {
  *node->pprev = node->next;
  if (node->next) node->next->pprev = node->pprev;
}

namespace detail {

template <class>
struct member_pointer;
template <class Record, class Member>
struct member_pointer<Member Record::*> {
  using record = Record;
};

}  // namespace detail

// The record that holds `link` as its member `Member`: container_of<&udevice::sibling_node>(link).
template <auto Member, class Link>
auto *container_of(Link *link) {
  using Record = typename detail::member_pointer<decltype(Member)>::record;
  return reinterpret_cast<Record *>(reinterpret_cast<ulong>(link) - std::bit_cast<ptrdiff_t>(Member));
}

// for (udevice &child : list_range<&udevice::sibling_node>(&parent->child_head)) ...
// The loop body may remove the current record, but no other one.
template <auto Member>
class list_range {
 public:
  explicit list_range(const list_head *head) : head_{const_cast<list_head *>(head)} {}

  class iterator {
   public:
    explicit iterator(list_head *link) : link_{link}, next_{link->next} {}
    auto &operator*() const { return *container_of<Member>(link_); }
    iterator &operator++() {
      link_ = next_;
      next_ = link_->next;
      return *this;
    }
    bool operator!=(const iterator &other) const { return link_ != other.link_; }

   private:
    list_head *link_, *next_;
  };

  iterator begin() const { return iterator{head_->next ? head_->next : head_}; }
  iterator end() const { return iterator{head_}; }

 private:
  list_head *head_;
};

}  // namespace tarn
