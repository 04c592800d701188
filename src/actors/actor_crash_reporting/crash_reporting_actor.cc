/*
 * Sends the stored crash events to the service, one request at a time. A sweep tidies the folder
 * and puts the remaining names into waiting_; upload_next() takes names from its front until a
 * file yields an event, and spawns the request for it. The answer reaches on_uploaded(), which
 * removes or keeps the file and calls upload_next() again, so the chain goes on until waiting_ is
 * empty. While a request is in api_, run() lets no sweep begin, so waiting_ is not refilled in the
 * middle of a chain.
 */
#include "actor_crash_reporting/crash_reporting_actor.h"

#include "actor_crash_reporting/crash_folder.h"
#include "async/blocking.h"
#include "device_info/identity.h"
#include "events/log.h"
#include "settings/global_configuration.h"

namespace actor_crash_reporting {

using namespace std::chrono_literals;
using api_session::MaybeSessionContext;
using api_uploads::CrashReport;
using async::Task;
using panic_logger::SentryEventDiskFormat;

namespace {

constexpr auto sweep_period = 10min;

// The description of a panic, from the first exception of its event.
std::optional<std::string> panic_message(const SentryEventDiskFormat& file) {
  // A step may be missing or of another type, as in {"exception": {"values": []}}; the null
  // pointer then runs through to the end, and there is no message.
  const json::Value* exception = file.event.find("exception");
  const json::Value* values = exception ? exception->find("values") : nullptr;
  const json::Array* list = values ? values->as_array() : nullptr;
  const json::Value* value = list && !list->empty() ? list->front().find("value") : nullptr;
  const std::string* text = value ? value->as_string() : nullptr;
  return text ? std::optional(*text) : std::nullopt;
}

// What an upload that has failed means for the file, and for those behind it.
enum class Failure : std::uint8_t {
  refused,      // the next attempt would fare no better
  by_this_one,  // the service could not take it, but may take others
  by_any,       // there is no service, or it wants fewer requests
};

Failure failure_of(const api_request::ApiRequestError& error) {
  // The service has the event; only its answer was not understood.
  if (std::holds_alternative<api_request::JsonResponseConversion>(error)) return Failure::refused;
  std::optional<std::uint16_t> status;
  if (const auto* answered = std::get_if<api_request::ApiError>(&error)) {
    status = answered->status_code;
  } else if (const auto* failed = std::get_if<api_request::HttpClientError>(&error)) {
    status = failed->status_code;
  }
  // These four lie in the 4xx range, so they must be sorted out before the test below, which would
  // have the file removed. Thus 413 is refused, 500 is by_this_one, and 429 or an error without a
  // status is by_any.
  if (!status || *status == 401 || *status == 403 || *status == 408 || *status == 429)
    return Failure::by_any;
  return *status >= 400 && *status < 500 ? Failure::refused : Failure::by_this_one;
}

}  // namespace

CrashReportingActor::CrashReportingActor(
    const async::WatchReceiver<registration::RegistrationState>& registration,
    settings::ConfigurationReceiver settings)
    : Actor(bus::ActorName::CrashReporting),
      settings_(std::move(settings)),
      session_(MaybeSessionContext::from(registration.value())) {
  inbox.handle(this, &CrashReportingActor::on_registration_changed);
}

Task<> CrashReportingActor::run() {
  while (inbox.is_open()) {
    const async::Instant due = api_.empty() ? next_sweep_ : async::never;
    co_await async::select_fair(inbox.next(), api_.next(),
                                async::on(async::sleep_until(due), [this] { return sweep(); }));
  }
}

void CrashReportingActor::on_registration_changed(const registration::RegistrationChanged& update) {
  auto now = MaybeSessionContext::from(update.state);
  // Compares with the old session, so session_ is replaced last. An update that keeps the id
  // leaves registered_since_ alone, or earlier events of the same registration would lose its
  // credentials.
  if (now.reg_id() != session_.reg_id()) {
    registered_since_ = async::wall_now();
    next_sweep_ = async::now();
  }
  session_ = std::move(now);
}

Task<> CrashReportingActor::sweep() {
  // Set before the folder is read, so that a failure to list it also waits ten minutes instead of
  // being repeated at once.
  next_sweep_ = async::after(sweep_period);
  auto files =
      co_await async::blocking([now = async::wall_now()] { return tidy_crash_folder(now); });
  if (!files) {
    LOG_WARN("Failed to list crash reports").with("error", files.error());
    co_return;
  }
  waiting_.assign(files->begin(), files->end());
  co_await upload_next();
}

Task<> CrashReportingActor::upload_next() {
  while (!waiting_.empty()) {
    std::string name = std::move(waiting_.front());
    waiting_.pop_front();
    auto file = co_await async::blocking([name] { return read_crash_file(name); });
    // An unreadable file stays in the folder and is passed over until a later sweep lists it
    // again.
    if (!file) {
      LOG_WARN("Failed to read crash report").with("name", name).with("error", file.error());
    } else if (!*file) {
      LOG_WARN("Removing a file that is no crash report").with("name", name);
      co_await async::blocking([name] { remove_crash_file(name); });
    } else {
      SentryEventDiskFormat& found = **file;
      CrashReport report{.event = {},
                         .platform = "macos",
                         .panic_message = panic_message(found),
                         .os_version = co_await device_info::get_os_semver(),
                         .os_version_extra = co_await device_info::get_os_version_extra(),
                         .session_ctx = session_for(found),
                         .source = found.source};
      // Moved only now, because panic_message() had to read it above.
      report.event = std::move(found.event);
      // The handler has its own copy of the name, since this coroutine ends before the answer
      // comes.
      api_.spawn(std::move(report), [this, name](Response response) {
        return on_uploaded(name, std::move(response));
      });
      co_return;
    }
  }
}

// Failures are not logged under a target whose events become crash events themselves.
Task<> CrashReportingActor::on_uploaded(std::string name, Response response) {
  std::optional<Failure> failure;
  if (response.result) {
    LOG_INFO("Uploaded crash report").with("name", name);
  } else {
    failure = failure_of(response.result.error());
    LOG_WARN("Failed to upload crash report")
        .with("name", name)
        .with("error", response.result.error())
        .with("is_refused", failure == Failure::refused);
  }
  if (!failure || failure == Failure::refused)
    co_await async::blocking([name] { remove_crash_file(name); });
  // With the queue empty, the call below returns at once; the files stay on disk for the next
  // sweep.
  if (failure == Failure::by_any) waiting_.clear();
  co_await upload_next();
}

MaybeSessionContext CrashReportingActor::session_for(const SentryEventDiskFormat& event) {
  // With a registration since 12:05, an event of 12:00 goes out without the id, and one of 12:05
  // with it.
  if (!session_.reg_id() || event.timestamp < timing::DateTime(registered_since_))
    return api_session::PreRegistration{settings_.value()->compliance_environment};
  return session_;
}

}  // namespace actor_crash_reporting
