/*
 * Asks the daemon for its experience tests every 15 seconds and publishes the list that was read.
 * When the call or the reading fails, the state is not touched and the last good list stays.
 */
#include "connection_quality/dex_keeper.h"

#include "connection_quality/dex_data.h"

namespace connection_quality {

DexKeeper::DexKeeper(const ipc_manager::DaemonCalls& calls)
    : calls_(calls),
      polling_("experience tests", std::chrono::seconds(15), [this] { return refresh(); }) {}

async::Task<> DexKeeper::refresh() {
  const auto json = value_of(co_await calls_.get_dex_data(), "experience tests");
  if (!json) co_return;
  auto tests = read_dex_tests(*json);
  if (tests) {
    state_.set(*std::move(tests));
  } else {
    LOG_ERROR("The daemon's experience tests cannot be read").with("err", tests.error());
  }
}

}  // namespace connection_quality
