#pragma once

#include <QWidget>

#include "setting_lists/editable_list.h"
#include "tables/modifiable_table.h"

namespace settings_screen {

// How one list looks, and the words that are its own.
struct ListLook {
  QString title;
  // Stands above the table. May be empty.
  std::function<QString(std::size_t entries)> note;
  std::vector<tables::TableColumn> columns;
  bool is_copyable = false;  // the first column
  int most_height = 280;
};

struct EditorWords {
  QString add;
  QString restore_defaults = {};  // empty for a list without defaults
  tables::EditorHints hints = {};
};

// Opens a dialog over the window of `context`.
void edit_list(QWidget* context, const ListLook& look, const EditorWords& words,
               setting_lists::EditableList& list);

// A list that can only be read.
class ListView : public QWidget {
 public:
  ListView();
  void show_list(const ListLook& look, const std::vector<setting_lists::Entry>& entries);

  // Puts it into a dialog over the window of `context`.
  void open(QWidget* context, const QString& title);

 private:
  QWidget* content_ = nullptr;
};

}  // namespace settings_screen
