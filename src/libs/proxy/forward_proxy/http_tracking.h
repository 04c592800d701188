// Where the messages of plain HTTP end (RFC 9112, section 6). Their bytes pass the proxy unchanged;
// these only watch them. No I/O.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "error/error.h"
#include "http/method.h"
#include "http1/body_decoder.h"

namespace forward_proxy {

// The head of a request, in pieces of any size.
class RequestHead {
 public:
  explicit RequestHead(std::size_t max_headers) : max_headers_(max_headers) {}

  // Takes what belongs to the head from the front of `bytes`.
  error::Result<> feed(std::string_view& bytes);

  bool is_complete() const { return is_complete_; }
  const std::optional<http::Method>& method() const { return method_; }  // after the first line
  const std::optional<std::string>& host() const { return host_; }       // once its line is whole
  error::Result<http1::Framing> framing() const;                         // of a complete head

 private:
  error::Result<> on_line(std::string_view line);
  error::Result<> on_header(std::string_view line);

  const std::size_t max_headers_;
  std::size_t size_ = 0;
  std::size_t header_count_ = 0;
  std::string line_;  // that has not ended yet
  std::optional<http::Method> method_;
  std::optional<std::string> host_;
  http::HeaderMap framing_headers_;
  bool is_complete_ = false;
};

// One request with its body.
class RequestTracker {
 public:
  // How many of the bytes belong to it: fewer than all only when it has ended.
  error::Result<std::size_t> feed(std::string_view bytes);

  bool has_ended() const { return body_ && body_->is_done(); }
  http::Method method() const { return head_.method().value_or(http::Method()); }

 private:
  RequestHead head_{1024};
  std::optional<http1::BodyDecoder> body_;
};

// All responses of a server to one request.
class ResponseTracker {
 public:
  enum class State : std::uint8_t {
    open,
    ended,        // and the connection could take another request
    upgraded,     // another protocol follows, both ways
    until_close,  // it says so, or cannot be understood, or more came after its end
  };

  void feed(std::string_view bytes, const http::Method& method);
  void on_closed();
  State state() const { return state_; }

 private:
  void feed_head(std::string_view bytes, const http::Method& method);
  void feed_body(std::string_view bytes);

  State state_ = State::open;
  std::string head_;
  std::optional<http1::BodyDecoder> body_;
};

}  // namespace forward_proxy
