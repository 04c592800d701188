#pragma once

#include <optional>
#include <string>
#include <vector>

#include "async/pipe.h"
#include "error/error.h"
#include "terminal/console.h"

namespace vayl_diag {

// Asks the person who runs the program. The answers are read without blocking, so that Ctrl+C ends
// the program properly at any question. For one task at a time.
class Dialogue {
 public:
  template <class T>
  using Answer = async::Task<error::Result<T>>;

  Dialogue(terminal::Console console, async::PipeReader input)
      : console_(std::move(console)), input_(std::move(input)) {}

  void say(std::string_view text) const { console_.output(text); }
  void complain(std::string_view text) const { console_.error(text); }

  // Shows the prompt and reads a line, without its end. Nothing at the end of the input.
  Answer<std::optional<std::string>> line(std::string prompt);
  // All that follows, as it was typed.
  Answer<std::string> text_until_end();

  // Questions that are answered with single keys, which needs a terminal.
  Answer<bool> confirm(std::string question);
  // The number of one of the lines; nothing when the person leaves the list with q or Escape.
  Answer<std::optional<std::size_t>> choose(std::string prompt, std::vector<std::string> lines);

 private:
  class SingleKeys;
  Answer<std::string> key();

  terminal::Console console_;
  async::PipeReader input_;
};

}  // namespace vayl_diag
