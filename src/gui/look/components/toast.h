#pragma once

#include <QBasicTimer>
#include <QPointer>
#include <optional>

#include "artwork/icon.h"
#include "components/appear.h"

namespace components {

enum class ToastVariant { Default, Success, Alert, Error, Informational };

struct ToastContent {
  QString message;
  ToastVariant variant = ToastVariant::Default;
  QString description = {};
  std::optional<artwork::Icon> icon = {};  // the variant's when there is none
};

// A short notice over the window, which leaves by itself after 5 seconds in which it could be seen.
// Several stand in a stack, the latest nearest to the edge. Wide windows have them at the top,
// narrow ones at the bottom.
class Toast : public QWidget {
 public:
  // `context` is any widget of the window.
  static QPointer<Toast> show(QWidget* context, const ToastContent& content);

  void dismiss();

 protected:
  void paintEvent(QPaintEvent* event) override;
  void timerEvent(QTimerEvent* event) override;
  bool eventFilter(QObject* object, QEvent* event) override;

 private:
  Toast(QWidget* window, const ToastContent& content);

  static std::vector<Toast*> latest_first(const QWidget* window);
  static void place_all(QWidget* window);
  // Below or above this edge; returns the edge for the next one.
  int place(int edge, bool at_top);

  ToastVariant variant_;
  int number_;  // grows from toast to toast
  Appear* appear_;
  QBasicTimer life_;
};

}  // namespace components
