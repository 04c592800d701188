#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "api_request/pages.h"
#include "api_session/access.h"
#include "http/method.h"
#include "registration/tunnel_keys.h"
#include "secret/secret.h"
#include "users/users.h"

// One attempt at a request: what it is made from, and what goes on the wire.
namespace api_endpoints {

// The keys with which an attempt enrols. The registration gets the keys of the successful attempt.
struct NewRegistrationAttemptContext {
  registration::TunnelClientKeys keys;
  std::optional<users::UserId> user_id;  // where each user has a registration
};

// The parts of a request that can change between attempts. The request itself is immutable.
struct Attempt {
  std::optional<api_request::PageQuery> page_query = {};
  std::optional<NewRegistrationAttemptContext> new_registration = {};
  bool omit_identifiers = false;  // the API has said that it does not know them
};

struct JsonBody {
  std::expected<secret::Text, std::string> text;  // or why there is no JSON form
};
// Streamed from its file, which must be no symbolic link.
struct ZipBody {
  std::string path;
};

using Query = std::vector<std::pair<std::string, std::string>>;

// One HTTP exchange with the device API.
struct Endpoint {
  http::Method method = {};
  std::string path;  // below the host, with or without a slash in front
  Query query = {};
  std::vector<std::pair<std::string, secret::Text>> headers = {};
  std::variant<std::monostate, JsonBody, ZipBody> body = {};
  bool expects_no_body = false;  // of the answer

  std::string to_debug() const;  // without the values of the headers, and without the body
};

struct AccessCredentials {
  std::string client_id;
  secret::Text client_secret;
  api_session::AccessUri access_uri;
};

// One HTTP exchange with the organisation's access layer.
struct AccessExchange {
  enum class Operation : std::uint8_t { get_jwt, reauth } operation;
  AccessCredentials credentials;
};

}  // namespace api_endpoints
