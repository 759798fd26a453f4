// Reading the text of a boot menu.
#include <cctype>
#include <cstring>
#include <string_view>

#include "common/heap/heap.h"
#include "common/text/format.h"
#include "lib/error_codes.h"
#include "lib/text/byte_order_mark.h"
#include "lib/text/text.h"
#include "pxe_menu.h"

namespace tarn {
namespace {

// Turns the text of a boot menu in memory into a pxe_menu with its list of labels. The Lexer walks
// over the text, and the Parser asks it for a command word and then for the value that suits the
// command. A label's commands are read in an inner loop until one belongs to the menu; the
// position then goes back, so that the outer loop reads that command again. An included file gets
// its own Parser, which fills the same menu. Texts are copied to the heap, and PxeMenu frees them,
// even after a parse that failed halfway.
constexpr int kDeepestInclude = 16;

enum token_type : int {
  T_EOL,
  T_STRING,
  T_EOF,
  T_MENU,
  T_TITLE,
  T_TIMEOUT,
  T_LABEL,
  T_KERNEL,
  T_APPEND,
  T_INITRD,
  T_LOCALBOOT,
  T_DEFAULT,
  T_PROMPT,
  T_INCLUDE,
  T_FDT,
  T_FDTDIR,
  T_FDTOVERLAYS,
  T_ONTIMEOUT,
  T_IPAPPEND,
  T_BACKGROUND,
  T_KASLRSEED,
  T_TEXT,
  T_ENDTEXT,
};

struct Keyword {
  const char *text;
  token_type type;
};
constexpr Keyword keywords[] = {
    {"menu", T_MENU},
    {"title", T_TITLE},
    {"timeout", T_TIMEOUT},
    {"default", T_DEFAULT},
    {"prompt", T_PROMPT},
    {"label", T_LABEL},
    {"kernel", T_KERNEL},
    {"linux", T_KERNEL},
    {"localboot", T_LOCALBOOT},
    {"append", T_APPEND},
    {"initrd", T_INITRD},
    {"include", T_INCLUDE},
    {"devicetree", T_FDT},
    {"fdt", T_FDT},
    {"devicetreedir", T_FDTDIR},
    {"fdtdir", T_FDTDIR},
    {"fdtoverlays", T_FDTOVERLAYS},
    {"devicetree-overlay", T_FDTOVERLAYS},
    {"ontimeout", T_ONTIMEOUT},
    {"ipappend", T_IPAPPEND},
    {"background", T_BACKGROUND},
    {"kaslrseed", T_KASLRSEED},
    {"text", T_TEXT},
    {"endtext", T_ENDTEXT},
};

// The menu needs its own copies because a second include in the same file is loaded over the first
// one. Null when memory ran out.
char *copy(std::string_view text) { return strndup(text.data(), text.size()); }

class Lexer {
 public:
  // A byte order mark would otherwise become part of the first word and hide the first command.
  explicit Lexer(const char *text) : next_{without_byte_order_mark(text).data()} {}

  const char *position() const { return next_; }
  void go_back_to(const char *position) { next_ = position; }
  // Stops at the newline, not after it, so a second call changes nothing and the next word()
  // returns T_EOL.
  void skip_line() { next_ += strcspn(next_, "\n"); }

  // A keyword, or T_STRING for any other word.
  token_type word(std::string_view *text = nullptr) {
    if (token_type end; at_line_end(end)) return end;
    const char *start = next_;
    while (*next_ && !isspace(u8(*next_))) next_++;
    std::string_view found{start, size_t(next_ - start)};
    if (text) *text = found;
    // The lengths must match too, so "fdt" is not found in "fdtdir" and the order of the table
    // doesn't matter. Case is ignored.
    for (const Keyword &keyword : keywords) {
      if (strlen(keyword.text) == found.size() && !strncasecmp(keyword.text, start, found.size())) return keyword.type;
    }
    return T_STRING;
  }

  // The rest of the line without trailing white space: with the carriage return that some editors add, no file would be
  // found. False if nothing is left.
  bool rest_of_line(std::string_view &text) {
    if (token_type end; at_line_end(end)) return false;
    const char *start = next_;
    skip_line();
    // Not empty, and its first character is no white space, which is what ends the loop below. A
    // "#" inside the value is kept, as in "/Image.itb#conf-1".
    text = {start, size_t(next_ - start)};
    while (isspace(u8(text.back()))) text.remove_suffix(1);
    return true;
  }

 private:
  // Skips blanks and a comment. At the end of a line it also consumes the newline, but it stays on
  // the final null byte, so T_EOF can be read repeatedly.
  bool at_line_end(token_type &type) {
    while (*next_ != '\n' && isspace(u8(*next_))) next_++;
    if (*next_ == '#') skip_line();
    if (*next_ && *next_ != '\n') return false;
    type = *next_ ? T_EOL : T_EOF;
    if (*next_) next_++;
    return true;
  }

