#include "screens/start_page.h"

#include "components/discard.h"
#include "components/layout.h"
#include "screens/error_panel.h"
#include "screens/links.h"
#include "screens/stages.h"

namespace screens {

using namespace components;

QWidget* make_service_problem(app_state::AppState& app,
                              ipc_manager::DaemonConnectionProblem problem) {
  const auto error = home::ErrorMapping::from_connection_problem(problem, texts::current());
  auto* panel = new ErrorPanel(
      error,
      {.learn_more = [&app, url = error.help_url()] { open_link(app.host, url); },
       // The app tries by itself too, but the user may have started the daemon just now.
       .solve =
           [&app] {
             async::spawn_local("trying the daemon", app.manager.sync_daemon_status()).detach();
           },
       .disconnect = {}});
  auto* page = new QWidget;
  page->setLayout(column({Stretch{}, panel, Stretch{}}));
  page->layout()->setContentsMargins(24, 24, 24, 24);
  return page;
}

StartPage::StartPage(app_state::AppState& app) : app_(app) {
  setLayout(column({}));
  problem_ = app.manager.problem().follow([this](const auto& problem) { show_problem(problem); });
}

void StartPage::show_problem(std::optional<ipc_manager::DaemonConnectionProblem> problem) {
  discard(content_);
  content_ = problem ? make_service_problem(app_, *problem) : make_initializing_stage();
  layout()->addWidget(content_);
}

}  // namespace screens
