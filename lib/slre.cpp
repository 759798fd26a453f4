// Compiles the expression into a small program, and follows all its possible paths at once while reading the text. The
// time is at most proportional to the length of the text times that of the program, whatever the expression.
#include "lib/slre.h"

#include <cstring>
#include <initializer_list>
#include <utility>

namespace tarn {
namespace {

// Jumps are relative, so that finished code can be moved to insert an instruction before it.
enum Op : u8 {
  kMatch,
  kLiteral,  // data offset, length
  kSet,      // data offset, length
  kNotSet,   // data offset, length
  kAny,
  kSpace,
  kNotSpace,
  kDigit,
  kBegin,
  kEnd,
  kSave,        // position number
  kJump,        // distance
  kTryNext,     // distance: tries the next instruction, then the jump target
  kTryAhead,    // distance: the same in the other order
  kRepeat,      // distance backwards: tries the jump target, then the next instruction
  kRepeatLazy,  // distance backwards: the same in the other order
};

constexpr int op_size(u8 op) { return op >= kLiteral && op <= kNotSet ? 3 : op >= kSave ? 2 : 1; }

bool is_space(u8 c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
bool is_quantifier(char c) { return c == '*' || c == '+' || c == '?'; }

class Compiler {
 public:
  Compiler(slre *expression, const char *text) : r_{expression}, text_{text} {}

  bool run() {
    if (*text_ == '^') {
      r_->anchored = 1;
      ++text_;
    }
    emit(kSave, 0);
    alternatives();
    if (*text_ == ')') fail("Unbalanced brackets");
    emit(kSave, 1);
    emit(kMatch);
    return !r_->err_str;
  }

 private:
  void fail(const char *message) {
    if (!r_->err_str) r_->err_str = message;
  }
  bool failed() const { return r_->err_str; }

  void insert(int position, std::initializer_list<int> bytes) {
    int count = int(bytes.size());
    if (r_->code_size + count > int(sizeof r_->code)) return fail("RE is too long (code overflow)");
    u8 *place = r_->code + position;
    memmove(place + count, place, size_t(r_->code_size - position));
    for (int byte : bytes) {
      if (byte > 255) return fail("Jump offset is too big");
      *place++ = u8(byte);
    }
    r_->code_size += count;
  }
  template <class... Byte>
  void emit(Byte... bytes) {
    insert(r_->code_size, {int(bytes)...});
  }

  void store(u8 byte) {
    if (r_->data_size == int(sizeof r_->data)) return fail("RE is too long (data overflow)");
    r_->data[r_->data_size++] = byte;
  }

  void alternatives() {
    int start = r_->code_size;
    sequence();
    if (*text_ != '|' || failed()) return;
    ++text_;
    insert(start, {kTryNext, r_->code_size - start + 4});
    int jump = r_->code_size;
    emit(kJump, 0);
    alternatives();
    int distance = r_->code_size - jump;
    if (distance > 255) fail("Jump offset is too big");
    if (!failed()) r_->code[jump + 1] = u8(distance);
  }

  void sequence() {
    while (*text_ && *text_ != '|' && *text_ != ')' && !failed()) {
      int start = r_->code_size;
      item();
      while (is_quantifier(*text_) && !failed()) quantifier(start);
    }
  }

  void quantifier(int start) {
    char kind = *text_++;
    int size = r_->code_size - start;
    bool lazy = kind != '?' && *text_ == '?';
    if (lazy) ++text_;
    if (kind != '+') insert(start, {lazy ? kTryAhead : kTryNext, size + (kind == '*' ? 4 : 2)});
    if (kind != '?') emit(lazy ? kRepeatLazy : kRepeat, size);
  }

  void item() {
    char c = *text_++;
    switch (c) {
      case '^': return emit(kBegin);
      case '$': return emit(kEnd);
      case '.': return emit(kAny);
      case '[': return set();
      case '(': return group();
      case '\\':
        if (*text_ == 's' || *text_ == 'S' || *text_ == 'd') {
          c = *text_++;
          return emit(c == 's' ? kSpace : c == 'S' ? kNotSpace : kDigit);
        }
    }
    --text_;
    literal();
  }

  u8 escaped() {
    char c = *text_;
    if (c) ++text_;
    switch (c) {
      case 'n': return '\n';
      case 'r': return '\r';
      case 't': return '\t';
      case '0': return 0;
      case 0: return '\\';
      default: return u8(c);
    }
  }

  // Compiles the characters up to the next special one. A character that is followed by a quantifier gets an
  // instruction of its own.
  void literal() {
    int offset = r_->data_size;
    do {
      const char *before = text_;
      u8 c = u8(*text_++);
      if (c == '\\') c = escaped();
      if (is_quantifier(*text_) && r_->data_size > offset) {
        text_ = before;
        break;
      }
      store(c);
    } while (!failed() && r_->data_size - offset < 255 && is_plain());
    emit(kLiteral, offset, r_->data_size - offset);
  }

  bool is_plain() const {
    if (*text_ == '\\') return text_[1] != 's' && text_[1] != 'S' && text_[1] != 'd';
    return *text_ && !strchr("^$.[()|*+?", *text_);
  }

  void set() {
    Op op = kSet;
    if (*text_ == '^') {
      op = kNotSet;
      ++text_;
    }
    int offset = r_->data_size;
    while (*text_ && *text_ != ']' && !failed()) {
      u8 c = u8(*text_++);
      if (c == '\\' && (*text_ == 's' || *text_ == 'S' || *text_ == 'd')) {
        // Classes are not supported inside a set: this matches two control characters instead.
        c = *text_ == 's' ? kSpace : *text_ == 'S' ? kNotSpace : kDigit;
        ++text_;
        store(0);
      } else if (c == '\\') {
        c = escaped();
      }
      store(c);
    }
    if (*text_++ != ']') {
      --text_;
      return fail("No closing ']' bracket");
    }
    emit(op, offset, r_->data_size - offset);
  }

  void group() {
    int number = ++r_->num_caps;
    emit(kSave, number * 2);
    if (failed()) return;
    alternatives();
    if (*text_ != ')') return fail("No closing bracket");
    ++text_;
    emit(kSave, number * 2 + 1);
  }

  slre *r_;
  const char *text_;
};

// A position in the program: an instruction and, in a literal, the next byte of it.
struct Thread {
  u16 pc;
  u16 done;  // bytes of the literal already seen
};

struct ThreadList {
  Thread *threads;
  int *positions;  // for each thread, where the groups begin and end in the text
  int count;
  u32 seen[16];  // bit map of the program positions already visited: instructions first, then bytes of literals
};

class Matcher {
 public:
  Matcher(const slre *r, const char *text, int length, int positions)
      : r_{r}, text_{reinterpret_cast<const u8 *>(text)}, length_{length}, positions_{positions} {}

  bool run(ThreadList now, ThreadList next, int *current, int *result) {
    bool matched = false;
    start(now);
    for (int at = 0; at <= length_; ++at) {
      if (!matched && (r_->anchored ? at == 0 : at < length_)) {
        for (int i = 0; i < positions_; ++i) current[i] = -1;
        add(now, {0, 0}, at, current);
      }
      if (!now.count && (matched || r_->anchored)) break;
      start(next);
      for (int i = 0; i < now.count; ++i) {
        Thread thread = now.threads[i];
        int *positions = now.positions + i * positions_;
        if (r_->code[thread.pc] == kMatch) {
          memcpy(result, positions, size_t(positions_) * sizeof(int));
          matched = true;
          break;  // the remaining threads have lower priority
        }
        if (at < length_ && step(thread, text_[at])) add(next, thread, at + 1, positions);
      }
      std::swap(now, next);
    }
    return matched;
  }

 private:
  static void start(ThreadList &list) {
    list.count = 0;
    memset(list.seen, 0, sizeof list.seen);
  }

  // Advances the thread past its instruction or byte. Returns whether that matches the character.
  bool step(Thread &thread, u8 c) const {
    const u8 *code = r_->code + thread.pc;
    bool taken;
    switch (code[0]) {
      case kLiteral:
        if (r_->data[code[1] + thread.done] != c) return false;
        if (++thread.done < code[2]) return true;
        taken = true;
        break;
      case kSet: taken = memchr(r_->data + code[1], c, code[2]); break;
      case kNotSet: taken = !memchr(r_->data + code[1], c, code[2]); break;
      case kSpace: taken = is_space(c); break;
      case kNotSpace: taken = !is_space(c); break;
      case kDigit: taken = c >= '0' && c <= '9'; break;
      default: taken = true;
    }
    thread = {u16(thread.pc + op_size(code[0])), 0};
    return taken;
  }

  // Adds a thread to the list, after following instructions that match no character. The recursion is limited by the
  // length of the program, because each position is visited only once.
  void add(ThreadList &list, Thread thread, int at, int *positions) {
    for (;;) {
      const u8 *code = r_->code + thread.pc;
      uint place = thread.done ? 256u + code[1] + thread.done : thread.pc;
      if (list.seen[place / 32] >> place % 32 & 1) return;
      list.seen[place / 32] |= 1u << place % 32;

      u16 following = u16(thread.pc + op_size(code[0]));
      switch (code[0]) {
        case kBegin:
          if (at != 0) return;
          break;
        case kEnd:
          if (at != length_) return;
          break;
        case kSave: {
          if (code[1] >= positions_) break;
          int previous = positions[code[1]];
          positions[code[1]] = at;
          add(list, {following, 0}, at, positions);
          positions[code[1]] = previous;
          return;
        }
        case kJump: following = u16(thread.pc + code[1]); break;
        case kTryNext:
          add(list, {following, 0}, at, positions);
          following = u16(thread.pc + code[1]);
          break;
        case kTryAhead: add(list, {u16(thread.pc + code[1]), 0}, at, positions); break;
        case kRepeat: add(list, {u16(thread.pc - code[1]), 0}, at, positions); break;
        case kRepeatLazy:
          add(list, {following, 0}, at, positions);
          following = u16(thread.pc - code[1]);
          break;
        default:
          list.threads[list.count] = thread;
          memcpy(list.positions + list.count * positions_, positions, size_t(positions_) * sizeof(int));
          ++list.count;
          return;
      }
      thread = {following, 0};
    }
  }

  const slre *r_;
  const u8 *text_;
  int length_, positions_;
};

// The largest possible number of threads at a time: one for each position that matches a character, and one for the end
// of the program.
int count_places(const slre *r) {
  int places = 0;
  for (int pc = 0; pc < r->code_size; pc += op_size(r->code[pc])) {
    u8 op = r->code[pc];
    places += op == kLiteral ? r->code[pc + 2] : op <= kDigit;
  }
  return places;
}

}  // namespace

int slre_compile(slre *expression, const char *text) {
  memset(expression, 0, sizeof *expression);
  return Compiler{expression, text}.run();
}

int slre_match(const slre *expression, const char *text, int length, cap *captures) {
  int groups = captures ? expression->num_caps + 1 : 0;
  int positions = groups * 2, places = count_places(expression);
  auto *threads = static_cast<Thread *>(__builtin_alloca(sizeof(Thread) * size_t(places) * 2));
  auto *saved = static_cast<int *>(__builtin_alloca(sizeof(int) * size_t(positions) * size_t(places * 2 + 2) + 1));
  int *current = saved + positions * places * 2, *result = current + positions;
  Matcher matcher{expression, text, length, positions};
  if (!matcher.run({threads, saved, 0, {}}, {threads + places, saved + positions * places, 0, {}}, current, result)) {
    return 0;
  }
  for (int i = 0; i < groups; ++i) {
    bool used = result[2 * i] >= 0 && result[2 * i + 1] >= 0;
    captures[i] = used ? cap{text + result[2 * i], result[2 * i + 1] - result[2 * i]} : cap{};
  }
  return 1;
}

}  // namespace tarn
