// A desktop for tests, which writes down what it is asked.

#pragma once

#include <map>

#include "host/host.h"

namespace host {

// Records each address, also when `can_open` makes the opening fail. A failed opening leaves the
// window closed even if it was shown before.
struct TestWebWindow final : WebWindow {
  async::Task<bool> open(std::string url) override {
    opened.push_back(std::move(url));
    is_shown = can_open;
    co_return can_open;
  }
  bool is_open() const override { return is_shown; }
  void bring_to_front() override { ++raised; }
  void close() override { is_shown = false; }

  std::vector<std::string> opened;
  int raised = 0;
  bool is_shown = false;
  bool can_open = true;
};

// Requests are recorded in `asked` in the order of the calls, and `result` answers all three that
// can fail. None of them changes `state`: a test sets that itself, and tells `changes` if
// followers should hear of it.
struct TestSystemExtension final : SystemExtension {
  async::Task<SysexInstallState> get_status() override {
    if (tells_answers) {
      // The event goes out a millisecond before the answer, so that followers of states() can
      // react while the caller still waits. The answer is read after the sleep and so includes a
      // change made meanwhile.
      changes.tell(state);
      co_await async::sleep(std::chrono::milliseconds(1));
    }
    co_return state;
  }
  async::Task<Result> install() override {
    asked.push_back("install");
    co_return result;
  }
  async::Task<Result> replace() override {
    asked.push_back("replace");
    co_return result;
  }
  async::Task<Result> approve_vpn_config() override {
    asked.push_back("approve");
    co_return result;
  }
  void open_system_settings_for_approval() override { asked.push_back("approval settings"); }
  bool open_system_settings_for_vpn() override { return asked.push_back("VPN settings"), true; }
  const state::Events<SysexInstallState>& states() const override { return changes; }

  SysexInstallState state;
  bool tells_answers = false;  // also as events, as the system's installer does
  // Success by default, as an expected<void> without an error is.
  Result result;
  std::vector<std::string> asked;
  state::Events<SysexInstallState> changes;
};

// One object plays six of the interfaces, and `host` below holds references to it and to its
// members. It must therefore stay where it was built and outlive the logic under test.
struct TestHost : Window, Opener, Notifications, IdentityProvider, LocalStorage, AppUpdater {
  // Showing and hiding move both values together, so a minimised window, open but not visible, has
  // to be set up through the fields.
  void show(bool) override { is_shown = true, open_state.set(true); }
  void hide() override { is_shown = false, open_state.set(false); }
  const state::State<bool>& is_open() const override { return open_state; }
  bool is_visible() const override { return is_shown; }
  void quit() override { has_quit = true; }
  void relaunch() override { has_relaunched = true; }

  async::Task<bool> open(std::string url) override {
    opened.push_back(std::move(url));
    co_return can_open;
  }
  void show(Notification notification) override { notified.push_back(std::move(notification)); }
  bool needs_permission() const override { return wants_permission; }
  async::Task<> ask_for_permission() override {
    wants_permission = false;
    co_return;
  }
  async::Task<IdentityProvider::Result> acquire_token_silently(std::string, std::string,
                                                               std::vector<std::string>) override {
    // The token is read after the delay, so a test can change it while the request is running.
    co_await async::sleep(token_delay);
    co_return token;
  }
  std::optional<std::string> get_string(const std::string& key) const override {
    auto found = stored.find(key);
    return found == stored.end() ? std::nullopt : std::optional(found->second);
  }
  bool set_string(const std::string& key, const std::string& value) override {
    // A refused write leaves the earlier value in place, as LocalStorage demands.
    if (can_store) stored[key] = value;
    return can_store;
  }
  void check_for_updates(bool) override { ++update_checks; }
  const state::State<bool>& is_update_available() const override { return update_available; }

  bool is_shown = false, has_quit = false, has_relaunched = false, can_open = true;
  bool can_store = true;
  std::vector<std::string> opened;
  std::vector<Notification> notified;
  bool wants_permission = false;
  IdentityProvider::Result token = std::unexpected(vayl_ipc::SsoTokenError::NoAccount);
  async::Duration token_delay{};
  std::map<std::string, std::string> stored;
  int update_checks = 0;
  state::State<bool> update_available, open_state;

  TestWebWindow sign_in_window, portal_window;
  TestSystemExtension extension;
  state::Events<PowerEvent> power;
  state::Events<std::string> app_links;
  state::Events<> recovery;

  // The values follow the order of Host's fields, where several neighbours are the same object, so
  // a new field in Host needs its value at the same place here. `starts_at_login` keeps its
  // default.
  Host host{*this, *this, &sign_in_window, portal_window, extension, *this,
            *this, *this, *this,           power,         app_links, recovery};
};

}  // namespace host
