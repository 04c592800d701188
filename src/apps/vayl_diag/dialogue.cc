/*
 * Reads a person's answers in two ways: as text, up to a size limit and checked for UTF-8, or as
 * single keys. Both draw on the same input, and line() puts back what it read too much, so that
 * the next question finds it. confirm() and choose() hold a SingleKeys object while they wait in
 * key(), and its destructor restores the terminal on every way out.
 */
#include "vayl_diag/dialogue.h"

#include <fmt/format.h>
#include <termios.h>

#include "error/try.h"
#include "platform/result.h"
#include "text/bytes.h"
#include "text/utf8.h"

namespace vayl_diag {
namespace {

constexpr std::size_t longest_answer = 1 << 20;

// Gives read errors and invalid text the same context. line() sends its own errors through here
// for that reason.
error::Result<std::string> as_text(platform::Result<std::string> bytes) {
  constexpr const char* unreadable = "Failed to read a valid string.";
  if (!bytes) return std::unexpected(error::Error(bytes.error()).context(unreadable));
  if (!text::is_utf8(*bytes))
    return std::unexpected(error::Error("stream did not contain valid UTF-8").context(unreadable));
  return *std::move(bytes);
}

}  // namespace

Dialogue::Answer<std::optional<std::string>> Dialogue::line(std::string prompt) {
  say(prompt);
  std::string line;
  for (std::string piece(4096, '\0');;) {
    auto size = co_await input_.read(text::writable_bytes_of(piece));
    if (!size) co_return CO_TRY(as_text(std::unexpected(size.error())));
    // At the end of the input an unfinished last line still counts. Only when nothing at all was
    // read is there no answer; an empty line gives an empty string.
    if (*size == 0) {
      if (line.empty()) co_return std::nullopt;
      break;
    }
    const std::string_view read = std::string_view(piece).substr(0, *size);
    const std::size_t end = read.find('\n');
    // Without a line end, `end` is npos and the whole piece is taken. From "yes\nSub" the line
    // gets "yes", and "Sub" is put back.
    line += read.substr(0, end);
    if (end != read.npos) {
      input_.put_back(text::bytes_of(read.substr(end + 1)));
      break;
    }
    if (line.size() > longest_answer)
      co_return CO_TRY(as_text(std::unexpected(make_error_code(std::errc::message_size))));
  }
  // UTF-8 is checked on the whole line, as a piece may end in the middle of a character.
  co_return CO_TRY(as_text(std::move(line)));
}

Dialogue::Answer<std::string> Dialogue::text_until_end() {
  co_return as_text(co_await input_.read_to_end(longest_answer));
}

// ---- Questions that are answered with keys ----

// While it lives, the terminal hands over each key at once and does not show it.
class Dialogue::SingleKeys {
 public:
  static error::Result<SingleKeys> begin() {
    SingleKeys keys;
    if (::tcgetattr(STDIN_FILENO, &keys.before_) != 0)
      return std::unexpected(error::Error(platform::last_error().error()));
    termios single = keys.before_;
    single.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO);
    if (::tcsetattr(STDIN_FILENO, TCSADRAIN, &single) != 0)
      return std::unexpected(error::Error(platform::last_error().error()));
    // Set only once the terminal has changed, so that a failed begin() restores nothing.
    keys.active_ = true;
    return keys;
  }
  // The duty to restore moves along, so the emptied object does not end the mode early.
  SingleKeys(SingleKeys&& other) noexcept
      : before_(other.before_), active_(std::exchange(other.active_, false)) {}
  ~SingleKeys() {
    if (active_) ::tcsetattr(STDIN_FILENO, TCSADRAIN, &before_);
  }

 private:
  SingleKeys() = default;

  termios before_{};
  bool active_ = false;
};

// An arrow arrives as one piece that begins with Escape.
Dialogue::Answer<std::string> Dialogue::key() {
  std::string keys(16, '\0');
  keys.resize(CO_TRY(co_await input_.read(text::writable_bytes_of(keys))));
  // An error, so that the loops below end instead of asking a closed input forever.
  if (keys.empty()) co_return std::unexpected("the input has ended");
  co_return keys;
}

Dialogue::Answer<bool> Dialogue::confirm(std::string question) {
  const auto single_keys = CO_TRY(SingleKeys::begin());
  say(question + " [y/n] ");
  for (;;) {
    const std::string pressed = CO_TRY(co_await key());
    const bool yes = pressed == "y" || pressed == "Y";
    // Other keys are ignored. The terminal shows no keys now, so the answer is printed below.
    if (!yes && pressed != "n" && pressed != "N") continue;
    say(yes ? "yes\n" : "no\n");
    co_return yes;
  }
}

// `lines` must not be empty, because the mark wraps around by its size. Nothing is marked at
// first, and Enter or Space does nothing until something is.
Dialogue::Answer<std::optional<std::size_t>> Dialogue::choose(std::string prompt,
                                                              std::vector<std::string> lines) {
  const auto single_keys = CO_TRY(SingleKeys::begin());
  std::optional<std::size_t> marked;
  say(prompt + '\n');
  for (;;) {
    for (std::size_t i = 0; i < lines.size(); ++i)
      say(fmt::format("{}{} {}\n", terminal::restart_line, marked == i ? '>' : ' ', lines[i]));
    const std::string pressed = CO_TRY(co_await key());
    // Escape alone is one byte; an arrow is longer and does not match here.
    if (pressed == "q" || pressed == "\x1b") co_return std::nullopt;
    if (marked && (pressed == "\n" || pressed == "\r" || pressed == " ")) co_return marked;
    // With three lines, down goes from none to 0 and from 2 back to 0; up goes from none or 0 to
    // 2.
    if (pressed == "\x1b[B" || pressed == "\x1bOB" || pressed == "j" || pressed == "\t")
      marked = marked ? (*marked + 1) % lines.size() : 0;
    if (pressed == "\x1b[A" || pressed == "\x1bOA" || pressed == "k")
      marked = marked.value_or(0) == 0 ? lines.size() - 1 : *marked - 1;
    // Moves the cursor up to the first line, so that the next round draws over the list.
    say(fmt::format("\x1b[{}A", lines.size()));
  }
}

}  // namespace vayl_diag
