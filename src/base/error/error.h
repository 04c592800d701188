#pragma once

#include <concepts>
#include <expected>
#include <string>
#include <system_error>
#include <typeinfo>
#include <utility>

#include "text/displayable.h"

namespace error {

// A failure for callers that can only pass it on or show it: a message or a typed error, below the
// contexts that were added on its way. Functions whose callers tell failures apart return their own
// type instead; it turns into an Error by itself where one is asked for.
//
//   return std::unexpected("no command was passed to execute");
//   return std::unexpected(error.context("failed to restore the resolvers"));
//
// One pointer wide. Copies share the chain, which never changes.
class Error {
 public:
  Error(const char* message);
  Error(std::string message);
  Error(std::error_code code);  // found as an IoError
  template <class E>
    requires(!std::same_as<E, Error> && text::Displayable<E>)
  Error(E value) : outermost_(new Typed<E>(std::move(value))) {}

  Error(const Error& other) noexcept : outermost_(share(other.outermost_)) {}
  Error(Error&& other) noexcept : outermost_(std::exchange(other.outermost_, nullptr)) {}
  Error& operator=(Error other) noexcept {
    std::swap(outermost_, other.outermost_);
    return *this;
  }
  ~Error();

  // This error with `message` around it.
  Error context(std::string message) const;

  // The outermost message alone.
  std::string message() const;
  // All messages, outermost first: "failed to read the policy: Permission denied (os error 13)".
  std::string to_text() const;
  // The same on several lines, for reports.
  std::string to_debug() const;

  // The error of type E in this chain, or null; it lives as long as the chain. A typed error that
  // wraps an Error of its own lets this look into it by a method `const Error* cause() const`.
  template <class E>
  const E* as() const {
    return static_cast<const E*>(find(typeid(E)));
  }

 private:
  struct Link {
    virtual ~Link();
    virtual std::string text() const = 0;
    virtual const void* find(const std::type_info& type) const;

    const Link* cause = nullptr;
    mutable int uses = 1;
  };
  struct Message;

  template <class E>
  struct Typed : Link {
    explicit Typed(E value) : error(std::move(value)) {}
    std::string text() const override { return std::string(text::of(error)); }
    const void* find(const std::type_info& type) const override {
      if (type == typeid(E)) return &error;
      if constexpr (requires { error.cause()->context(""); }) {
        if (const Error* wrapped = error.cause()) return wrapped->find(type);
      }
      return nullptr;
    }

    E error;
  };

  friend class IoError;  // holds one or none
  Error() = default;
  explicit Error(const Link* outermost) : outermost_(outermost) {}
  static const Link* share(const Link* link) noexcept;
  const void* find(const std::type_info& type) const;

  const Link* outermost_ = nullptr;  // null in one that was moved from
};

template <class T = void>
using Result = std::expected<T, Error>;

}  // namespace error
