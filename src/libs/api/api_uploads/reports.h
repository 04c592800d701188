// Uploads of crash events and of log lines for the organisation.

#pragma once

#include "api_endpoints/request.h"
#include "panic_logger/crash_event.h"

namespace api_uploads {

// Sent without credentials if the session lacks any of them.
struct CrashReport {
  static constexpr std::string_view name = "crash_report";
  using Answer = api_endpoints::Done;

  json::Value event;  // in the Sentry event format
  std::string platform;
  std::optional<std::string> panic_message;
  std::optional<std::string> os_version;
  std::optional<std::string> os_version_extra;
  api_session::MaybeSessionContext session_ctx;
  panic_logger::EventSource source = panic_logger::EventSource::Daemon;

  api_endpoints::RequestTraits traits() const;
  api_endpoints::Endpoint to_endpoint(const api_endpoints::Attempt&) const;
  bool is_equivalent(const CrashReport& other) const;
  static api_endpoints::Read<Answer> read_answer(const json::Value& result);
};

struct StructuredLogsRequest {
  static constexpr std::string_view name = "structured_logs";
  using Answer = api_endpoints::Done;

  api_session::GuildSessionContext session_ctx;
  json::Array logs;

  api_endpoints::RequestTraits traits() const;
  api_endpoints::Endpoint to_endpoint(const api_endpoints::Attempt&) const;
  std::optional<StructuredLogsRequest> batch_with(const StructuredLogsRequest& newer) const;
  static api_endpoints::Read<Answer> read_answer(const json::Value& result);
};

}  // namespace api_uploads
