// The proxy as the daemon runs it, with log entries and statistics: for speed/dns.sh.
//
//   dns_proxy_serve_speed 127.0.2.2:53 UPSTREAM_ADDRESS THREADS

#include <cstdio>

#include "async/runtime.h"
#include "dns_proxy/serve.h"
#include "stats/recorder.h"

namespace {

// The listening address doubles as the tunnel's, because DnsOverVayl without a tunnel address ends
// at once with NoTunnelForDNS. The upstream must therefore be of the same family as the local
// address. No receiver subscribes to the log sender, so log entries are made but nobody reads them
// here.
async::Task<dns_proxy::DnsServeError> serve(ip::SocketAddress local, ip::Address upstream) {
  dns_proxy::DnsSockets sockets;
  sockets.udp.push_back(async::UdpSocket::open(local.address).value());
  sockets.udp.back().bind(local).value();
  dns_proxy::DnsConfiguration configuration{
      .mode = settings::DnsMode::DnsOverVayl,
      .upstream_addresses = {upstream},
      .log_sender = async::BroadcastSender<dns_log::DnsLogEntry>(1024)};
  auto proxy = async::spawn(
      "proxy", dns_proxy::serve_dns(configuration, {.tun_address = {{local.address, 0}}},
                                    std::move(sockets)));
  co_return (co_await proxy.wait()).value();
}

}  // namespace

int main(int count, char** arguments) {
  // The count includes the program's own name, so exactly three arguments are required.
  if (count != 4) return 2;
  std::ignore = stats::install(std::make_shared<stats::StatisticsRecorder>());
  async::Runtime runtime({.threads = static_cast<unsigned>(std::stoul(arguments[3]))});
  auto stopped = runtime.block_on(serve(ip::SocketAddress::from_text(arguments[1]).value(),
                                        ip::Address::from_text(arguments[2]).value()));
  std::fprintf(stderr, "%s\n", stopped.to_text().c_str());
  // Serving ends only when it can't go on, so getting here is a failure.
  return 1;
}
