/*
 * Runs the whole proxy on real sockets. Rig starts it next to an echo server on the loopback
 * address, and open_relay gives a client whose CONNECT has been granted. As clients, proxy and
 * servers share one process, counting its open sockets shows what the proxy holds and whether it
 * lets go. SilentServers replaces some targets with memory streams that nobody reads, and the
 * tests at the end send curl through the proxy.
 */
#include "forward_proxy/forward_proxy.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <functional>

#include "async/blocking.h"
#include "async/memory_stream.h"
#include "async/spawn.h"
#include "async/task_set.h"
#include "async/testing.h"
#include "async/time.h"
#include "bed/scenario.h"
#include "events/capture.h"
#include "forward_proxy/direct_connector.h"

namespace forward_proxy {
namespace {

using namespace std::chrono_literals;
using async::Task;
using async::TcpStream;
using testing::HasSubstr;

const ip::Address loopback(127, 0, 0, 1);

// A proxy, and a server that returns what it was sent once that has ended.
class Rig {
 public:
  explicit Rig(Connector connector = {connect_directly}) {
    // Port 0 lets the system choose a free one, which address() finds out afterwards.
    auto bound = ForwardProxy::bind({loopback, 0}).value();
    auto created = ForwardProxy::listen(std::move(bound), std::move(connector)).value();
    // A duplicate refers to the same socket, so a test can ask for its address or disturb it after
    // the proxy has moved into its task.
    socket = async::Descriptor(platform::Descriptor(dup(created.listener.descriptor().get())));
    proxy = async::spawn("proxy", run(std::move(created)));
  }

  Task<TcpStream> open_relay() {
    return open_relay(async::local_address(listener_.descriptor())->to_text());
  }
  Task<TcpStream> open_relay(std::string target) {
    TcpStream client = (co_await TcpStream::connect(address())).value();
    EXPECT_TRUE(co_await client.write_all("CONNECT " + target + " HTTP/1.1\r\n\r\n"));
    // The length of "HTTP/1.1 200 OK" with its two line ends. Reading no more leaves the relayed
    // bytes to the test.
    std::array<std::uint8_t, 19> reply;
    EXPECT_TRUE(co_await client.read_exact(reply));
    co_return client;
  }

  ip::SocketAddress address() const { return *async::local_address(socket); }

  async::Descriptor socket;  // on which the proxy listens
  async::TaskHandle<error::IoError> proxy;

 private:
  static Task<> echo(TcpStream peer) {
    if (auto all = co_await peer.read_to_end(1 << 30)) std::ignore = co_await peer.write_all(*all);
  }
  Task<> serve() {
    // Owned by this coroutine, so the echo tasks end together with the server.
    async::TaskSet<> peers;
    while (true) {
      if (auto peer = co_await listener_.accept()) peers.spawn("echo", echo(*std::move(peer)));
    }
  }

  async::TcpListener listener_ = *async::TcpListener::bind({loopback, 0});
  // Declared after listener_, which serve() uses, and so destroyed before it. Both exist before
  // the constructor's body starts the proxy.
  async::TaskHandle<> server_ = async::spawn("server", serve());
};

Task<bool> echoes(TcpStream client, std::string bytes) {
  // The shutdown has to come before the read, as echo sends nothing back until it has seen the
  // end.
  co_return co_await client.write_all(bytes) && co_await client.shutdown() &&
      co_await client.read_to_end(bytes.size()) == bytes;
}

void reset(TcpStream stream) {
  // Lingering for zero seconds makes the close send a reset instead of an orderly end. The close
  // comes when stream goes out of scope.
  const linger at_once{.l_onoff = 1, .l_linger = 0};
  setsockopt(stream.descriptor().get(), SOL_SOCKET, SO_LINGER, &at_once, sizeof(at_once));
}

std::size_t open_sockets() {
  std::size_t count = 0;
  std::error_code closed_meanwhile;
  for (const auto& entry : std::filesystem::directory_iterator("/dev/fd"))
    count += entry.is_socket(closed_meanwhile);
  return count;
}

void allow_descriptors(rlim_t count) {
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  // Only the soft limit changes, and it cannot go above the hard one, so the result may be lower
  // than count.
  limit.rlim_cur = std::min(count, limit.rlim_max);
  EXPECT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
}

Task<bool> eventually(std::function<bool()> holds) {
  for (async::Instant end = async::after(30s); !holds() && async::now() < end;)
    co_await async::sleep(5ms);
  co_return holds();
}

ASYNC_TEST_ON_THREADS(ForwardProxy, AThousandRelaysAtOnceLeaveNoDescriptor) {
  // The test needs more than 4000 descriptors in this one process.
  allow_descriptors(8192);
  Rig rig;
  const std::size_t before = open_sockets();
  std::vector<TcpStream> clients;
  while (clients.size() < 1000) clients.push_back(co_await rig.open_relay());
  // Four for each relay: the client's, the proxy's two, and the one that the echo server accepted.
  EXPECT_TRUE(co_await eventually([&] { return open_sockets() == before + 4000; }));

  // Half of them say something, and half just leave.
  for (std::size_t i = 0; i < clients.size(); i += 2)
    EXPECT_TRUE(co_await echoes(std::move(clients[i]), std::string(i * 200, char(i))));
  clients.clear();
  // The proxy learns of a client's end in its own time, so the count has to be waited for.
  EXPECT_TRUE(co_await eventually([&] { return open_sockets() == before; }));
}

ASYNC_TEST_ON_THREADS(ForwardProxy, LeavesTheDaemonDescriptorsWhateverItsClientsDo) {
  allow_descriptors(8192);
  Rig rig;
  const std::size_t before = open_sockets();
  std::vector<TcpStream> idle;
  while (idle.size() < 2500) idle.push_back((co_await TcpStream::connect(rig.address())).value());
  // All 2500 clients hold a socket, but the proxy accepts no more than 2048 of them. The other 452
  // wait in the listener's backlog and cost it no descriptor.
  EXPECT_TRUE(co_await eventually([&] { return open_sockets() == before + 2500 + 2048; }));
  idle.clear();
  EXPECT_TRUE(co_await echoes(co_await rig.open_relay(), "served again"));
}

// Under the host "silent" the proxy finds servers that accept and never read.
class SilentServers : public Rig {
 public:
  SilentServers() : Rig({std::bind_front(&SilentServers::connect, this)}) {}

