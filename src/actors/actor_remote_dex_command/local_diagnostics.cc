#include "actor_remote_dex_command/local_diagnostics.h"

#include "events/log.h"
#include "fs/async.h"
#include "paths/paths.h"
#include "platform/paths.h"

namespace actor_remote_dex_command {

namespace {

async::Task<> remove_zip(std::string path) {
  auto removed = co_await fs::async_::remove_file_nofollow(path);
  if (!removed) {
    LOG_WARN("Failed to delete a diagnostics bundle")
        .with("zip_path", path)
        .with("err", removed.error());
  }
}

void remove_in_background(std::string path) {
  async::spawn("diagnostics clean-up", remove_zip(std::move(path))).detach();
}

}  // namespace

DiagnosticsCollectionState LocalDiagnostics::start(const Runner& runner,
                                                   vayl_ipc::DiagnosticsCollection collection,
                                                   user_jobs::Client client) {
  reap();
  if (running_ && running_->is_forgotten) {
    if (running_->collection == vayl_ipc::DiagnosticsCollection::Standard) {
      task_ = {};
      running_.reset();
    } else if (running_->collection == collection && running_->user == client.user) {
      // A captive-portal collection has switched the Wi-Fi off and must run on to switch it on
      // again. This client gets its archive.
      running_->process = client.process;
      running_->is_forgotten = false;
    }
  }
  if (!running_) {
    LOG_INFO("Starting user-requested vayl-diag")
        .with("collection", collection)
        .with("client_pid", client.process);
    running_ = {.bundle = paths::diagnostics_bundle_path(client.process),
                .process = client.process,
                .user = client.user,
                .collection = collection};
    task_ = async::spawn(
        "diagnostics collection",
        runner->execute_local_vayl_diag(
            running_->bundle, collection == vayl_ipc::DiagnosticsCollection::CaptivePortal,
            client.user));
  }
  return vayl_ipc::Collecting{running_->collection};
}

DiagnosticsCollectionState LocalDiagnostics::state_for(std::uint32_t process) {
  reap();
  if (running_) return vayl_ipc::Collecting{running_->collection};
  if (!finished_ || finished_->process != process) return vayl_ipc::NotStarted();
  if (!finished_->bundle) return vayl_ipc::Failed{finished_->bundle.error()};
  return vayl_ipc::Saved{platform::unresolve(*finished_->bundle)};
}

void LocalDiagnostics::forget(std::uint32_t process) {
  reap();
  if (running_ && running_->process == process) running_->is_forgotten = true;
  if (!finished_ || finished_->process != process) return;
  if (finished_->bundle) remove_in_background(*finished_->bundle);
  finished_.reset();
}

void LocalDiagnostics::reap() {
  if (!running_ || !task_.ended()) return;
  auto outcome = std::exchange(task_, {}).wait().take();
  Finished ended{.bundle = running_->bundle, .process = running_->process};
  if (!outcome) {
    ended.bundle = std::unexpected(outcome.error().to_text());
  } else if (!*outcome) {
    ended.bundle = std::unexpected(outcome->error().to_text());
  }
  LOG_INFO("User-requested vayl-diag finished")
      .with("result", ended.bundle ? *ended.bundle : ended.bundle.error());
  const bool is_forgotten = running_->is_forgotten;
  running_.reset();
  if (is_forgotten) {
    if (ended.bundle) remove_in_background(*ended.bundle);
    return;
  }
  // The archive of the same client has just been replaced.
  if (finished_ && finished_->bundle && finished_->process != ended.process)
    remove_in_background(*finished_->bundle);
  finished_ = std::move(ended);
}

}  // namespace actor_remote_dex_command
