/*
 * Leads the user through the stages to a registered device. find_first_stage() asks the daemon
 * what the policy prescribes and enters a stage; the user's choices lead on to sign_in(), which
 * authenticates, registers and waits until the registration shows. `state_` holds the present
 * stage, `earlier_` those to go back to, and `work_` the one task under way, which a new one
 * replaces. `policy_` is what the present course was based on: when the daemon's policy differs
 * from it and nothing is busy, the onboarding starts anew.
 */
#include "onboarding/onboarding_keeper.h"

#include "events/log.h"
#include "state/until.h"
#include "text/enum_table.h"

namespace onboarding {

using async::Task;
using repositories::ProductType;
using sign_in::EnrolmentProposal;
using sign_in::Team;

namespace {

// How long the daemon may take to show the registration that it has, or makes by itself.
constexpr auto patience = std::chrono::seconds(60);
// Between two rounds of questions to the daemon when one of them has failed.
constexpr auto pause_before_retry = std::chrono::seconds(1);

struct StageText {
  std::string operator()(const Initializing&) const { return "Initializing"; }
  std::string operator()(const ProductStage&) const { return "Product"; }
  std::string operator()(const TeamStage&) const { return "Team"; }
  std::string operator()(const ConfigurationStage& stage) const {
    return std::string("Configuration") + (stage.is_busy ? " (busy)" : "") +
           (stage.has_failed ? " (failed)" : "");
  }
  std::string operator()(const SignInStage& stage) const {
    // Indexed by the step, so the texts must stand in the order of the enumerators. A consumer who
    // is registering reads "SignIn (registering) for a consumer".
    constexpr text::EnumTable<SignInStage::Step> steps{
        {"authenticating", "registering", "cancelled", "authentication failed",
         "registration failed", "registration timed out"}};
    return std::string("SignIn (") + steps[stage.step] + ") for " +
           (stage.is_service_token ? "a service token" : stage.team_name.value_or("a consumer"));
  }
};

// The daemon would go on for long without a network, and refuse the next enrolment meanwhile.
Task<> give_up_enrolment(const ipc_manager::DaemonCalls* calls) {
  // cancel_sign_in() detaches this task, so `calls` must stay valid until it ends. A failure is
  // only logged, as nobody waits for the result.
  const auto deleted = co_await calls->delete_registration();
  if (!deleted) LOG_WARN("Could not give up an enrolment").with("err", deleted.error());
}

// An enrolment that the app no longer waits for may still be running in the daemon. This one takes
// its place, so that a user who retries need not wait for it.
Task<vayl_ipc::IpcResult<>> enrol_consumer(const ipc_manager::DaemonCalls* calls) {
  auto enrolled = co_await calls->create_consumer_registration();
  // Only RegistrationExists leads to a deletion and a second request. Other errors go back to the
  // caller, as does a failed deletion, and the second answer is final, so this cannot loop.
  const auto* status = enrolled ? nullptr : enrolled.error().status();
  if (!status || *status != vayl_ipc::IpcStatus::RegistrationExists) co_return enrolled;
  if (auto deleted = co_await calls->delete_registration(); !deleted) co_return deleted;
  co_return co_await calls->create_consumer_registration();
}

}  // namespace

bool OnboardingState::is_registering() const {
  const auto* sign_in = std::get_if<SignInStage>(&stage);
  return sign_in && sign_in->step == SignInStage::registering;
}

std::string OnboardingState::to_text() const { return std::visit(StageText(), stage); }

std::optional<texts::Text> objection_to_team(std::string_view typed,
                                             const texts::QuorvaneLocalizations& texts) {
  // The same parser decides in submit_team_name(), so a name without an objection here is accepted
  // there.
  if (browser_sign_in::team_from_text(typed)) return std::nullopt;
  // True for an empty text too, since nothing is found in it. Thus "  " is told that a name is
  // required, and other unusable text that only the name is wanted.
  const bool is_blank = typed.find_first_not_of(" \t") == typed.npos;
  return is_blank ? texts.teamLogin_teamName_required() : texts.teamLogin_teamName_onlyName();
}

OnboardingKeeper::OnboardingKeeper(const ipc_manager::IpcManager& manager,
                                   repositories::Repositories& repositories,
                                   sign_in::QzAuthenticator& authenticator)
    : calls_(manager.calls()),
      repositories_(repositories),
      authenticator_(authenticator),
      updates_(manager.updates().follow([this](const auto& update) { on_update(update); })) {}

// The daemon also tells these updates when only something else has changed, and each new connection
// to the daemon does: the user may be typing.
void OnboardingKeeper::on_update(const vayl_ipc::TransientUpdate& told) {
  using namespace vayl_ipc::update;
  // Other updates say nothing about the policy.
  if (!std::holds_alternative<LocalPolicyConfigurationsUpdated>(told) &&
      !std::holds_alternative<SettingsUpdated>(told))
    return;
  // A sign-in that is under way goes on; the daemon refuses it if it no longer fits. Its end
  // without a registration is the next chance to look at the policy.
  const auto* sign_in = stage<SignInStage>();
  // The first search reads the policy itself, and activate() records the new one when it succeeds,
  // so an update during either must not replace their task.
  const auto* choice = stage<ConfigurationStage>();
  const bool is_busy = stage<Initializing>() || (choice && choice->is_busy) ||
                       (sign_in && (sign_in->step == SignInStage::authenticating ||
                                    sign_in->step == SignInStage::registering));
  if (!is_busy) look_at_policy();
}

// Does nothing while no policy is known, as before start() has its answers or after enroll(). It
// replaces `work_`, so a task that runs as `work_` must call it as its last act.
void OnboardingKeeper::look_at_policy() {
  if (policy_) work_ = async::spawn_local("looking at the policy", start_if_policy_differs());
}

void OnboardingKeeper::start(Wish wish) {
  stop();
  work_ = async::spawn_local("beginning the onboarding", find_first_stage(wish));
}

// Without `policy_`, later updates start nothing until find_first_stage() has filled it again.
void OnboardingKeeper::stop() {
  work_ = {};
  earlier_.clear();
  policy_.reset();
  state_.set({});
}

void OnboardingKeeper::enter(Stage stage) {
  // Taken from `earlier_` at this moment, so callers push the stage they leave before they enter
  // the next. After enroll() the list holds just Initializing: there is a way back, but
  // `can_be_left` stays false.
  const bool can_go_back = !earlier_.empty();
  // A device that was registered loses its registration while the new one is made, so its user
  // cannot leave this stage.
  if (auto* sign_in = std::get_if<SignInStage>(&stage))
    sign_in->can_be_left = sign_in->step == SignInStage::registering && can_go_back &&
                           !std::holds_alternative<Initializing>(earlier_.back());
  state_.set({std::move(stage), can_go_back});
}

void OnboardingKeeper::go_back() {
  if (earlier_.empty()) return;
  work_ = {};
  Stage stage = std::move(earlier_.back());
  // Removed before enter(), which would otherwise offer a way back from the very first stage.
  earlier_.pop_back();
  enter(std::move(stage));
}

// ---- The first stage ----

Task<> OnboardingKeeper::find_first_stage(Wish wish) {
  // Runs until all three answers have come in one round; a partial round is thrown away. The
  // service token goes before a choice of configurations, that before a locked organisation, and
  // the free choice of a product comes last.
  while (true) {
    auto settings = co_await calls_.get_app_settings();
    auto configurations = co_await calls_.get_mdm_configurations();
    auto organization = co_await calls_.get_current_organization();
    if (!settings || !configurations || !organization) {
      co_await async::sleep(pause_before_retry);
      continue;
    }
    environment_ = settings->compliance_environment;
    policy_ = policy_of(*settings, *configurations);
    const ConfigurationStage choice{configurations->available, configurations->active};
    const bool has_choice = choice.configurations.size() > 1;
    if (settings->daemon_guild_auth) {
      // Leaves the user a way from the running enrolment to another configuration.
      if (has_choice) earlier_.push_back(choice);
      enter(SignInStage{.step = SignInStage::registering, .is_service_token = true});
      // Without an organisation the request would enrol a consumer.
      if (wish == Wish::another_try && !organization->empty() && !co_await enrol_by_service_token())
        co_return set_step(SignInStage::registration_failed);
      co_return co_await wait_for_daemon();
    }
    auto team = browser_sign_in::team_from_text(*organization);
    if (has_choice) {
      // Also with a locked organisation: the sign-in waits until a configuration is chosen, since
      // that may bring another team.
      enter(choice);
    } else if (team && settings->organization_locked) {
      sign_in(Team{*team, environment_});
    } else {
      // Only a proposal here, which fills in the team stage but does not bind the user.
      proposed_team_ = team.value_or("");
      if (wish != Wish::an_organization) co_return enter(ProductStage());
      // The product question is skipped, yet remains as the stage to go back to.
      earlier_.push_back(ProductStage());
      enter(TeamStage{proposed_team_});
    }
    co_return;
  }
}

// The daemon tries by itself, but after failures only every quarter of an hour. It refuses the
// request while an attempt is running.
Task<bool> OnboardingKeeper::enrol_by_service_token() {
  const auto enrolled = co_await calls_.create_consumer_registration();
  const auto* status = enrolled ? nullptr : enrolled.error().status();
  // Only a status other than RegistrationExists counts as a failure. An error without a status
  // gives true as well, and the wait for the registration then decides.
  co_return !status || *status == vayl_ipc::IpcStatus::RegistrationExists;
}

OnboardingKeeper::Policy OnboardingKeeper::policy_of(
    const api_wire::AppSettings& settings, const vayl_ipc::MdmConfigurations& configurations) {
  // The active configuration and the organisation's name are left out, so a change of those alone
  // does not start the onboarding anew.
  return {settings.organization_locked || settings.daemon_guild_auth, configurations.available};
}

// If either question fails, the present stage stays. start() replaces the task that runs this, so
// it comes last.
Task<> OnboardingKeeper::start_if_policy_differs() {
  const auto settings = co_await calls_.get_app_settings();
  const auto configurations = co_await calls_.get_mdm_configurations();
  if (settings && configurations && policy_of(*settings, *configurations) != policy_) start();
}

Task<> OnboardingKeeper::wait_for_daemon() {
  if (!co_await is_registered_soon()) set_step(SignInStage::registration_timed_out);
}

// Asks for the present registration first, then waits up to `patience` for one to appear: after 40
// s it still counts, after 61 s the result is false.
Task<bool> OnboardingKeeper::is_registered_soon() {
  repositories_.registration.mark_dirty();
  auto now = co_await repositories_.registration.get();
  // The outer value says whether the answer is known, the inner one whether there is a
  // registration.
  if (now && *now) co_return true;
  auto registered = co_await async::timeout(
      patience, state::until(&repositories_.registration.latest(),
                             [](const auto& known) { return known && known->has_value(); }));
  co_return registered.has_value();
}

// ---- What the user chooses ----

void OnboardingKeeper::choose_product(ProductType product) {
  // A click that arrives after the stage has changed is ignored, which also keeps a double click
  // from adding to `earlier_` twice.
  if (!stage<ProductStage>()) return;
  earlier_.push_back(ProductStage());
  // Without a team there is nothing to authenticate, so a consumer goes straight to registering.
  if (product == ProductType::consumer) return sign_in(std::nullopt);
  enter(TeamStage{proposed_team_});
}

void OnboardingKeeper::submit_team_name(const std::string& typed) {
  auto team = browser_sign_in::team_from_text(typed);
  if (!stage<TeamStage>() || !team) return;
  // Keeps the submitted name, not the one first proposed, for a user who comes back.
  earlier_.push_back(TeamStage{*team});
  sign_in(Team{*team, environment_});
}

void OnboardingKeeper::select_configuration(std::string name) {
  const auto* current = stage<ConfigurationStage>();
  if (!current || current->is_busy) return;
  // Copied because `current` points into the state, which enter() replaces.
  ConfigurationStage changed = *current;
  changed.selected = std::move(name);
  enter(std::move(changed));
}

void OnboardingKeeper::submit_configuration() {
  const auto* current = stage<ConfigurationStage>();
  if (!current || current->is_busy || !current->selected) return;
  ConfigurationStage busy = *current;
  busy.is_busy = true;
  busy.has_failed = false;
  enter(busy);
  work_ = async::spawn_local("activating a configuration", activate(*busy.selected));
}

// Runs for the stage that submit_configuration() has just entered, and copies it before the first
// wait. On failure that copy is shown again, no longer busy, with the user's selection kept.
Task<> OnboardingKeeper::activate(std::string configuration) {
  ConfigurationStage chosen = *stage<ConfigurationStage>();
  chosen.is_busy = false;
  // Asked before the change, as afterwards the chosen configuration would be the active one in any
  // case. Without an answer it counts as not in force.
  const auto before = co_await calls_.get_mdm_configurations();
  const bool is_in_force = before && before->active == configuration;
  auto done = co_await calls_.set_mdm_configuration({std::move(configuration)});
  auto settings = co_await calls_.get_app_settings();
  auto organization = co_await calls_.get_current_organization();
  const auto team = organization ? browser_sign_in::team_from_text(*organization) : std::nullopt;
  // An accepted configuration is still a failure if it names no usable team and brings no service
  // token, since there would be no way to sign in.
  if (!done || !settings || (!team && !settings->daemon_guild_auth)) {
    LOG_ERROR("Could not activate the configuration").with("is_accepted", done.has_value());
    chosen.has_failed = true;
    enter(std::move(chosen));
    co_return;
  }
  environment_ = settings->compliance_environment;
  // policy_of() does not use `active`. Recorded now, so that the updates which follow this very
  // change do not restart the onboarding.
  policy_ = policy_of(*settings, {.active = {}, .available = chosen.configurations});
  earlier_.push_back(std::move(chosen));
  if (settings->daemon_guild_auth) {
    enter(SignInStage{.step = SignInStage::registering, .is_service_token = true});
    // The daemon begins by itself only with another configuration.
    if (is_in_force && !co_await enrol_by_service_token())
      co_return set_step(SignInStage::registration_failed);
    co_await wait_for_daemon();
  } else {
    sign_in(Team{*team, environment_});
  }
}

// ---- Signing in ----

void OnboardingKeeper::enroll(EnrolmentProposal proposal) {
  // Comes first, because it clears `earlier_`. The Initializing pushed next tells enter() that the
  // user may not leave while the device is being registered.
  stop();
  earlier_.push_back(Initializing());
  sign_in(std::move(proposal.team), std::move(proposal.token));
}

// `team_` is kept for retry(), but the token is not: a second try with a team authenticates again.
void OnboardingKeeper::sign_in(std::optional<Team> team, std::optional<secret::Text> token) {
  team_ = std::move(team);
  enter(SignInStage{.team_name = team_ ? std::optional(team_->name) : std::nullopt});
  work_ = async::spawn_local("signing in", run_sign_in(std::move(token)));
}

void OnboardingKeeper::set_step(Step step) {
  const auto* current = stage<SignInStage>();
  // The stage may be another by now; a late step is then dropped.
  if (!current) return;
  SignInStage changed = *current;
  changed.step = step;
  enter(std::move(changed));
}

Task<> OnboardingKeeper::run_sign_in(std::optional<secret::Text> token) {
  // A proposal may bring its token along, and a consumer needs none; both skip the authentication.
  if (team_ && !token) {
    auto given = co_await authenticator_.authenticate(*team_);
    if (!given) {
      LOG_ERROR("The sign-in has failed").with("err", given.error().to_text());
      // Set before look_at_policy(), which may replace this very task.
      set_step(SignInStage::authentication_failed);
      co_return look_at_policy();
    }
    token = *std::move(given);
  }
  set_step(SignInStage::registering);
  if (auto failed = co_await register_device(std::move(token))) {
    set_step(*failed);
    co_return look_at_policy();
  }
  // Cleared first, so that enter() offers no way back once the device is registered. Initializing
  // also makes on_update() leave the policy alone from here on.
  earlier_.clear();
  enter(Initializing());
}

Task<std::optional<OnboardingKeeper::Step>> OnboardingKeeper::register_device(
    std::optional<secret::Text> token) {
  // Returns the step that tells of the failure, so an empty result means success. With a token the
  // authenticator registers the device, without one the daemon enrols a consumer.
  if (token) {
    if (auto done = co_await authenticator_.register_device(*std::move(token)); !done) {
      LOG_ERROR("Could not register the device").with("err", done.error().to_text());
      co_return SignInStage::registration_failed;
    }
  } else if (auto done = co_await enrol_consumer(&calls_); !done) {
    LOG_ERROR("Could not register the device").with("err", done.error());
    co_return SignInStage::registration_failed;
  }
  // An accepted request is not enough: the registration must also show.
  if (!co_await is_registered_soon()) co_return SignInStage::registration_timed_out;
  co_return std::nullopt;
}

void OnboardingKeeper::cancel_sign_in() {
  const auto* current = stage<SignInStage>();
  if (!current) return;
  if (current->step == SignInStage::authenticating) {
    // The task is dropped before the step changes, so that it cannot go on to register. With no
    // earlier stage go_back() does nothing, and the user stays at `cancelled`, from where retry()
    // works.
    work_ = {};
    set_step(SignInStage::cancelled);
    go_back();
  } else if (current->can_be_left) {
    // The enrolment is given up in a task of its own, because go_back() drops `work_`. One by
    // service token is left to the daemon.
    if (!current->is_service_token)
      async::spawn_local("giving up an enrolment", give_up_enrolment(&calls_)).detach();
    go_back();
  } else {
    return;
  }
  look_at_policy();
}

void OnboardingKeeper::retry() {
  // Only a sign-in that has ended, by failure or cancellation, can be tried again.
  const auto* current = stage<SignInStage>();
  if (!current || current->step == SignInStage::authenticating ||
      current->step == SignInStage::registering)
    return;
  // Without an earlier stage the policy has chosen, and may prescribe something else by now.
  if (!current->is_service_token && !earlier_.empty()) return sign_in(team_);
  // Asks for the policy afresh; with a service token, this wish also makes find_first_stage()
  // request the enrolment at once.
  start(Wish::another_try);
}

}  // namespace onboarding
