// The drawings of the diagnostics page. Each that says something has a name for screen readers.

#pragma once

#include <QPainter>
#include <optional>
#include <vector>

#include "components/picture.h"
#include "connection_quality/health.h"
#include "theme/color_tokens.h"
#include "theme/text_style.h"

namespace diagnostics_screen {

using connection_quality::Health;

theme::ColorOf health_color(Health health);  // for texts, dots and lines
theme::ColorOf health_background(Health health);

// The colours of what is measured. Each can be told from the card in every theme.
namespace chart_colors {
extern const theme::ColorOf latency, loss, traffic_in, traffic_out, cpu, memory;
extern const theme::ColorOf outside_tunnel, inside_tunnel;  // of a speed test
}  // namespace chart_colors

class HealthDot : public components::Picture {
 public:
  explicit HealthDot(Health health = Health::info);
  void show_health(Health health);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  Health health_;
};

// The recent course of one measurement. The newest value is at the end; missing ones break the
// line.
class AreaChart : public components::Picture {
 public:
  struct Look {
    theme::ColorOf color;
    double ceiling = 0;  // the scale reaches at least so far
    int capacity = 2;    // values across the whole width
    int height = 44;
    bool has_baseline = true;
  };
  explicit AreaChart(const Look& look);
  void show_values(std::vector<std::optional<double>> values);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  void paint_run(QPainter& painter, const QPolygonF& run) const;

  Look look_;
  std::vector<std::optional<double>> values_;
};

// The health since the page was opened.
class SessionBar : public components::Picture {
 public:
  SessionBar();
  void show_history(const std::vector<Health>& history);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  std::vector<Health> history_;
};

// A part of a whole. Stands beside a text that says the same.
class Bar : public components::Picture {
 public:
  explicit Bar(theme::ColorOf color);
  void show_share(double share);  // from 0 to 1
  void set_color(theme::ColorOf color);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  theme::ColorOf color_;
  double share_ = 0;
};

}  // namespace diagnostics_screen
