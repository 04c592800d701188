#pragma once

#include <QPointer>

#include "components/appear.h"
#include "components/button.h"

class QFrame;

namespace components {

// A button of a dialog.
struct ModalAction {
  QString label;
  ButtonVariant variant = ButtonVariant::Primary;
  std::function<void()> press = {};
  bool closes = false;  // the dialog, before `press` is called
};

struct ModalLook {
  int width = 500;
  QMargins padding{32, 32, 32, 32};
  bool scroll_bar = true;
  theme::TextStyle title = theme::heading24.sized(20, 27);
  QWidget* footer = nullptr;  // stays in sight below what scrolls
};

// A dialog over everything else in the window, on a veil. While it is open, the rest of the window
// is disabled: neither keys nor a screen reader reach it, and Tab stays in the dialog. Escape and a
// click on the veil close it. The keyboard returns to where it was.
//
// A dialog goes with the widget that has opened it: what its buttons do is mostly up to that.
class Modal : public QWidget {
 public:
  // `context` is any widget of the window. A dialog with a content of its own has a close button.
  static QPointer<Modal> show(QWidget* context, const QString& title, QWidget* content,
                              std::vector<ModalAction> actions = {}, const ModalLook& look = {});
  static QPointer<Modal> show_message(QWidget* context, const QString& title, const QString& text,
                                      std::vector<ModalAction> actions);

  // The dialog in whose content `part` stands, for a content that closes its own dialog.
  static Modal& containing(QWidget* part);

  // Begins to close. The object goes when that is done.
  void close();
  // Called once, when the dialog begins to close, by whatever way.
  void on_close(std::function<void()> callback) { closed_ = std::move(callback); }

  ~Modal() override;

 protected:
  bool event(QEvent* event) override;
  bool eventFilter(QObject* object, QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

 private:
  Modal(QWidget* window, QWidget* card, const ModalLook& look);

  void end_with(const QWidget* context);
  void place();
  void disable_page();
  void enable_page();

  QWidget* card_;
  ModalLook look_;
  Appear* appear_;
  // The control that had the keyboard, and all parts around it: the page may replace some
  // meanwhile.
  std::vector<QPointer<QWidget>> had_focus_;
  std::vector<QPointer<QWidget>> disabled_;  // by this dialog
  std::function<void()> closed_;
};

}  // namespace components
