// The interfaces by which the app's logic uses the desktop. The program that has the windows
// implements them. They are called on the thread of the user interface, and answer there.

#pragma once

#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "async/task.h"
#include "host/system_extension.h"
#include "state/events.h"
#include "state/state.h"
#include "vayl_ipc/payloads.h"

namespace host {

// The app's main window. Closing it hides it.
class Window {
 public:
  virtual ~Window() = default;
  virtual void show(bool to_front) = 0;
  virtual void hide() = 0;
  virtual bool is_visible() const = 0;
  // Whether the user has it open, minimised or not. Keeps its value when the app ends.
  virtual const state::State<bool>& is_open() const = 0;
  virtual void quit() = 0;      // ends the app
  virtual void relaunch() = 0;  // ends it, and starts it anew
};

// Opens an address with the user's own program. Call it through UrlLauncher (url_launcher.h).
class Opener {
 public:
  virtual ~Opener() = default;
  virtual async::Task<bool> open(std::string url) = 0;  // whether a program has taken it
};

// A window with a web page, of a process of its own: for signing in, or for a captive portal.
class WebWindow {
 public:
  virtual ~WebWindow() = default;
  virtual async::Task<bool> open(std::string url) = 0;  // in the place of what it shows
  virtual bool is_open() const = 0;
  virtual void bring_to_front() = 0;
  virtual void close() = 0;
};

struct Notification {
  std::string title;
  std::string text;
  std::function<void()> on_activated;  // the user has clicked it; may be empty
};
class Notifications {
 public:
  virtual ~Notifications() = default;
  virtual void show(Notification notification) = 0;
  // Whether the user has not decided yet if the system may show them.
  virtual bool needs_permission() const = 0;
  virtual async::Task<> ask_for_permission() = 0;  // ends with the user's decision, whatever it is
};

// Tokens of the accounts that the computer knows already. Asks the user nothing.
class IdentityProvider {
 public:
  using Result = std::expected<vayl_ipc::SsoTokens, vayl_ipc::SsoTokenError>;
  virtual ~IdentityProvider() = default;
  virtual async::Task<Result> acquire_token_silently(std::string client_id, std::string tenant_id,
                                                     std::vector<std::string> scopes) = 0;
};

enum class PowerEvent : std::uint8_t { sleep, wake, power_off };

// Stores what the app remembers for its user from one start to the next.
class LocalStorage {
 public:
  virtual ~LocalStorage() = default;
  virtual std::optional<std::string> get_string(const std::string& key) const = 0;
  // False when that fails; the value before stays.
  virtual bool set_string(const std::string& key, const std::string& value) = 0;
};

class AppUpdater {
 public:
  virtual ~AppUpdater() = default;
  // Tells the user what it finds, unless it was done in the background.
  virtual void check_for_updates(bool in_background) = 0;
  virtual const state::State<bool>& is_update_available() const = 0;
};

// All of them, which outlive the app's logic.
struct Host {
  Window& window;
  Opener& opener;
  WebWindow* sign_in_window;  // null: the user's browser takes its place
  WebWindow& portal_window;
  SystemExtension& system_extension;
  Notifications& notifications;
  IdentityProvider& identity_provider;
  LocalStorage& storage;
  AppUpdater& updater;

  // Told by the program, from any function on the thread of the user interface.
  state::Events<PowerEvent>& power;
  state::Events<std::string>& app_links;  // com.quorvane.vayl://..., as the system hands them over
  state::Events<>& recovery;              // the system has recovered from a failure

  bool starts_at_login = false;  // the desktop has started the app, and not its user
};

}  // namespace host
