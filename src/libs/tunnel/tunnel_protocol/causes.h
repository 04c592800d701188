// For the sources of errors that are a kind and a cause. The cause is a variant whose first
// alternative, std::monostate, stands for none.

#pragma once

#include <string>
#include <variant>

#include "error/error.h"
#include "record/describe.h"

namespace tunnel_protocol::causes {

template <class Cause>
std::string debug_of(const Cause& cause) {
  if constexpr (std::is_same_v<Cause, std::monostate>) {
    return "";
  } else if constexpr (std::is_same_v<Cause, error::Error>) {
    return cause.to_text();  // its debug form has several lines
  } else if constexpr (requires { cause.to_debug(); }) {
    return cause.to_debug();
  } else {
    return record::to_debug(cause);
  }
}

template <class Cause>
std::string text_of(const Cause& cause) {
  if constexpr (std::is_same_v<Cause, std::string>) {
    return cause;
  } else if constexpr (requires { cause.to_text(); }) {
    return cause.to_text();
  } else {
    return debug_of(cause);
  }
}

// "Name" or "Name(cause)".
std::string as_debug(std::string_view name, const auto& cause) {
  if (cause.index() == 0) return std::string(name);
  auto inner = std::visit([](const auto& each) { return debug_of(each); }, cause);
  return std::string(name) + "(" + inner + ")";
}

// A text that ends in a blank is followed by the cause.
std::string as_text(std::string_view text, const auto& cause) {
  if (!text.ends_with(' ')) return std::string(text);
  return std::string(text) + std::visit([](const auto& each) { return text_of(each); }, cause);
}

}  // namespace tunnel_protocol::causes
