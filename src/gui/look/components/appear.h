#pragma once

#include <QVariantAnimation>
#include <QWidget>
#include <functional>

namespace components {

// Lets a widget appear and vanish over 250 ms: it fades, grows from a part of its size, and may
// slide. Lives as long as its widget.
class Appear : public QObject {
 public:
  explicit Appear(QWidget* widget, double first_scale = 1);

  void enter();
  // Calls back once, when nothing can be seen any more. Further calls change nothing.
  void leave(std::function<void()> gone);
  bool is_leaving() const { return leaving_; }

  // From 0, gone, to 1, there.
  double progress() const { return animation_.currentValue().toDouble(); }
  void on_step(std::function<void()> step) { step_ = std::move(step); }

 private:
  void show_step();

  QWidget* widget_;
  double first_scale_;
  QVariantAnimation animation_;
  std::function<void()> step_;
  std::function<void()> gone_;
  bool leaving_ = false;
};

}  // namespace components
