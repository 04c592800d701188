// The cards of the diagnostics page. Each is made once and shown new data again and again, so that
// selections, the keyboard's place and opened rows stay.

#pragma once

#include <QBoxLayout>
#include <array>

#include "components/surface.h"
#include "components/text.h"
#include "connection_quality/connection_path.h"
#include "connection_quality/summary.h"
#include "diagnostics_screen/charts.h"
#include "diagnostics_screen/section.h"

namespace diagnostics_screen {

// Shows what the daemon does, and how good the connection has been since the page was opened.
class SummaryCard : public QWidget {
 public:
  SummaryCard();
  void show_status(const QString& line, bool is_connected);
  void show_connection(const connection_quality::DiagnosticsState& state);
  void show_timeline(bool shown);  // some modes have no connection to rate

 private:
  void show_verdict();

  std::optional<connection_quality::Health> health_;  // since the page was opened
  bool is_connected_ = false;
  components::Text *title_, *subtitle_, *since_, *verdict_;
  SessionBar* bar_;
  QWidget* timeline_;
};

// Six measurements, each with its recent course.
class MetricTiles : public QWidget {
 public:
  MetricTiles();
  void show_connection(const connection_quality::DiagnosticsState& state);
  void show_load(const connection_quality::SystemLoadState& state);

 private:
  class Tile;
  Tile *latency_, *loss_, *traffic_in_, *traffic_out_, *cpu_, *memory_;
};

// The stations between this device and its apps: in a row, or under each other where that is too
// wide.
class PathCard : public QWidget {
 public:
  PathCard();
  void show_path(const std::vector<connection_quality::PathNode>& path, timing::WallTime now);

 private:
  class Node;
  class Connector;
  void arrange(bool is_wide);

  QBoxLayout* line_;
  std::vector<Node*> nodes_;
  std::vector<Connector*> connectors_;  // before all nodes but the first
  bool is_wide_ = false;
};

// The programs that use the computer most.
class BusyAppsCard : public QWidget {
 public:
  BusyAppsCard();
  void show_load(const connection_quality::SystemLoadState& state);

 private:
  class Column;
  Column *cpu_, *memory_;
  components::Surface* card_;
  DiagnosticsSection* section_;
};

class DeviceAndNetworkCard : public QWidget {
 public:
  DeviceAndNetworkCard();
  void show_rows(const std::vector<connection_quality::DetailRow>& rows);

 private:
  void make_list(const std::vector<connection_quality::DetailRow>& rows);

  QWidget* place_;
  QWidget* list_ = nullptr;
  std::vector<connection_quality::DetailRow> shown_;
  std::vector<class DetailView*> views_;
};

}  // namespace diagnostics_screen
