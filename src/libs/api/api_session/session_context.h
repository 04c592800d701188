#pragma once

#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "api_request/api_request_error.h"
#include "api_session/auth_token.h"
#include "identifiers/identifiers.h"
#include "registration/registration_state.h"
#include "registration/secrets.h"
#include "settings/compliance_environment.h"

// The identity under which requests to the device API are sent.
namespace api_session {

struct MaybeSessionContext;

// A registration as far as the client of the device API needs it.
template <class RegistrationId, class Account = std::optional<identifiers::AccountId>>
struct SessionContext {
  registration::RegistrationPersistence registration_persistence;
  settings::ComplianceEnvironment compliance_environment = settings::ComplianceEnvironment::Normal;
  Account account_id{};
  RegistrationId reg_id{};
  std::optional<identifiers::ApiToken> api_token;

  // Fails for a registration of another kind.
  static std::expected<SessionContext, api_request::ApiRequestError> try_from(
      const MaybeSessionContext& context);

  bool operator==(const SessionContext&) const = default;
};

using GuildSessionContext =
    SessionContext<identifiers::GuildRegistrationId, identifiers::AccountId>;
using ConsumerSessionContext = SessionContext<identifiers::ConsumerRegistrationId>;
using AnySessionContext = SessionContext<identifiers::RegistrationId>;

// Account and token are always there.
AnySessionContext session_of(const registration::Registration& registration);

// A session without a registration, as during an enrolment.
struct PreRegistration {
  settings::ComplianceEnvironment compliance = settings::ComplianceEnvironment::Normal;
  bool operator==(const PreRegistration&) const = default;
};

struct MaybeSessionContext : std::variant<PreRegistration, AnySessionContext> {
  using variant::variant;
  MaybeSessionContext(const GuildSessionContext& context);
  MaybeSessionContext(const ConsumerSessionContext& context);

  static MaybeSessionContext from(const registration::Registration& registration);
  static MaybeSessionContext from(const registration::RegistrationState& state);

  std::optional<identifiers::RegistrationId> reg_id() const;
  settings::ComplianceEnvironment compliance() const;

  // The token for a request that needs one, if it exists. Only the expanded form contains the
  // account.
  std::optional<AuthToken> auth_token(bool expanded) const;

  std::string to_debug() const;
};

// A stored registration that is not active, of which only the secrets are loaded.
struct SecretsOnlySessionContext {
  AnySessionContext session;

  static SecretsOnlySessionContext from_secrets(const registration::RegistrationSecrets& secrets);
  bool operator==(const SecretsOnlySessionContext&) const = default;
};

// The registration that a request concerns.
struct RegistrationContext : std::variant<AnySessionContext, SecretsOnlySessionContext> {
  using variant::variant;

  const identifiers::RegistrationId& reg_id() const { return session().reg_id; }
  const std::optional<identifiers::AccountId>& account_id() const { return session().account_id; }
  MaybeSessionContext to_maybe_session_ctx() const { return session(); }

 private:
  const AnySessionContext& session() const;
};

template <>
std::expected<GuildSessionContext, api_request::ApiRequestError> GuildSessionContext::try_from(
    const MaybeSessionContext& context);
template <>
std::expected<ConsumerSessionContext, api_request::ApiRequestError>
ConsumerSessionContext::try_from(const MaybeSessionContext& context);

}  // namespace api_session

// Contexts are keys of caches.
template <>
struct std::hash<api_session::MaybeSessionContext> {
  std::size_t operator()(const api_session::MaybeSessionContext& context) const noexcept {
    auto* session = std::get_if<api_session::AnySessionContext>(&context);
    return session ? std::hash<identifiers::RegistrationId>()(session->reg_id) : 0;
  }
};
