// Reading a line from the console: editing with control and cursor keys, history and completion. The screen is updated
// with backspaces, spaces and the characters themselves, so that any terminal will do.
#include <algorithm>
#include <cstring>

#include "arch/global_data.h"
#include "common/console/console.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "lib/error_codes.h"
#include "shell/cli.h"
#include "shell/command.h"

namespace tarn {

// Not zero-initialised data: SimpleReader may write to it before relocation, when a device tree may be in that memory.
[[gnu::section(".data")]] char console_buffer[CLI_BUFFER_SIZE] = {};

namespace {

constexpr int kInterrupted = -1;
constexpr int kTimedOut = -2;

constexpr char kDelete = 127;

void ring_bell() { putc('\a'); }
void repeat(char c, int count) {
  while (count-- > 0) putc(c);
}

// The most recent lines in a ring.
class History {
 public:
  void add(const char *line) {
    strcpy(lines_[next_], line);
    next_ = (next_ + 1) % kLines;
    count_ = std::min(count_ + 1, kLines);
  }
  int count() const { return count_; }
  // 1 is the newest line.
  const char *line(int age) const { return age ? lines_[(next_ + kLines - age) % kLines] : ""; }

 private:
  static constexpr int kLines = 20;
  char lines_[kLines][CLI_BUFFER_SIZE];
  int next_, count_;
};

constinit History history{};

class LineEditor {
 public:
  LineEditor(const char *prompt, char *buffer)
      : prompt_{prompt}, buffer_{buffer}, length_{int(strnlen(buffer, CLI_LINE_LENGTH))}, cursor_{length_} {
    buffer_[length_] = 0;
    puts(buffer_);
  }

  int run(int timeout) {
    cli_ch_state decoder;
    cli_ch_init(&decoder);
    for (;;) {
      int key = cli_ch_process(&decoder, 0);
      if (!key) {
        // An Escape stops the time, unless it begins a report.
        if (timeout && !decoder.esc_len && !wait_for_key(ulong(timeout) * 1000)) return kTimedOut;
        int typed = getchar();
        key = cli_ch_process(&decoder, typed);
        // Nobody types a break on the serial line, which arrives as 0, or a terminal's late report of its size, which
        // ends in R.
        if (key || (typed && typed != 'R' && !decoder.esc_len)) timeout = 0;
      }
      if (!key) continue;
      if (key == '\n') break;
      if (key == control_key('C')) {
        buffer_[0] = 0;
        return kInterrupted;
      }
      act(char(key));
    }
    putc('\n');
    if (length_ && buffer_[0] != '!') history.add(buffer_);
    return length_;
  }

 private:
  static bool wait_for_key(ulong milliseconds) {
    ulong start = get_timer(0);
    while (!tstc()) {
      if (get_timer(start) >= milliseconds) return false;
      schedule();
    }
    return true;
  }

  void act(char key) {
    switch (key) {
      case control_key('A'): return move_to(0);
      case control_key('B'): return move_to(std::max(cursor_ - 1, 0));
      case control_key('E'): return move_to(length_);
      case control_key('F'): return move_to(std::min(cursor_ + 1, length_));
      case control_key('D'): return remove(cursor_, std::min(cursor_ + 1, length_));
      case control_key('H'):
      case kDelete:
      case char(255): return remove(std::max(cursor_ - 1, 0), cursor_);
      case control_key('K'): return remove(cursor_, length_);
      case control_key('U'):
      case control_key('X'): return remove(0, length_);
      case control_key('O'): overwriting_ = !overwriting_; return;
      case control_key('P'): return recall(age_ + 1);
      case control_key('N'): return recall(age_ - 1);
      case '\t': return complete();
      default: return insert(key);
    }
  }

  void move_to(int position) {
    repeat('\b', cursor_ - position);
    while (cursor_ < position) putc(buffer_[cursor_++]);
    cursor_ = position;
  }

