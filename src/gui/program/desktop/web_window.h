#pragma once

#include <QProcess>

#include "host/host.h"

namespace desktop {

// A window with a web page, of the system's own browser, which runs in a process of its own.
class WebWindow final : public host::WebWindow {
 public:
  // A page hands over links with the app's scheme to `on_link`. Without it they lead nowhere.
  explicit WebWindow(std::function<void(std::string)> on_link = nullptr)
      : on_link_(std::move(on_link)) {}
  ~WebWindow() override { close(); }

  async::Task<bool> open(std::string url) override;
  bool is_open() const override { return browser_ && browser_->state() != QProcess::NotRunning; }
  void bring_to_front() override { tell("raise"); }
  void close() override;

 private:
  void start();
  void tell(const QByteArray& line);
  void read_links(QProcess& browser);

  std::function<void(std::string)> on_link_;
  QProcess* browser_ = nullptr;  // the user may have closed its window
};

}  // namespace desktop
