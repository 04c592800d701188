// On a runtime of one thread:
//
//   download PORT PATH [qlog]   fetches the path from a server on loopback, and prints the bytes
//   datagrams SECONDS [qlog]    has our own server, on another thread, send datagrams back; prints
//                               the Mbit/s that make it both ways, and our thread's ns for each
//
// With "qlog" every event becomes text, as for the always-on buffer, and is thrown away.

#include <fmt/format.h>

#include "async/runtime.h"
#include "error/try.h"
#include "http3_testing/client.h"
#include "http3_testing/test_server.h"

namespace {

using namespace std::chrono_literals;
using namespace http3_testing;

// Stores events as records and does nothing in its other calls, which bounds the cost of tracing
// to what the buffer itself takes.
class ForgetfulSink : public qlog::QlogSink {
  qlog::Result start_log(const qlog::QlogSeq&) override { return {}; }
  qlog::Result add_json_event(const qlog::JsonEvent&, json::Layout) override { return {}; }
  qlog::Result finish_log() override { return {}; }
  qlog::Result add_event(const qlog::Event& event, json::Layout) override {
    // Emptied before the add once past 65536, so memory stays bounded however long the run is, and
    // the newest event is always kept.
    if (records_.size() > 65536) records_.clear();
    records_.add(event);
    return {};
  }

  qlog::RecordBuffer records_;
};

// A fresh sink for each request, so no two connections write into one buffer.
class Tracing : public corvel_async::ConnectionHook {
  std::unique_ptr<qlog::QlogSink> create_qlog_sink(const corvel_async::QlogSinkRequest&) override {
    return std::make_unique<ForgetfulSink>();
  }
};

async::Task<error::Result<>> download(std::string port, std::string path,
                                      corvel_async::ConnectionParams params) {
  params.settings.max_recv_udp_payload_size = 1500;
  http3::Connection connection =
      co_await connect(CO_TRY(ip::SocketAddress::from_text("127.0.0.1:" + port)), params);
  http3::Response response = CO_TRY(co_await connection.sender().send_request(request(path)));
  // An empty chunk ends the body and so the loop below. A failed read leaves through CO_TRY, and
  // no count is printed.
  std::size_t bytes = 0;
  while (std::size_t size = CO_TRY(co_await response.body.next()).size()) bytes += size;
  fmt::print("{}\n", bytes);
  // Waiting for closed() keeps this task going until the connection has ended, instead of
  // returning right after the close was asked for.
  connection.controller().close_connection({});
  co_await connection.quic().closed();
  co_return {};
}

// CPU time of the calling thread, so time spent waiting is not counted. Two readings can be
// compared only if both are taken on the same thread, which the single thread of the runtime
// provides.
double thread_nanoseconds() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) * 1e9 + static_cast<double>(time.tv_nsec);
}

async::Task<error::Result<>> datagrams(ip::SocketAddress server, int seconds,
                                       corvel_async::ConnectionParams params) {
  constexpr std::size_t size = 1280;
  constexpr std::size_t window = 128;  // fits the default buffers of the sockets
  params.settings.cc_algorithm = "cwnd_max";
  http3::Connection connection = co_await connect(server, params);
  auto tunnel = CO_TRY(http::Request::create(http::Method::connect(), "http://localhost"));
  tunnel.protocol = "connect-ip";
  auto socket = CO_TRY(co_await connection.sender().send_request(std::move(tunnel))).datagrams;
  socket->set_mode(http3::DatagramStreamMode::WithContextId);

  const std::vector<std::uint8_t> payload(size);
  http3::DatagramBatch in, out;
  double returned = 0;
  const double time_before = thread_nanoseconds();
  // Credit keeps the number of datagrams under way near the window. At first 128 go out; if 40
  // come back, the next round sends 40.
  std::size_t credit = window;
  for (auto end = async::after(seconds * 1s); async::now() < end;) {
    while (out.size() < credit) out.append(payload);
    CO_TRY(co_await socket->send(out));
    bool answered = (co_await async::timeout(20ms, socket->receive(in))).has_value();
    // After 20 ms of silence the datagrams under way are taken as lost and a full window is sent.
    // Without this, one lost window would leave both sides waiting until the end.
    credit = answered ? in.size() : window;
    if (answered) returned += static_cast<double>(in.size());
  }
  // With 1,000,000 datagrams returned in 10 s: 1e6 * 1280 * 8 / 10 / 1e6 = 1024 Mbit/s. The second
  // number divides the thread's CPU time by the same count, so it holds the cost of sending and of
  // receiving.
  fmt::print("{:.0f} {:.0f}\n", returned * size * 8 / seconds / 1e6,
             (thread_nanoseconds() - time_before) / returned);
  co_return {};
}

async::Task<std::unique_ptr<TestServer>> start_server() {
  co_return std::make_unique<TestServer>(authority(),
                                         TestServer::Options{.configure = [](auto& config) {
                                           config.set_cc_algorithm_name("cwnd_max").value();
                                         }});
}

// Spawns the task and waits for its handle, so that the measured work runs as a task of the
// runtime and not directly inside block_on.
template <class T>
async::Task<T> on_pool(async::Task<T> task) {
  auto handle = async::spawn("measured", std::move(task));
  co_return (co_await handle.wait()).value();
}

}  // namespace

int main(int count, char** values) {
  std::vector<std::string> arguments(values + 1, values + count);
  if (arguments.size() < 2) return 2;
  corvel_async::ConnectionParams params;
  if (arguments.back() == "qlog") params.hook = std::make_shared<Tracing>();

  // The server is declared after both runtimes and is therefore destroyed before them. Its own
  // runtime keeps its work off the thread whose time is measured.
  async::Runtime far_side({.threads = 1});
  async::Runtime runtime({.threads = 1});
  std::unique_ptr<TestServer> server;
  // Whether the server exists selects the mode below; a first argument other than "datagrams"
  // means a download.
  if (arguments[0] == "datagrams") server = far_side.block_on(start_server());
  auto outcome = runtime.block_on(
      on_pool(server ? datagrams(server->address(), std::stoi(arguments[1]), params)
                     : download(arguments[1], arguments.at(2), params)));
  if (!outcome) fmt::print(stderr, "{}\n", outcome.error().to_text());
  return outcome ? 0 : 1;
}
