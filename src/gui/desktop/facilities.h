// What else a desktop does for the app.

#pragma once

#include <QSettings>

#include "host/host.h"

namespace desktop {

// Hands addresses to the program that the user has chosen for them.
class UserPrograms final : public host::Opener {
 public:
  async::Task<bool> open(std::string url) override;
};

// Shows pages in the user's browser. The app can neither close nor raise what is open there, so
// each page is opened anew when the user asks for it.
class BrowserPages final : public host::WebWindow {
 public:
  explicit BrowserPages(host::Opener& opener) : opener_(opener) {}

  async::Task<bool> open(std::string url) override;
  bool is_open() const override { return false; }
  void bring_to_front() override {}
  void close() override {}

 private:
  host::Opener& opener_;
};

// A file of the user's.
class UserSettings final : public host::LocalStorage {
 public:
  std::optional<std::string> get_string(const std::string& key) const override;
  bool set_string(const std::string& key, const std::string& value) override;

 private:
  QSettings file_{QSettings::IniFormat, QSettings::UserScope, "Quorvane", "Vayl"};
};

// This system has no accounts that would give out tokens.
class NoAccounts final : public host::IdentityProvider {
 public:
  async::Task<Result> acquire_token_silently(std::string client_id, std::string tenant_id,
                                             std::vector<std::string> scopes) override;
};

// The administrator's packages bring new versions here.
class SystemUpdates final : public host::AppUpdater {
 public:
  void check_for_updates(bool in_background) override;
};

}  // namespace desktop
