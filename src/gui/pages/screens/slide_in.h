#pragma once

#include <QPointer>
#include <QVariantAnimation>
#include <QWidget>
#include <memory>

namespace screens {

// Shows the drawer of a narrow window: over the page, on a veil, from where the lines begin. A
// choice in it, Escape and a click beside it close it. While it is open, neither keys nor a screen
// reader reach the page.
class SlideIn : public QWidget {
 public:
  // `page` is a widget of this one's parent, which both cover.
  SlideIn(QWidget* parent, QWidget* page);

  // Takes the drawer, which has the width that it wants, or gives it back to the caller.
  void take(QWidget* drawer);
  void release();

  void open();
  void close();

 protected:
  bool event(QEvent* event) override;
  bool eventFilter(QObject* object, QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

 private:
  void place();
  void end();

  QWidget* page_;
  QWidget* drawer_ = nullptr;
  QPointer<QWidget> had_focus_;
  QVariantAnimation position_;           // from 0, gone, to 1, there
  std::unique_ptr<QObject> while_open_;  // of the drawer's buttons
};

}  // namespace screens
