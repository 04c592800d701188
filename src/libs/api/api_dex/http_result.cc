/*
 * Describes how the outcome of an HTTP test is written, and makes a redacted copy of it. Times are
 * held in nanoseconds from the start of the test and become whole milliseconds only in to_form(),
 * so reading a written result back gives the rounded times.
 */
#include "api_dex/http_result.h"

#include <algorithm>

#include "async/time.h"
#include "record/describe.h"
#include "timing/duration.h"
#include "url/passwords.h"

namespace api_dex {

ElapsedMillis ElapsedMillis::since(std::chrono::steady_clock::time_point start) {
  // A start that lies after now gives zero. A negative time would turn into a huge number in the
  // unsigned conversion of to_form().
  return {std::max(async::now() - start, async::Duration::zero())};
}

std::uint64_t ElapsedMillis::to_form() const {
  // Adding half a millisecond before the division rounds to the nearest: 1,499,000 ns gives 1, and
  // 2,500,000 ns gives 3.
  return (static_cast<std::uint64_t>(elapsed.count()) + 500'000) / 1'000'000;
}

ElapsedMillis ElapsedMillis::from_form(std::uint64_t milliseconds) {
  return {timing::duration_of<std::chrono::milliseconds>(milliseconds)};
}

DESCRIBE_RECORD(HttpGetRequest) {
  record.field("url", url);
  record.field("method", method);
  record.field("client_ip", client_ip);
}

DESCRIBE_RECORD(HttpGetError) { record.field("error_message", error_message); }

DESCRIBE_RECORD(HttpGetAnswer) {
  record.field("client_ip", client_ip);
  record.field("status_code", status_code);
  record.field("server_ip", server_ip);
  record.field("header_bytes", header_bytes);
  record.field("headers", headers).omit_unset();
  record.field("body_bytes", body_bytes);
  record.field("body", body).omit_unset();
  record.field("domain_lookup_start", domain_lookup_start);
  record.field("domain_lookup_end", domain_lookup_end);
  record.field("connect_start", connect_start);
  record.field("connect_end", connect_end);
  record.field("secure_connection_start", secure_connection_start);
  record.field("request_start", request_start);
  record.field("response_start", response_start);
  record.field("response_end", response_end);
  record.field("redirect_start", redirect_start).omit_unset();
  record.field("redirect_end", redirect_end).omit_unset();
}

DESCRIBE_UNION(HttpGetResponse) {
  choice.tagged_by("type");
  choice.variant<HttpGetError>("Error");
  choice.variant<HttpGetAnswer>("Response");
}

DESCRIBE_RECORD(HttpGet) {
  record.field("request", request);
  record.field("response", response);
  record.field("time_start", time_start);
  record.field("time_end", time_end);
}

HttpGet HttpGet::redacted() const {
  // The changes are made to a copy, so the caller's result can still be uploaded in full.
  HttpGet copy = *this;
  copy.request.url = url::without_secrets(request.url);
  if (auto* answer = std::get_if<HttpGetAnswer>(&copy.response)) {
    if (answer->headers) answer->headers = answer->headers->redacted();
    // The body is overwritten and not reset, so one can still see that the test had captured a
    // body. A missing body stays missing.
    if (answer->body) answer->body->value = "REDACTED";
  }
  return copy;
}

}  // namespace api_dex
