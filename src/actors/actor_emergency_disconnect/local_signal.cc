/*
 * Turns a JSON file on the device into a yes, a no or an unknown. The read is bounded by
 * longest_signal_document, the bytes are then parsed as a record, and each outcome is logged with
 * the path. A failed read and bad JSON both give nullopt, so that a damaged file is not taken for
 * an all-clear.
 */
#include "actor_emergency_disconnect/local_signal.h"

#include "actor_emergency_disconnect/signal_document.h"
#include "events/log.h"
#include "fs/async.h"

namespace actor_emergency_disconnect {

async::Task<std::optional<bool>> check_local_file(std::string path) {
  auto bytes = co_await fs::async_::read_nofollow(path, longest_signal_document);
  // Has to come before the general failure branch: not_found alone gives a definite false, while
  // another read error must stay unknown.
  if (!bytes && bytes.error().kind() == error::IoKind::not_found) {
    LOG_DEBUG("Local emergency disconnect file not found, treating as normal operation")
        .with("path", path);
    co_return false;
  }
  if (!bytes) {
    LOG_WARN("Failed to read local emergency disconnect file")
        .with("err", bytes.error())
        .with("path", path);
    co_return std::nullopt;
  }
  auto response = record::from_json<EmergencyDisconnectSignalResponse>(
      {reinterpret_cast<const char*>(bytes->data()), bytes->size()});
  if (!response) {
    LOG_WARN("Local emergency disconnect file contains invalid JSON, ignoring")
        .with("err", response.error())
        .with("path", path);
    co_return std::nullopt;
  }
  if (response->emergency_disconnect) {
    LOG_WARN("Local emergency disconnect file indicates DISCONNECT")
        .with("path", path)
        .with("response", *response);
  } else {
    LOG_INFO("Local emergency disconnect file indicates NORMAL OPERATION")
        .with("path", path)
        .with("response", *response);
  }
  co_return response->emergency_disconnect;
}

}  // namespace actor_emergency_disconnect
