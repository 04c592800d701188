#pragma once

#include "async/time.h"
#include "async/udp_batch.h"
#include "corvel_async/bandwidth.h"
#include "corvel_async/connect.h"
#include "corvel_async/router.h"

namespace corvel_async {

// Owns a socket and its one connection, and moves packets between them: a batch in, the
// application's turn, a batch out. Nothing is allocated, copied or locked for a packet.
//
//   stage      runs in                  until
//   handshake  the task that connects   established, closed by either side, or out of time
//   running    a task of its own        closed, a failure, or the handle is dropped
//   closing    the same                 the application is told and CONNECTION_CLOSE is sent
//
// The worker does not sit out the draining period: once the socket is closed, no late packet can
// be mistaken for anything (RFC 9000 section 10.2).
class IoWorker {
 public:
  IoWorker(async::UdpSocket socket, const ip::SocketAddress& local, const ip::SocketAddress& peer,
           corvel::Connection connection, const ConnectionParams& params);
  ~IoWorker();

  async::Task<error::IoResult<>> handshake();
  async::Task<> run(std::unique_ptr<QuicApplication> application,
                    async::CancellationToken released);

  async::WatchReceiver<ConnectionReport> report() const { return report_.subscribe(); }

 private:
  enum class Wake : std::uint8_t { timer, packets, work, released };

  async::Task<bool> receive_before(Instant deadline);
  error::IoError fail_handshake(bool by_packet);
  void on_established(Instant start);

  async::Task<error::Result<>> work_loop(async::CancellationToken released);
  async::Task<> close(error::Result<> result);
  void report_bandwidth(Instant now);
  void arm(async::Sleep& timer);

  error::Result<> process_incoming(const platform::Result<std::size_t>& received);
  // Fills the batch, and tells whether the connection may have more.
  corvel::Result<bool> gather_data_from_corvel_conn(Instant now);
  bool try_flush();
  async::Task<> flush_buffer_to_socket();
  void on_send_error(std::error_code error);
  bool is_news(std::error_code error);
  async::Task<corvel::Result<>> send_all();
  bool is_over() const { return connection_.is_draining() || connection_.is_closed(); }
  void skip_draining();

  async::UdpSocket socket_;
  ip::SocketAddress local_;
  ip::SocketAddress peer_;
  std::shared_ptr<ConnectionHook> hook_;  // its TLS context may refer to it
  corvel::Connection connection_;
  InboundPacketRouter router_;
  std::optional<Duration> handshake_timeout_;
  async::ReceiveBatch incoming_;
  async::SendBatch outgoing_;
  std::error_code last_error_;                  // of the socket
  std::optional<BandwidthReporter> bandwidth_;  // once established
  async::WatchSender<ConnectionReport> report_{ConnectionReport()};
  std::unique_ptr<QuicApplication> application_;
};

}  // namespace corvel_async
