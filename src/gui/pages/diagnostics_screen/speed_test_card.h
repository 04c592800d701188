#pragma once

#include <QWidget>

#include "components/button.h"
#include "components/surface.h"
#include "connection_quality/speed_tests.h"
#include "diagnostics_screen/section.h"

namespace diagnostics_screen {

// Whether the path through the client can be measured.
enum class SpeedTestTunnel : std::uint8_t { connected, disconnected, none };

// Starts a speed test, shows it while it runs, and compares the network on its own with the network
// through the client.
class SpeedTestCard : public QWidget {
 public:
  explicit SpeedTestCard(std::function<void()> run);
  void show_test(const connection_quality::SpeedTestState& state, SpeedTestTunnel tunnel);

 private:
  components::Button* button_;
  components::Surface* card_;
  QWidget* place_;
  DiagnosticsSection* section_;
  class LiveTest* live_ = nullptr;  // while a test runs
  QWidget* comparison_ = nullptr;
  connection_quality::SpeedTestState compared_;
};

}  // namespace diagnostics_screen
