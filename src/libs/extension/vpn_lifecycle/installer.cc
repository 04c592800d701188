/*
 * Drives the activation of the extension and answers questions about its status, keeping one state
 * that changes in transition() alone. An activation runs as a task held by the installer, so it
 * goes on when the caller who began it stops waiting. Status callers share one request to the
 * system, and any transition answers them all, whichever task caused it. While an activation is
 * pending, its own progress is the status and the system is not asked.
 */
#include "vpn_lifecycle/installer.h"

#include <algorithm>
#include <utility>

#include "async/select.h"
#include "async/time.h"
#include "fs/file.h"
#include "platform/system_log.h"
#include "plist/plist.h"
#include "product/packet_tunnel.h"
#include "text/enum_table.h"
#include "text/quote.h"

namespace vpn_lifecycle {

namespace {

using async::Task;
using network_extension::Error;
using network_extension::ExtensionProperties;
using network_extension::RequestResult;
using enum SysexInstallState::Kind;

constexpr platform::SystemLog log{"com.quorvane.vayl.SysexInstaller", "lifecycle"};
const std::string identifier(product::packet_tunnel_identifier);

// Reads a value from the Info.plist of the extension that the app carries.
std::optional<std::string> bundled_value(std::string_view key) {
  auto bytes =
      fs::read_nofollow(network_extension::extension_bundle(identifier) + "/Contents/Info.plist");
  // A missing file, an unreadable plist, an absent key and a value that is no string all give
  // nothing.
  if (!bytes) return std::nullopt;
  auto list = plist::parse(*bytes);
  const plist::Value* value =
      list && list->as_dictionary() ? list->as_dictionary()->find(key) : nullptr;
  const auto* text = value ? std::get_if<std::string>(value) : nullptr;
  return text ? std::optional(*text) : std::nullopt;
}

std::string bundled_version() {
  return bundled_value("CFBundleShortVersionString").value_or("unknown");
}

void log_replacement(const std::string& existing) {
  log.info("delegate: actionForReplacingExtension existing=" + existing +
           " new=" + bundled_version() + "; returning .replace");
}

// An enabled copy decides first, then one that awaits approval. With build 1 enabled and build 2
// in the app, the answer is needsReplacement; if the app's build can't be read, the enabled copy
// passes as installed.
SysexInstallState state_of(const std::vector<ExtensionProperties>& copies) {
  if (auto enabled = std::ranges::find_if(copies, &ExtensionProperties::is_enabled);
      enabled != copies.end()) {
    auto build = bundled_value("CFBundleVersion");
    if (build && *build != enabled->bundle_version) return {needsReplacement};
    return {installed, enabled->bundle_short_version};
  }
  if (std::ranges::any_of(copies, &ExtensionProperties::is_awaiting_user_approval))
    return {awaitingUserApproval};
  // all_of is true for an empty list, so no copies at all also means notInstalled.
  return {std::ranges::all_of(copies, &ExtensionProperties::is_uninstalling) ? notInstalled
                                                                             : disabled};
}

}  // namespace

std::string SysexInstallState::to_text() const {
  constexpr text::EnumTable<Kind> names{
      {"installed", "failed", "notInstalled", "installing", "needsReplacement",
       "awaitingUserApproval", "willCompleteAfterReboot", "disabled", "blockedBySystemPolicy"}};
  // Relies on installed and failed being the first two enumerators, the ones with a text:
  // installed(version: "1.1") as against plain disabled.
  if (kind > failed) return names[kind];
  return names[kind] + std::string(kind == installed ? "(version: " : "(reason: ") +
         text::quoted(text) + ")";
}

void SysexInstaller::install() {
  log.info("install() called for " + identifier);
  auto kind = state_.kind;
  if (kind == failed || kind == notInstalled || kind == blockedBySystemPolicy)
    return begin_activation(std::nullopt);
  log.info(kind == needsReplacement ? "install() ignored; replacement required"
                                    : "install() ignored; already " + state_.to_text());
}

Task<Result<>> SysexInstaller::replace() {
  log.info("replace() called for " + identifier);
  auto kind = state_.kind;
  // The flag is tested besides the states because a status answer can also set
  // awaitingUserApproval, with no activation of this process behind it.
  if (is_activating_ || kind == awaitingUserApproval || kind == willCompleteAfterReboot ||
      kind == disabled || kind == installing) {
    log.info(is_activating_ ? "replace() ignored; activation already pending"
                            : "replace() ignored; already " + state_.to_text());
    co_return {};
  }
  auto [caller, ended] = async::oneshot<Result<>>();
  begin_activation(std::move(caller));
  // If the activation task goes away without sending, receive() yields nothing and the caller gets
  // cancelled.
  co_return (co_await ended.receive()).value_or(fail(VpnError::cancelled));
}

Task<SysexInstallState> SysexInstaller::replace_unattended() {
  // Whichever comes first ends the wait. When the user is asked, just the waiting replace() is
  // dropped; the activation itself lives on in activation_.
  co_await async::select(async::on(replace(), [](const Result<>&) {}),
                         async::on(asks_user_.notified(), [] {}));
  // Another process has superseded the activation.
  if (state_.kind == installing) co_return co_await refresh_status(Purpose::lifecycle);
  co_return state_;
}

void SysexInstaller::begin_activation(std::optional<async::OneshotSender<Result<>>> caller) {
  // This also answers the status callers still waiting, with installing. The reply to their
  // request then finds no waiter and is discarded by query(), so it can't overwrite the progress
  // of the activation.
  transition({installing});
  is_activating_ = true;
  activation_ = async::spawn_local("extension activation", activate(std::move(caller)));
}

Task<> SysexInstaller::activate(std::optional<async::OneshotSender<Result<>>> caller) {
  auto result = co_await system_->activate(log_replacement, [this] {
    log.info("delegate: requestNeedsUserApproval");
    // The state changes before the notification, so that replace_unattended() wakes to
    // awaitingUserApproval and returns that.
    transition({awaitingUserApproval});
    asks_user_.notify_waiting();
  });
  // Cleared before the result is handled: a superseded request starts refresh_status(), which
  // merely returns the old state while the flag is set.
  is_activating_ = false;
  Result<> outcome = on_activation_ended(std::move(result));
  if (caller) caller->send(std::move(outcome));
}

Result<> SysexInstaller::on_activation_ended(network_extension::Result<RequestResult> result) {
  if (result) {
    log.info("delegate: didFinishWithResult rawValue=" +
             std::to_string(std::to_underlying(*result)));
    if (*result == RequestResult::completed) {
      // The version is read from the app's own bundle, as that is the copy just activated.
      transition({installed, bundled_version()});
      return {};
    }
    if (*result == RequestResult::will_complete_after_reboot) {
      transition({willCompleteAfterReboot});
      return fail(VpnError::other, "System extension replacement requires a reboot.");
    }
    std::string number = std::to_string(std::to_underlying(*result));
    transition({failed, "Unknown result: " + number});
    return fail(VpnError::other, "Unknown system extension replacement result: " + number);
  }

  const Error& error = result.error();
  log.error("delegate: didFailWithError " + error.description);
  if (error.is(Error::request_superseded)) {
    // The state stays installing until this answer arrives, which is how replace_unattended()
    // recognises the case.
    refresh_ = async::spawn_local("extension status", refresh_status(Purpose::gui));
  } else if (error.is(Error::forbidden_by_system_policy) || error.is(Error::request_canceled)) {
    transition({error.is(Error::request_canceled) ? notInstalled : blockedBySystemPolicy});
  } else {
    transition({failed, error.description});
    return std::unexpected(VpnError::of(error));
  }
  // Superseded, blocked and cancelled requests all end here as successes; a caller that must tell
  // them apart has to look at state().
  return {};
}

Task<SysexInstallState> SysexInstaller::refresh_status(Purpose purpose) {
  if (is_activating_) co_return state_;
  // Callers that timed out have closed their end. Without this, a request that nobody else waits
  // for would be joined instead of asked anew.
  std::erase_if(waiters_, [](const auto& waiter) { return waiter.is_closed(); });
  if (waiters_.empty()) {
    log.info("refreshStatus() submitting propertiesRequest");
    query_ = async::spawn_local("extension properties", query());
  } else {
    log.info("refreshStatus() joining the in-flight properties request");
  }
  auto [waiter, answer] = async::oneshot<SysexInstallState>();
  waiters_.push_back(std::move(waiter));

  async::Instant deadline =
      purpose == Purpose::lifecycle ? async::after(std::chrono::seconds(5)) : async::never;
  // An answer that was dropped unsent falls back to the current state.
  if (auto state = co_await async::timeout_at(deadline, answer.receive()))
    co_return state->value_or(state_);
  constexpr const char* timed_out = "System extension properties request timed out after 5 seconds";
  log.error(timed_out);
  // Only this caller is told of the timeout. The installer's state is untouched, and the request
  // goes on for those still waiting.
  co_return SysexInstallState{failed, timed_out};
}

Task<> SysexInstaller::query() {
  auto copies = co_await system_->properties();
  // No caller waits for this answer any more, so it may be outdated.
  if (std::ranges::all_of(waiters_, [](const auto& waiter) { return waiter.is_closed(); }))
    co_return;
  if (copies) {
    log.info("delegate: foundProperties count=" + std::to_string(copies->size()));
    co_return transition(state_of(*copies));
  }
  log.error("delegate: didFailWithError " + copies.error().description);
  log.error("propertiesRequest failed");
  transition({failed, copies.error().description});
}

void SysexInstaller::transition(SysexInstallState state) {
  // The list is emptied before anything is sent, so a caller that asks again afterwards begins a
  // new request. The state is moved from only after its last use here, and the handler runs last,
  // when state() already gives the new value.
  for (auto& waiter : std::exchange(waiters_, {})) waiter.send(state);
  log.info("state transition: " + state.to_text());
  state_ = std::move(state);
  if (on_state_change) on_state_change(state_);
}

}  // namespace vpn_lifecycle
