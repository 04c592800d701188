/*
 * Runs two exchanges with an organisation's page, one to enrol the device and one to sign in
 * again, whose answers both arrive as links in on_link(). For enrolling, authenticate() parks a
 * sender in sign_in_ and waits until on_token() feeds it; the caller then hands the token to
 * register_device(). For signing in again, begin_reauth() must come first, since
 * is_reauthenticating_ decides whether such a link is heard. A token that comes without a sign-in
 * under way becomes a proposal.
 */
#include "sign_in/authenticator.h"

#include "browser_sign_in/token.h"
#include "events/log.h"
#include "host/url_launcher.h"
#include "url/url.h"

namespace sign_in {

using async::Task;
using browser_sign_in::access_host;
using browser_sign_in::Callback;
using vayl_ipc::IpcStatus;

namespace {

// Counts rounds of the loop in register_device(); a round can hold two calls to create the
// registration.
constexpr int registration_attempts = 3;

// Whether the service may have enrolled the device although its answer is lost. Another attempt
// would leave it a second device.
bool may_have_succeeded(const vayl_ipc::IpcError& error) {
  // No status means that the outcome is unknown. An ApiFailure without a code is just as open,
  // while one with a code, or a status without an ApiFailure, is a definite no and may be tried
  // again.
  const auto* status = error.status();
  if (!status) return true;
  const auto* failure = status->detail<vayl_ipc::ApiFailure>();
  return failure && !failure->code;
}

std::string sign_in_page(const Team& team) {
  return "https://" + access_host(team.name, team.environment) + "/vayl";
}
std::string reauth_page(const Team& team) {
  return "https://" + access_host(team.name, team.environment) +
         "/edge-cgi/access/refresh-identity?on_success=callback";
}

}  // namespace

// While a sign-in waits for its token, however the wait ends.
class QzAuthenticator::Pending {
 public:
  // Replacing sign_in_ destroys the sender of an earlier sign-in, whose wait then ends without a
  // token. The number tells the two apart: if sign-in 1 waits and 2 begins, last_sign_in_ is 2, so
  // the destructor of 1 leaves the new entry and its page alone.
  Pending(QzAuthenticator& owner, SignIn sign_in) : owner_(owner), number_(++owner.last_sign_in_) {
    owner.sign_in_.emplace(std::move(sign_in));
  }
  // A copy would end the sign-in when it is destroyed.
  Pending(const Pending&) = delete;
  ~Pending() {
    if (number_ != owner_.last_sign_in_) return;  // another one has taken its place
    owner_.sign_in_.reset();
    owner_.close_page();
  }

