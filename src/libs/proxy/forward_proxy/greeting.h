// The part of each proxy protocol before the connection is established. No I/O.
//
//   first byte   protocol                        the proxy
//   4            SOCKS4 and 4a                   answers once it is connected
//   5            SOCKS5 (RFC 1928)               chooses a method first
//   C            CONNECT (RFC 9110, 9.3.6)       answers once it is connected
//   any other    a request of plain HTTP         passes it on, as soon as its Host is known

#pragma once

#include <string_view>
#include <variant>

#include "error/io_error.h"
#include "forward_proxy/authority.h"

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
  static constexpr std::size_t longest_message = 1024;

  struct NeedMore {};
  struct Step {
    std::variant<NeedMore, ClientRequest, error::IoError> outcome = {};
    std::size_t consumed = 0;     // what follows is for the next step, or for the target
    std::string_view reply = {};  // to be sent first; lasts forever
  };

  // After a request of plain HTTP, only HTTP can follow.
  explicit Greeting(bool follows_http = false)
      : stage_(follows_http ? Stage::more_http : Stage::first) {}

  // `received` is all that no step has consumed.
  Step next(std::string_view received);

 private:
  enum class Stage : std::uint8_t { first, socks5_request, more_http };

  Step choose_socks5_method(std::string_view received);

  Stage stage_;
};

}  // namespace forward_proxy