  const char *next_;
};

class Parser {
 public:
  Parser(pxe_context *ctx, pxe_menu *menu, ulong address, int level)
      : ctx_{ctx}, menu_{menu}, address_{address}, level_{level}, in_{reinterpret_cast<const char *>(address)} {}

  int run() {
    // The first file has level 1, so level 16 is still parsed and level 17 fails. This ends the
    // recursion of a file that includes itself.
    if (level_ > kDeepestInclude) {
      printf("Maximum nesting (%d) exceeded\n", kDeepestInclude);
      return -EMLINK;
    }
    for (;;) {
      const char *start = in_.position();
      int error = 0;
      switch (in_.word()) {
        case T_EOL: break;
        case T_EOF: return 0;
        case T_MENU:
          // Even a malformed menu command turns the prompt on; a later "prompt 0" turns it off
          // again.
          menu_->prompt = 1;
          error = menu_command();
          break;
        case T_TIMEOUT: error = number(&menu_->timeout); break;
        case T_LABEL: error = label(); break;
        case T_DEFAULT:
        // The last of these commands counts, and it also replaces a default that a label has set.
        case T_ONTIMEOUT: error = text(&menu_->default_label); break;
        case T_INCLUDE: error = include(); break;
        case T_PROMPT: error = number(&menu_->prompt); break;
        default: complain("Ignoring unknown command", start); in_.skip_line();
      }
      if (error && error != kLeftOut) return error;
    }
  }

 private:
  // Prints a message and the line from `start` on.
  void complain(const char *message, const char *start) const {
    printf("%s: %.*s\n", message, int(strcspn(start, "\n")), start);
  }

  // A command without its value is skipped, so that the rest of the menu still works.
  static constexpr int kLeftOut = -ENODATA;
  int without_value(const char *message, const char *start) {
    complain(message, start);
    // word() or rest_of_line() may have consumed the newline already. Without going back, a caller
    // that skips the rest of the line would lose the next command.
    in_.go_back_to(start);
    in_.skip_line();
    return kLeftOut;
  }

  int text(char **field) {
    const char *start = in_.position();
    std::string_view value;
    if (!in_.rest_of_line(value)) return without_value("Expected string literal", start);
    // Freed only once there is a new value, so a repeated command without one keeps the old text.
    free(*field);
    *field = copy(value);
    return *field ? 0 : -ENOMEM;
  }

  // If the command is repeated, the first one counts.
  int text_once(char **field) {
    if (!*field) return text(field);
    in_.skip_line();
    return 0;
  }

  int number(int *field) {
    const char *start = in_.position();
    std::string_view value;
    // A keyword is refused as well. The word isn't null-terminated, but the conversion stops at
    // the first character that is no digit: "50 # comment" gives 50.
    if (in_.word(&value) != T_STRING) return without_value("Expected string", start);
    *field = int(simple_strtol(value.data(), nullptr, 10));
    return 0;
  }

  // The included file is loaded to the memory after the text that includes it, so that neither is overwritten.
  int include() {
    const char *start = in_.position();
    char *path = nullptr;
    std::string_view value;
    if (!in_.rest_of_line(value)) {
      complain("Expected include path", start);
      return -EINVAL;
    }
    if (!(path = copy(value))) return -ENOMEM;
    // Counts the null byte and rounds up: 100 characters take 101 bytes, so the next file starts
    // 104 bytes further on.
    ulong next = address_ + align_up(strlen(reinterpret_cast<const char *>(address_)) + 1, 4);
    int result = get_pxe_file(ctx_, path, next);
    if (result < 0) printf("Couldn't retrieve %s\n", path);
    free(path);
    return result < 0 ? result : Parser{ctx_, menu_, next, level_ + 1}.run();
  }

  int menu_command() {
    const char *start = in_.position();
    int error = 0;
    switch (in_.word()) {
      case T_TITLE: error = text(&menu_->title); break;
      case T_BACKGROUND: error = text(&menu_->bmp); break;
      case T_INCLUDE: error = include(); break;
      default: complain("Ignoring malformed menu command", start); in_.go_back_to(start);
    }
    in_.skip_line();
    return error;
  }

  int label_menu_command(pxe_label *label) {
    const char *start = in_.position();
    int error = 0;
    switch (in_.word()) {
      case T_LABEL: error = text(&label->menu); break;
      case T_DEFAULT:
        // Only fills a gap: an earlier "default" or an earlier label with this command wins.
        if (!menu_->default_label && !(menu_->default_label = strdup(label->name))) error = -ENOMEM;
        break;
      default: complain("Ignoring malformed menu command", start); in_.go_back_to(start);
    }
    in_.skip_line();
    return error;
  }

