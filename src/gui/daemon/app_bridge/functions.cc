/*
 * Answers calls of the app from what is at hand, without asking the daemon: questions about
 * records and statuses, checks of typed addresses, facts about this computer, and the storing of
 * the GUI's crash reports. Work that lists processes or writes files goes through async::blocking,
 * so that it does not hold up the few threads that run the tasks. Expected failures come back as a
 * TextResult with a text for the app.
 */
#include "app_bridge/functions.h"

#include "async/blocking.h"
#include "json/value.h"
#include "panic_logger/crash_event.h"
#include "paths/paths.h"
#include "platform/processes.h"
#include "product/version.h"
#include "settings/domain_name.h"

namespace app_bridge::functions {

// ---- Identifiers and accounts ----

void AlternateNetwork_set_name(Handle<managed_networks::AlternateNetwork> network,
                               SharedText name) {
  network.change([&](auto& changed) { changed.name = std::move(name.text); });
}

async::Task<secret::Text> ApiToken_bearer_vayl_token(Handle<identifiers::ApiToken> token,
                                                     identifiers::AccountId account,
                                                     identifiers::RegistrationId registration) {
  co_return token->bearer_vayl_token(account, registration);
}

async::Task<identifiers::ApiToken> ApiToken_nil() { co_return identifiers::ApiToken(); }

async::Task<bool> VaylAccount_same_type(Handle<registration::VaylAccount> one,
                                        Handle<registration::VaylAccount> other) {
  co_return one->account_type() == other->account_type();
}

async::Task<registration::VaylAccountType> vayl_account_type_default() {
  co_return registration::VaylAccountType::Free;
}

// ---- The split tunnel ----

async::Task<TextResult<vayl_ipc::IpNetWithDescription>> create_ip_net_with_description(
    std::string ip, std::optional<std::string> description) {
  // Text that is no network may still be a single address, which then becomes a network of its
  // own. If both fail, the error speaks of the address, even when only the prefix was mistyped.
  auto network = ip::Network::from_text(ip);
  if (!network) {
    auto address = ip::Address::from_text(ip);
    if (!address) co_return std::unexpected("invalid IP address syntax");
    network = ip::Network(*address);
  }
  co_return vayl_ipc::IpNetWithDescription{*network, std::move(description)};
}

std::string canonical_ip_net(Handle<vayl_ipc::IpNetWithDescription> range) {
  return range->value.masked().to_text();
}

std::string display_ip_net_with_description(Handle<vayl_ipc::IpNetWithDescription> range) {
  return range->value.to_text();
}

std::string normalize_domain(std::string domain) { return settings::normalize_domain(domain); }

async::Task<settings::Families> families_default() { co_return settings::Families::Off; }

// ---- The status ----

async::Task<void> connectivity_check_failure_reason_for_ready_analytics(
    daemon_status::ConnectivityCheckFailureReason) {
  // The argument has no effect, but it is still decoded before the call, so an unreadable one is a
  // panic and not a success.
  co_return;
}

async::Task<bool> daemon_status_connected(daemon_status::DaemonStatus status) {
  co_return std::holds_alternative<daemon_status::Connected>(status);
}

async::Task<bool> daemon_status_disconnected(daemon_status::DaemonStatus status) {
  co_return std::holds_alternative<daemon_status::Disconnected>(status);
}

async::Task<daemon_status::StatusReason> daemon_status_reason(daemon_status::DaemonStatus status) {
  co_return status.reason();
}

async::Task<SharedText> daemon_status_reportable_str(daemon_status::DaemonStatus status) {
  co_return SharedText{status.reportable_str()};
}

async::Task<void> daemon_status_variant_name(daemon_status::DaemonStatus) { co_return; }

std::optional<std::string> tunnel_connection_protocol_display_name(
    vayl_stats::TunnelConnectionProtocol protocol) {
  // No protocol gives no text, so the app need not compare names to notice it.
  if (protocol == vayl_stats::TunnelConnectionProtocol::None) return std::nullopt;
  return std::string(vayl_stats::to_text(protocol));
}

// ---- This computer ----

std::string client_version() { return std::string(product::version); }

async::Task<std::optional<std::uint32_t>> active_session_id() { co_return std::nullopt; }

async::Task<PlatformPaths> get_platform_paths() {
  co_return PlatformPaths{paths::mdm_path(), paths::crash_reports_path()};
}

async::Task<bool> is_daemon_process_running() {
  co_return co_await async::blocking([] {
    auto processes = platform::process_ids();
    // If the processes cannot be listed, the answer is false, the same as when the daemon is not
    // running.
    return processes && std::ranges::any_of(*processes, [](int process) {
             return platform::process_name(process) == "QuorvaneVayl";
           });
  });
}

async::Task<TextResult<>> write_gui_crash_report(std::string event) {
  auto parsed = json::Value::parse(event);
  // Valid JSON is not enough: [1] parses but is no object, and gets its own error text because
  // there is no parse error to quote.
  if (!parsed || !parsed->as_object()) {
    co_return std::unexpected("Failed to deserialize Sentry event from GUI: " +
                              (parsed ? "it is no object" : parsed.error().to_text()));
  }
  // The lambda owns the event, as it runs on another thread, and is mutable so that it can move
  // the event on instead of copying it.
  auto written = co_await async::blocking([event = *std::move(parsed)]() mutable {
    using namespace panic_logger;
    return write_event_to_disk(
        SentryEventDiskFormat::from_event(std::move(event), EventSource::Gui));
  });
  if (!written) {
    co_return std::unexpected("Failed to write GUI crash report to disk: " +
                              written.error().to_text());
  }
  // A default TextResult<> holds success.
  co_return TextResult<>();
}

// ---- What only mobile platforms have ----

namespace {

[[noreturn]] void refuse_on_desktop() {
  throw std::logic_error("not implemented: This method shouldn't be called on desktop platforms");
}

}  // namespace

// The co_return is never reached, but it makes this a coroutine, here and in the functions below.
// The exception therefore surfaces where the task is awaited, and answer() turns it into a panic
// message.
async::Task<bool> initialize_mobile_app_data_path(std::string) {
  refuse_on_desktop();
  co_return false;
}
async::Task<std::string> retrieve_log_directory() {
  refuse_on_desktop();
  co_return "";
}
async::Task<bool> set_log_path(std::string) {
  refuse_on_desktop();
  co_return false;
}
async::Task<void> delete_export_log_directory() {
  throw std::logic_error("not implemented");
  co_return;
}
async::Task<std::string> retrieve_log_filepath() {
  throw std::logic_error("not implemented");
  co_return "";
}

}  // namespace app_bridge::functions
