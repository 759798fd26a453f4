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

void *shell_reallocate(void *block, size_t size) {
  block = realloc(block, size);
  if (!block) stop("ERROR : xrealloc failed\n");
  return block;
}

Text::~Text() { free(data_); }

void Text::reserve(size_t size) {
  if (size < capacity_) return;
  capacity_ = size + size / 2 + 32;
  data_ = static_cast<char *>(shell_reallocate(data_, capacity_));
}

void Text::append(char c) { append(std::string_view{&c, 1}); }

void Text::append(std::string_view text) {
  reserve(size_ + text.size() + 1);
  if (!text.empty()) memcpy(data_ + size_, text.data(), text.size());
  size_ += text.size();
  data_[size_] = 0;
}

void Text::cut(size_t size) {
  if (size >= size_) return;
  size_ = size;
  data_[size_] = 0;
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
