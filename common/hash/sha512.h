// SHA-512 and its shorter form SHA-384, for certificates and signed programs.
#pragma once

#include "lib/types.h"

namespace tarn {

constexpr size_t kSha384Size = 48, kSha512Size = 64;

class Sha512 {
 public:
  explicit Sha512(size_t digest_size = kSha512Size);
  void update(const u8 *input, size_t length);
  void finish(u8 *digest);  // as many bytes as `digest_size`

 private:
  size_t digest_size_;
  u64 total_ = 0;
  u64 state_[8];
  u8 buffer_[128];
};

}  // namespace tarn
