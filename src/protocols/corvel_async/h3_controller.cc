/*
 * Turns calls on an H3Controller into commands in the Mailbox that it shares with the driver
 * created beside it. Functions for the connection travel as QuicCommand, so the bodies of the
 * lambdas run later, in the driver. What comes back for a request goes through the Exchange that
 * its handles and the driver share.
 */
#include "corvel_async/h3_controller.h"

#include "corvel_async/h3_driver.h"
#include "text/number.h"

namespace corvel_async {

H3Controller::WithDriver H3Controller::create(const Http3Settings& settings) {
  corvel_h3::Config config{
      .settings = {.max_field_section_size = settings.max_field_section_size.value_or(32768),
                   .qpack_max_table_capacity = settings.qpack_max_table_capacity,
                   .qpack_blocked_streams = settings.qpack_blocked_streams}};
  if (settings.enable_extended_connect) config.settings.connect_protocol_enabled = 1;
  auto mailbox = std::make_shared<Mailbox>();
  return {std::make_unique<H3Driver>(std::move(config), mailbox), H3Controller(mailbox)};
}

std::optional<RequestStream> H3Controller::send_request(corvel_h3::Headers headers,
                                                        bool has_body) const {
  auto exchange = std::make_shared<Exchange>(mailbox_);
  // The stream id is unknown until the driver sends the request, so 0 is passed: only whether
  // there is a flow matters here. This has to precede the move of the headers below.
  exchange->has_flow = extract_quarter_stream_id(0, headers).has_value();
  RequestStream ends{.response = ResponseReader(exchange)};
  if (has_body) ends.body.emplace(exchange);
  if (exchange->has_flow) ends.flow.emplace(exchange);
  // The handles are made before this, because the driver may take up the request as soon as it is
  // posted.
  if (!mailbox_->post(Mailbox::NewClientRequest{exchange, std::move(headers), has_body}))
    return std::nullopt;
  return ends;
}

bool H3Controller::send_goaway() const { return mailbox_->post(Mailbox::GoAway()); }

bool H3Controller::close_connection(ConnectionShutdownBehaviour how) const {
  return run_on_connection([how = std::move(how)](corvel::Connection& connection) {
    std::ignore = connection.close(how.send_application_close, how.error_code, how.reason);
  });
}

bool H3Controller::run_on_connection(
    std::move_only_function<void(corvel::Connection&)> function) const {
  // The wrapper drops the statistics, which `function` does not take. It is mutable because
  // calling a move_only_function of this signature changes it.
  return mailbox_->post(
      Mailbox::QuicCommand([function = std::move(function)](corvel::Connection& connection,
                                                            const DatagramDropStats&) mutable {
        function(connection);
      }));
}

bool H3Controller::report_connection_stats(
    std::move_only_function<void(QuicConnectionStats)> report) const {
  return mailbox_->post(
      Mailbox::QuicCommand([report = std::move(report)](corvel::Connection& connection,
                                                        const DatagramDropStats& drops) mutable {
        // The numbers are those of the moment when the driver gets to the command, not of the
        // call.
        report(QuicConnectionStats::from_conn(connection, drops));
      }));
}

std::optional<std::uint64_t> extract_quarter_stream_id(std::uint64_t stream_id,
                                                       const corvel_h3::Headers& headers) {
  std::optional<std::string_view> method;
  std::optional<std::uint64_t> flow_id;
  bool has_protocol = false;
  for (const auto& [name, value] : headers) {
    if (name == ":method") method = value;
    if (name == ":protocol") has_protocol = true;
    if (name == "datagram-flow-id") flow_id = text::parse_natural(value);
    if (method && (flow_id || has_protocol)) break;
  }
  // Request streams of a client are numbered 0, 4, 8 and so on, so nothing is lost in the
  // division: stream 8 has flow 2. A plain CONNECT without :protocol falls through and has no
  // flow.
  if (method == "CONNECT" && has_protocol) return stream_id / 4;
  return method == "CONNECT-UDP" ? flow_id : std::nullopt;
}

}  // namespace corvel_async
