#pragma once

#include "tables/row_editor.h"
#include "tables/table.h"

namespace tables {

struct EntryText {
  QString first;
  QString second;  // empty in a table of one column
};

// The owner's functions for the entries. Rows are named by their keys, so that a change from
// elsewhere while the user writes does not turn a change to one entry into one to another.
// `finished` is called once, with whether the change was accepted; a refused one leaves the editor
// as it is.
struct TableEditing {
  using Finished = std::function<void(bool accepted)>;

  std::function<EntryText(const QString& key)> entry;
  std::function<void(const EntryText& text, Finished finished)> add;
  std::function<void(const QString& key, const EntryText& text, Finished finished)> update;
  std::function<void(const QString& key)> remove;
  // Returns what is wrong with a text, or nothing. The words may be empty where the user sees it
  // without them, as with a missing text. `key` is absent for a new entry. Without a check, every
  // text that is not empty is valid.
  std::function<std::optional<QString>(const std::optional<QString>& key, const QString& first)>
      check = {};
  EditorHints hints = {};
  QString add_label = {};  // "Add entry" when it is not given
};

// A table whose entries are changed in their place. Each row has a menu to modify and to delete it,
// which Return opens too; a button below adds an entry.
class ModifiableTable : public QWidget {
 public:
  enum class AddButton { Hidden, Shown };

  ModifiableTable(std::vector<TableColumn> columns, TableEditing editing,
                  AddButton add_button = AddButton::Shown, QWidget* parent = nullptr);

  // Ends editing when the number of entries changes or the edited one has gone.
  void set_rows(std::vector<TableRow> rows);
  Table& table() { return *table_; }

  void start_adding();
  void start_editing(const QString& key);
  void cancel_editing();
  bool is_editing() const { return session_ != nullptr; }

 protected:
  bool eventFilter(QObject* object, QEvent* event) override;

 private:
  // One use of the editor. A save that ends after its session has nothing more to say.
  struct Session {
    std::optional<QString> key;
  };

  void begin(std::optional<QString> key, const EntryText& text);
  void save();
  void open_menu(int row, QPoint below);
  int edited_row() const;
  void make_room();
  void place_editor();

  TableEditing editing_;
  Table* table_;
  RowEditor* editor_;
  std::shared_ptr<Session> session_;
};

}  // namespace tables
