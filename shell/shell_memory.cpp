/*
 * Gets heap memory for the shell and halts when there is none left. Text keeps a zero behind its
 * characters, and Pool chains its blocks so that its destructor can free them together.
 */
#include "shell_memory.h"

#include <cstring>

#include "common/console/console.h"
#include "common/heap/heap.h"

namespace tarn {
namespace {

[[noreturn]] void stop(const char *message) {
  puts(message);
  for (;;) asm volatile("");
}

}  // namespace

void *shell_allocate(size_t size) {
  void *block = malloc(size);
  if (!block) stop("ERROR : xmalloc failed\n");
  return block;
}

void Text::append(char c) { append(std::string_view{&c, 1}); }

void Text::append(std::string_view text) {
  // One more than the characters, so that the zero written at end() has room.
  if (!characters_.reserve(characters_.size() + text.size() + 1) || !characters_.append(text))
    stop("ERROR : xrealloc failed\n");
  *characters_.end() = 0;
}

void Text::cut(size_t size) {
  // Also covers clear() on an array without storage, where end() mustn't be written.
  if (size >= characters_.size()) return;
  characters_.cut(size);
  *characters_.end() = 0;
}

Pool::~Pool() {
  while (blocks_) {
    Block *next = blocks_->next;
    free(blocks_);
    blocks_ = next;
  }
}

void *Pool::allocate(size_t size) {
  auto *block = static_cast<Block *>(shell_allocate(sizeof(Block) + size));
  block->next = blocks_;
  blocks_ = block;
  return block + 1;
}

}  // namespace tarn
