// The shell: runs parsed commands and reads the console line by line.
#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/heap/heap.h"
#include "common/text/format.h"
#include "env/env.h"
#include "lib/text/text.h"
#include "shell/cli.h"
#include "shell/command.h"
#include "shell_parser.h"
#include "shell_variables.h"

namespace tarn {
namespace {

// What Enter on an empty line runs again: the last command with all its lines.
char repeat_text[CLI_BUFFER_SIZE];
char continuation_line[CLI_BUFFER_SIZE];
int may_repeat;
bool repeating;

// Set by "exit" until the script that ran it has ended.
bool exit_requested;
int exit_code;

// Scripts run scripts. One that runs itself would use up the memory, so it is ended together with all its callers.
constexpr int kDeepestScript = 64;
int script_depth;
bool scripts_abandoned;

// The length of a variable name at the start of the text, 0 when there is none.
size_t name_length(const char *text) {
  size_t length = 0;
  if (is_letter(*text)) {
    while (is_name_character(text[length])) ++length;
  }
  return length;
}

bool is_assignment(const char *word) {
  size_t length = name_length(word);
  return length && word[length] == '=';
}

void report_syntax_error() {
  puts("syntax error\n");
  may_repeat = 0;
  last_return_code = 1;
}

// --- Expansion ---

const char *variable_value(const char *name) {
  const char *value = *name ? env_get(name) : nullptr;
  return value ? value : get_local_var(name);
}

// Appends text so that it becomes one literal piece of a word when the expanded line is parsed.
void append_literal(Text &out, std::string_view text) {
  out.append(kLiteralMarker);
  for (char c : text) {
    if (c == kLiteralMarker) {
      const char escaped[] = {kLiteralMarker, '\\', kLiteralMarker, kLiteralMarker};
      out.append({escaped, sizeof escaped});
    } else {
      out.append(c);
    }
  }
  out.append(kLiteralMarker);
}

// `reference` is NAME, NAME:-WORD, NAME:=WORD or NAME:+WORD. The last one yields WORD if the variable has no value:
// existing scripts rely on that.
void append_reference(Text &out, std::string_view reference, bool literal) {
  size_t colon = reference.find(':');
  Text name;
  name.append(reference.substr(0, colon));
  const char *value = variable_value(name.c_str());
  std::string_view result = value ? value : "";
  if (colon != reference.npos && colon + 1 < reference.size()) {
    char kind = reference[colon + 1];
    std::string_view word = reference.substr(colon + 2);
    if (kind == '-' || kind == '=') {
      if (result.empty()) {
        result = word;
        if (kind == '=') {
          name.append('=');
          name.append(word);
          (void)set_local_var(name.c_str(), 0);  // reports a read-only variable itself
        }
      }
    } else if (kind == '+') {
      result = result.empty() ? word : "";
    }
  }
  if (literal && !result.empty()) append_literal(out, result);
  else out.append(result);
}

void expand(Text &out, const char *word, bool literal) {
  size_t start = out.size();
  bool replaced = false;
  for (;;) {
    const char *reference = strchr(word, kReferenceMarker);
    const char *end = reference ? strchr(reference + 1, kReferenceMarker) : nullptr;
    if (!end) break;
    out.append({word, size_t(reference - word)});
    append_reference(out, {reference + 1, size_t(end - reference - 1)}, literal);
    replaced = true;
    word = end + 1;
  }
  out.append(word);
  for (size_t i = start; replaced && i < out.size(); ++i) {
    if (out[i] == '\n') out[i] = ' ';
  }
}

// --- Running ---

int run_input(ShellInput &input, int flags);
int run_list(const Command *command, int status);

// Every run gets its own copy of the words, because commands may write into their arguments.
class Arguments {
 public:
  explicit Arguments(const Word *words) {
    size_t size = sizeof(char *);
    for (const Word *word = words; word; word = word->next, ++count_) {
      size += sizeof(char *) + strlen(word->text) + 1;
    }
    vector_ = static_cast<char **>(shell_allocate(size));
    char *text = reinterpret_cast<char *>(vector_ + count_ + 1);
    for (int i = 0; i < count_; ++i, words = words->next) {
      size_t length = strlen(words->text) + 1;
      vector_[i] = static_cast<char *>(memcpy(text, words->text, length));
      text += length;
    }
    vector_[count_] = nullptr;
  }
  Arguments(const Arguments &) = delete;
  ~Arguments() { free(vector_); }
  int count() const { return count_; }
  char *const *vector() const { return vector_; }

