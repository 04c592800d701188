#pragma once

#include <QLabel>
#include <QWebEngineView>

namespace web_window {

// One page, below the host that it comes from.
class Window : public QWidget {
 public:
  // `handed_over` is the scheme of the addresses that go to the standard output; may be empty. The
  // profile outlives it.
  Window(QWebEngineProfile& profile, const QString& handed_over);

  void open(const QUrl& url);
  void bring_to_front();

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private:
  void show_host();

  QLabel* host_;
  QWebEngineView* view_;
};

}  // namespace web_window
