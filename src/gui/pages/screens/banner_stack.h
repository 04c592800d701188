#pragma once

#include <functional>
#include <vector>

#include <QWidget>

#include "shell/banners.h"

namespace screens {

// Shows the home screen's banners of the given kinds, one under the other. Takes no room when there
// are none.
class BannerStack : public QWidget {
 public:
  // `open_settings` is for the banners whose button leads there.
  BannerStack(shell::BannerKeeper& keeper, std::vector<shell::Banner::Kind> kinds,
              std::function<void()> open_settings);

 private:
  void show_banners(std::vector<shell::Banner> banners);
  QWidget* make_banner(const shell::Banner& banner);

  shell::BannerKeeper& keeper_;
  std::vector<shell::Banner::Kind> kinds_;
  std::function<void()> open_settings_;
  QWidget* content_ = nullptr;
  std::vector<shell::Banner> shown_;
  state::Following facts_;
};

}  // namespace screens
