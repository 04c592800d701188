/*
 * Carries edits of the tunnel's settings to the extension. Each public method wraps its edit in a
 * function and queues it with a oneshot for the answer; apply_writes takes the edits in turn,
 * makes each on a copy of the document and sends the whole as JSON. The copy becomes the current
 * document when the extension confirms it.
 */
#include "ne_tunnel/settings_updater.h"

#include "async/time.h"
#include "bus/send.h"
#include "events/log.h"
#include "extension_commands/messages.h"

namespace ne_tunnel {

namespace {

using async::Task;
using connection_errors::VaylRuntimeError;
using packet_tunnel_types::ConnectCycleId;
using Document = start_document::PacketTunnelRegistrationData;

Updated failed() {
  return std::unexpected(VaylRuntimeError{VaylRuntimeError::NetworkExtensionSettingsUpdateFailed});
}

// Both kinds of failure give the caller the same error; just the log tells a closed channel from a
// refusal or a missing answer. There is no timeout, so later edits wait in the queue until this
// one is answered.
Task<Updated> deliver(ConnectCycleId cycle, secret::Text document) {
  using enum extension_commands::NetworkExtensionRequestResult;
  auto answer = co_await bus::ask(
      extension_commands::UpdateNetworkExtensionSettings{cycle, std::move(document)},
      bus::no_timeout);
  if (answer == Succeeded) co_return {};
  if (!answer && answer.error().kind == bus::RequestError::Kind::RecvChannelClosed) {
    LOG_WARN("Could not send updated packet tunnel settings without a bus ticket")
        .with("connect_cycle_id", cycle);
  } else {
    LOG_WARN("Packet tunnel provider did not confirm updated settings")
        .with("connect_cycle_id", cycle)
        .with("result", answer.value_or(Unanswered));
  }
  co_return failed();
}

}  // namespace

Task<Updated> PacketTunnelSettingsUpdater::replace_split_routes(
    packet_tunnel_types::SplitTunnelRoutes routes) const {
  // Moves the routes out of the closure, so it can run just once; apply_writes calls each edit a
  // single time.
  return apply([routes = std::move(routes)](Document& document) mutable {
    document.split_routes = std::move(routes);
  });
}

Task<Updated> PacketTunnelSettingsUpdater::replace_dns(
    std::vector<ip::Address> servers, std::vector<std::string> search_domains) const {
  return apply([servers, search_domains](Document& document) {
    document.dns_servers = servers;
    document.dns_search_domains = search_domains;
  });
}

Task<Updated> PacketTunnelSettingsUpdater::apply(decltype(SettingsWrite::mutate) mutate) const {
  auto reply = async::oneshot<Updated>();
  if (!writes_.send({std::move(mutate), std::move(reply.sender)})) {
    LOG_WARN("Packet tunnel settings writer has stopped");
    co_return failed();
  }
  // An empty answer means that the writer dropped the sender without replying, for instance
  // because it ended with this edit still queued.
  if (auto answer = co_await reply.receiver.receive()) co_return *answer;
  LOG_WARN("Packet tunnel settings writer stopped before answering");
  co_return failed();
}

Task<VaylRuntimeError> apply_writes(Document document, async::Receiver<SettingsWrite> writes,
                                    ConnectCycleId cycle) {
  secret::Text delivered = record::to_secret_json(document);
  while (auto write = co_await writes.receive()) {
    Document edited = document;
    write->mutate(edited);
    secret::Text text = record::to_secret_json(edited);
    Updated updated;
    // `updated` begins as a success, so an edit that leaves the JSON unchanged is confirmed
    // without asking the extension.
    if (text != delivered) updated = co_await deliver(cycle, text);
    if (updated) {
      document = std::move(edited);
      delivered = std::move(text);
    }
    write->reply.send(std::move(updated));
  }
  // The end of the last writer is no reason to end the connection.
  while (true) co_await async::sleep_until(async::never);
}

}  // namespace ne_tunnel
