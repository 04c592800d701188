// What an HTTP test has measured.

#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <variant>

#include "dex/response_headers.h"
#include "ip/address.h"
#include "secret/redacted.h"
#include "timing/date_time.h"

namespace api_dex {

// Since the start of the test. Written as the nearest number of milliseconds.
struct ElapsedMillis {
  std::chrono::nanoseconds elapsed{};

  static ElapsedMillis since(std::chrono::steady_clock::time_point start);

  std::uint64_t to_form() const;
  static ElapsedMillis from_form(std::uint64_t milliseconds);
  bool operator==(const ElapsedMillis&) const = default;
};

struct HttpGetRequest {
  std::string url;
  std::string method;
  std::optional<ip::Address> client_ip;
  RECORD(HttpGetRequest);
};

struct HttpGetError {
  std::string error_message;
  RECORD(HttpGetError);
};

// The last one, after all redirects.
struct HttpGetAnswer {
  std::optional<ip::Address> client_ip;
  std::uint16_t status_code = 0;
  ip::Address server_ip;
  std::uint64_t header_bytes = 0;
  std::optional<dex::DexResponseHeaders> headers;  // where the test asks for them
  std::uint64_t body_bytes = 0;
  std::optional<secret::Redacted<std::string>> body;  // likewise
  ElapsedMillis domain_lookup_start;
  ElapsedMillis domain_lookup_end;
  ElapsedMillis connect_start;
  ElapsedMillis connect_end;
  ElapsedMillis secure_connection_start;
  ElapsedMillis request_start;
  ElapsedMillis response_start;
  ElapsedMillis response_end;
  std::optional<ElapsedMillis> redirect_start;
  std::optional<ElapsedMillis> redirect_end;
  RECORD(HttpGetAnswer);
};

struct HttpGetResponse : std::variant<HttpGetError, HttpGetAnswer> {
  using variant::variant;
  UNION(HttpGetResponse);
};

struct HttpGet {
  HttpGetRequest request;
  HttpGetResponse response;
  timing::DateTime time_start;
  timing::DateTime time_end;
  RECORD(HttpGet);

  HttpGet redacted() const;  // without the values of the headers, and without the body
};

}  // namespace api_dex
