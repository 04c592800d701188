#pragma once

#include <functional>

#include "async/channel.h"
#include "async/oneshot.h"
#include "async/task.h"
#include "connection_errors/errors.h"
#include "packet_tunnel_types/addresses.h"
#include "start_document/start_document.h"

namespace ne_tunnel {

using Updated = std::expected<void, connection_errors::VaylRuntimeError>;

struct SettingsWrite {
  std::move_only_function<void(start_document::PacketTunnelRegistrationData&)> mutate;
  async::OneshotSender<Updated> reply;
};

// Changes the routes and resolvers of a running tunnel. The extension takes only whole documents,
// so all edits go through one task, which keeps the last one that was confirmed. Copies feed the
// same task, from any thread. An edit that nobody waits for any more is still made.
class PacketTunnelSettingsUpdater {
 public:
  explicit PacketTunnelSettingsUpdater(async::UnboundedSender<SettingsWrite> writes)
      : writes_(std::move(writes)) {}

  // Completes when the extension has applied the edit. After a failure the document is as it was.
  async::Task<Updated> replace_split_routes(packet_tunnel_types::SplitTunnelRoutes routes) const;
  async::Task<Updated> replace_dns(std::vector<ip::Address> servers,
                                   std::vector<std::string> search_domains) const;

 private:
  async::Task<Updated> apply(decltype(SettingsWrite::mutate) mutate) const;

  async::UnboundedSender<SettingsWrite> writes_;
};

// The task that makes all edits; it never ends. `document` is the one that the extension has.
async::Task<connection_errors::VaylRuntimeError> apply_writes(
    start_document::PacketTunnelRegistrationData document, async::Receiver<SettingsWrite> writes,
    packet_tunnel_types::ConnectCycleId cycle);

}  // namespace ne_tunnel
