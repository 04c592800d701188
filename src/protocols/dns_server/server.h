// The serving end of DNS over UDP and TCP.

#pragma once

#include <functional>
#include <optional>
#include <string>

#include "async/task.h"
#include "async/tcp.h"
#include "async/time.h"
#include "async/udp.h"
#include "dns/message.h"

namespace dns_server {

// Answers a query. Called on any thread, for many queries at once. It never sees responses,
// unreadable messages, other opcodes or other versions of EDNS: the server deals with those.
using Handler = std::function<async::Task<dns::Message>(dns::Message query)>;

// serve_udp and serve_tcp run until they are dropped, which ends the queries under way, or until
// their socket fails; then they return why. Answers over UDP are cut to the client's size.
async::Task<std::error_code> serve_udp(async::UdpSocket socket, Handler handler);
// A client has `time_limit` for its next query, and as long to take an answer.
async::Task<std::error_code> serve_tcp(async::TcpListener listener, async::Duration time_limit,
                                       Handler handler);

// One connection, of TCP or TLS. Answers leave as they are ready, in any order.
async::Task<> serve_stream(std::unique_ptr<async::ByteStream> stream, async::Duration time_limit,
                           Handler handler);

}  // namespace dns_server
