// The two bodies of the speed-test card.

#pragma once

#include <QWidget>
#include <array>

#include "components/text.h"
#include "connection_quality/speed_tests.h"
#include "diagnostics_screen/charts.h"

namespace diagnostics_screen {

// A dot in a path's colour and a name.
class Legend : public QWidget {
 public:
  Legend(const QString& name, theme::ColorOf color);
  void show_path(const QString& name, theme::ColorOf color);

 private:
  QWidget* dot_;
  components::Text* name_;
};

// A test while it runs.
class LiveTest : public QWidget {
 public:
  LiveTest();
  void show_test(const connection_quality::SpeedTestState& state);

 private:
  class BigStat;
  class SmallStat;
  class StepStrip;
  Legend* legend_;
  BigStat *download_, *upload_;
  SmallStat *latency_, *jitter_, *loss_;
  StepStrip* steps_;
  components::Text* note_;
};

// The results side by side, and what the connection is good for.
QWidget* make_comparison(const connection_quality::SpeedTestState& state);

}  // namespace diagnostics_screen
