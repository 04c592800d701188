/*
 * Carries a failure as a domain, a code within it and a text, and defines the Result that returns
 * it. The type of the code given to the constructor chooses the domain.
 */
#pragma once

#include <expected>
#include <string>

namespace network_extension {

// A failure as the system reports it.
struct Error {
  enum class Domain { other, vpn, system_extension };
  // The numbers overlap with those of ExtensionCode: 4 is configuration_stale here and
  // extension_not_found there. That is why is() compares the domain as well.
  enum VpnCode {
    configuration_invalid = 1,
    configuration_disabled = 2,
    configuration_stale = 4,
    configuration_read_write_failed = 5,
  };
  enum ExtensionCode {
    unknown = 1,
    extension_not_found = 4,
    code_signature_invalid = 8,
    forbidden_by_system_policy = 10,
    request_canceled = 11,
    request_superseded = 12,
    authorization_required = 13,
  };

  Error(VpnCode what, std::string text)
      : domain(Domain::vpn), code(what), description(std::move(text)) {}
  Error(ExtensionCode what, std::string text)
      : domain(Domain::system_extension), code(what), description(std::move(text)) {}
  // Leaves the domain at other and the code at 0, so neither is() matches.
  explicit Error(std::string text) : description(std::move(text)) {}

  bool is(VpnCode what) const { return domain == Domain::vpn && code == what; }
  bool is(ExtensionCode what) const { return domain == Domain::system_extension && code == what; }

  Domain domain = Domain::other;
  int code = 0;
  std::string description;
};

// Result<> is for calls that have nothing to return but success.
template <class T = void>
using Result = std::expected<T, Error>;

}  // namespace network_extension
