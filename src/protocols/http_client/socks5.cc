/*
 * Talks to the proxy in two rounds: a greeting that offers one method, then the request to
 * connect. Each answer is read to its exact length, because the bytes after the last one already
 * belong to the target.
 */
#include "http_client/socks5.h"

#include <array>
#include <vector>

#include "error/try.h"

namespace http_client {
namespace {

constexpr std::uint8_t version = 5;
constexpr std::uint8_t no_login = 0;
constexpr std::uint8_t connect_command = 1;
enum AddressType : std::uint8_t { ipv4 = 1, domain = 3, ipv6 = 4 };

std::string_view text_of_reply(std::uint8_t reply) {
  constexpr std::array texts = {
      "succeeded",           "general failure",       "connection not allowed",
      "network unreachable", "host unreachable",      "connection refused",
      "TTL expired",         "command not supported", "address type not supported"};
  // The reply codes 0 to 8 are the indexes of the table.
  return reply < std::size(texts) ? texts[reply] : "unknown reply";
}

// The port goes last, high byte first: 443 becomes 1, 187.
std::vector<std::uint8_t> request_for(const ip::SocketAddress& target) {
  std::vector<std::uint8_t> request = {version, connect_command, 0,
                                       target.address.is_v4() ? ipv4 : ipv6};
  for (const std::uint8_t byte : target.address.bytes()) request.push_back(byte);
  request.push_back(static_cast<std::uint8_t>(target.port >> 8));
  request.push_back(static_cast<std::uint8_t>(target.port));
  return request;
}

}  // namespace

async::Task<error::Result<>> socks5_connect(async::ByteStream* proxy, ip::SocketAddress target) {
  const std::array<std::uint8_t, 3> greeting = {version, 1, no_login};
  CO_TRY(co_await proxy->write_all(greeting));
  std::array<std::uint8_t, 2> choice = {};
  CO_TRY(co_await proxy->read_exact(choice));
  if (choice[0] != version || choice[1] != no_login)
    co_return std::unexpected("no acceptable authentication method");

  const std::vector<std::uint8_t> request = request_for(target);
  CO_TRY(co_await proxy->write_all(request));
  std::array<std::uint8_t, 5> reply = {};  // up to the first byte of the bound address
  CO_TRY(co_await proxy->read_exact(reply));
  const std::uint8_t type = reply[3];
  // Looked at before the rest, so that a refusal gives the proxy's reason.
  if (reply[1] != 0) co_return std::unexpected(std::string(text_of_reply(reply[1])));
  if (reply[0] != version || (type != ipv4 && type != domain && type != ipv6))
    co_return std::unexpected("invalid reply");
  // One byte of the address has been read: IPv4 leaves 3, IPv6 15. For a domain that byte is its
  // length. The port adds 2, so IPv4 needs 5 more.
  std::vector<std::uint8_t> rest((type == domain ? reply[4] : type == ipv4 ? 3 : 15) + 2);
  CO_TRY(co_await proxy->read_exact(rest));
  co_return {};
}

}  // namespace http_client
