/*
 * Runs a user's capture in the background and lets its owner stop it. collect_pcap() starts the
 * tool and leaves it to the detached task follow(), which logs the end. The two sides share a stop
 * token, a finished token and the failure flag, so the PcapProcess can be moved or dropped while
 * the task runs.
 */
#include "packet_capture/pcap_process.h"

#include "async/spawn.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/directory.h"
#include "paths/paths.h"
#include "text/utf8.h"

namespace packet_capture {

namespace {

// `finished` works by its destructor: it cancels the token when the task goes away, even without a
// result. That comes after the flag is stored, so whoever sees the end also sees how it went.
async::Task<> follow(CaptureTool capture, async::CancellationToken stop,
                     std::shared_ptr<std::atomic<bool>> has_failed,
                     [[maybe_unused]] async::CancelGuard finished) {
  auto ended = co_await await_capture(std::move(capture), std::move(stop));
  *has_failed = !ended || !ended->status.success();
  if (!ended) {
    LOG_ERROR("pcap process failed").with("error", ended.error());
  } else if (ended->status.success()) {
    LOG_INFO("pcap process finished ok")
        .with("stdout", text::lossy_utf8(ended->output))
        .with("stderr", text::lossy_utf8(ended->error));
  } else {
    LOG_WARN("pcap process failed")
        .with("status", ended->status.raw)
        .with("stdout", text::lossy_utf8(ended->output))
        .with("stderr", text::lossy_utf8(ended->error));
  }
}

}  // namespace

fs::Result<std::string> create_capture_directory() {
  auto directory = fs::create_dir_all_safe(paths::packet_capture_path());
  if (!directory) {
    LOG_ERROR("Failed to create packet capture path").with("error", directory.error());
  }
  return directory;
}

async::Task<std::string> PcapProcess::stop() {
  stop_.token().cancel();
  // Returns at once if the capture has already ended, so a late or second stop does no harm.
  co_await finished_.cancelled();
  co_return output_;
}

std::expected<PcapProcess, InvokeVaylDexError> collect_pcap(
    const dex_commands::PcapOptions& options, std::string output, users::UserId owner) {
  LOG_DEBUG("collecting pcap").with("options", to_debug(options)).with("output", output);
  if (!text::is_utf8(output)) {
    return std::unexpected(InvokeVaylDexError{InvokeVaylDexError::BadArgument, "output path"});
  }
  // A failure leaves here, before there is a task or a PcapProcess.
  auto tool = TRY(start_capture(options, output, owner));
  LOG_INFO("pcap started as PID Some({})", tool.process.process())
      .with("options", to_debug(options));
  PcapProcess process(std::move(output));
  // The task gets its own handles to the shared state and no pointer to `process`, which is about
  // to be returned.
  async::spawn("packet capture", follow(std::move(tool), process.stop_.token(), process.has_failed_,
                                        async::CancelGuard(process.finished_)))
      .detach();
  return process;
}

}  // namespace packet_capture
