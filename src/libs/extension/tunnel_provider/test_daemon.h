// For tests: the daemon's end of the channel, without any of its policy.

#pragma once

#include "async/time.h"
#include "extension_channel/messages.h"
#include "extension_channel/service.h"
#include "xpc_connection/connection.h"

namespace tunnel_provider {

// Signs the running executable itself, so the identity holds for the file and not just for one
// test object. A failure to sign throws through value().
inline void sign_this_process_as(const std::string& identifier) {
  platform::sign_file("/proc/self/exe", identifier, "T3AMQX0Z9K").value();
}

struct TestDaemon {
  using Request = extension_channel::Request;

  // Nothing when the connection breaks. Throws after `patience`, as do the others.
  async::Task<std::optional<xpc::Dictionary>> ask(Request request) {
    // There are two layers of optional here: the outer one is empty on a timeout, and value()
    // turns that into an exception; the inner one is empty on a broken connection and goes to the
    // caller.
    auto reply = connection.request(encode_request(request));
    co_return (co_await async::timeout(patience, reply.receive())).value();
  }

  async::Task<extension_channel::StartAttempt> start(Request request) {
    // Unlike ask, this throws on a broken connection as well, and on a reply that does not decode.
    // The same holds for update and stop.
    co_return extension_channel::decode_start_attempt((co_await ask(request)).value()).value();
  }
  async::Task<bool> update(std::string registration) {
    auto reply = co_await ask(extension_channel::UpdateNetworkSettings{secret::Text(registration)});
    co_return decode_verdict(extension_channel::Verdict::applied, reply.value()).value();
  }
  // As "Withdrawn, Released".
  async::Task<std::string> stop() {
    auto reply = co_await ask(extension_channel::StopPacketTunnel{});
    auto report = extension_channel::decode_teardown(reply.value()).value();
    co_return to_debug(report.network_settings) + ", " + to_debug(report.data_plane);
  }

  // The oldest report of this kind that has not been taken.
  template <class Kind>
  async::Task<Kind> next() {
    // Reports of other kinds stay in place for later calls. With a report of another kind at 0 and
    // a StateChanged at 1, next_state skips 0, takes 1 and leaves the first one stored. A new
    // event is awaited when the stored ones are used up, and is then tested in the same pass.
    for (std::size_t at = 0;; ++at) {
      if (at == reports.size()) {
        // The patience starts afresh for each event, so a call that keeps receiving other kinds
        // can last longer than 90 seconds.
        auto event = (co_await async::timeout(patience, connection.next_event())).value();
        auto message = std::get<xpc_connection::Message>(event.value());
        reports.push_back(extension_channel::decode_report(message.content).value().kind);
      }
      if (!std::holds_alternative<Kind>(reports[at])) continue;
      // Copied out first, since the erase destroys the element.
      Kind report = std::get<Kind>(reports[at]);
      reports.erase(reports.begin() + std::ptrdiff_t(at));
      co_return report;
    }
  }
  async::Task<std::string> next_state() {
    co_return to_debug((co_await next<extension_channel::StateChanged>()).state);
  }

  static constexpr std::chrono::seconds patience{90};
  xpc_connection::Connection connection =
      xpc_connection::Connection::to_service(extension_channel::mach_service_name().value(), {});
  std::vector<extension_channel::Report::Kind> reports = {};
};

}  // namespace tunnel_provider