  int kernel(pxe_label *label) {
    if (int error = text(&label->kernel)) return error;
    free(label->kernel_label);
    free(label->config);
    label->config = nullptr;
    // Keeps the full text, since label_boot compares the ramdisk and device tree names with it to
    // reuse the loaded kernel file. From "/Image.itb#conf-1", `config` gets "#conf-1" and `kernel`
    // is cut to "/Image.itb".
    if (!(label->kernel_label = strdup(label->kernel))) return -ENOMEM;
    char *config = strchr(label->kernel, '#');
    if (!config) return 0;
    if (!(label->config = strdup(config))) return -ENOMEM;
    *config = 0;
    return 0;
  }

  int append(pxe_label *label) {
    if (int error = text(&label->append)) return error;
    constexpr char kInitrd[] = "initrd=";
    // An initrd that is already known wins. Otherwise "root=/dev/sda2 initrd=/rd.img quiet" gives
    // "/rd.img", and the command line itself stays unchanged.
    const char *initrd = label->initrd ? nullptr : strstr(label->append, kInitrd);
    if (!initrd) return 0;
    initrd += strlen(kInitrd);
    label->initrd = copy({initrd, strcspn(initrd, kWordSeparators)});
    return label->initrd ? 0 : -ENOMEM;
  }

  // Skips help text up to "endtext". If that is missing, only the first line is skipped, to keep the later labels.
  void skip_help(const char *start) {
    token_type type;
    // After T_EOL the position is already on the next line, so skipping then would miss an
    // "endtext" there.
    while ((type = in_.word()) != T_ENDTEXT && type != T_EOF)
      if (type != T_EOL) in_.skip_line();
    if (type == T_ENDTEXT) return;
    complain("Missing endtext after", start);
    in_.go_back_to(start);
    in_.skip_line();
  }

  int label() {
    const char *start = in_.position();
    std::string_view name;
    if (!in_.rest_of_line(name)) {
      complain("Expected label name", start);
      return -EINVAL;
    }
    auto *label = static_cast<pxe_label *>(calloc(1, sizeof(pxe_label)));
    if (!label) return -ENOMEM;
    // Linked before anything else can fail, so that PxeMenu frees it. The zeroed fields are
    // harmless to free.
    list_add_tail(&label->list, &menu_->labels);
    if (!(label->name = copy(name))) return -ENOMEM;

    for (;;) {
      const char *line = in_.position();
      int error = 0;
      switch (in_.word()) {
        case T_EOL: break;
        case T_MENU: error = label_menu_command(label); break;
        case T_KERNEL: error = kernel(label); break;
        case T_APPEND: error = append(label); break;
        case T_INITRD: error = text_once(&label->initrd); break;
        case T_FDT: error = text_once(&label->fdt); break;
        case T_FDTDIR: error = text_once(&label->fdtdir); break;
        case T_FDTOVERLAYS: error = text_once(&label->fdtoverlays); break;
        case T_LOCALBOOT:
          // Set before the number is read: "localboot" without a value still counts, with the
          // value 0.
          label->localboot = true;
          error = number(&label->localboot_val);
          break;
        case T_IPAPPEND: error = number(&label->ipappend); break;
        case T_KASLRSEED: label->kaslrseed = true; break;
        case T_TEXT: skip_help(line); break;
        case T_STRING:  // a command of other loaders; the label continues after it
          complain("Ignoring unknown command", line);
          in_.skip_line();
          break;
        default: in_.go_back_to(line); return 0;  // belongs to the menu
      }
      if (error && error != kLeftOut) return error;
    }
  }

  pxe_context *ctx_;
  pxe_menu *menu_;
  // Where this file's text starts; include() measures from here, not from the current position.
  ulong address_;
  int level_;
  Lexer in_;
};

}  // namespace

PxeMenu::~PxeMenu() {
  for (char *text : {menu.title, menu.default_label, menu.bmp}) free(text);
  for (pxe_label &label : labels_of(menu)) {
    // A new text field in pxe_label must be added here, or it leaks.
    for (char *text : {label.name, label.menu, label.kernel_label, label.kernel, label.config, label.append,
                       label.initrd, label.fdt, label.fdtdir, label.fdtoverlays})
      free(text);
    free(&label);
  }
}

// The text must end with a null byte, and the memory after it must be free for included files.
// After an error the menu holds what was read so far.
int parse_pxefile(pxe_context *ctx, ulong address, pxe_menu *menu) { return Parser{ctx, menu, address, 1}.run(); }

}  // namespace tarn
