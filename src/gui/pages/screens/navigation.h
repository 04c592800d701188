#pragma once

#include <QWidget>
#include <functional>
#include <vector>

#include "artwork/icon.h"
#include "components/button.h"

namespace screens {

// A page of the app that the user can go to.
struct Destination {
  QString label;
  artwork::Icon icon;
  QWidget* page;
};

// The list of the pages, at the side of a wide window. It is as wide as its longest label wants, or
// has only the icons if the user has narrowed it.
class NavigationDrawer : public QWidget {
 public:
  NavigationDrawer(const std::vector<Destination>& destinations, std::function<void(int)> go_to);

  void select(int destination);
  // An entry at the end that opens no page; empty when there is none.
  void show_action(const QString& label, artwork::Icon icon, std::function<void()> press);
  // Puts a dot on it, of which a screen reader says the reason: something there wants the user.
  // Without a reason there is none.
  void show_attention(int destination, const QString& reason);

  void narrow(bool is_narrow);
  // Called when the user narrows or widens it.
  void on_narrowed(std::function<void(bool is_narrow)> callback) {
    narrowed_ = std::move(callback);
  }
  // A drawer that slides over the page has its labels, and cannot be narrowed. Arrow keys only lead
  // to its entries, while beside the page they also open them.
  void slide(bool slides);

  QSize sizeHint() const override;

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  class Entry;
  void stop_tab_at_open_page() const;
  bool shows_labels() const { return slides_ || !is_narrow_; }
  void update_labels();
  // The entry that many places further down, if there is one.
  Entry* neighbour(const Entry* entry, int step) const;

  std::vector<Entry*> entries_;
  Entry* action_ = nullptr;
  QWidget* logo_;
  components::Button* narrowing_;
  bool is_narrow_ = false;
  bool slides_ = false;
  std::function<void(bool)> narrowed_;
};

}  // namespace screens
