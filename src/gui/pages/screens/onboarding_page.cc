/*
 * Shows one stage of the onboarding at a time, between the logo and the footer, and swaps it
 * whenever the keeper's state changes. Three followings drive the page: the keeper's state
 * replaces the stage, the removal shows or hides a banner, and a problem with the daemon puts its
 * own widget in front of the hidden stage. Both kinds of change end in focus_shown(), which hands
 * the keyboard to whichever of the two is seen.
 */
#include "screens/onboarding_page.h"

#include "artwork/pictures.h"
#include "components/banner.h"
#include "components/discard.h"
#include "components/keep_focus.h"
#include "components/layout.h"
#include "components/toast.h"
#include "screens/footer.h"
#include "screens/start_page.h"

namespace screens {

using namespace components;

namespace {

// One overload for each kind of stage, so that std::visit does not compile when a kind has none.
struct MakeStage {
  const StageContext& context;

  QWidget* operator()(const onboarding::Initializing&) const { return make_initializing_stage(); }
  QWidget* operator()(const onboarding::ProductStage&) const { return make_product_stage(context); }
  QWidget* operator()(const onboarding::TeamStage& stage) const {
    return make_team_stage(context, stage);
  }
  QWidget* operator()(const onboarding::ConfigurationStage& stage) const {
    return make_configuration_stage(context, stage);
  }
  QWidget* operator()(const onboarding::SignInStage& stage) const {
    return make_sign_in_stage(context, stage);
  }
};

}  // namespace

OnboardingPage::OnboardingPage(app_state::AppState& app)
    : app_(app),
      removal_(
          new components::Banner(BannerVariant::Alert, texts::current().deviceNotOrganization(),
                                 texts::current().registrationError_unenrolledByAdmin_message())) {
  auto* layout = column(
      {row({artwork::logo_with_title(), Stretch{}}), Gap{12}, removal_, Gap{12}, make_footer()});
  layout->setContentsMargins(24, 20, 24, 16);
  setLayout(layout);
  // Followed before the problems, since show_problem() uses stage_ without asking whether there is
  // one.
  states_ = app.onboarding.state().follow([this](const auto& state) { show_stage(state); });
  removals_ =
      app.orchestrator.is_removed().follow([this](bool removed) { removal_->setVisible(removed); });
  problems_ = app.manager.problem().follow([this](const auto& problem) { show_problem(problem); });
}

void OnboardingPage::show_stage(const onboarding::OnboardingState& state) {
  discard(stage_);
  const StageContext context{app_.onboarding, app_.host, state.can_go_back};
  stage_ = std::visit(MakeStage{context}, state.stage);
  // Place 3 is after the logo row, a gap and the banner. The stretch of 1 gives the stage the
  // height that is left, which keeps the footer at the bottom.
  static_cast<QBoxLayout*>(layout())->insertWidget(3, stage_, 1);
  stage_->setVisible(!problem_);
  focus_shown();
  const auto* choice = std::get_if<onboarding::ConfigurationStage>(&state.stage);
  // Compares with the state before, so that a failure is told once: busy and then failed shows the
  // toast, while a later state that still says failed finds false here and stays quiet.
  const bool was_activating = std::exchange(is_activating_, choice && choice->is_busy);
  if (was_activating && choice && choice->has_failed)
    Toast::show(this, {texts::current().unableSelectConfigurationTryAgain(), ToastVariant::Error});
}

void OnboardingPage::show_problem(std::optional<ipc_manager::DaemonConnectionProblem> problem) {
  discard(std::exchange(problem_, nullptr));
  if (problem) {
    problem_ = make_service_problem(app_, *problem);
    static_cast<QBoxLayout*>(layout())->insertWidget(3, problem_, 1);
  }
  // The stage is hidden and not discarded, so what was typed into it is there again when the
  // problem ends.
  stage_->setVisible(!problem_);
  focus_shown();
}

void OnboardingPage::focus_shown() {
  set_main_control(this, problem_ ? problem_ : stage_);
  if (!isHidden()) focus_main_control(this);  // else the next page has the keyboard already
}

}  // namespace screens
