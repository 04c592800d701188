// The kinds of connections that the standard provider opens. For this module only.

#pragma once

#include "async/byte_stream.h"
#include "dns_resolver/connection.h"

namespace dns_resolver {

// Each query has a socket of its own, so that a forger must guess its port as well as its id.
std::shared_ptr<Connection> udp_connection(NameServer server, ConnectionSettings settings);
// Over TCP or TLS.
std::shared_ptr<Connection> stream_connection(std::unique_ptr<async::ByteStream> stream);
std::shared_ptr<Connection> https_connection(std::unique_ptr<async::ByteStream> stream,
                                             const NameServer& server,
                                             const ConnectionSettings& settings);

std::uint16_t random_u16();
Result<std::string> encode_query(const dns::Message& query);
// Whether it has the query's id and repeats its question.
bool is_response_to(const dns::Message& query, const dns::Message& response);
Result<dns::Message> decode_response(const dns::Message& query, std::string_view bytes);

// `exchange`, or a timeout.
template <class T>
async::Task<Result<T>> until(async::Instant deadline, async::Task<Result<T>> exchange) {
  co_return (co_await async::timeout_at(deadline, std::move(exchange)))
      .value_or(std::unexpected(NetError::Kind::timeout));
}

}  // namespace dns_resolver
