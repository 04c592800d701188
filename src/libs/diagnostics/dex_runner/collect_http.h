#pragma once

#include <optional>

#include "api_dex/http_result.h"
#include "async/task.h"
#include "http/headers.h"
#include "http/method.h"
#include "http/uri.h"
#include "secret/secret.h"

// Measures how a request to a site performs from this device, stage by stage.
namespace dex_runner {

// The headers and the body may be secret. They are sent to the origin of `url` alone, wherever
// redirects lead.
struct CollectHttpParams {
  http::Uri url;  // https, unless it says otherwise
  http::Method method;
  http::HeaderMap headers;
  std::optional<secret::Text> request_body;
  bool include_response_body = false;
  bool include_response_headers = false;
  bool follow_redirects = false;
  bool allow_untrusted_certs = false;
};

struct HttpTestResult {
  api_dex::HttpGet test;  // a failure stands in it
  bool tunneled = false;  // whether its first server is reached through the tunnel
};

async::Task<HttpTestResult> run_http_get_test(CollectHttpParams params);

}  // namespace dex_runner
