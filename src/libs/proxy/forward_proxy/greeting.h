// The part of each proxy protocol before the connection is established. No I/O.
//
//   first byte   protocol                        the proxy
//   4            SOCKS4 and 4a                   answers once it is connected
//   5            SOCKS5 (RFC 1928)               chooses a method first
//   any other    CONNECT (RFC 9110, 9.3.6)       answers once it is connected
//                a request of plain HTTP         passes it on, as soon as its Host is known

#pragma once

#include <string_view>
#include <variant>

#include "error/io_error.h"
#include "forward_proxy/authority.h"
#include "forward_proxy/http_tracking.h"

namespace forward_proxy {

enum class Protocol : std::uint8_t { socks4, socks5, http_connect, plain_http };

struct ClientRequest {
  Protocol protocol;
  Authority target;

  std::string_view connected_reply() const;  // empty for plain HTTP
  std::string_view failure_reply(error::IoKind why) const;
  bool operator==(const ClientRequest&) const = default;
};

class Greeting {
 public:
  // No step leaves so much unconsumed.
  static constexpr std::size_t longest_message = 64 * 1024;

  struct NeedMore {};
  struct Step {
    std::variant<NeedMore, ClientRequest, error::IoError> outcome = {};
    std::size_t consumed = 0;     // what follows is for the next step, or for the target
    std::string_view reply = {};  // to be sent first; lasts forever
  };

  // After a request of plain HTTP, only HTTP can follow.
  explicit Greeting(bool follows_http = false);

  // `received` is all that no step has consumed.
  Step next(std::string_view received);

 private:
  enum class Stage : std::uint8_t { first, socks5_request, http };

  Step read(std::string_view received);
  Step choose_socks5_method(std::string_view received);
  Step read_http(std::string_view received);
  Step read_plain_http(std::string_view received);

  Stage stage_;
  RequestHead head_;
  std::size_t examined_ = 0;  // bytes that the head has seen
};

}  // namespace forward_proxy
