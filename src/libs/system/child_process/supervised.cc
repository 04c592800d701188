#include "child_process/supervised.h"

#include <fmt/format.h>

#include <csignal>
#include <limits>

#include "async/join.h"
#include "async/select.h"
#include "async/spawn.h"
#include "async/time.h"
#include "child_process/process_group.h"
#include "error/try.h"
#include "events/log.h"

namespace child_process {

using namespace std::chrono_literals;
using Kind = SupervisionError::Kind;
using Report = SupervisedChild::Report;

namespace {

// How long a child may take to end by itself, first without input and then after SIGTERM.
constexpr auto patience = 1s;

struct Streams {
  std::string output;
  std::string error;
};

async::Task<platform::Result<Streams>> collect(async::PipeReader output, async::PipeReader error) {
  constexpr auto unlimited = std::numeric_limits<std::size_t>::max();
  auto [out, err] =
      co_await async::join(output.read_to_end(unlimited), error.read_to_end(unlimited));
  co_return Streams{CO_TRY(std::move(out)), CO_TRY(std::move(err))};
}

std::unexpected<SupervisionError> failure(Kind kind, error::IoError source) {
  return std::unexpected(SupervisionError{.kind = kind, .source = std::move(source)});
}

async::Task<Report> terminate(async::Child child) {
  int group = child.process();
  child.input = {};
  co_await async::sleep(patience);
  if (auto sent = signal_process_group(group, SIGTERM); !sent) {
    LOG_WARN("Failed to terminate supervised process group")
        .with("error", sent.error())
        .with("process_group", group);
  }
  co_await async::sleep(patience);
  auto killed = signal_process_group(group, SIGKILL);
  // The child may have left its group.
  if (auto sent = child.signal(SIGKILL); !sent && !killed) {
    LOG_WARN("Failed to terminate supervised child directly").with("error", sent.error());
  }
  auto status = co_await child.wait();
  if (!killed) {
    if (!status) LOG_ERROR("Failed to reap supervised child").with("error", status.error());
    co_return std::unexpected(SupervisionError{
        .kind = Kind::signal, .source = killed.error(), .process_group = group, .signal = SIGKILL});
  }
  if (!status) co_return failure(Kind::wait, status.error());
  co_return ChildOutput{.status = *status, .output = {}, .error = {}};
}

async::Task<Report> drive(async::Child child, async::CancellationToken stop) {
  // Goes on while the child is stopped, so that a full pipe does not keep it from ending.
  auto collecting = async::spawn("output of a supervised child",
                                 collect(std::move(child.output), std::move(child.error)));
  std::optional<Report> report;
  co_await async::select(
      async::on(stop.cancelled(), [] {}),
      async::on(async::lossy(async::join(collecting.wait(), child.wait())), [&](auto ended) {
        auto& [streams, status] = ended;
        if (!status) {
          report = failure(Kind::wait, status.error());
        } else if (!streams) {
          report = failure(Kind::wait, {error::IoKind::other, streams.error()});
        } else if (!*streams) {
          report = failure(Kind::wait, streams->error());
        } else {
          report =
              ChildOutput{*status, std::move((*streams)->output), std::move((*streams)->error)};
        }
      }));
  if (!report) report = co_await terminate(std::move(child));
  co_return *std::move(report);
}

async::Task<> run_driver(async::Child child, async::CancellationToken stop,
                         async::OneshotSender<Report> sender) {
  auto report = co_await drive(std::move(child), std::move(stop));
  auto failed = report ? std::nullopt : std::optional(report.error());
  if (!sender.send(std::move(report)) && failed) {
    LOG_ERROR("Supervised process cleanup failed after its handle was dropped")
        .with("error", *failed);
  }
}

}  // namespace

std::string SupervisionError::to_text() const {
  switch (kind) {
    case Kind::spawn:
      return "failed to spawn supervised child: " + source.to_text();
    case Kind::wait:
      return "failed to wait for supervised child: " + source.to_text();
    case Kind::signal:
      return fmt::format("failed to send signal {} to process group {}: {}", signal, process_group,
                         source.to_text());
    case Kind::driver_stopped:
      return "supervised process driver stopped before reporting completion";
  }
  return "";
}

async::Task<Report> SupervisedChild::wait() {
  auto report = co_await report_.receive();
  if (!report) co_return std::unexpected(SupervisionError{.kind = Kind::driver_stopped});
  co_return *std::move(report);
}

async::Task<Report> SupervisedChild::cancel_and_wait() {
  stop_.token().cancel();
  return wait();
}

SupervisedChild supervise(async::Child child) {
  async::CancellationToken stop;
  auto [sender, receiver] = async::oneshot<Report>();
  async::spawn("supervised child", run_driver(std::move(child), stop, std::move(sender))).detach();
  return {std::move(stop), std::move(receiver)};
}

std::expected<SupervisedChild, SupervisionError> spawn_supervised(
    const async::Child::Command& command) {
  auto child = async::Child::start(command);
  if (!child) return failure(Kind::spawn, child.error());
  return supervise(std::move(*child));
}

}  // namespace child_process
