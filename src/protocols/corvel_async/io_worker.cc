/*
 * Drives one QUIC connection over its UDP socket, from the first Initial to the close. A
 * successful handshake() has to come before run(), because it creates bandwidth_, which the later
 * stages use unchecked. In each turn of the work loop the application writes into the connection,
 * the connection's packets are gathered in outgoing_ and flushed to the socket, and the loop then
 * waits for packets, the timer, work or release. Packets that arrive go through incoming_, the
 * router and the connection before the application reads. Subscribers follow the outcome through
 * report_, whose final update sets ended.
 */
#include "corvel_async/io_worker.h"

#include <cmath>

#include "async/select.h"
#include "async/yield.h"
#include "corvel_async/driver_metrics.h"
#include "error/try.h"
#include "events/log.h"

namespace corvel_async {
namespace {

using namespace std::chrono_literals;

// Bytes of a datagram beyond this are cut off before the connection sees it.
constexpr std::size_t max_received_size = 1500;
constexpr std::size_t max_run_size = 65'507;  // the largest UDP payload
// After so many packets, acknowledgements that have come meanwhile are read first.
constexpr std::size_t max_packets_per_pass = 128;
// An interface whose queue is full has room again in a moment, unless it is stuck.
constexpr int max_waits_for_buffers = 100;
// With max_waits_for_buffers this comes to at least 100 * 10 us = 1 ms of waiting before a batch
// is given up.
constexpr Duration wait_for_buffers = 10us;

double seconds(Duration duration) { return std::chrono::duration<double>(duration).count(); }

// RFC 9000 section 20.1.
constexpr std::uint64_t no_error = 0x0;
constexpr std::uint64_t internal_error = 0x1;
constexpr std::uint64_t application_error = 0xc;

// The order of the tests matters: a close by the peer is a "disconnect" even if it carries a TLS
// alert. Only a close from this side can be "tlsfail", which takes the codes 0x100 to 0x1ff, such
// as 0x12a for alert 42.
std::string_view label_of(const HandshakeFailure& failure) {
  if (!failure.close) return "timeout";
  if (failure.closed_by_peer) return "disconnect";
  return failure.close->error_code >> 8 == 1 ? "tlsfail" : "other";
}

// Without a close both numbers keep what they had, so the report's defaults stand for "no code".
// Otherwise exactly one of them is set.
void note_code(const std::optional<corvel::ConnectionError>& close, std::int64_t& application,
               std::int64_t& transport) {
  if (close)
    (close->is_app ? application : transport) = static_cast<std::int64_t>(close->error_code);
}

}  // namespace

// Members are initialized in the order of their declaration, so connection_ is ready when router_
// asks it for its id. The parameter has been moved from by then and must not be used for that.
IoWorker::IoWorker(async::UdpSocket socket, const ip::SocketAddress& local,
                   const ip::SocketAddress& peer, corvel::Connection connection,
                   const ConnectionParams& params)
    : socket_(std::move(socket)),
      local_(local),
      peer_(peer),
      hook_(params.hook),
      connection_(std::move(connection)),
      router_(connection_.source_id(), params.settings.enable_expensive_packet_count_metrics),
      handshake_timeout_(params.settings.handshake_timeout) {
  async::ReceiveBatch::coalesce(socket_);
}

// A set bandwidth_ is the mark of an established connection, and pairs this decrement with the
// increment in on_established(). Without it, packets left in the batch mean that the handshake was
// dropped in the middle of a flush.
IoWorker::~IoWorker() {
  if (bandwidth_) Metrics::get().connections_in_memory.decrement();
  if (!bandwidth_ && !outgoing_.empty())
    Metrics::get().skipped_mid_handshake_flush_count.increment();
}

// ---- The handshake ----

async::Task<error::IoResult<>> IoWorker::handshake() {
  const Instant start = async::now();
  const Instant deadline = handshake_timeout_ ? async::after(*handshake_timeout_) : async::never;
  LOG_TRACE("sending client Initials to peer").with("scid", connection_.source_id());
  // by_packet tells what ended the last wait, and only chooses the trace text if the connection
  // turns out to be closed.
  for (bool by_packet = false; !connection_.is_established();) {
    if (auto sent = co_await send_all(); !sent) {
      LOG_ERROR("error writing packets to corvel's internal buffer")
          .with("error", sent.error())
          .with("scid", connection_.source_id());
      co_return std::unexpected(error::IoError(error::IoKind::other, sent.error()));
    }
    // Looked at after sending, so that the close which answers a refused packet is on its way
    // before the socket is given up.
    if (is_over()) co_return std::unexpected(fail_handshake(by_packet));

    // The connection's own timer may be due long before the deadline. If it fires after 1 s of 10
    // s, on_timeout_at() runs and the next round sends what that calls for, such as a repeated
    // Initial.
    Instant wake_at = std::min(deadline, connection_.timeout_instant().value_or(async::never));
    by_packet = co_await receive_before(wake_at);
    if (connection_.is_established() || async::now() < wake_at) continue;

    LOG_TRACE("connection timedout").with("scid", connection_.source_id());
    connection_.on_timeout_at(async::now());
    // If close() does not succeed, the loop goes round again, where is_over() can report a close
    // that came first.
    if (async::now() >= deadline && connection_.close(false, application_error, "")) {
      std::ignore = co_await send_all();
      skip_draining();
      Metrics::get().failed_handshakes.with({"timeout"}).increment();
      co_return std::unexpected(
          error::IoError(error::IoKind::timed_out, "handshake timeout expired"));
    }
  }
  on_established(start);
  co_return {};
}

// Whether packets have come. What the connection refuses of them has closed it.
async::Task<bool> IoWorker::receive_before(Instant deadline) {
  while (true) {
    auto received = co_await async::timeout_at(deadline, async::receive_batch(socket_, incoming_));
    if (!received) co_return false;
    // A batch ends the wait, and so does an error that process_incoming() returns. A socket error
    // that it passes over leads to another receive; the deadline is a point in time, so such
    // errors cannot prolong the wait.
    if (!process_incoming(*received) || *received) co_return true;
  }
}

// Whoever connects hears of the failure, and knows whether it matters.
error::IoError IoWorker::fail_handshake(bool by_packet) {
  LOG_TRACE("{}", by_packet ? "QUIC connection closed on_incoming"
                            : "pending connection closed on_timeout")
      .with("scid", connection_.source_id());
  // An error of this side takes precedence over the peer's. If neither has one, the failure holds
  // no close and is labelled "timeout".
  bool by_peer = !connection_.local_error() && connection_.peer_error();
  HandshakeFailure failure{connection_.source_id(),
                           by_peer ? connection_.peer_error() : connection_.local_error(), by_peer};
  Metrics::get().failed_handshakes.with({label_of(failure)}).increment();
  skip_draining();
  return {error::IoKind::timed_out, failure};
}

void IoWorker::on_established(Instant start) {
  LOG_DEBUG("QUIC connection established").with("scid", connection_.source_id());
  Duration elapsed = async::now() - start;
  // Must stay together with the creation of bandwidth_ below, or the destructor would leave the
  // gauge wrong.
  Metrics::get().connections_in_memory.increment();
  Metrics::get().handshake_time_seconds.with({"handshakeprotocol"}).observe(seconds(elapsed));
  bandwidth_.emplace(Metrics::get().utilized_bandwidth, async::now());
  report_.send({.audit_stats = {.transport_handshake_duration_us = elapsed / 1us,
                                .transport_handshake_start = async::wall_now() - elapsed,
                                .quic_connection_id = connection_.source_id().to_text()},
                .connection_stats = QuicConnectionStats::from_conn(connection_, {})});
}

// ---- Running ----

async::Task<> IoWorker::run(std::unique_ptr<QuicApplication> application,
                            async::CancellationToken released) {
  LOG_TRACE("Creating IoWorker with stage: RunningApplication");
  error::Result<> result = application->on_conn_established(connection_);
  // An application that fails here is not kept in application_. close() therefore neither tells it
  // of the end nor asks it for its datagram drops.
  if (result) {
    application_ = std::move(application);
    result = co_await work_loop(std::move(released));
  } else {
    LOG_WARN("Handshake stage on_connection_established failed").with("error", result.error());
  }
  co_await close(std::move(result));
}

async::Task<error::Result<>> IoWorker::work_loop(async::CancellationToken released) {
  async::Sleep timer(async::now());
  auto cancelled = released.cancelled();
  platform::Result<std::size_t> received;
  CO_TRY(application_->process_reads());  // what came with the handshake

  while (true) {
    // The application writes before packets are gathered, so what it has now leaves in this turn.
    // on_sent() follows the flush, and is skipped when the connection is over, since close() then
    // tells the application.
    CO_TRY(application_->process_writes());
    Instant now = async::now();
    bool has_more = CO_TRY(gather_data_from_corvel_conn(now));
    if (!try_flush()) co_await flush_buffer_to_socket();
    if (is_over()) co_return {};
    application_->on_sent();
    report_bandwidth(now);
    arm(timer);

    // With more to send, this only looks at what else is ready.
    if (has_more) application_->work_arrived().notify_one();
    // The packets branch also leaves its result in received, which is read only after that wake.
    // Work needs no branch below: the next turn begins with process_writes().
    Wake wake = co_await async::select(
        async::on(cancelled, [] { return Wake::released; }),
        async::on(timer, [] { return Wake::timer; }),
        async::on(async::receive_batch(socket_, incoming_),
                  [&](auto batch) { return received = batch, Wake::packets; }),
        async::on(application_->work_arrived().notified(), [] { return Wake::work; }));

    if (wake == Wake::released) {
      LOG_DEBUG("shutting down incoming packet router due to cancellation");
      // Gives the application a last turn to write. A failure here becomes the result of the loop,
      // and so decides the code with which close() ends the connection.
      co_return application_->process_writes();
    }
    if (wake == Wake::timer) connection_.on_timeout_at(async::now());
    if (wake == Wake::packets) {
      // A packet that the connection refuses ends the loop, and close() then sends what is due.
      // The application reads only after the whole batch has gone in.
      CO_TRY(process_incoming(received));
      CO_TRY(application_->process_reads());
    }
    // The tasks that take what was read and bring what is sent may have to share this thread.
    // Answers that they give at once then leave in the same packets as the acknowledgements.
    if (wake == Wake::packets || has_more) co_await async::yield();
  }
}

void IoWorker::arm(async::Sleep& timer) {
  Instant deadline = connection_.timeout_instant().value_or(async::never);
  // Logged once for each loss of the timer, not on each turn, because the reset below leaves the
  // timer at never.
  if (deadline == async::never && timer.deadline() != async::never) {
    LOG_ERROR("timeout deadline is None deadline:None release_time:None wait_deadline:None");
  }
  timer.reset(deadline);
}

void IoWorker::report_bandwidth(Instant now) {
  if (!bandwidth_->update(connection_, now)) return;
  report_.modify([&](ConnectionReport& report) {
    report.audit_stats.max_bandwidth = bandwidth_->max_bandwidth();
    // The loss is a fraction: 0.034 becomes 3. The bound keeps the value within the eight bits it
    // is cast to.
    report.audit_stats.max_loss_pct =
        static_cast<std::uint8_t>(std::min(std::round(bandwidth_->max_loss() * 100), 255.0f));
    return false;  // only the end is worth waking anybody
  });
}

// ---- Closing ----

async::Task<> IoWorker::close(error::Result<> result) {
  LOG_TRACE("Creating IoWorker with stage: Close");
  // Only connections that ended well and have measured a bandwidth count in these metrics. Bits
  // per second become megabits, so 25,000,000 is observed as 25.
  if (result && bandwidth_->max_bandwidth() > 0) {
    Metrics::get().max_bandwidth_mbps.observe(static_cast<double>(bandwidth_->max_bandwidth()) *
                                              1e-6);
    Metrics::get().max_loss_pct.observe(bandwidth_->max_loss() * 100);
  }
  if (application_) application_->on_conn_close(result);
  // The result is ignored because the connection may have ended already: work_loop() also returns
  // without an error when is_over() holds.
  std::ignore = connection_.close(false, result ? no_error : internal_error, "");
  std::ignore = co_await send_all();
  skip_draining();

  // Taken after the last packets were sent, so that they are counted.
  auto stats = QuicConnectionStats::from_conn(
      connection_, application_ ? application_->dgram_drops() : DatagramDropStats());
  // All of it changes in one step, so whoever sees ended also sees the reason and the final
  // statistics. Unlike report_bandwidth(), this does not return false, and so wakes the
  // subscribers.
  report_.modify([&](ConnectionReport& report) {
    QuicAuditStats& audit = report.audit_stats;
    note_code(connection_.peer_error(), audit.recvd_conn_close_application_error_code,
              audit.recvd_conn_close_transport_error_code);
    note_code(connection_.local_error(), audit.sent_conn_close_application_error_code,
              audit.sent_conn_close_transport_error_code);
    if (!result) {
      report.failure = result.error();
      audit.connection_close_reason = result.error().to_text();
    }
    report.connection_stats = stats;
    report.local_error = connection_.local_error();
    report.peer_error = connection_.peer_error();
    report.timed_out = connection_.is_timed_out();
    report.ended = true;
  });
}

// Lets the connection close now, so that its trace is complete before anybody hears of the end.
void IoWorker::skip_draining() {
  // Tells the connection that its draining deadline has come, instead of waiting for it. The test
  // for draining matters, as the timer of a live connection stands for something else. Callers
  // send their last packets before this.
  if (auto end = connection_.timeout_instant(); end && connection_.is_draining())
    connection_.on_timeout_at(*end);
  connection_.clear_qlog_sink();
}

// ---- Packets ----

error::Result<> IoWorker::process_incoming(const platform::Result<std::size_t>& received) {
  if (!received) {
    // Mostly the answer of a host or router to an earlier packet, which anybody could have forged.
    if (is_news(received.error()))
      LOG_DEBUG("Incoming packet router encountered recvmsg error")
          .with("error", error::IoError(received.error()));
    // Only this error is returned and ends the work loop. After any other the next receive is
    // tried.
    if (received.error() != std::errc::invalid_argument) return {};
    LOG_ERROR("incoming packet router failed").with("error", error::IoError(received.error()));
    return std::unexpected(received.error());
  }
  Instant now = async::now();
  for (auto& [bytes, sender] : incoming_.datagrams()) {
    // What the router does not admit is skipped without reaching the connection, and the rest of
    // the batch goes on.
    if (!router_.admits(bytes, sender.address)) continue;
    TRY(connection_.recv(bytes.first(std::min(bytes.size(), max_received_size)), {peer_, local_},
                         now));
    // The router is told once, and in the middle of a batch if need be, so that the packets behind
    // this one are already judged by its new state.
    if (!router_.is_established() && connection_.is_established())
      router_.on_established(peer_.address);
  }
  return {};
}

corvel::Result<bool> IoWorker::gather_data_from_corvel_conn(Instant now) {
  // The limit is tested between runs, so the last run may exceed it. The result is false only when
  // the connection has nothing more to send; a full batch or a spent limit gives true, and the
  // caller has to come back.
  for (std::size_t packets = 0; packets < max_packets_per_pass;) {
    auto room = outgoing_.room(max_run_size);
    if (room.empty()) break;
    auto run = connection_.send_batch(room, now);
    if (!run && run.error() == corvel::Error::Done) return false;
    if (!run) {
      std::ignore = connection_.close(false, internal_error, "");
      return std::unexpected(run.error());
    }
    // Splits the run into its packets, of which the last may be shorter: 3000 bytes in segments of
    // 1200 are added as 1200, 1200 and 600, and count as three. The segment size must not be zero,
    // or this would not end.
    for (std::size_t at = 0; at < run->size; at += run->segment_size, ++packets)
      outgoing_.add(std::min(run->segment_size, run->size - at));
  }
  return true;
}

// False when the socket or the interface is full. What is refused is lost like any other packet.
bool IoWorker::try_flush() {
  while (!outgoing_.empty()) {
    auto sent = outgoing_.try_send(socket_);
    if (sent) continue;
    if (sent.error() == std::errc::operation_would_block ||
        sent.error() == std::errc::no_buffer_space)
      return false;
    // The loop goes on after such an error, so it relies on try_send() having taken the refused
    // packets out of the batch.
    on_send_error(sent.error());
  }
  return true;
}

async::Task<> IoWorker::flush_buffer_to_socket() {
  Metrics::get().write_errors.with({"wouldblock"}).increment();
  Instant start = async::now();
  for (int waits = 0; !outgoing_.empty();) {
    auto sent = co_await async::send_batch(socket_, outgoing_);
    if (sent) continue;
    bool is_full = sent.error() == std::errc::no_buffer_space;
    // Only full interfaces use up waits, and a successful send does not give them back: the limit
    // holds for the whole flush. The 101st such error gives up the batch.
    if (is_full && waits++ < max_waits_for_buffers) {
      co_await async::sleep(wait_for_buffers);
      continue;
    }
    on_send_error(sent.error());
    if (is_full) outgoing_.clear();  // it keeps what has found no buffers
  }
  Metrics::get().send_to_wouldblock_duration_s.observe(seconds(async::now() - start));
}

void IoWorker::on_send_error(std::error_code error) {
  // Once established, each error is counted and none is logged. During the handshake it is logged
  // instead, but not again while the same error repeats.
  if (bandwidth_) return Metrics::get().write_errors.with({"err"}).increment();
  if (!is_news(error)) return;
  LOG_DEBUG("error sending client Initial packets to peer")
      .with("error", error::IoError(error))
      .with("peer_addr", peer_)
      .with("scid", connection_.source_id());
}

// The same error may come for each packet.
bool IoWorker::is_news(std::error_code error) { return std::exchange(last_error_, error) != error; }

// Sends until the connection has nothing left, with no reading in between, as the handshake and
// the close need. Errors of the socket do not show in the result, only those of the connection.
async::Task<corvel::Result<>> IoWorker::send_all() {
  for (bool has_more = true; has_more;) {
    has_more = CO_TRY(gather_data_from_corvel_conn(async::now()));
    if (!try_flush()) co_await flush_buffer_to_socket();
  }
  co_return {};
}

}  // namespace corvel_async
