// The desktop's smaller services for the app: opening addresses, storing settings, finding updates.

#pragma once

#include <QSettings>
#include <QTimer>

#include "host/host.h"

namespace desktop {

// Hands addresses to the program that the user has chosen for them.
class UserPrograms final : public host::Opener {
 public:
  async::Task<bool> open(std::string url) override;
};

// A file of the user's.
class UserSettings final : public host::LocalStorage {
 public:
  std::optional<std::string> get_string(const std::string& key) const override;
  bool set_string(const std::string& key, const std::string& value) override;
};

// New versions of the app come from the system. Looks for one at the start, and once a day.
class SystemUpdates final : public host::AppUpdater {
 public:
  explicit SystemUpdates(host::Notifications& notifications);

  void check_for_updates(bool in_background) override;
  const state::State<bool>& is_update_available() const override { return is_available_; }

 private:
  host::Notifications& notifications_;
  state::State<bool> is_available_;
  QTimer next_;
};

}  // namespace desktop
