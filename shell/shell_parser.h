// From command text to a tree of commands. The parser reads one list at a time: at the prompt a line, or as many lines
// as it takes to close its blocks and quotes.
#pragma once

#include "lib/text/text.h"
#include "shell_memory.h"

namespace tarn {

// Variable references are stored in a word as marker, name, marker.
constexpr char kReferenceMarker = 3;
// Text between two of these is one literal piece of a word; only the shell itself writes them.
constexpr char kLiteralMarker = 4;

// Whether a variable's name may contain this after its first letter.
constexpr bool is_name_character(char c) { return is_letter(c) || is_digit(c) || c == '_'; }

// Where the characters come from: a string, or lines that `refill` gets from the console.
struct ShellInput {
  const char *next;
  const char *(*refill)(ShellInput &input);  // returns null when interrupted
  bool first_line;
  bool interrupted;

  static constexpr int kEnd = -1;
  int peek();
  int get();
};

enum class Keyword : u8 { none, if_, then, elif, else_, fi, for_, while_, until, do_, done, in };
enum class Join : u8 { sequence, when_true, when_false };  // ";" or newline, "&&", "||"

struct Block;

struct Word {
  char *text;
  bool quoted;
  Word *next;
};

struct Command {
  Word *words;  // null for a block and for an empty command
  Block *block;
  int references;  // to variables, in all words
  Join join;       // to the next command
  Command *next;
};

struct Clause {
  Keyword keyword;
  Command *commands;
  Clause *next;
};

// The clauses of an if, for, while or until; a plain list is one clause without keyword.
struct Block {
  Clause *clauses;
};

class ShellParser {
 public:
  enum class Result { complete, end_of_input, syntax_error, interrupted };

  // `flags` are PARSEF_ bits, `separators` the field separators. The tree lives in the pool.
  ShellParser(ShellInput &input, int flags, const char *separators, Pool &pool);

  Result parse();
  const Command *commands() const { return top_.block->clauses->commands; }

 private:
  // An open block, innermost first.
  struct Level {
    Level *outer;
    Block *block;
    Clause *clause;
    Command *command;        // being built, not yet in the clause
    Command **next_command;  // where it will be linked
    u16 allowed;             // keywords that may follow
  };
  struct Reserved {
    const char *text;
    Keyword keyword;
    u16 followers;
    enum { opens, continues, closes } role;
  };

  bool take(int c);
  bool take_unquoted(int c);
  bool read_escape();
  bool is_apostrophe() const;
  bool read_literal(int end);
  bool read_reference();
  void skip_comment();
  void add(int c);

  bool finish_word();
  void finish_command(Join join);
  bool take_keyword(const Reserved &reserved);
  void open_clause(Keyword keyword);
  char *finished_text();

  ShellInput &input_;
  Pool &pool_;
  Level top_{};
  Level *level_ = &top_;
  int depth_ = 0;
  Text word_;
  bool word_quoted_ = false;  // contained quotes: exists even when empty
  bool in_quotes_ = false;    // inside double quotes
  // A double-quoted part of the word contained an unpaired single quote. Then all single quotes in later double-quoted
  // parts of the word are ordinary characters, too, as in "a '"$b"'; c 'd'".
  bool has_apostrophe_ = false;
  bool operators_;  // ; & | $ are special
  bool keywords_;
  bool newline_continues_;
  bool separators_[256]{};

  static const Reserved kReserved[];
};

}  // namespace tarn