  void insert(char c) {
    if (overwriting_ && cursor_ < length_) {
      putc(buffer_[cursor_++] = c);
      return;
    }
    if (length_ >= CLI_LINE_LENGTH) return ring_bell();
    memmove(buffer_ + cursor_ + 1, buffer_ + cursor_, size_t(length_ - cursor_ + 1));
    buffer_[cursor_] = c;
    ++length_;
    puts(buffer_ + cursor_);
    ++cursor_;
    repeat('\b', length_ - cursor_);
  }

  void remove(int from, int to) {
    if (from == to) return;
    move_to(from);
    memmove(buffer_ + from, buffer_ + to, size_t(length_ - to + 1));
    length_ -= to - from;
    puts(buffer_ + from);
    repeat(' ', to - from);
    repeat('\b', length_ - from + to - from);
  }

  void recall(int age) {
    if (age < 0 || age > history.count()) return ring_bell();
    age_ = age;
    remove(0, length_);
    strcpy(buffer_, history.line(age));
    length_ = cursor_ = int(strlen(buffer_));
    puts(buffer_);
  }

  void complete() {
    if (cursor_ < length_) return ring_bell();
    int length = length_, column = length_;
    if (cmd_auto_complete(prompt_, buffer_, &length, &column)) length_ = cursor_ = length;
  }

  const char *prompt_;
  char *buffer_;
  int length_, cursor_;
  int age_ = 0;  // of the history line that is shown
  bool overwriting_ = false;
};

// The reader for the time before relocation: no cursor keys and no history.
class SimpleReader {
 public:
  SimpleReader(const char *prompt, char *buffer)
      : prompt_{prompt}, buffer_{buffer}, first_column_{prompt ? int(strlen(prompt)) : 0}, column_{first_column_} {
    buffer_[0] = 0;
  }

  int run() {
    for (;;) {
      schedule();
      int c = getchar();
      switch (c) {
        case '\r':
        case '\n': puts("\r\n"); return length_;
        case 0: break;
        case control_key('C'): buffer_[0] = 0; return kInterrupted;
        case control_key('U'):
          erase_columns();
          length_ = 0;
          buffer_[0] = 0;
          break;
        case control_key('W'):
          remove_last();
          while (length_ && buffer_[length_ - 1] != ' ') remove_last();
          break;
        case control_key('H'):
        case kDelete: remove_last(); break;
        default: add(char(c));
      }
    }
  }

 private:
  static constexpr int kLongestLine = CLI_LINE_LENGTH - 3;

  void add(char c) {
    if (length_ >= kLongestLine) return ring_bell();
    if (c == '\t' && cmd_auto_complete(prompt_, buffer_, &length_, &column_)) return;
    buffer_[length_++] = c;
    buffer_[length_] = 0;
    show(c);
  }

  void show(char c) {
    int width = c == '\t' ? 8 - column_ % 8 : 1;
    if (c == '\t') repeat(' ', width);
    else putc(c);
    column_ += width;
  }

  void erase_columns() {
    for (; column_ > first_column_; --column_) puts("\b \b");
  }

  void remove_last() {
    if (!length_) return;
    char removed = buffer_[--length_];
    buffer_[length_] = 0;
    if (removed == '\t') {
      erase_columns();
      for (int i = 0; i < length_; ++i) show(buffer_[i]);
    } else {
      puts("\b \b");
      --column_;
    }
  }

  const char *prompt_;
  char *buffer_;
  int first_column_, column_;
  int length_ = 0;
};

}  // namespace

int cli_readline(const char *prompt) {
  console_buffer[0] = 0;
  return cli_readline_into_buffer(prompt, console_buffer, 0);
}

int cli_readline_into_buffer(const char *prompt, char *buffer, int timeout) {
  if (prompt) puts(prompt);
  if (!(gd->flags & GD_FLG_RELOC)) return SimpleReader{prompt, buffer}.run();
  return LineEditor{prompt, buffer}.run(timeout);
}

}  // namespace tarn
