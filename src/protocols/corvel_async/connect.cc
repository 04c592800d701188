/*
 * Opens a client connection and leaves it running in a task of its own. connect_with_config()
 * reads the socket's addresses, has create_connection() build the protocol state with its session
 * and log sink, and drives the handshake itself. Only after that does it spawn the worker with the
 * application. From then on the caller's handle and the worker share just two things: the report,
 * which the worker writes, and a cancellation token, which the handle's guard triggers.
 */
#include "corvel_async/connect.h"

#include <fmt/format.h>

#include "async/socket.h"
#include "async/spawn.h"
#include "corvel_async/io_worker.h"
#include "corvel_async/request_error.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "qlog/writer.h"

namespace corvel_async {
namespace {

constexpr std::size_t qlog_buffer_size = 8192;

std::unique_ptr<qlog::QlogSink> open_qlog_sink(const ConnectionParams& params,
                                               const QlogSinkRequest& request) {
  // A sink from the hook wins. Without one the directory decides, and with neither there is no
  // log.
  if (auto sink = params.hook ? params.hook->create_qlog_sink(request) : nullptr) return sink;
  const auto& directory = params.settings.qlog_dir;
  if (!directory) return nullptr;
  LOG_INFO("setting up qlogs").with("qlog_dir", *directory);
  auto sink = qlog::make_qlog_writer_from_path(*directory + "/" + qlog::qlog_file_name(request.id),
                                               qlog_buffer_size);
  // A log that cannot be opened does not fail the connection, which then runs without one.
  return sink ? std::move(*sink) : nullptr;
}

error::Result<corvel::Connection> create_connection(const std::string& host,
                                                    const ConnectionParams& params,
                                                    const ip::SocketAddress& local,
                                                    const ip::SocketAddress& peer) {
  corvel::Config config = TRY(make_config(params));
  auto scid = corvel::ConnectionId::random();
  auto connection = TRY(corvel::Connection::connect(config, host, scid, local, peer, params.dcid));
  LOG_INFO("created unestablished corvel::Connection")
      .with("provided_dcid", params.dcid)
      .with("scid", scid);

  if (!params.session.empty()) {
    if (auto resumed = connection.set_session(params.session); !resumed) {
      LOG_ERROR("application provided an invalid session").with("error", resumed.error());
      // The detailed reason goes to the log only; the caller sees a plain CryptoFail.
      return std::unexpected(corvel::Error(corvel::Error::CryptoFail));
    }
  }
  std::string id = scid.to_text();
  if (auto sink = open_qlog_sink(params, {local, peer, id})) {
    connection.set_qlog_sink_with_level(std::move(sink), "corvel-async qlog",
                                        "corvel-async qlog id=" + id, qlog::Importance::base,
                                        async::now(), async::wall_now());
  }
  return connection;
}

// Takes everything by value, so that the coroutine's frame owns the worker and the application
// until run() returns.
async::Task<> run_worker(std::unique_ptr<IoWorker> worker,
                         std::unique_ptr<QuicApplication> application,
                         async::CancellationToken released) {
  co_await worker->run(std::move(application), std::move(released));
}

// A free function with its own copy of the receiver, so that the task returned by closed() holds
// no pointer to the handle.
async::Task<ConnectionReport> wait_for_end(async::WatchReceiver<ConnectionReport> report) {
  co_await report.wait_for([](const ConnectionReport& latest) { return latest.ended; });
  co_return report.value();
}

}  // namespace

async::Task<ConnectionReport> QuicConnection::closed() const { return wait_for_end(report); }

std::string HandshakeFailure::to_text() const {
  std::string text = fmt::format("connection {} timed out", scid.to_text());
  if (!close) return text;
  return text + (closed_by_peer ? ": closed by the peer with " : ": closed by this side with ") +
         close_text(*close);
}

async::Task<error::IoResult<QuicConnection>> connect_with_config(
    async::UdpSocket socket, std::string host, ConnectionParams params,
    std::unique_ptr<QuicApplication> application) {
  ip::SocketAddress local = CO_TRY(async::local_address(socket.descriptor()));
  ip::SocketAddress peer = CO_TRY(async::peer_address(socket.descriptor()));
  auto connection = create_connection(host, params, local, peer);
  if (!connection)
    co_return std::unexpected(error::IoError(error::IoKind::other, connection.error()));

  // Read now, because the connection is moved into the worker below.
  corvel::ConnectionId scid = connection->source_id();
  SPAN_INFO(span, "quic").with("scid", scid);
  auto worker =
      std::make_unique<IoWorker>(std::move(socket), local, peer, std::move(*connection), params);
  // Still within the caller's task: if the handshake fails or the caller gives up, worker and
  // application are destroyed here and nothing was spawned.
  CO_TRY(co_await worker->handshake());

  async::CancellationToken released;
  // The receiver must be taken before the worker is moved into its task. The guard and the task
  // get the same token, which is how dropping the handle reaches the worker.
  QuicConnection handle{local, peer, scid, worker->report(), async::CancelGuard(released)};
  async::spawn("quic_io_worker", run_worker(std::move(worker), std::move(application), released))
      .detach();
  co_return handle;
}

}  // namespace corvel_async