 private:
  int count_ = 0;
  char **vector_;
};

// Runs a command whose words refer to variables. Their values can't add commands. Unless "HUSH_NO_EVAL" is set, values
// outside quotes are split into words, and quotes in them are interpreted.
int run_expanded(const Word *words) {
  const char *no_eval = get_local_var("HUSH_NO_EVAL");
  bool literal = no_eval && *no_eval != '0';
  Text line;
  for (const Word *word = words; word; word = word->next) {
    if (word != words) line.append(' ');
    if (word->quoted) {
      Text value;
      expand(value, word->text, false);
      append_literal(line, value.view());
    } else {
      expand(line, word->text, literal);
    }
  }
  line.append('\n');
  ShellInput input{.next = line.c_str()};
  run_input(input, PARSEF_ONE_LIST | PARSEF_REPARSING);
  return int(last_return_code);
}

int run_simple(const Command &command) {
  int status = 0;
  const Word *word = command.words;
  for (; word && is_assignment(word->text); word = word->next) {
    Text assignment;
    expand(assignment, word->text, false);
    if (set_local_var(assignment.c_str(), 0) < 0) status = 1;
  }
  if (!word) return status;
  if (command.references) return run_expanded(word);
  if (strchr(word->text, ';')) {
    printf("Unknown command '%s' - try 'help' or use 'run' command\n", word->text);
    return -1;
  }
  Arguments arguments{word};
  return cmd_process(repeating ? CMDF_REPEAT : 0, arguments.count(), arguments.vector(), &may_repeat, nullptr);
}

bool interrupted() {
  ctrlc();
  return had_ctrlc();
}

int run_if(const Clause *clause) {
  int status = 0;
  while (clause) {
    status = run_list(clause->commands, status);
    if (exit_requested || clause->keyword == Keyword::else_) break;
    clause = clause->next;  // "then"
    if (status == 0) return run_list(clause->commands, status);
    clause = clause->next;
  }
  return status;
}

int run_while(const Clause *condition) {
  // A loop without condition would never end.
  const Command *command = condition->commands;
  while (command && !command->words && !command->block) command = command->next;
  if (!command) return 0;

  for (;;) {
    if (interrupted()) return 1;
    int status = run_list(condition->commands, 0);
    if (exit_requested || (status == 0) != (condition->keyword == Keyword::while_)) return status;
    status = run_list(condition->next->commands, status);
    if (exit_requested) return status;
  }
}

bool only_first_has_words(const Command *command) {
  while (command && command->next) {
    command = command->next;
    if (command->words) return false;
  }
  return true;
}

int run_for(const Clause *clause) {
  const Command *variable = clause->commands;
  const Command *values = clause->next->commands;
  if (!variable || !variable->words || !only_first_has_words(variable) || !only_first_has_words(values)) {
    report_syntax_error();
    return 1;
  }

  Text list;
  for (const Word *word = values ? values->words : nullptr; word; word = word->next) {
    expand(list, word->text, false);
    list.append(' ');
  }
  int status = 0;
  std::string_view rest = list.view();
  for (;;) {
    rest.remove_prefix(std::min(rest.find_first_not_of(kWordSeparators), rest.size()));
    if (rest.empty()) return status;
    if (interrupted()) return 1;
    size_t length = std::min(rest.find_first_of(kWordSeparators), rest.size());
    Text assignment;
    assignment.append(variable->words->text);
    assignment.append('=');
    assignment.append(rest.substr(0, length));
    rest.remove_prefix(length);
    (void)set_local_var(assignment.c_str(), 0);  // reports a read-only variable itself
    status = run_list(clause->next->next->commands, 0);
    if (exit_requested) return status;
  }
}

int run_block(const Block &block) {
  const Clause *clause = block.clauses;
  if (clause->keyword == Keyword::if_) return run_if(clause);
  return clause->keyword == Keyword::for_ ? run_for(clause) : run_while(clause);
}

// Returns the status of the last command that ran, or `status` if none did. Skipping a command skips everything up to
// the next ";" or newline: "false && a || b" runs neither, and existing scripts rely on that.
int run_list(const Command *command, int status) {
  bool skipping = false;
  for (; command; command = command->next) {
    if (skipping) {
      skipping = command->join != Join::sequence;
      continue;
    }
    if (!command->words && !command->block) continue;
    status = command->block ? run_block(*command->block) : run_simple(*command);
    if (exit_requested) break;
    last_return_code = uint(status);
    skipping = command->join == (status == 0 ? Join::when_false : Join::when_true);
  }
  return status;
}

int run_input(ShellInput &input, int flags) {
  bool console = input.refill;
  int status = 0;
  do {
    Pool pool;
    input.first_line = true;
    const char *separators = env_get("IFS");
    ShellParser parser{input, flags, separators ? separators : kWordSeparators, pool};
    ShellParser::Result result = parser.parse();
    if (result == ShellParser::Result::syntax_error || result == ShellParser::Result::interrupted) {
      if (result == ShellParser::Result::interrupted) puts("<INTERRUPT>\n");
      else report_syntax_error();
      input.next = nullptr;
      input.interrupted = false;
      status = 1;
      continue;
    }
    status = run_list(parser.commands(), status);
    if (exit_requested) {
      if (!console) break;
      exit_requested = false;
      last_return_code = uint(exit_code);
      puts("exit not allowed from main input shell.\n");
    } else if (status == -1) {
      may_repeat = 0;
    }
  } while (console || (!(flags & PARSEF_ONE_LIST) && input.peek() != ShellInput::kEnd));
  return status ? 1 : 0;
}

// --- The console ---

// The shell parses copies, because commands may read other lines into the console buffer while a list runs.
const char *read_console_line(ShellInput &input) {
  int length = cli_readline(input.first_line ? CLI_PROMPT : "> ");
  if (length < 0 || had_ctrlc()) may_repeat = 0;
  clear_ctrlc();
  repeating = false;
  if (length < 0) {
    repeat_text[0] = 0;
    input.interrupted = true;
    return nullptr;
  }
  console_buffer[length] = '\n';
  console_buffer[length + 1] = 0;
  if (input.first_line) {
    input.first_line = false;
    if (length) {
      strlcpy(repeat_text, console_buffer, sizeof repeat_text);
      may_repeat = 1;
    } else if (may_repeat) {
      repeating = true;
    } else {
      return strcpy(continuation_line, "\n");
    }
    return repeat_text;
  }
  if (strlen(repeat_text) + length + 1 >= CLI_LINE_LENGTH) {
    repeat_text[0] = 0;
    may_repeat = 0;
  } else if (length) {
    strlcat(repeat_text, console_buffer, sizeof repeat_text);
  }
  return strcpy(continuation_line, console_buffer);
}

}  // namespace

uint last_return_code;

int q_tarn_hush_start() {
  start_local_variables();
  return 0;
}

int parse_string_outer(const char *text, int flag) {
  if (!text) return 1;
  if (!*text) return 0;
  if (script_depth == kDeepestScript) {
    puts("Scripts are nested too deep, giving up\n");
    scripts_abandoned = true;
    shell_request_exit(1);
  }
  if (scripts_abandoned) return 1;
  // Always a copy: the script may change the variable that holds it.
  Text script;
  script.append(text);
  if (script[script.size() - 1] != '\n') script.append('\n');
  ShellInput input{.next = script.c_str()};
  script_depth++;
  int status = run_input(input, flag);
  script_depth--;
  if (!exit_requested) return status;
  if (scripts_abandoned && script_depth) return 1;
  exit_requested = scripts_abandoned = false;
  last_return_code = uint(exit_code);
  return exit_code;
}

int parse_file_outer() {
  ShellInput input{.refill = read_console_line};
  return run_input(input, PARSEF_SEMICOLON);
}

void shell_request_exit(int code) {
  exit_requested = true;
  exit_code = code;
}

}  // namespace tarn