 private:
  QzAuthenticator& owner_;
  int number_;
};

QzAuthenticator::QzAuthenticator(const ipc_manager::IpcManager& manager, host::Host& host)
    : calls_(manager.calls()),
      host_(host),
      links_(host.app_links.follow([this](const std::string& link) { on_link(link); })),
      updates_(manager.updates().follow([this](const vayl_ipc::TransientUpdate& update) {
        const auto* asked = std::get_if<vayl_ipc::update::EnrollGuildRequested>(&update);
        if (!asked) return;
        auto page = url::Url::from_text(asked->auth_url);
        // An address that does not parse or is not https goes on as an empty host. This kind of
        // request brings no token.
        propose(page && page->scheme() == "https" ? page->host().value_or("") : "", std::nullopt);
      })) {}

// ---- Enrolling ----

Task<QzAuthenticator::Result<secret::Text>> QzAuthenticator::authenticate(Team team) {
  auto [sender, receiver] = async::oneshot<secret::Text>();
  // Stands before the page is opened, so that a token finds sign_in_ as soon as it can arrive. Its
  // destructor cleans up on every way out, also when the waiting task is dropped.
  const Pending pending(*this, {team, std::move(sender)});
  if (!co_await open_page(sign_in_page(team)))
    co_return std::unexpected(QzAuthenticationError{"no browser has opened the page", {}});
  auto token = co_await receiver.receive();
  if (!token) co_return std::unexpected(QzAuthenticationError{"another sign-in has begun", {}});
  co_return *std::move(token);
}

void QzAuthenticator::relaunch_browser() {
  // The wait in authenticate() goes on untouched. The lambda captures nothing, because it is gone
  // before the coroutine ends; its parameters live in the coroutine's own frame.
  if (sign_in_)
    opening_ = async::spawn_local("sign-in page", [](auto* self, std::string url) static -> Task<> {
      std::ignore = co_await self->open_page(std::move(url));
    }(this, sign_in_page(sign_in_->team)));
}

// The daemon takes a new registration only when the old one has gone, so that goes as late as
// possible.
Task<QzAuthenticator::Result<void>> QzAuthenticator::register_device(secret::Text token) {
  // Checked first, so that a useless token cannot cost the device its present registration.
  if (!browser_sign_in::is_plausible(token, async::wall_now()))
    co_return std::unexpected(QzAuthenticationError{"the token is not valid", {}});

  vayl_ipc::IpcResult<> registered;
  for (int attempt = 1; attempt <= registration_attempts; ++attempt) {
    registered = co_await calls_.create_new_guild_registration(token);
    // An existing registration is deleted and the creation repeated within the same round, so this
    // does not use up an attempt. If the deletion fails, the whole call ends with that error.
    if (!registered && registered.error().status() &&
        *registered.error().status() == IpcStatus::RegistrationExists) {
      auto deleted = co_await calls_.delete_registration();
      if (!deleted) co_return std::unexpected(QzAuthenticationError{{}, deleted.error()});
      registered = co_await calls_.create_new_guild_registration(token);
    }
    if (registered) co_return {};
    LOG_INFO("Registration attempt {} failed: {}", attempt, registered.error());
    // The error is then reported as it is, even in the first round.
    if (may_have_succeeded(registered.error())) break;
  }
  co_return std::unexpected(
      QzAuthenticationError{"Unable to register new team", registered.error()});
}

// ---- Signing in again ----

void QzAuthenticator::begin_reauth(const std::string& team) {
  is_reauthenticating_ = true;
  LOG_INFO("beginReauth: reauth active for {}", team);
}

void QzAuthenticator::cancel_reauth() {
  is_reauthenticating_ = false;
  close_page();
  LOG_INFO("cancelReauth: reauth browser closed");
}

void QzAuthenticator::start_reauth(const Team& team) {
  LOG_INFO("startReauth: opening reauth URL for {}", team.name);
  // Does not set is_reauthenticating_: without an earlier begin_reauth() the answering link would
  // be ignored.
  opening_ = async::spawn_local("reauth page", open_page_or_report(reauth_page(team)));
}

void QzAuthenticator::focus_or_start_reauth(const Team& team) {
  // Null when pages go to the user's browser. That page cannot be raised from here, so it is
  // opened anew.
  host::WebWindow* window = host_.sign_in_window;
  if (is_reauthenticating_ && window && window->is_open()) {
    window->bring_to_front();
  } else {
    start_reauth(team);
  }
}

// ---- What comes back ----

void QzAuthenticator::on_link(const std::string& link) {
  // Redacted, since the link may carry a token.
  LOG_INFO("The system hands over a link").with("url", browser_sign_in::redact(link));
  const auto callback = Callback::from_text(link);
  if (!callback || callback->scheme() != browser_sign_in::callback_scheme) return;
  if (callback->query_value("feedback")) return;  // for the feedback screen
  auto token = callback->token();
  // A link with both a token and a result counts as a result, and is dropped unless signing in
  // again is active.
  if (token && !callback->reauth_result()) {
    on_token(callback->host().value_or(""), *std::move(token));
  } else if (is_reauthenticating_) {
    on_reauth_link(*callback);
  }
}

void QzAuthenticator::on_token(const std::string& host, secret::Text token) {
  if (!sign_in_) return propose(host, std::move(token));
  const Team& team = sign_in_->team;
  // A token from another host leaves the sign-in waiting, so the right one can still come.
  if (browser_sign_in::is_access_host(host, team.name, team.environment)) {
    sign_in_->token.send(std::move(token));
  } else {
    LOG_WARN("A token was dropped: it comes from another host than the sign-in").with("host", host);
  }
}

void QzAuthenticator::on_reauth_link(const Callback& callback) {
  // Starts as `missing`, which stays if the link names no result. Any reported text but "success"
  // is a failure and becomes its detail.
  ReauthCallbackResult result;
  if (auto reported = callback.reauth_result()) {
    const bool is_success = *reported == "success";
    result.kind = is_success ? ReauthCallbackResult::success : ReauthCallbackResult::failure;
    result.detail = is_success ? callback.host().value_or("") : *reported;
  }
  reauth_callbacks_.tell(std::move(result));
}

void QzAuthenticator::propose(const std::string& host, std::optional<secret::Text> token) {
  if (auto team = browser_sign_in::team_of_host(host)) {
    proposals_.tell({*std::move(team), std::move(token)});
  } else {
    LOG_WARN("A request to enroll was dropped: it is for no host of the service")
        .with("host", host);
  }
}

// ---- The page ----

Task<bool> QzAuthenticator::open_page(std::string url) {
  return host_.sign_in_window ? host_.sign_in_window->open(std::move(url))
                              : host_.opener.open(std::move(url));
}

Task<> QzAuthenticator::open_page_or_report(std::string url) {
  // Success is silent here, as the page's answer comes later by link. A failed launch has no link
  // to follow, so it is reported at once.
  if (co_await open_page(std::move(url))) co_return;
  LOG_ERROR("startReauth: failed to open browser");
  reauth_callbacks_.tell({ReauthCallbackResult::launch_failure, ""});
}

void QzAuthenticator::close_page() {
  // A page in the user's browser stays open.
  if (host_.sign_in_window) host_.sign_in_window->close();
}

}  // namespace sign_in
