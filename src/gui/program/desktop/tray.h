#pragma once

#include <QMenu>
#include <QSystemTrayIcon>

#include "host/host.h"
#include "shell/tray_logic.h"

namespace desktop {

// The app's icon in the desktop's bar, with its menu and the notices that come out of it.
class Tray final : public host::Notifications {
 public:
  Tray();

  // Shows this from then on, until the result goes.
  [[nodiscard]] state::Following follow(shell::TrayLogic& logic);

  void show(host::Notification notification) override;
  bool needs_permission() const override;
  async::Task<> ask_for_permission() override;

 private:
  void show_state(const shell::TrayState& state);

  QMenu menu_;
  QSystemTrayIcon icon_;
  shell::TrayLogic* logic_ = nullptr;
  std::function<void()> on_notice_clicked_;
};

}  // namespace desktop