  std::vector<std::unique_ptr<async::ByteStream>> servers;

 private:
  Task<Connected> connect(Authority target) {
    // Other hosts are reached as usual, so a test can mix silent servers with the echo server.
    if (target.host != "silent") co_return co_await connect_directly(std::move(target));
    auto [near, far] = async::memory_streams();
    servers.push_back(std::move(far));
    co_return std::move(near);
  }
};

ASYNC_TEST(ForwardProxy, GivesThePlacesOfClientsThatHaveLeftToOthers) {
  allow_descriptors(8192);
  SilentServers rig;
  // Opened first and then left alone, so that it would be the first to go if only the time of
  // silence counted.
  TcpStream quiet = co_await rig.open_relay();
  while (rig.servers.size() < 2100) co_await rig.open_relay("silent:1");
  EXPECT_TRUE(co_await echoes(co_await rig.open_relay(), "served"));
  EXPECT_TRUE(co_await echoes(std::move(quiet), "quiet for longest, but still there"));
}

ASYNC_TEST(ForwardProxy, NoticesThatAClientHasLeftWhileItWaitsForTheServer) {
  SilentServers rig;
  const std::size_t before = open_sockets();
  TcpStream client = co_await rig.open_relay("silent:1");
  // The server never reads, so the buffers on the way fill up and the write cannot finish; the
  // time limit ends it. The proxy is then stuck with bytes that it cannot pass on.
  std::ignore = co_await async::timeout(1s, client.write_all(std::string(50'000'000, 'u')));
  reset(std::move(client));
  // The one left over is the proxy's side of the client's connection. The memory streams to the
  // server are no sockets.
  EXPECT_EQ(open_sockets(), before + 1);
  // Longer than the 60 seconds between two sweeps for failed connections.
  co_await async::sleep(2min);
  EXPECT_EQ(open_sockets(), before);
}

ASYNC_TEST(ForwardProxy, ADownloadThatBreaksOffDoesNotLookComplete) {
  Rig rig;
  auto server = async::TcpListener::bind({loopback, 0}).value();
  TcpStream client = co_await rig.open_relay(async::local_address(server.descriptor())->to_text());
  TcpStream peer = (co_await server.accept()).value();
  CO_ASSERT(co_await peer.write_all("half"));
  std::array<std::uint8_t, 4> half;
  // Read before the reset, so that the bytes have surely come through and the reset cannot
  // overtake them.
  CO_ASSERT(co_await client.read_exact(half));
  reset(std::move(peer));
  // An orderly end would make the four bytes look like the whole download.
  EXPECT_EQ((co_await client.read_to_end(1)).error(), std::errc::connection_reset);
}

// The usual cause is a lack of descriptors, but the sanitizers cannot do without any either.
ASYNC_TEST_ON_THREADS(ForwardProxy, OutlastsAcceptsThatFail) {
  events::Capture log("forward_proxy");
  Rig rig;
  TcpStream earlier = co_await rig.open_relay();

  // The proxy accepts on this same socket, so its accepts now fail.
  CO_ASSERT(shutdown(rig.socket.get(), SHUT_RD) == 0);
  CO_ASSERT(co_await eventually([&] {
    return testing::Value(log.lines(), testing::Contains(HasSubstr("Failed to accept")));
  }));
  // Makes the socket listen again. The proxy keeps trying after short pauses, so it needs no other
  // help.
  CO_ASSERT(listen(rig.socket.get(), 1) == 0);

  EXPECT_TRUE(co_await echoes(std::move(earlier), "still here"));
  EXPECT_TRUE(co_await echoes(co_await rig.open_relay(), "new"));
}

ASYNC_TEST_ON_THREADS(ForwardProxy, EndsWithAllItsClientsAtAFatalFailure) {
  Rig rig({[](Authority target) static -> Task<Connected> {
    if (target.host == "full") co_return std::unexpected(ConnectTcpError::fatal("no streams"));
    co_return co_await connect_directly(target);
  }});
  // The port stays taken for as long as the proxy runs.
  EXPECT_EQ(ForwardProxy::bind(rig.address()).error(), std::errc::address_in_use);
  TcpStream earlier = co_await rig.open_relay();
  // Not through open_relay, which expects a granted reply that this request never gets.
  TcpStream last = (co_await TcpStream::connect(rig.address())).value();
  CO_ASSERT(co_await last.write_all("CONNECT full:1 HTTP/1.1\r\n\r\n"));
  EXPECT_EQ(
      (co_await rig.proxy.wait())->to_text(),
      "Proxy encountered fatal error: The connect socket encountered a fatal error: no streams");
  // A client that had nothing to do with the failure loses its connection too, and sees a reset,
  // not an orderly end.
  EXPECT_EQ((co_await earlier.read_to_end(1)).error(), std::errc::connection_reset);
}

// ---- With curl ----

class Curl : public bed::Scenario {
 protected:
  // Calls `work` on another thread while the proxy listens on the Mac.
  void with_proxy(HostnameResolution resolution, std::function<void()> work) {
    mac.inside([&] { async::Runtime({.threads = 2}).block_on(serve_during(resolution, work)); });
  }

