#include "api_session/session_context.h"

#include "events/log.h"
#include "record/record.h"
#include "registration/registration.h"

namespace api_session {

using api_request::ApiRequestError;
using api_request::RegistrationType;

secret::Text AuthToken::bearer_token() const {
  if (auto* expanded = std::get_if<ExpandedToken>(this)) {
    return expanded->api_token.bearer_vayl_token(expanded->account_id, expanded->registration_id);
  }
  return std::get<identifiers::ApiToken>(*this).bearer_token();
}

AnySessionContext session_of(const registration::Registration& registration) {
  const auto& [config, secrets, cache] = registration;
  return {
      .registration_persistence = secrets.registration_persistence,
      .compliance_environment = secrets.compliance_environment,
      .account_id = config.account.id(),
      .reg_id = secrets.registration_id,
      .api_token = secrets.api_token,
  };
}

SecretsOnlySessionContext SecretsOnlySessionContext::from_secrets(
    const registration::RegistrationSecrets& secrets) {
  return {{
      .registration_persistence = secrets.registration_persistence,
      .compliance_environment = secrets.compliance_environment,
      .account_id = secrets.account_id,
      .reg_id = secrets.registration_id,
      .api_token = secrets.api_token,
  }};
}

const AnySessionContext& RegistrationContext::session() const {
  if (auto* stored = std::get_if<SecretsOnlySessionContext>(this)) return stored->session;
  return std::get<AnySessionContext>(*this);
}

// ---- A context of any kind ----

namespace {

template <class Context>
AnySessionContext widened(const Context& context) {
  return {
      .registration_persistence = context.registration_persistence,
      .compliance_environment = context.compliance_environment,
      .account_id = context.account_id,
      .reg_id = context.reg_id,
      .api_token = context.api_token,
  };
}

}  // namespace

MaybeSessionContext::MaybeSessionContext(const GuildSessionContext& context)
    : variant(widened(context)) {}

MaybeSessionContext::MaybeSessionContext(const ConsumerSessionContext& context)
    : variant(widened(context)) {}

MaybeSessionContext MaybeSessionContext::from(const registration::Registration& registration) {
  return session_of(registration);
}

MaybeSessionContext MaybeSessionContext::from(const registration::RegistrationState& state) {
  if (auto registration = state.get_registration()) return session_of(*registration);
  return PreRegistration();
}

std::optional<identifiers::RegistrationId> MaybeSessionContext::reg_id() const {
  if (auto* session = std::get_if<AnySessionContext>(this)) return session->reg_id;
  return std::nullopt;
}

settings::ComplianceEnvironment MaybeSessionContext::compliance() const {
  if (auto* session = std::get_if<AnySessionContext>(this)) return session->compliance_environment;
  return std::get<PreRegistration>(*this).compliance;
}

std::optional<AuthToken> MaybeSessionContext::auth_token(bool expanded) const {
  auto* session = std::get_if<AnySessionContext>(this);
  if (!session || !session->api_token) return std::nullopt;
  if (!expanded) return *session->api_token;
  if (!session->account_id) {
    LOG_ERROR("ExpandedToken auth requested with missing account_id (reg_id={})", session->reg_id);
    return std::nullopt;
  }
  return ExpandedToken{session->reg_id, *session->account_id, *session->api_token};
}

std::string MaybeSessionContext::to_debug() const {
  auto* session = std::get_if<AnySessionContext>(this);
  if (!session) {
    return "PreRegistration { compliance: " +
           record::to_debug(std::get<PreRegistration>(*this).compliance) + " }";
  }
  std::string text = "Consumer { reg_id: " + session->reg_id.to_text();
  if (session->reg_id.is_team()) {
    text = "Guild { reg_id: " + session->reg_id.to_text() +
           ", account_id: " + (session->account_id ? session->account_id->to_text() : "<none>");
  }
  return text + ", compliance: " + record::to_debug(session->compliance_environment) + " }";
}

// ---- Narrowing it ----

template <>
std::expected<GuildSessionContext, ApiRequestError> GuildSessionContext::try_from(
    const MaybeSessionContext& context) {
  auto* session = std::get_if<AnySessionContext>(&context);
  if (!session) return std::unexpected(api_request::RegistrationMissing());
  auto id = session->reg_id.as_team();
  if (!id) {
    return std::unexpected(api_request::RegistrationTypeMismatch{
        .expected = RegistrationType::Gatefold, .actual = RegistrationType::Consumer});
  }
  if (!session->account_id) {
    LOG_ERROR("GF session context is missing account_id").with("reg_id", *id);
    return std::unexpected(api_request::MissingAccountId());
  }
  return GuildSessionContext{
      .registration_persistence = session->registration_persistence,
      .compliance_environment = session->compliance_environment,
      .account_id = *session->account_id,
      .reg_id = *id,
      .api_token = session->api_token,
  };
}

template <>
std::expected<ConsumerSessionContext, ApiRequestError> ConsumerSessionContext::try_from(
    const MaybeSessionContext& context) {
  auto* session = std::get_if<AnySessionContext>(&context);
  if (!session) return std::unexpected(api_request::RegistrationMissing());
  auto id = session->reg_id.as_consumer();
  if (!id) {
    return std::unexpected(api_request::RegistrationTypeMismatch{
        .expected = RegistrationType::Consumer, .actual = RegistrationType::Gatefold});
  }
  return ConsumerSessionContext{
      .registration_persistence = session->registration_persistence,
      .compliance_environment = session->compliance_environment,
      .account_id = session->account_id,
      .reg_id = *id,
      .api_token = session->api_token,
  };
}

}  // namespace api_session
