/*
 * Shows one of two things, chosen afresh from the app's state: the initializing stage, or a
 * centred error panel. A change of the manager's problem or of the trouble state leads to
 * show_state, which replaces the old content with what make_content returns. A connection problem
 * goes first; trouble counts here if it concerns loading the registration, and other trouble
 * leaves the initializing stage up.
 */
#include "screens/start_page.h"

#include "components/discard.h"
#include "components/keep_focus.h"
#include "components/layout.h"
#include "screens/error_panel.h"
#include "screens/links.h"
#include "screens/stages.h"

namespace screens {

using namespace components;

namespace {

QWidget* centred(QWidget* panel) {
  auto* page = new QWidget;
  page->setLayout(column({Stretch{}, panel, Stretch{}}));
  set_main_control(page, panel);
  page->layout()->setContentsMargins(24, 24, 24, 24);
  return page;
}

}  // namespace

QWidget* make_service_problem(app_state::AppState& app,
                              ipc_manager::DaemonConnectionProblem problem) {
  const auto error = home::ErrorMapping::from_connection_problem(problem, texts::current());
  // The link's target is taken while `error` still exists; the lambda may run long after this
  // function has returned.
  auto* panel = new ErrorPanel(
      error,
      {.learn_more = [&app, url = error.help_url()] { open_link(app.host, url); },
       // The app tries by itself too, but the user may have started the daemon just now.
       .solve =
           [&app] {
             async::spawn_local("trying the daemon", app.manager.sync_daemon_status()).detach();
           },
       .disconnect = {}});
  return centred(panel);
}

StartPage::StartPage(app_state::AppState& app) : app_(app) {
  // show_state adds to this layout, so it is set before the subscriptions below can call it.
  setLayout(column({}));
  problem_ = app.manager.problem().follow_changes([this](const auto&) { show_state(); });
  trouble_ = app.trouble.state().follow([this](const auto&) { show_state(); });
}

void StartPage::show_state() {
  // Declared first and so destroyed last, once the new content is in the layout and is the main
  // control.
  const KeepFocus keep(this);
  discard(content_);
  content_ = make_content();
  layout()->addWidget(content_);
  set_main_control(this, content_);
}

QWidget* StartPage::make_content() {
  if (const auto& problem = *app_.manager.problem()) return make_service_problem(app_, *problem);
  const auto& reason = app_.trouble.state()->reason;
  // No reason at all is treated like one that has nothing to do with the registration.
  if (!reason || !home::is_loading_registration(*reason)) return make_initializing_stage();
  const auto& t = texts::current();
  auto error = home::ErrorMapping::from_unable_reason(*reason, *app_.status.state(), t);
  // The home page's message points to the profile page, which cannot be opened yet.
  error.message = t.startPage_registrationNotLoaded_message();
  return centred(new ErrorPanel(
      error, {.learn_more = [&app = app_, url = error.help_url()] { open_link(app.host, url); },
              .solve = [&app = app_] { app.orchestrator.log_in(); },
              .disconnect = {}}));
}

}  // namespace screens
