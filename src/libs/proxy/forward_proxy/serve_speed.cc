// The proxy as the daemon runs it, but over plain TCP: for speed/proxy.sh.
//
//   forward_proxy_serve_speed 127.0.0.1:40000

#include <cstdio>

#include "async/runtime.h"
#include "async/spawn.h"
#include "forward_proxy/direct_connector.h"
#include "forward_proxy/forward_proxy.h"

namespace {

using namespace forward_proxy;

// Runs the proxy as a task of its own and waits for it to end. What the task hands back is the
// error that stopped it.
async::Task<error::IoError> serve(ip::SocketAddress local) {
  auto socket = ForwardProxy::bind(local).value();
  auto proxy = async::spawn(
      "proxy", run(ForwardProxy::listen(std::move(socket), {connect_directly}).value()));
  co_return (co_await proxy.wait()).value();
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 2) return 2;
  async::Runtime runtime(async::Runtime::Options{});
  auto stopped = runtime.block_on(serve(ip::SocketAddress::from_text(arguments[1]).value()));
  std::fprintf(stderr, "%s\n", stopped.to_text().c_str());
  // Serving has no successful end, so this is 1 with the error on stderr. A wrong count of
  // arguments gives 2 and prints nothing.
  return 1;
}
