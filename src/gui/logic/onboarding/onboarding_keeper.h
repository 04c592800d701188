// From a device without a registration to one with it.
//
//   stage           shown when                          leads to
//   Product         no managed policy names an          SignIn for a consumer, else Team
//                   organisation
//   Team            an organisation was chosen          SignIn
//   Configuration   the policy offers several           SignIn, or what the chosen one needs
//   SignIn          an organisation or consumer is      the app, once the device is registered
//                   known, or the daemon enrols itself
//
// Back leads to the stage before, if the user has come from one. While the daemon enrols itself,
// Back leads to the Configuration stage if there is a choice: the token of the one in force may be
// of no use. The daemon may also know an organisation that has refused or removed the device: that
// one is only proposed.

#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "repositories/repositories.h"
#include "sign_in/authenticator.h"
#include "texts/localizations.h"

namespace onboarding {

struct Initializing {
  bool operator==(const Initializing&) const = default;
};
struct ProductStage {
  bool operator==(const ProductStage&) const = default;
};
struct TeamStage {
  std::string team_name;  // as it was typed before
  bool operator==(const TeamStage&) const = default;
};
struct ConfigurationStage {
  std::vector<std::string> configurations;
  std::optional<std::string> selected;
  bool is_busy = false;
  bool has_failed = false;  // to activate the one that was selected
  bool operator==(const ConfigurationStage&) const = default;
};
struct SignInStage {
  enum Step : std::uint8_t {
    authenticating,  // the user is in the browser
    registering,
    cancelled,
    authentication_failed,
    registration_failed,
    registration_timed_out,
  };
  Step step = authenticating;
  std::optional<std::string> team_name;  // of an organisation
  bool is_service_token = false;         // the daemon signs in by itself
  bool can_be_left = false;              // while registering
  bool operator==(const SignInStage&) const = default;
};

struct OnboardingState {
  std::variant<Initializing, ProductStage, TeamStage, ConfigurationStage, SignInStage> stage;
  bool can_go_back = false;
  bool operator==(const OnboardingState&) const = default;
  // Whether the device is being enrolled, which nobody repeats if the app ends meanwhile.
  bool is_registering() const;
  std::string to_text() const;  // for the log
};

// Returns what is wrong with the team's name that was typed, or nothing if it may be submitted.
std::optional<texts::Text> objection_to_team(std::string_view typed,
                                             const texts::QuorvaneLocalizations& texts);

class OnboardingKeeper {
 public:
  // The arguments must outlive this object.
  OnboardingKeeper(const ipc_manager::IpcManager& manager, repositories::Repositories& repositories,
                   sign_in::QzAuthenticator& authenticator);

  const state::State<OnboardingState>& state() const { return state_; }

  // The user's reason to begin the onboarding; none if it begins by itself.
  enum class Wish : std::uint8_t { none, another_try, an_organization };
  // Begins at the first stage that the device needs. The Product stage is passed if the user wants
  // to join an organisation.
  void start(Wish wish = Wish::none);
  // Signs in to this organisation, which the user has agreed to; without a browser if there is a
  // token. Back leads to Initializing: whoever has called this begins anew, or returns to the app.
  void enroll(sign_in::EnrolmentProposal proposal);
  void stop();  // and forgets everything

  // ---- What the user does. Each counts in its stage only. ----
  void choose_product(repositories::ProductType product);
  void submit_team_name(const std::string& typed);
  void select_configuration(std::string name);
  void submit_configuration();
  void cancel_sign_in();  // in the browser, or while registering if the stage can be left
  void relaunch_browser() { authenticator_.relaunch_browser(); }
  void retry();  // a sign-in that has ended
  void go_back();

 private:
  using Stage = decltype(OnboardingState::stage);
  using Step = SignInStage::Step;

  // The choices that the managed policy leaves to the user.
  struct Policy {
    bool prescribes_organization = false;
    std::vector<std::string> configurations;
    bool operator==(const Policy&) const = default;
  };
  static Policy policy_of(const api_wire::AppSettings& settings,
                          const vayl_ipc::MdmConfigurations& configurations);

  void enter(Stage stage);
  template <class T>
  const T* stage() const {
    return std::get_if<T>(&state_->stage);
  }
  void sign_in(std::optional<sign_in::Team> team, std::optional<secret::Text> token = {});
  void set_step(Step step);

  void on_update(const vayl_ipc::TransientUpdate& update);
  async::Task<> find_first_stage(Wish wish);
  async::Task<bool> enrol_by_service_token();  // false if it has failed
  // Begins anew if the policy leaves other choices than the ones that the stages were chosen for.
  void look_at_policy();
  async::Task<> start_if_policy_differs();
  async::Task<> activate(std::string configuration);
  async::Task<> run_sign_in(std::optional<secret::Text> token);
  // How it has failed, if it has.
  async::Task<std::optional<Step>> register_device(std::optional<secret::Text> token);
  async::Task<> wait_for_daemon();
  async::Task<bool> is_registered_soon();

  const ipc_manager::DaemonCalls& calls_;
  repositories::Repositories& repositories_;
  sign_in::QzAuthenticator& authenticator_;

  state::State<OnboardingState> state_;
  std::vector<Stage> earlier_;  // where Back leads
  settings::ComplianceEnvironment environment_ = settings::ComplianceEnvironment::Normal;
  std::string proposed_team_;          // for the Team stage
  std::optional<sign_in::Team> team_;  // of the sign-in; none for a consumer
  std::optional<Policy> policy_;       // for which the stages were chosen
  state::Following updates_;
  async::TaskHandle<> work_;  // of the stage
};

}  // namespace onboarding
