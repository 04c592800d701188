/*
 * Keeps the state behind the feedback form: which help is offered, the draft, and whether a
 * message or the logs are on their way. Changes of settings or registration lead to
 * choose_support, and app links to on_link. submit copies the draft into deliver, which goes
 * through queue_; the queue calls back into repository_ unless another way to deliver was given.
 * Lasting facts stand in state_, while one-time outcomes go out as events.
 */
#include "feedback/feedback_logic.h"

#include "async/blocking.h"
#include "browser_sign_in/callback.h"
#include "events/log.h"
#include "feedback/debug_bundle.h"
#include "host/url_launcher.h"
#include "product/service_addresses.h"

namespace feedback {

using async::Task;

namespace {

constexpr auto own_team = "quorvane-security";  // the maker's own team gets the form too

// Takes the URL by value and no FeedbackLogic, because the task is detached and may run on after
// the caller has returned.
Task<> launch(host::Opener* opener, std::string url) {
  std::ignore = co_await host::UrlLauncher(*opener).launch_support(std::move(url));
}

}  // namespace

FeedbackLogic::FeedbackLogic(const ipc_manager::DaemonCalls& calls,
                             const repositories::Repositories& repositories,
                             const sign_in::RegistrationLogic& registration, host::Host& host)
    : FeedbackLogic(calls, repositories, registration, host, [this](Feedback feedback) {
        // Runs when the queue delivers, by which time repository_ exists: it is declared before
        // queue_. The captured `this` ties the object to its place in memory.
        return repository_.send_feedback(std::move(feedback));
      }) {}

FeedbackLogic::FeedbackLogic(const ipc_manager::DaemonCalls& calls,
                             const repositories::Repositories& repositories,
                             const sign_in::RegistrationLogic& registration, host::Host& host,
                             Deliver deliver)
    : repositories_(repositories),
      registration_(registration),
      host_(host),
      repository_(calls),
      queue_(host.storage, std::move(deliver)) {
  settings_ = repositories.settings.latest().follow_changes([this](auto&) { choose_support(); });
  registrations_ = registration.state().follow_changes([this](auto&) { choose_support(); });
  links_ = host.app_links.follow([this](const std::string& link) { on_link(link); });
  // The first choice rests on what is known already, without waiting for a change.
  choose_support();
}

// While the daemon does not tell, the last choice stays.
void FeedbackLogic::choose_support() {
  const auto& settings = *repositories_.settings.latest();
  if (!settings) return;
  const bool is_consumer = !settings->is_gatefold();
  // Starts as none, so an organisation without a support URL loses a form or link that was offered
  // before.
  FeedbackSupportStatus support;
  if (is_consumer || registration_.state()->team_name == own_team) {
    support.kind = FeedbackSupportStatus::form;
  } else if (!settings->support_url.empty()) {
    support = {FeedbackSupportStatus::link, settings->support_url};
  }
  state_.change([&](FeedbackState& state) {
    state.support = support;
    state.is_consumer = is_consumer;
  });
}

// Links without a "feedback" value, such as those of a sign-in, are ignored. The repository sees
// the link before the form is requested, so the correlation ID is in place when the user submits.
void FeedbackLogic::on_link(const std::string& link) {
  const auto callback = browser_sign_in::Callback::from_text(link);
  if (!callback || !callback->query_value("feedback")) return;
  repository_.handle_feedback_link(link);
  host_.window.show(/*to_front=*/true);  // the user comes from the browser
  requests_.tell();
}

// ---- Sending ----

void FeedbackLogic::update_draft(FeedbackDraft draft) {
  state_.change([&](FeedbackState& state) { state.draft = std::move(draft); });
}

void FeedbackLogic::submit(std::string locale) {
  // The queue can hold back just one message as submitted_, so a second press is dropped.
  if (state_->in_progress) return;
  state_.change([](FeedbackState& state) { state.in_progress = true; });
  const FeedbackDraft& draft = state_->draft;
  delivering_ =
      async::spawn_local("feedback", deliver({draft.email, draft.subject, draft.description,
                                              std::move(locale), draft.share_debug_info}));
}

// Progress and draft change in one step, before the outcome is told, so whoever follows
// submissions() finds the form ready again. After failed or forbidden the draft stays.
Task<> FeedbackLogic::deliver(Feedback feedback) {
  const Submission outcome = co_await queue_.submit(std::move(feedback));
  state_.change([&](FeedbackState& state) {
    state.in_progress = false;
    if (is_safe(outcome)) state.draft = {};
  });
  submissions_.tell(outcome);
}

// ---- What else the form offers ----

void FeedbackLogic::view_logs() {
  if (state_->view_logs_in_progress) return;
  state_.change([](FeedbackState& state) { state.view_logs_in_progress = true; });
  showing_logs_ = async::spawn_local("logs for the user", show_logs());
}

Task<> FeedbackLogic::show_logs() {
  std::optional<std::string> folder;
  if (auto bundle = co_await DebugBundle::collect()) {
    // The lambda owns the bundle, whose folder would otherwise go before the unpacking is done.
    folder = co_await async::blocking(
        [held = *std::move(bundle)]() mutable { return std::move(held).unpack_for_viewing(); });
  }
  if (folder) std::ignore = co_await host_.opener.open("file://" + *folder);
  state_.change([](FeedbackState& state) { state.view_logs_in_progress = false; });
  if (!folder) missing_logs_.tell();
}

void FeedbackLogic::open(std::string url) {
  async::spawn_local("opening a page", launch(&host_.opener, std::move(url))).detach();
}
void FeedbackLogic::open_support_url() {
  if (state_->support.kind == FeedbackSupportStatus::link) open(state_->support.url);
}
void FeedbackLogic::open_help_center() {
  open("https://" + std::string(product::help_desk_host) + "/hc");
}
void FeedbackLogic::view_diagnostics_documentation() {
  open("https://" + std::string(product::help_link_host) + "/diagnostics");
}

}  // namespace feedback
