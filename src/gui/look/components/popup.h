#pragma once

#include <QWidget>

#include "components/paint.h"

namespace components {

// A box that lies over the window and closes by Escape or a click beside it: an open list, for
// example.
class Popup : public QWidget {
 public:
  explicit Popup(QWidget* owner);

  // Puts `content` into the box.
  void set_content(QWidget* content);
  // Shows the box, without its shadow, at this place of the screen.
  void show_at(const QRect& box);
  void on_close(std::function<void()> callback) { closed_ = std::move(callback); }

 protected:
  void paintEvent(QPaintEvent* event) override;
  void hideEvent(QHideEvent* event) override;

 private:
  QRect box_in_window() const;

  std::function<void()> closed_;
};

}  // namespace components
