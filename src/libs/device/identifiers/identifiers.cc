/*
 * Turns identifiers into text, JSON and log forms, and back. Most of the work is for
 * registrations, whose two kinds must stay distinguishable: in text by the prefix "t.", in JSON by
 * an array instead of a string. RegistrationId passes each call to the kind it holds. The token
 * has its own functions, which keep its text in secret::Text.
 */
#include "identifiers/identifiers.h"

#include <openssl/mem.h>

#include "record/describe.h"

namespace identifiers {
namespace {

constexpr std::string_view guild_prefix = "t.";
constexpr std::string_view token_scheme = "vayl_tok:";

template <class Id>
std::optional<Id> get(const RegistrationId& registration) {
  if (const Id* id = std::get_if<Id>(&registration)) return *id;
  return std::nullopt;
}

std::string quoted(const uuid::Uuid& uuid) { return '"' + uuid.to_text() + '"'; }

}  // namespace

std::string GuildRegistrationId::to_text() const {
  return std::string(guild_prefix) + value.to_text();
}

std::expected<GuildRegistrationId, std::string> GuildRegistrationId::from_text(
    std::string_view text) {
  if (!text.starts_with(guild_prefix))
    return std::unexpected("Guild registration id must start with prefix 't.'");
  // "t." alone leaves an empty remainder, which then fails as a UUID and not for its prefix.
  auto value = uuid::Uuid::from_text(text.substr(guild_prefix.size()));
  if (!value) return std::unexpected(std::string(uuid::to_text(value.error())));
  return GuildRegistrationId{*value};
}

std::string GuildRegistrationId::to_debug() const { return quoted(value); }

json::Value GuildRegistrationId::to_form() const {
  return json::Array{json::Value(value.to_text()), json::Value()};
}

std::expected<GuildRegistrationId, std::string> GuildRegistrationId::from_form(
    const json::Value& form) {
  const json::Array* pair = form.as_array();
  // The size is tested before front and back are used, since neither may be called on an empty
  // array.
  if (pair && pair->size() == 2 && pair->back().is_null()) {
    if (const std::string* text = pair->front().as_string()) {
      // The UUID stands here without "t."; a prefixed one does not parse and ends in the error
      // below.
      if (auto value = uuid::Uuid::from_text(*text)) return GuildRegistrationId{*value};
    }
  }
  return std::unexpected("expected an array of a UUID and null");
}

std::string ConsumerRegistrationId::to_debug() const { return quoted(value); }

DESCRIBE_UNION(RegistrationId) {
  // A consumer is read from a string and a guild from an array, so no JSON value fits both. The
  // names appear in debug text, as in Guild("...").
  choice.untagged<ConsumerRegistrationId>().named("Consumer");
  choice.untagged<GuildRegistrationId>().named("Guild");
}

std::optional<GuildRegistrationId> RegistrationId::as_team() const {
  return get<GuildRegistrationId>(*this);
}

std::optional<ConsumerRegistrationId> RegistrationId::as_consumer() const {
  return get<ConsumerRegistrationId>(*this);
}

const uuid::Uuid& RegistrationId::uuid() const {
  // The return type must be spelled out: without it the lambda would return a copy, and the caller
  // would get a reference to a destroyed temporary.
  return std::visit([](const auto& id) -> const uuid::Uuid& { return id.value; }, *this);
}

std::string RegistrationId::to_text() const {
  return std::visit([](const auto& id) { return id.to_text(); }, *this);
}

std::string AccountId::to_debug() const { return "AccountId(" + value.to_text() + ")"; }

std::string PhysicalDeviceId::to_debug() const {
  return "PhysicalDeviceId(" + value.to_text() + ")";
}

// OPENSSL_cleanse is used because a plain memset before the end of an object's life may be
// optimised away. Each copy of a token wipes its own bytes.
ApiToken::~ApiToken() { OPENSSL_cleanse(value.bytes.data(), value.bytes.size()); }

secret::Text ApiToken::to_form() const {
  std::string text = value.to_text();
  return secret::Text::take(text);
}

std::expected<ApiToken, uuid::SyntaxError> ApiToken::from_form(const secret::Text& text) {
  return from_text(text.reveal());
}

secret::Text ApiToken::bearer_token() const {
  return secret::Text::join({"Bearer ", to_form().reveal()});
}

secret::Text ApiToken::bearer_vayl_token(const AccountId& account,
                                         const RegistrationId& registration) const {
  // The account is written without hyphens, and the registration without "t." even when it is a
  // guild's. The temporary from to_form lives until join has returned.
  return secret::Text::join({"Bearer ", token_scheme, account.to_text(), ":",
                             registration.format_uuid(), ":", to_form().reveal()});
}

}  // namespace identifiers
