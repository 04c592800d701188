/*
 * Finds out for which organisation and account an access token was issued. AccessJwt::parse() has
 * decode() turn the header and claims into typed records, then takes the organisation from the
 * issuer's host and last the account id. The first step that fails ends the parse with a JwtError,
 * so later fields are not looked at. Nothing here compares a time or a signature.
 */
#include "registration/access_jwt.h"

#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "record/describe.h"
#include "registration/jwt_parts.h"
#include "url/url.h"

namespace registration {

DESCRIBE_RECORD(AccessJwt) {
  // A secret::Text prints as REDACTED, so the debug form of the record does not show the token.
  record.field("jwt", jwt);
  record.field("organization", organization);
  record.field("account_id", account_id);
}

std::string JwtError::to_text() const {
  switch (kind) {
    case Kind::InvalidAccount:
      return "Invalid Account Field " + cause;
    case Kind::InvalidIss:
      return "Invalid Organization Field (iss) " + cause;
    case Kind::MissingClaim:
      // The cause is whatever decode() reported, so an unknown algorithm or broken JSON gets this
      // prefix too.
      return "Invalid JWT, missing claim " + cause;
  }
  return cause;
}

namespace {

// The list works as a filter: a header with another `alg`, such as "none", cannot be read and the
// token is refused. Beyond that the value is only logged.
enum class Algorithm : std::uint8_t {
  HS256,
  HS384,
  HS512,
  ES256,
  ES384,
  RS256,
  RS384,
  RS512,
  PS256,
  PS384,
  PS512,
  EdDSA,
};
ENUMERATION(Algorithm);
DESCRIBE_ENUMERATION(Algorithm) {
  enumeration.value<Algorithm::HS256>("HS256");
  enumeration.value<Algorithm::HS384>("HS384");
  enumeration.value<Algorithm::HS512>("HS512");
  enumeration.value<Algorithm::ES256>("ES256");
  enumeration.value<Algorithm::ES384>("ES384");
  enumeration.value<Algorithm::RS256>("RS256");
  enumeration.value<Algorithm::RS384>("RS384");
  enumeration.value<Algorithm::RS512>("RS512");
  enumeration.value<Algorithm::PS256>("PS256");
  enumeration.value<Algorithm::PS384>("PS384");
  enumeration.value<Algorithm::PS512>("PS512");
  enumeration.value<Algorithm::EdDSA>("EdDSA");
}

struct Header {
  // Only a starting value: a header without `alg` is an error and does not become HS256.
  Algorithm alg = Algorithm::HS256;
  RECORD(Header);
};
DESCRIBE_RECORD(Header) {
  record.objects_only();
  record.field("alg", alg);
}

struct AccessJwtClaims {
  std::string iss;
  std::string account_id;
  RECORD(AccessJwtClaims);
};
DESCRIBE_RECORD(AccessJwtClaims) {
  record.objects_only();
  record.field("iss", iss);
  record.field("account_id", account_id);
}

// What parse() logs of a token: the two decoded parts, without the encoded text or the signature.
struct DecodedJwt {
  Header header;
  AccessJwtClaims claims;
  RECORD(DecodedJwt);
};
DESCRIBE_RECORD(DecodedJwt) {
  record.field("header", header);
  record.field("claims", claims);
}

// Errors are plain text because parse() wraps them all in the same kind. Claims that are not named
// in AccessJwtClaims, such as `aud`, are ignored.
std::expected<DecodedJwt, std::string> decode(std::string_view token) {
  auto [header_part, claims_part] = TRY(JwtParts::of(token));
  auto header = record::from_value<Header>(header_part);
  if (!header) return std::unexpected(header.error().to_text());
  auto claims = record::from_value<AccessJwtClaims>(claims_part);
  if (!claims) return std::unexpected(claims.error().to_text());
  // The time of expiry does not matter here, but the service issues no token without one.
  const json::Value* expiry = claims_part.find("exp");
  if (!expiry) return std::unexpected("missing field `exp`");
  // Any number from zero up will do: 1 and 1.5 pass although long gone, while -1 and the string
  // "1" are refused.
  if (auto time = expiry->as_double(); !time || *time < 0)
    return std::unexpected("the field `exp` is not a time");
  return DecodedJwt{*header, *std::move(claims)};
}

// The first label of the issuer's domain.
std::expected<settings::Organization, JwtError> organization_of(const std::string& issuer) {
  // Each failure below returns this same error with the whole issuer; only the log tells the
  // causes apart.
  JwtError error{JwtError::Kind::InvalidIss, issuer};
  auto url = url::Url::from_text(issuer);
  if (!url) {
    LOG_WARN("Failed to parse iss claim as URL in JWT")
        .with("error", url.error())
        .with("issuer", issuer);
    return std::unexpected(error);
  }
  auto domain = url->domain();
  if (!domain) {
    LOG_WARN("No domain in iss URL from JWT").with("url", *url);
    return std::unexpected(error);
  }
  std::string_view name = domain->substr(0, domain->find('.'));
  if (name.empty()) {
    LOG_WARN("Invalid domain in iss URL from JWT").with("url", *url);
    return std::unexpected(error);
  }
  return settings::Organization::from_form(name);
}

}  // namespace

std::expected<AccessJwt, JwtError> AccessJwt::parse(std::string_view token) {
  auto decoded = decode(token);
  if (!decoded) {
    LOG_WARN("Failed to decode JWT").with("error", decoded.error());
    return std::unexpected(JwtError{JwtError::Kind::MissingClaim, decoded.error()});
  }
  // Taken for the log entry only, where it can be held against the token's times.
  auto now = std::chrono::floor<std::chrono::seconds>(async::wall_now()).time_since_epoch();
  LOG_DEBUG("Decoded Access JWT").with("claims", *decoded).with("current_timestamp", now.count());

  // The issuer goes before the account: a token with both wrong is reported for its issuer.
  auto organization = TRY(organization_of(decoded->claims.iss));
  const std::string& account = decoded->claims.account_id;
  auto account_id = identifiers::AccountId::from_text(account);
  if (!account_id) return std::unexpected(JwtError{JwtError::Kind::InvalidAccount, account});
  // Keeps the text exactly as it was given, not one rebuilt from the decoded parts.
  return AccessJwt{secret::Text(token), std::move(organization), *account_id};
}

}  // namespace registration
