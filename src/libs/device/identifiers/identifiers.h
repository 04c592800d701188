#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "json/value.h"
#include "record/record.h"
#include "secret/secret.h"
#include "uuid/identifier.h"

// Identifiers of registrations, accounts, devices and networks. All are UUIDs; each has a type of
// its own, so that they cannot be confused.
namespace identifiers {

template <class Self>
struct Identifier {  // NOLINT(bugprone-crtp-constructor-accessibility): they stay aggregates
  uuid::Uuid value;

  const std::array<std::uint8_t, 16>& as_bytes() const { return value.bytes; }
  auto operator<=>(const Identifier&) const = default;

  static std::expected<Self, uuid::SyntaxError> from_text(std::string_view text) {
    auto value = uuid::Uuid::from_text(text);
    if (!value) return std::unexpected(value.error());
    return Self{*value};
  }

  // In JSON an identifier is the hyphenated UUID, whatever its text form.
  uuid::Uuid to_form() const { return value; }
  static Self from_form(uuid::Uuid value) { return Self{value}; }
};

// The registration of a device in an organisation.
struct GuildRegistrationId : Identifier<GuildRegistrationId> {
  std::string to_text() const;  // "t." and the hyphenated UUID
  static std::expected<GuildRegistrationId, std::string> from_text(std::string_view text);
  std::string format_uuid() const { return value.to_text(); }
  std::string to_debug() const;

  // In JSON an array, [UUID, null], which tells it from the registration of a consumer.
  json::Value to_form() const;
  static std::expected<GuildRegistrationId, std::string> from_form(const json::Value& form);
};

// The registration of a device without an organisation.
struct ConsumerRegistrationId : Identifier<ConsumerRegistrationId> {
  std::string to_text() const { return value.to_text(); }
  std::string to_debug() const;
};

struct RegistrationId : std::variant<GuildRegistrationId, ConsumerRegistrationId> {
  using variant::variant;
  UNION(RegistrationId);

  bool is_team() const { return std::holds_alternative<GuildRegistrationId>(*this); }
  std::optional<GuildRegistrationId> as_team() const;
  std::optional<ConsumerRegistrationId> as_consumer() const;

  const uuid::Uuid& uuid() const;
  const std::array<std::uint8_t, 16>& as_bytes() const { return uuid().bytes; }
  std::string to_text() const;                                  // the text of the one it holds
  std::string format_uuid() const { return uuid().to_text(); }  // never with "t."
};

struct AccountId : Identifier<AccountId> {
  std::string to_text() const { return value.to_simple_text(); }  // no hyphens
  std::string to_debug() const;
};

struct PhysicalDeviceId : Identifier<PhysicalDeviceId> {
  std::string to_text() const { return value.to_text(); }
  std::string to_debug() const;
};

struct VirtualNetworkId : Identifier<VirtualNetworkId> {
  std::string to_text() const { return value.to_text(); }
};

// The secret with which a device authenticates to the device API. All zero when the API gave none.
struct ApiToken : Identifier<ApiToken> {
  ~ApiToken();  // wipes it

  std::string to_debug() const { return "<REDACTED>"; }
  static constexpr bool is_secret = true;
  secret::Text to_form() const;
  static std::expected<ApiToken, uuid::SyntaxError> from_form(const secret::Text& text);

  // Values of the Authorization header: the usual one, and the one of connector devices.
  secret::Text bearer_token() const;
  secret::Text bearer_vayl_token(const AccountId& account,
                                 const RegistrationId& registration) const;
};

struct Hash {
  template <class Id>
  std::size_t operator()(const Id& id) const noexcept {
    return std::hash<uuid::Uuid>()(id.value);
  }
};

}  // namespace identifiers

template <>
struct std::hash<identifiers::GuildRegistrationId> : identifiers::Hash {};
template <>
struct std::hash<identifiers::ConsumerRegistrationId> : identifiers::Hash {};
template <>
struct std::hash<identifiers::AccountId> : identifiers::Hash {};
template <>
struct std::hash<identifiers::PhysicalDeviceId> : identifiers::Hash {};
template <>
struct std::hash<identifiers::VirtualNetworkId> : identifiers::Hash {};
template <>
struct std::hash<identifiers::ApiToken> : identifiers::Hash {};
template <>
struct std::hash<identifiers::RegistrationId> {
  std::size_t operator()(const identifiers::RegistrationId& id) const noexcept {
    return std::hash<uuid::Uuid>()(id.uuid());
  }
};
