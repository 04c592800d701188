#pragma once

#include <functional>
#include <memory>

#include "corvel_async/application.h"
#include "corvel_async/request_stream.h"

namespace corvel_async {

class Mailbox;

struct Http3Settings {
  std::optional<std::uint64_t> max_field_section_size;  // 32768 unless given
  std::optional<std::uint64_t> qpack_max_table_capacity;
  std::optional<std::uint64_t> qpack_blocked_streams;
  bool enable_extended_connect = false;
};

struct ConnectionShutdownBehaviour {
  bool send_application_close = true;
  std::uint64_t error_code = 0;
  std::string reason;
};

// The ends of a request that was handed to the driver.
struct RequestStream {
  ResponseReader response;
  std::optional<BodyWriter> body;    // if it has one
  std::optional<DatagramFlow> flow;  // of an extended CONNECT
};

// Tells the HTTP/3 client on a connection what to do. Copies are the same; any thread may use them,
// also before the handshake, and no call waits. The driver carries them out in their order, on the
// connection's task. All answer false or nothing when the driver has ended.
class H3Controller {
 public:
  struct WithDriver;
  static WithDriver create(const Http3Settings& settings = {});

  // A request that finds no room is tried again shortly, one that finds no stream fails.
  std::optional<RequestStream> send_request(corvel_h3::Headers headers, bool has_body) const;
  bool send_goaway() const;
  bool close_connection(ConnectionShutdownBehaviour how) const;

  // The functions must not wait. If the driver ends first, they are dropped without being called.
  bool run_on_connection(std::move_only_function<void(corvel::Connection&)> function) const;
  bool report_connection_stats(std::move_only_function<void(QuicConnectionStats)> report) const;

 private:
  explicit H3Controller(std::shared_ptr<Mailbox> mailbox) : mailbox_(std::move(mailbox)) {}

  std::shared_ptr<Mailbox> mailbox_;
};

struct H3Controller::WithDriver {
  std::unique_ptr<QuicApplication> driver;  // for connect_with_config()
  H3Controller controller;
};

// The flow that a request opens: the quarter of its stream id for an extended CONNECT (RFC 9297
// section 2.1), or what a CONNECT-UDP of the drafts names itself.
std::optional<std::uint64_t> extract_quarter_stream_id(std::uint64_t stream_id,
                                                       const corvel_h3::Headers& headers);

}  // namespace corvel_async
