// Whatever a client sends, its target is fit for a CONNECT, and neither that nor the end of a
// message depends on how the bytes were cut up.

#include <cstdlib>

#include "forward_proxy/greeting.h"
#include "forward_proxy/http_tracking.h"

namespace {

using namespace forward_proxy;

void require(bool holds) {
  if (!holds) std::abort();
}

// The target, and how many bytes the greeting has taken.
std::optional<std::pair<ClientRequest, std::size_t>> greet(std::string_view bytes,
                                                           bool follows_http, std::size_t piece) {
  Greeting greeting(follows_http);
  std::size_t consumed = 0;
  for (std::size_t received = std::min(piece, bytes.size());;) {
    Greeting::Step step = greeting.next(bytes.substr(consumed, received - consumed));
    require((consumed += step.consumed) <= received);
    if (auto* request = std::get_if<ClientRequest>(&step.outcome)) return {{*request, consumed}};
    if (std::holds_alternative<error::IoError>(step.outcome)) return std::nullopt;
    if (step.consumed != 0) continue;
    if (received == bytes.size()) return std::nullopt;
    received = std::min(received + piece, bytes.size());
  }
}

std::optional<std::size_t> request_size(std::string_view bytes, std::size_t piece) {
  RequestTracker request;
  std::size_t size = 0;
  while (size < bytes.size() && !request.has_ended()) {
    auto taken = request.feed(bytes.substr(size, piece));
    if (!taken) return std::nullopt;
    require(*taken > 0);
    size += *taken;
  }
  return size;
}

bool response_ends(std::string_view bytes, std::size_t piece) {
  ResponseTracker response;
  for (std::size_t at = 0; at < bytes.size(); at += piece)
    response.feed(bytes.substr(at, piece), http::Method::get());
  return response.state() == ResponseTracker::State::ended;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  if (size < 2) return 0;
  const bool follows_http = data[0] & 1;
  const std::size_t piece = 1 + (data[0] >> 1 & 7);
  // Few inputs would get past their first line.
  constexpr const char* beginnings[] = {"", "CONNECT ", "PUT / HTTP/1.1\r\n",
                                        "HTTP/1.1 200 OK\r\n"};
  const std::string bytes = beginnings[data[0] >> 4 & 3] + std::string(data + 1, size - 1);

  std::string_view first = std::string_view(bytes).substr(0, Greeting::longest_message);
  auto in_pieces = greet(first, follows_http, piece);
  // All at once, a bad line behind the Host is seen before the connection is made.
  if (auto whole = greet(first, follows_http, first.size())) require(whole == in_pieces);
  if (in_pieces) {
    const Authority& target = in_pieces->first.target;
    require(parse_authority(target.to_text(), std::nullopt) == target);
  }
  require(request_size(bytes, piece) == request_size(bytes, bytes.size()));
  require(response_ends(bytes, piece) == response_ends(bytes, bytes.size()));
  return 0;
}
