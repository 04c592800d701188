#pragma once

#include <QWidget>

#include "components/button.h"
#include "connection_quality/troubleshooting_keeper.h"
#include "shell/captive_portal_keeper.h"

namespace diagnostics_screen {

// The functions by which the tools copy and save the page's report.
struct ReportActions {
  std::function<void()> copy, save;
};

// Opens the list of tools. The keeper outlives it.
components::Button* make_tools_button(connection_quality::TroubleshootingKeeper& keeper,
                                      const ReportActions& report);

// Shows a collection that is under way, or that the network wants a login. Else it takes no room.
class TroubleshootingBanner : public QWidget {
 public:
  // The arguments must outlive this object.
  TroubleshootingBanner(connection_quality::TroubleshootingKeeper& keeper,
                        const shell::CaptivePortalKeeper& captive_portal);

 private:
  void update_banner();
  QWidget* make_banner();
  void ask_to_run_login_test();

  connection_quality::TroubleshootingKeeper& keeper_;
  const shell::CaptivePortalKeeper& captive_portal_;
  QWidget* banner_ = nullptr;
  state::Following running_, portal_;
};

// Tells the user what became of a collection.
void show_result(QWidget* context, const connection_quality::CollectionResult& result);

}  // namespace diagnostics_screen
