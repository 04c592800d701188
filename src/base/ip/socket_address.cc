#include "ip/socket_address.h"

#include <charconv>

namespace ip {
namespace {

template <class Number>
bool read_number(std::string_view digits, Number& number) {
  const char* end = digits.data() + digits.size();
  auto [rest, error] = std::from_chars(digits.data(), end, number);
  return error == std::errc() && rest == end;
}

}  // namespace

std::string SocketAddress::to_text() const {
  std::string text = address.to_text();
  if (address.is_v6()) {
    if (scope != 0) text += '%' + std::to_string(scope);
    text = '[' + text + ']';
  }
  return text + ':' + std::to_string(port);
}

std::expected<SocketAddress, SyntaxError> SocketAddress::from_text(std::string_view text) {
  auto failure = std::unexpected(SyntaxError::socket_address);
  std::size_t colon = text.rfind(':');
  if (colon == std::string_view::npos) return failure;
  SocketAddress read;
  if (!read_number(text.substr(colon + 1), read.port)) return failure;

  std::string_view host = text.substr(0, colon);
  bool bracketed = host.starts_with('[') && host.ends_with(']');
  if (bracketed) {
    host = host.substr(1, host.size() - 2);
    if (std::size_t percent = host.find('%'); percent != std::string_view::npos) {
      if (!read_number(host.substr(percent + 1), read.scope)) return failure;
      host = host.substr(0, percent);
    }
  }
  auto address = Address::from_text(host);
  if (!address || address->is_v6() != bracketed) return failure;
  read.address = *address;
  return read;
}

}  // namespace ip

std::size_t std::hash<ip::SocketAddress>::operator()(
    const ip::SocketAddress& address) const noexcept {
  return std::hash<ip::Address>()(address.address) * 31 + address.port;
}
