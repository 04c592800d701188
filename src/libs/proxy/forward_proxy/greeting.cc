#include "forward_proxy/greeting.h"

#include <utility>

#include "events/log.h"
#include "text/bytes.h"
#include "text/utf8.h"

namespace forward_proxy {
namespace {

using namespace std::string_view_literals;
using error::IoKind;
using Step = Greeting::Step;

constexpr auto npos = std::string_view::npos;
constexpr char connect_command = 1;

constexpr auto socks4_connected = "\x00\x5a\0\0\0\0\0\0"sv;
constexpr auto socks4_rejected = "\x00\x5b\0\0\0\0\0\0"sv;

// Clients read a reply up to its bound address, 127.0.0.1:0, before they look at its code.
struct Socks5Reply {
  std::string_view name;
  std::string_view bytes;
};
constexpr Socks5Reply succeeded{"Succeeded", "\5\0\0\1\x7f\0\0\1\0\0"sv};
constexpr Socks5Reply failed{"Failed", "\5\1\0\1\x7f\0\0\1\0\0"sv};
constexpr Socks5Reply host_unreachable{"HostUnreachable", "\5\4\0\1\x7f\0\0\1\0\0"sv};
constexpr Socks5Reply connection_refused{"ConnectionRefused", "\5\5\0\1\x7f\0\0\1\0\0"sv};
constexpr Socks5Reply command_not_supported{"CommandNotSupported", "\5\7\0\1\x7f\0\0\1\0\0"sv};
constexpr Socks5Reply address_type_not_supported{"AddressTypeNotSupported",
                                                 "\5\x08\0\1\x7f\0\0\1\0\0"sv};
enum AddressType : char { Ipv4 = 1, DomainName = 3, Ipv6 = 4 };

constexpr auto connect_prelude = "CONNECT "sv;
constexpr auto http_connected = "HTTP/1.1 200 OK\r\n\r\n"sv;
constexpr auto bad_request = "HTTP/1.1 400 Bad Request\r\n\r\n"sv;
constexpr auto bad_gateway = "HTTP/1.1 502 Bad Gateway\r\n\r\n"sv;
constexpr auto head_too_large = "HTTP/1.1 431 Request Header Fields Too Large\r\n\r\n"sv;
constexpr std::size_t max_headers = 64;
constexpr std::size_t longest_socks_message = 1024;

Step refuse(std::string why, std::string_view reply = {}) {
  return {.outcome = error::IoError(IoKind::invalid_data, std::move(why)), .reply = reply};
}

std::size_t byte_at(std::string_view bytes, std::size_t place) {
  return static_cast<std::uint8_t>(bytes[place]);
}

std::uint16_t port_at(std::string_view bytes, std::size_t place) {
  return static_cast<std::uint16_t>(byte_at(bytes, place) << 8 | byte_at(bytes, place + 1));
}

template <std::size_t size>
ip::Address address_at(std::string_view bytes, std::size_t place) {
  return ip::Address(text::bytes_of(bytes).subspan(place).first<size>());
}

// Version, command, port, address, a user and a zero. After the addresses 0.0.0.1 to 0.0.0.255
// there is also a name and a zero.
Step read_socks4(std::string_view received) {
  std::size_t end = received.find('\0', 8);
  if (end == npos) return {};
  if (received[1] != connect_command)
    return refuse("Unsupported SOCKS4 command: " + std::to_string(byte_at(received, 1)),
                  socks4_rejected);
  std::uint16_t port = port_at(received, 2);
  if (received.substr(4, 3) != "\0\0\0"sv || received[7] == 0)
    return {ClientRequest{Protocol::socks4, socket_authority({address_at<4>(received, 4), port})},
            end + 1};

  std::size_t name_end = received.find('\0', end + 1);
  if (name_end == npos) return {};
  std::string_view name = received.substr(end + 1, name_end - end - 1);
  auto target = parse_target(name, port);
  if (!target)
    return refuse("Failed to parse SOCKS4a domain: " + text::lossy_utf8(name), socks4_rejected);
  return {ClientRequest{Protocol::socks4, *std::move(target)}, name_end + 1};
}

Step socks5_error(Socks5Reply reply) {
  return refuse("SOCKS5 Protocol Error: " + std::string(reply.name), reply.bytes);
}

// Version, command, a zero, the type of address, the address, the port.
Step read_socks5_request(std::string_view received) {
  if (received.size() < 5) return {};
  if (received[0] != 5) return socks5_error(failed);
  if (received[1] != connect_command) return socks5_error(command_not_supported);
  if (received[2] != 0) return socks5_error(failed);
  char type = received[3];
  if (type != Ipv4 && type != Ipv6 && type != DomainName)
    return socks5_error(address_type_not_supported);

  std::size_t size = 6 + (type == Ipv4 ? 4 : type == Ipv6 ? 16 : 1 + byte_at(received, 4));
  if (received.size() < size) return {};
  std::uint16_t port = port_at(received, size - 2);
  if (type != DomainName) {
    auto address = type == Ipv4 ? address_at<4>(received, 4) : address_at<16>(received, 4);
    return {ClientRequest{Protocol::socks5, socket_authority({address, port})}, size};
  }
  std::string_view name = received.substr(5, size - 7);
  if (auto target = parse_target(name, port))
    return {ClientRequest{Protocol::socks5, *std::move(target)}, size};
  LOG_ERROR_TO("dns_log", "Failed to parse SOCKS5 domain: {}", text::lossy_utf8(name));
  return socks5_error(failed);
}

Step read_connect(std::string_view received) {
  constexpr auto empty_line = "\r\n\r\n"sv;
  std::size_t end = received.find(empty_line);
  if (end == npos) return {};

  std::string_view text = received.substr(connect_prelude.size());
  text = text.substr(0, text.find_first_of(" \t\n\f\r"));
  if (auto target = parse_authority(text, std::nullopt))
    return {ClientRequest{Protocol::http_connect, *std::move(target)}, end + empty_line.size()};
  if (text::is_utf8(text)) LOG_ERROR_TO("dns_log", "Failed to parse CONNECT target: {}", text);
  return refuse("CONNECT request target is not a valid host:port");
}

Step unexpected_preamble_error(std::string_view received) {
  std::string_view shown = received.substr(0, 100);
  return refuse("Unexpected preamble contents: '" + text::lossy_utf8(shown) + "' (" +
                std::to_string(shown.size()) + " / " + std::to_string(received.size()) +
                " bytes displayed)");
}

}  // namespace

std::string_view ClientRequest::connected_reply() const {
  switch (protocol) {
    case Protocol::socks4:
      return socks4_connected;
    case Protocol::socks5:
      return succeeded.bytes;
    case Protocol::http_connect:
      return http_connected;
    case Protocol::plain_http:
      return {};
  }
  std::unreachable();
}

std::string_view ClientRequest::failure_reply(IoKind why) const {
  if (protocol == Protocol::socks4) return socks4_rejected;
  if (protocol != Protocol::socks5) return bad_gateway;
  bool is_unreachable = why == IoKind::host_unreachable || why == IoKind::timed_out;
  return is_unreachable ? host_unreachable.bytes : connection_refused.bytes;
}

Greeting::Greeting(bool follows_http)
    : stage_(follows_http ? Stage::http : Stage::first), head_(max_headers) {}

Step Greeting::next(std::string_view received) {
  if (received.empty()) return {};
  Step step = read(received);
  if (!std::holds_alternative<NeedMore>(step.outcome) || step.consumed != 0) return step;
  if (stage_ == Stage::http && received.size() >= longest_message)
    return refuse("The head of the HTTP request is too large", head_too_large);
  if (stage_ != Stage::http && received.size() >= longest_socks_message)
    return {.outcome = error::IoError(IoKind::unexpected_end)};
  return step;
}

Step Greeting::read(std::string_view received) {
  if (stage_ == Stage::http) return read_http(received);
  const std::string_view message = received.substr(0, longest_socks_message);
  if (stage_ == Stage::socks5_request) return read_socks5_request(message);
  if (message[0] == 4) return read_socks4(message);
  if (message[0] == 5) return choose_socks5_method(message);
  stage_ = Stage::http;
  return read_http(received);
}

// Version, a count, and so many methods. Only "no authentication", the zero, is served.
Step Greeting::choose_socks5_method(std::string_view received) {
  if (received.size() < 2 || received.size() < 2 + byte_at(received, 1)) return {};
  std::string_view methods = received.substr(2, byte_at(received, 1));
  if (!methods.contains('\0'))
    return {.outcome = error::IoError(IoKind::permission_denied), .reply = "\5\xff"sv};
  stage_ = Stage::socks5_request;
  return {.consumed = 2 + methods.size(), .reply = "\5\0"sv};
}

Step Greeting::read_http(std::string_view received) {
  if (received.starts_with(connect_prelude)) return read_connect(received);
  if (connect_prelude.starts_with(received)) return {};
  return read_plain_http(received);
}

// Consumes nothing: all of it is for the target.
Step Greeting::read_plain_http(std::string_view received) {
  std::string_view rest = received.substr(std::exchange(examined_, received.size()));
  if (auto parsed = head_.feed(rest); !parsed) {
    LOG_WARN_TO("dns_log", "Invalid HTTP request")
        .with("err", parsed.error().context("The body could not be parsed as an http request"));
    return unexpected_preamble_error(received);
  }
  if (!head_.host() && !head_.is_complete()) return {};
  if (auto target = head_.host() ? parse_authority(*head_.host(), 80) : std::nullopt)
    return {ClientRequest{Protocol::plain_http, *std::move(target)}};

  std::string why = head_.host() ? "Invalid host header, request could not be proxied. Got: " +
                                       text::lossy_utf8(*head_.host())
                                 : "Missing host header, request could not be proxied";
  LOG_WARN_TO("dns_log", "HTTP request has no usable target").with("err", why);
  return refuse("Invalid HTTP proxy request: " + why, bad_request);
}

}  // namespace forward_proxy
