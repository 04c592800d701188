// The scheduled tests: their secret headers, their results, and the redacted results for clients.

#pragma once

#include <map>

#include "api_dex/http_result.h"
#include "api_dex/traceroute_result.h"
#include "api_endpoints/request.h"
#include "dex/dex_test_definition.h"
#include "dex/sealed_headers.h"
#include "edge/connection_choices.h"
#include "vayl_stats/vayl_stats.h"

namespace api_dex {

// The answer is sealed for the public key that `headers` name.
struct DexHttpTestSecretHeadersRequest {
  static constexpr std::string_view name = "dex_http_test_secret_headers";
  using Answer = dex::DexTestEncryptedHeadersResponse;

  api_session::GuildSessionContext gf_session_ctx;
  uuid::Uuid test_id;
  std::map<std::string, std::string> headers;

  api_endpoints::RequestTraits traits() const;
  api_endpoints::Endpoint to_endpoint(const api_endpoints::Attempt&) const;
};

struct DexTestData : std::variant<HttpGet, Traceroute> {
  using variant::variant;
  UNION(DexTestData);

  DexTestData redacted() const;
};

// The result of one run of a test.
struct DexTest {
  uuid::Uuid test_id;
  DexTestData data;
  bool tunnel = false;  // its target was routed through it
  timing::DateTime timestamp;
  vayl_stats::TunnelConnectionProtocol tunnel_type = vayl_stats::TunnelConnectionProtocol::None;
  std::optional<std::string> vayl_colo;
  std::optional<std::string> vayl_metal;
  std::optional<edge::ConnectionDataPlane> data_plane;
  RECORD(DexTest);
};

// Fails as a whole when a header of a response is no text.
struct UploadDexTestResultsRequest {
  static constexpr std::string_view name = "dex_test_results";
  using Answer = api_endpoints::Done;

  api_session::GuildSessionContext gf_session_ctx;
  std::vector<DexTest> tests;

  api_endpoints::RequestTraits traits() const;
  api_endpoints::Endpoint to_endpoint(const api_endpoints::Attempt&) const;
  std::optional<UploadDexTestResultsRequest> batch_with(
      const UploadDexTestResultsRequest& newer) const;
  // Leaves out the bodies of pages, and then the headers, of the oldest results first.
  UploadDexTestResultsRequest for_keeping() const;
  static api_endpoints::Read<Answer> read_answer(const json::Value&) { return Answer(); }
};

// A test with its last result, both without values that may be secret.
struct RedactedDexTestResults {
  dex::DexTestDefinition definition;
  std::optional<DexTestData> result;
  std::optional<timing::DateTime> last_run;
  RECORD(RedactedDexTestResults);

  static RedactedDexTestResults of(const dex::DexTestDefinition& definition,
                                   const std::optional<DexTestData>& result,
                                   std::optional<timing::DateTime> last_run);
  void set_result(const std::optional<DexTestData>& latest);
};

}  // namespace api_dex
