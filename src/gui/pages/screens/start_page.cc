#include "screens/start_page.h"

#include "components/discard.h"
#include "components/layout.h"
#include "screens/error_panel.h"
#include "screens/links.h"
#include "screens/stages.h"

namespace screens {

using namespace components;

StartPage::StartPage(app_state::AppState& app) : app_(app) {
  setLayout(column({}));
  problem_ = app.manager.problem().follow([this](const auto& problem) { show_problem(problem); });
}

void StartPage::show_problem(std::optional<ipc_manager::DaemonConnectionProblem> problem) {
  discard(content_);
  if (!problem) {
    content_ = make_initializing_stage();
  } else {
    const auto error = home::ErrorMapping::from_connection_problem(*problem, texts::current());
    auto* panel = new ErrorPanel(
        error,
        {.learn_more = [this, url = error.help_url()] { open_link(app_.host, url); },
         // The app tries by itself too, but the user may have started the daemon just now.
         .solve =
             [this] {
               async::spawn_local("trying the daemon", app_.manager.sync_daemon_status()).detach();
             },
         .disconnect = {}});
    content_ = new QWidget;
    content_->setLayout(column({Stretch{}, panel, Stretch{}}));
    content_->layout()->setContentsMargins(24, 24, 24, 24);
  }
  layout()->addWidget(content_);
}

}  // namespace screens
