// Child processes that are supervised until they have exited, even if the task that started them
// ends.
//
//   auto child = CO_TRY(child_process::spawn_supervised({.program = installer, .output = pipe}));
//   auto ended = co_await async::timeout(60s, child.wait());
//   if (!ended) std::ignore = co_await child.cancel_and_wait();

#pragma once

#include <expected>
#include <string>

#include "async/cancellation.h"
#include "async/child.h"
#include "async/oneshot.h"
#include "async/task.h"
#include "error/io_error.h"

namespace child_process {

// The exit status and output of a child. Streams that were not pipes are empty.
struct ChildOutput {
  async::ExitStatus status;
  std::string output;
  std::string error;
};

struct SupervisionError {
  enum class Kind { spawn, wait, signal, driver_stopped };

  Kind kind;
  error::IoError source = error::IoKind::other;  // of all kinds but driver_stopped
  int process_group = 0;                         // of signal
  int signal = 0;

  std::string to_text() const;
};

// The handle of a child whose output a task collects. Dropping it stops the child's whole group in
// the background.
class SupervisedChild {
 public:
  using Report = std::expected<ChildOutput, SupervisionError>;

  SupervisedChild(async::CancellationToken stop, async::OneshotReceiver<Report> report)
      : stop_(std::move(stop)), report_(std::move(report)) {}

  // Completes when the child has exited and nobody holds its pipes any more. There is one report:
  // who asks again after it was taken gets driver_stopped.
  async::Task<Report> wait();
  // Closes the child's input, and kills its group if need be: takes two seconds. The report then
  // has no output.
  async::Task<Report> cancel_and_wait();

 private:
  async::CancelGuard stop_;
  async::OneshotReceiver<Report> report_;
};

SupervisedChild supervise(async::Child child);
std::expected<SupervisedChild, SupervisionError> spawn_supervised(
    const async::Child::Command& command);

}  // namespace child_process
