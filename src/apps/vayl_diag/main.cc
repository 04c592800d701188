// The diagnostics collector, which users and support staff run.

#include <atomic>

#include "async/runtime.h"
#include "events/log.h"
#include "fs/limit.h"
#include "platform/descriptor.h"
#include "vayl_diag/collection_run.h"

namespace {

constexpr std::uint64_t open_files = 32'768;

// Once a text was lost, every further one fails.
terminal::Console::Stream remembering_loss(terminal::Console::Stream write) {
  // Copies of the stream share the flag through the pointer, so a loss that one copy meets is
  // reported by all of them. Later texts are still written; just the answer stays false.
  return [write, is_lost = std::make_shared<std::atomic<bool>>(false)](std::string_view text) {
    if (!write(text)) *is_lost = true;
    return !*is_lost;
  };
}

}  // namespace

int main(int count, char** arguments) {
  // Has to come first: a file opened while a standard stream is closed could get its number, and
  // console output would end up in it.
  platform::replace_closed_standard_streams();
  terminal::Console console = terminal::Console::current_process();
  console.output = remembering_loss(console.output);
  // Skips the program's name. The minimum keeps the range valid if count is 0.
  const std::vector<std::string> words(arguments + std::min(count, 1), arguments + count);
  const command_line::Command tree = vayl_diag::Options::command_tree();
  auto invocation = command_line::parse(tree, words);
  if (!invocation) return invocation.error().print(console);

  const auto options = vayl_diag::Options::of(*invocation);
  console.ansi = terminal::AnsiConfig::of(options.no_ansi);
  // Lives in main because the run gets a pointer to it, or null if it could not start.
  auto log = vayl_diag::ProgramLog::start(console, options.verbose);
  if (!log) {
    console.error("Failed to setup the logging system (" + log.error().to_text() +
                  "). However, vayl-diag is still working in the background. Please wait until it "
                  "completes its diagnostics.\n");
  }
  // Comes after the log so that a failure can be recorded there. The run goes on with the limit it
  // has.
  if (auto raised = fs::OpenFdLimit{open_files, open_files}.enforce(); !raised)
    LOG_DEBUG("Failed to enforce default fd limits").with("err", raised.error());

  async::Runtime runtime({.on_calling_thread = true});
  const auto status = runtime.block_on(vayl_diag::run(options, console, log ? &*log : nullptr));
  if (status) return *status;
  console.error("Error: " + status.error().to_text() + '\n');
  return 1;
}
