/*
 * Runs the gtlsserver and gtlsclient programs as child processes, so that tests can talk to
 * another implementation. The server is started on a free port, which is then looked up by process
 * number in the list of sockets; the client runs until it ends, and its exit status is the result.
 */
#include "http3_testing/ngtcp2.h"

#include "async/time.h"

namespace http3_testing {
namespace {

// The program does not say which port it got.
async::Task<std::optional<ip::SocketAddress>> udp_address_of(int process) {
  auto ss =
      async::Child::start(
          {.program = "/usr/bin/ss", .arguments = {"-Hulnp"}, .output = async::Child::Stream::pipe})
          .value();
  std::string sockets = (co_await ss.output.read_to_end(1 << 24)).value();
  // The commas keep process 12 from matching 123.
  std::size_t owner = sockets.find(",pid=" + std::to_string(process) + ",");
  if (owner == std::string::npos) co_return std::nullopt;
  std::size_t begin = sockets.rfind("127.0.0.1:", owner);
  co_return ip::SocketAddress::from_text(sockets.substr(begin, sockets.find(' ', begin) - begin))
      .value();
}

}  // namespace

async::Task<Ngtcp2Server> Ngtcp2Server::start(const tls::TestAuthority* authority,
                                              std::vector<std::string> options) {
  // The caller's options go first, since the address, port and files must come last. Port 0 lets
  // the system choose a free one.
  options.insert(options.end(), {"--quiet", "--timeout=120s", "--handshake-timeout=120s",
                                 "--htdocs=" + authority->file(""), "127.0.0.1", "0",
                                 authority->file("server.key"), authority->file("server.crt")});
  auto child =
      async::Child::start({.program = "/usr/sbin/gtlsserver", .arguments = options}).value();
  // Each 5 ms without an exit leads to another look for the socket. If the program ends before it
  // has one, the loop is left and the start fails.
  while (!co_await async::timeout(std::chrono::milliseconds(5), child.wait())) {
    if (auto address = co_await udp_address_of(child.process()))
      co_return Ngtcp2Server{std::move(child), *address};
  }
  throw std::runtime_error("gtlsserver did not start");
}

async::Task<bool> ngtcp2_fetch(const tls::TestAuthority* authority, ip::SocketAddress server,
                               std::string path, std::vector<std::string> options) {
  // The client has to leave once its streams are closed, or the wait below would last until the
  // timeout.
  options.insert(options.end(),
                 {"--quiet", "--timeout=120s", "--handshake-timeout=120s",
                  "--exit-on-all-streams-close", "--download=" + authority->file(""), "127.0.0.1",
                  std::to_string(server.port), "https://localhost" + path});
  auto child = async::Child::start({.program = "/usr/bin/gtlsclient",
                                    .arguments = options,
                                    .error = async::Child::Stream::inherited})
                   .value();
  co_return (co_await child.wait()).value().success();
}

}  // namespace http3_testing
