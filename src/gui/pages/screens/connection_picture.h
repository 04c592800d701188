#pragma once

#include <QBasicTimer>
#include <QVariantAnimation>
#include <QWidget>

#include "home/tunnel_connection_logic.h"

namespace screens {

// The picture of the tunnel on the home screen: a glass that fills while the daemon connects, and
// glows when it has. It moves only then, and while it changes from one state to another; at rest
// nothing is painted. The label below it says the same in words.
class ConnectionPicture : public QWidget {
 public:
  explicit ConnectionPicture(QWidget* parent = nullptr);

  void show_state(const home::TunnelConnectionState& state);
  void set_progress(double percent);  // of the connection that is being made

 protected:
  void paintEvent(QPaintEvent* event) override;
  void timerEvent(QTimerEvent* event) override;
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;

 private:
  enum class Look { disconnected, paused, connecting, connected };
  // The values that a look is painted with; a change of looks passes through those in between.
  struct Paint {
    double level;   // of the filling, from 0 to 1
    double colour;  // from 0, grey, to 1, the brand's
    double glow;
  };

  static Look look_of(const home::TunnelConnectionState& state);
  static bool is_gradual(Look from, Look to);
  Paint paint_of(Look look) const;
  Paint current_paint() const;
  double change() const;  // from 0 to 1
  void run_waves();

  void paint_glass(QPainter& painter, const Paint& paint) const;
  void paint_sign(QPainter& painter) const;

  Look look_ = Look::disconnected;
  Look previous_ = Look::disconnected;
  bool has_state_ = false;
  double progress_ = 0;  // from 0 to 1
  double phase_ = 0;     // of the waves, in radians
  Paint changing_from_{};
  QVariantAnimation change_;
  QBasicTimer waves_;  // runs while connecting, if the picture can be seen
};

}  // namespace screens