 private:
  static Task<> serve_during(HostnameResolution resolution, std::function<void()> work) {
    auto socket = ForwardProxy::bind({loopback, 40000}).value();
    auto proxy = ForwardProxy::listen(std::move(socket), {connect_directly, resolution}).value();
    auto task = async::spawn("proxy", run(std::move(proxy)));
    // The work blocks its thread while curl runs, so it must stay off the threads that serve the
    // proxy. The proxy's task lives until it returns.
    co_await async::blocking(std::move(work));
  }
};

TEST_F(Curl, DownloadsThroughEveryKindOfProxy) {
  with_proxy(HostnameResolution::Edge, [&] {
    // With socks4 and socks5, curl resolves the name itself and sends an address. With socks4a,
    // socks5h and http it leaves the name to the proxy.
    for (std::string kind : {"socks4", "socks4a", "socks5", "socks5h", "http"})
      EXPECT_TRUE(mac.downloads(3'000'000, {"-x", kind + "://127.0.0.1:40000"})) << kind;

    const bed::Words plain{"-x", "http://127.0.0.1:40000"};
    EXPECT_EQ(mac.fetch("http://site.example/bytes/3000000", plain).value(),
              mac.fetch("http://site.example/bytes/3000000").value());
    // curl keeps one connection to the proxy for all three requests.
    auto two =
        mac.run({"curl", "-s", plain[0], plain[1], "-w", "connects: %{num_connects}\n",
                 "http://site.example/", "http://other.example/", "http://127.0.0.1:1/", "-i"});
    // "connects: 0" shows that the second request reused the connection of the first, although its
    // host is another. The third target refuses, which the client sees as a 502.
    EXPECT_THAT(two.output, testing::ContainsRegex("from site.example.*connects: 1.*"
                                                   "from other.example.*connects: 0.*502 Bad"));
  });
}

TEST_F(Curl, LearnsWhyANameThatIsResolvedHereLeadsNowhere) {
  events::Capture log("dns_log");
  with_proxy(HostnameResolution::Device, [&] {
    const bed::Words socks{"-x", "socks5h://127.0.0.1:40000"};
    for (std::string host : {"v4.example", "v6.example"})
      EXPECT_TRUE(mac.fetch("http://" + host, socks)) << host;
    // 4 is the SOCKS5 code for an unreachable host, which curl shows in its message.
    EXPECT_THAT(mac.run({"curl", "-sS", socks[0], socks[1], "http://nowhere.example"}).errors,
                HasSubstr("nowhere.example. (4)"));
  });
  // One line for each of the three names: resolve_on_device logs before it checks whether any
  // address was found.
  EXPECT_THAT(log.lines(),
              testing::Contains(HasSubstr("Resolved proxy destination on device")).Times(3));
}

}  // namespace
}  // namespace forward_proxy
