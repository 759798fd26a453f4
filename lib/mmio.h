// Typed access to memory-mapped registers: a register is a name and an offset, a field is a range of its bits. Keep the
// register block in an anonymous namespace: only then does the compiler fold it into constants.
//
//   struct Watchdog {
//     static constexpr Reg32 reload{0x08}, status{0x0c};
//     static constexpr Field reload_value{reload, 11, 0};
//     static constexpr Bit reload_busy{status, 1};
//   };
//   regs.write(Watchdog::reload, Watchdog::reload_value(0xfff));
//   if (regs.get(Watchdog::reload_busy)) ...
#pragma once

#include "lib/types.h"

namespace tarn {

#ifdef __aarch64__
inline void memory_barrier() { asm volatile("dmb sy" ::: "memory"); }
#else
inline void memory_barrier() { asm volatile("" ::: "memory"); }
#endif

template <class Word>
struct Reg {
  using word = Word;
  u32 offset;
};
using Reg8 = Reg<u8>;
using Reg16 = Reg<u16>;
using Reg32 = Reg<u32>;

template <class Word>
struct Field {
  Reg<Word> reg;
  u32 high, low;
  constexpr Word mask() const { return Word(Word(~Word{0}) >> (sizeof(Word) * 8 - 1 - (high - low))) << low; }
  constexpr Word operator()(Word value) const { return Word(value << low) & mask(); }
  constexpr Word in(Word word) const { return Word(word & mask()) >> low; }
};
template <class Word>
Field(Reg<Word>, int, int) -> Field<Word>;

// A single bit. Converted to a number, it is its own mask.
template <class Word>
struct Bit {
  Reg<Word> reg;
  u32 position;
  constexpr operator Word() const { return Word(Word{1} << position); }
  constexpr Word operator()(bool on) const { return Word(Word{on} << position); }
  constexpr bool in(Word word) const { return word >> position & 1; }
};
template <class Word>
Bit(Reg<Word>, int) -> Bit<Word>;

// A block of registers. Reads are followed and writes are preceded by a barrier, which keeps them in order with
// accesses to memory that the device transfers.
class Mmio {
 public:
  constexpr Mmio() = default;
  explicit Mmio(ulong base) : base_{base} {}
  ulong base() const { return base_; }
  explicit operator bool() const { return base_ != 0; }

  template <class Word>
  Word read(const Reg<Word> &reg) const {
    Word value = *reinterpret_cast<volatile Word *>(base_ + reg.offset);
    memory_barrier();
    return value;
  }
  template <class Word>
  void write(const Reg<Word> &reg, std::type_identity_t<Word> value) const {
    memory_barrier();
    *reinterpret_cast<volatile Word *>(base_ + reg.offset) = value;
  }
  template <class Word>
  Word get(const Field<Word> &field) const {
    return field.in(read(field.reg));
  }
  template <class Word>
  void set(const Field<Word> &field, std::type_identity_t<Word> value) const {
    write(field.reg, Word(read(field.reg) & ~field.mask()) | field(value));
  }
  template <class Word>
  bool get(const Bit<Word> &bit) const {
    return bit.in(read(bit.reg));
  }
  template <class Word>
  void set(const Bit<Word> &bit, bool on) const {
    write(bit.reg, Word(read(bit.reg) & ~Word(bit)) | bit(on));
  }
  template <class Word>
  void set_bits(const Reg<Word> &reg, std::type_identity_t<Word> bits) const {
    write(reg, read(reg) | bits);
  }
  template <class Word>
  void clear_bits(const Reg<Word> &reg, std::type_identity_t<Word> bits) const {
    write(reg, read(reg) & ~bits);
  }

 private:
  ulong base_ = 0;
};

inline u32 readl(ulong address) { return Mmio{address}.read(Reg32{0}); }
inline void writel(u32 value, ulong address) { Mmio{address}.write(Reg32{0}, value); }

}  // namespace tarn
