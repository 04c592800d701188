#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <variant>

#include "http/method.h"
#include "http/redacted_headers.h"
#include "http/uri.h"
#include "record/record.h"
#include "secret/secret.h"
#include "timing/date_time.h"
#include "uuid/identifier.h"

// Definitions of digital-experience tests, which administrators run on each device. The service
// sends them, and the registration stores them.
namespace dex {

struct TracerouteTest {
  secret::Text host;  // a name or an address, not checked
  RECORD(TracerouteTest);
};

struct HttpTest {
  http::Method method;
  http::Uri host;  // the whole target
  bool include_response_body = false;
  bool include_response_headers = false;
  bool follow_redirects = false;
  bool allow_untrusted_certs = false;
  bool fetch_headers = false;  // the request's headers are secret: asked for before each run
  std::optional<http::RedactedHeaders> headers;
  std::optional<secret::Text> request_body;
  RECORD(HttpTest);
};

struct UnknownTest {};  // of a kind that came after this version

struct DexTestDefData : std::variant<TracerouteTest, HttpTest, UnknownTest> {
  using variant::variant;
  UNION(DexTestDefData);

  DexTestDefData redacted() const;
};

// Equality and hash cover all fields, also the time of the last change.
struct DexTestDefinition {
  uuid::Uuid test_id;
  secret::Text name;
  std::uint64_t interval = 0;  // seconds
  bool enabled = false;
  DexTestDefData data;
  timing::DateTime updated;
  timing::DateTime created;
  RECORD(DexTestDefinition);

  // A copy for clients, without the secrets of its request: header values, body, and the user and
  // query of its URL.
  DexTestDefinition redacted() const;
};

}  // namespace dex

template <>
struct std::hash<dex::DexTestDefinition> {
  std::size_t operator()(const dex::DexTestDefinition& definition) const noexcept;
};
