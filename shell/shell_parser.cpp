/*
 * Turns characters into a tree of blocks, clauses and commands. parse() hands each character to
 * take(), which collects text in `word_` until a separator or operator ends the word.
 * finish_word() then adds it to the command being built or, if it is a keyword in first place,
 * lets take_keyword() open, continue or close a block. finish_command() links the command into its
 * clause and starts an empty one. Open blocks form a chain of levels, and parse() returns after a
 * newline once that chain is back at `top_` and no quotes are open.
 */
#include "shell_parser.h"

#include <concepts>
#include <cstring>

#include "shell/cli.h"

namespace tarn {
namespace {

// A limit, because running nested blocks uses stack for each level.
constexpr int kDeepestNesting = 100;

// Gives a set of keywords as one bit each: then, with the value 2, becomes 4. The highest keyword
// is 11, so the set fits into 16 bits.
constexpr u16 bits(std::same_as<Keyword> auto... keywords) { return (0 | ... | (1 << int(keywords))); }

}  // namespace

// The third column lists which keywords may come next in the same block. For "fi" and "done" it
// isn't read, because the block's level is gone by then.
constinit const ShellParser::Reserved ShellParser::kReserved[] = {
    {"if", Keyword::if_, bits(Keyword::then), Reserved::opens},
    {"then", Keyword::then, bits(Keyword::elif, Keyword::else_, Keyword::fi), Reserved::continues},
    {"elif", Keyword::elif, bits(Keyword::then), Reserved::continues},
    {"else", Keyword::else_, bits(Keyword::fi), Reserved::continues},
    {"fi", Keyword::fi, 0, Reserved::closes},
    {"for", Keyword::for_, bits(Keyword::in), Reserved::opens},
    {"while", Keyword::while_, bits(Keyword::do_), Reserved::opens},
    {"until", Keyword::until, bits(Keyword::do_), Reserved::opens},
    {"in", Keyword::in, bits(Keyword::do_), Reserved::continues},
    {"do", Keyword::do_, bits(Keyword::done), Reserved::continues},
    {"done", Keyword::done, 0, Reserved::closes},
};

int ShellInput::peek() {
  // Refills when a character is asked for, not when the last one is taken, so the console isn't
  // read before the parser needs more. After an interruption the end is final.
  if ((!next || !*next) && refill && !interrupted) next = refill(*this);
  return next && *next ? u8(*next) : kEnd;
}

int ShellInput::get() {
  int c = peek();
  if (c != kEnd) ++next;
  return c;
}

// With PARSEF_REPARSING, ; & | and $ are ordinary characters even if PARSEF_SEMICOLON is set, but
// keywords are still recognised.
ShellParser::ShellParser(ShellInput &input, int flags, const char *separators, Pool &pool)
    : input_{input},
      pool_{pool},
      operators_{(flags & PARSEF_SEMICOLON) && !(flags & PARSEF_REPARSING)},
      keywords_{(flags & PARSEF_SEMICOLON) != 0},
      newline_continues_{(flags & PARSEF_NEWLINE_CONTINUES) != 0} {
  for (; *separators; ++separators) separators_[u8(*separators)] = true;
  top_.block = pool_.make<Block>();
  open_clause(Keyword::none);
}

ShellParser::Result ShellParser::parse() {
  for (;;) {
    int c = input_.get();
    if (c == ShellInput::kEnd) break;
    if (!take(c)) return input_.interrupted ? Result::interrupted : Result::syntax_error;
    // take() has already ended the word and the command. An escaped newline doesn't get here as
    // '\n', because `c` is then the backslash, so the list goes on.
    if (c == '\n' && !in_quotes_ && !newline_continues_ && level_ == &top_) return Result::complete;
  }
  if (input_.interrupted) return Result::interrupted;
  // The word must be finished before the level is checked: it may be the "fi" that closes the last
  // open block.
  if (!finish_word() || level_ != &top_) return Result::syntax_error;
  finish_command(Join::sequence);
  return Result::end_of_input;
}

bool ShellParser::take(int c) {
  switch (c) {
    case '\\': return read_escape();
    case kLiteralMarker: return read_literal(c);
    case '"':
      in_quotes_ = !in_quotes_;
      word_quoted_ = true;
      return true;
    case '\'':
      // A paired single quote starts a literal piece even within double quotes: "a 'b'" gives the
      // text a b. The |= keeps a decision for "apostrophe" until the word ends.
      if (in_quotes_ && !(has_apostrophe_ |= is_apostrophe())) return read_literal(c);
      break;
    case '$':
      if (operators_) return read_reference();
      break;
  }
  if (!in_quotes_) return take_unquoted(c);
  add(c);
  return true;
}

bool ShellParser::take_unquoted(int c) {
  // Comes before the separators, so that a newline ends the command even if it is one of them.
  if (c == '\n') {
    if (!finish_word()) return false;
    finish_command(Join::sequence);
    return true;
  }
  if (separators_[c]) return finish_word();
  if (c == '\'') return read_literal(c);
  // A # within a word, as in a#b, or after an empty pair of quotes is an ordinary character.
  if (c == '#' && word_.empty() && !word_quoted_) {
    skip_comment();
    return true;
  }
  if (operators_ && c == ';') {
    if (!finish_word()) return false;
    finish_command(Join::sequence);
    return true;
  }
  if (operators_ && (c == '&' || c == '|')) {
    // A single & or | is a syntax error, also at the end of the input.
    if (!finish_word() || input_.peek() != c) return false;
    input_.get();
    finish_command(c == '&' ? Join::when_true : Join::when_false);
    return true;
  }
  add(c);
  return true;
}

// Whether a single quote within double quotes is an ordinary character, because no second one follows before the
// closing double quote. An escaped double quote (\") isn't the closing one.
bool ShellParser::is_apostrophe() const {
  // A backslash doesn't hide a single quote here, because read_literal(), which would read the
  // piece, ends at that quote too.
  const char *c = input_.next;
  while (*c && *c != '"' && *c != '\'') c += c[0] == '\\' && c[1] && c[1] != '\'' ? 2 : 1;
  return *c != '\'';
}

// In `word_`, a backslash marks the next character as literal, and finished_text() removes it. So a backslash within
// double quotes is stored twice to be kept. For * ? and [ the mark has no effect: the shell has no file name patterns.
void ShellParser::add(int c) {
  if (in_quotes_ && strchr("*?[\\", c)) word_.append('\\');
  word_.append(char(c));
}

bool ShellParser::read_escape() {
  int c = input_.get();
  if (c == ShellInput::kEnd) return false;
  if (c == '\r' && input_.peek() == '\n') c = input_.get();
  if (c == '\n') return true;  // the command goes on in the next line
  // Unquoted, \; is stored as it is and becomes ; in the end. Within double quotes add() doubles
  // the backslash, so \; stays \;.
  add('\\');
  add(c);
  return true;
}

bool ShellParser::read_literal(int end) {
  // Makes '' a word of its own although it adds no characters.
  word_quoted_ = true;
  for (;;) {
    int c = input_.get();
    if (c == ShellInput::kEnd) return false;
    if (c == end) return true;
    word_.append(char(c));
  }
}

bool ShellParser::read_reference() {
  int c = input_.peek();
  // A $ before anything else, such as a digit or a space, stands for itself.
  if (!is_letter(char(c)) && c != '?' && c != '{') {
    add('$');
    return true;
  }
  word_.append(kReferenceMarker);
  if (c == '{') {
    input_.get();
    while ((c = input_.get()) != '}') {
      if (c == ShellInput::kEnd) return false;
      word_.append(char(c));
    }
  } else if (c == '?') {
    input_.get();
    // The name includes the $, because get_local_var() compares with "$?".
    word_.append("$?");
  } else {
    for (; is_name_character(char(c)); c = input_.peek()) word_.append(char(input_.get()));
  }
  word_.append(kReferenceMarker);
  // The word isn't finished yet, so this is still the command that it will belong to.
  ++level_->command->references;
  return true;
}

void ShellParser::skip_comment() {
  for (int c = input_.peek(); c != '\n' && c != ShellInput::kEnd; c = input_.peek()) input_.get();
}

char *ShellParser::finished_text() {
  // Removing backslashes can only shorten the text, so the stored size is enough.
  auto *text = static_cast<char *>(pool_.allocate(word_.size() + 1));
  char *end = text;
  for (size_t i = 0; i < word_.size(); ++i) {
    if (word_[i] == '\\' && ++i == word_.size()) break;
    *end++ = word_[i];
  }
  *end = 0;
  return text;
}

bool ShellParser::finish_word() {
  if (word_.empty() && !word_quoted_) return true;
  Command &command = *level_->command;
  if (command.block) return false;  // a word after "fi" or "done"
  // Keywords count as such only in first place: in "echo if" the second word is plain text.
  if (!command.words && keywords_) {
    for (const Reserved &reserved : kReserved) {
      if (word_.view() != reserved.text) continue;
      word_.clear();
      word_quoted_ = false;
      return take_keyword(reserved);
    }
  }
  Word **last = &command.words;
  while (*last) last = &(*last)->next;
  *last = pool_.make<Word>();
  (*last)->text = finished_text();
  (*last)->quoted = word_quoted_;
  word_.clear();
  word_quoted_ = has_apostrophe_ = false;
  // The loop variable is a command of its own, so that "in" is recognised as a keyword.
  if (level_->clause->keyword == Keyword::for_) finish_command(Join::sequence);
  return true;
}

void ShellParser::finish_command(Join join) {
  level_->command->join = join;
  *level_->next_command = level_->command;
  // The next command will be linked behind this one. An empty command is linked as well, for
  // example for a blank line.
  level_->next_command = &level_->command->next;
  level_->command = pool_.make<Command>();
}

void ShellParser::open_clause(Keyword keyword) {
  Clause **last = &level_->block->clauses;
  while (*last) last = &(*last)->next;
  *last = level_->clause = pool_.make<Clause>();
  level_->clause->keyword = keyword;
  // Drops the command begun before the keyword. It is empty, because a keyword is recognised only
  // before the first word.
  level_->command = pool_.make<Command>();
  level_->next_command = &level_->clause->commands;
}

bool ShellParser::take_keyword(const Reserved &reserved) {
  if (reserved.role == Reserved::opens) {
    Keyword current = level_->clause->keyword;
    // The words after "for" and "in" are names and values, so no block can start there. The 100th
    // nested block is accepted, the 101st isn't.
    if (current == Keyword::for_ || current == Keyword::in || ++depth_ > kDeepestNesting) return false;
    auto *inner = pool_.make<Level>();
    inner->outer = level_;
    inner->block = pool_.make<Block>();
    level_ = inner;
  } else if (!(level_->allowed & bits(reserved.keyword))) {
    // `top_` allows no keyword, so a "then" or "fi" without an "if" fails here.
    return false;
  }
  if (reserved.role == Reserved::closes) {
    Block *block = level_->block;
    level_ = level_->outer;
    // The whole block becomes the content of the outer command, which is still being built, so "fi
    // && x" can join it like any other command.
    level_->command->block = block;
    --depth_;
    return true;
  }
  level_->allowed = reserved.followers;
  open_clause(reserved.keyword);
  return true;
}

}  // namespace tarn
