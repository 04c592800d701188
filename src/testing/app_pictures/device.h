// The app's window on a device that needs no daemon: one that says of itself what the screens shall
// show.

#pragma once

#include <QWidget>
#include <memory>

#include "app_state/app_state.h"
#include "host/test_host.h"
#include "repositories/test_registered_daemon.h"

namespace app_pictures {

enum class Owner : std::uint8_t { nobody, consumer, organization };

// Lets the app run until nothing moves any more.
void settle();

// Needs a desktop::TaskLoop.
class Device {
 public:
  explicit Device(Owner owner);
  ~Device();

  QWidget& window() { return *window_; }
  repositories::RegisteredDaemon& daemon() { return daemon_; }
  host::TestHost& desktop() { return desktop_; }
  app_state::AppState& app() { return *app_; }
  // Waits until the app listens.
  void tell(daemon_status::DaemonStatus status);

 private:
  void belong_to_consumer();
  void belong_to_organization();

  repositories::RegisteredDaemon daemon_;
  host::TestHost desktop_;
  std::unique_ptr<app_state::AppState> app_;
  std::unique_ptr<QWidget> window_;
};

}  // namespace app_pictures
