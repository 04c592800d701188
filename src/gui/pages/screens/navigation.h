#pragma once

#include <QWidget>
#include <functional>
#include <vector>

#include "artwork/icon.h"

namespace screens {

// A page of the app that the user can go to.
struct Destination {
  QString label;
  artwork::Icon icon;
  QWidget* page;
};

// The list of the pages, at the side of a wide window. It is as wide as its longest label wants.
class NavigationDrawer : public QWidget {
 public:
  NavigationDrawer(const std::vector<Destination>& destinations, std::function<void(int)> go_to);

  void select(int destination);
  // An entry at the end that opens no page; empty when there is none.
  void show_action(const QString& label, artwork::Icon icon, std::function<void()> press);
  // Puts a dot on it: something there wants the user.
  void show_attention(int destination, bool wants);

  QSize sizeHint() const override;

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  class Entry;
  std::vector<Entry*> entries_;
  Entry* action_ = nullptr;
};

}  // namespace screens
