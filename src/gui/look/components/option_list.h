#pragma once

#include "components/combobox.h"
#include "components/popup.h"

class QListView;

namespace components {

// The contents of an open list; see `Combobox`.
struct OptionListContent {
  std::vector<ComboboxGroup> groups;
  std::optional<int> selected;
  Combobox::ItemText item_text = Combobox::ItemText::Ellipsis;
  bool searchable = false;
  QString name;
  QString search_hint;
  QString nothing_found;
  Combobox::Filter filter;
};

// The open list of a combobox, with its search field.
class OptionList : public Popup {
 public:
  OptionList(QWidget* owner, const OptionListContent& content, std::function<void(int)> pick);

  // The height that the list wants at this width.
  int height_for(int width);
  static int most_height(const OptionListContent& content);

 protected:
  bool eventFilter(QObject* object, QEvent* event) override;

 private:
  class Rows;

  void search(const QString& query);
  void pick_current();

  OptionListContent content_;
  std::function<void(int)> pick_;
  Rows* rows_;
  QListView* view_;
  QWidget* search_ = nullptr;
  Text* nothing_found_;
};

}  // namespace components
