#pragma once

#include "ipc_manager/daemon_link.h"

namespace ipc_manager {

// Through the library of the app's bundle, which a bridge_client::EngineLib has loaded.
class EngineLink final : public DaemonLink {
 public:
  // The library writes the frames' traffic there.
  explicit EngineLink(std::optional<std::string> log_file) : log_file_(std::move(log_file)) {}

  async::Task<std::expected<Session, std::string>> connect() override;
  async::Task<bool> is_daemon_running() override;

 private:
  std::optional<std::string> log_file_;
};

}  // namespace ipc_manager
