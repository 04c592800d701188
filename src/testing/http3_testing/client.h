// Short forms for tests. They throw what they do not expect.

#pragma once

#include "async/oneshot.h"
#include "http3/client.h"
#include "tls/test_server.h"

namespace http3_testing {

// With the certificates "server" and "client". The same for all tests of a process.
const tls::TestAuthority& authority();

async::Task<http3::Connection> connect(ip::SocketAddress server,
                                       corvel_async::ConnectionParams params = {});

// A GET, or with a body a POST.
http::Request request(std::string_view path, http::Body body = {});

// The body of the response, or "failed: " and why not.
async::Task<std::string> fetch(http3::SendRequest sender, http::Request request);

// Runs the function on the connection's task.
template <class Function, class T = std::invoke_result_t<Function, corvel::Connection&>>
async::Task<T> ask(corvel_async::H3Controller controller, Function function) {
  auto answer = async::oneshot<T>();
  controller.run_on_connection(
      [function, sender = std::move(answer.sender)](corvel::Connection& quic) mutable {
        sender.send(function(quic));
      });
  co_return (co_await answer.receiver.receive()).value();
}

}  // namespace http3_testing
