// The command-line client.

#include "async/runtime.h"
#include "platform/descriptor.h"
#include "vayl_cli/diagnostic_log.h"
#include "vayl_cli/program.h"

int main(int count, char** arguments) {
  platform::replace_closed_standard_streams();
  terminal::Console console = terminal::Console::current_process();
  const std::vector<std::string> words(arguments + std::min(count, 1), arguments + count);

  command_line::Command tree = vayl_cli::command_tree();
  tree.version_details = "Build date: " BUILD_DATE;
  auto invocation = command_line::parse(tree, words);
  if (!invocation) {
    // There are no options to ask: the parser may have stopped before this one.
    if (std::ranges::count(words, "--no-ansi")) console.ansi = {};
    return invocation.error().print(console);
  }

  const auto options = vayl_cli::GlobalOptions::of(*invocation);
  console.ansi = terminal::AnsiConfig::of(options.no_ansi);
  events::install_first(vayl_cli::diagnostic_log(console, options.verbose));
  async::Runtime runtime({.on_calling_thread = true});
  return runtime.block_on(vayl_cli::carry_out(*std::move(invocation), console));
}
