/*
 * Builds the dialogs for lists of settings: ListEditor changes an EditableList, ListView shows
 * entries that it is handed. The table's callbacks pass the user's edits to the list, whose answer
 * comes back through told. Those callbacks do not touch the rows themselves; the editor follows
 * the list's entries and sets the rows from them. Both widgets make their rows with rows_of and
 * open through open_dialog.
 */
#include "settings_screen/list_editor.h"

#include <QPointer>
#include <algorithm>

#include "components/flow.h"
#include "components/follow.h"
#include "components/keep_focus.h"
#include "components/layout.h"
#include "components/modal.h"
#include "components/toast.h"

namespace settings_screen {

using namespace components;
using namespace tables;
using setting_lists::EditableList;
using setting_lists::Entry;
using setting_lists::Outcome;

namespace {

constexpr double share_of_window = 0.85;

// The value is both the key of the row and its first cell, so rows are told apart by value alone.
// The description gets a cell if the look has a second column, and is dropped otherwise.
std::vector<TableRow> rows_of(const std::vector<Entry>& entries, const ListLook& look) {
  std::vector<TableRow> rows;
  for (const auto& [value, description] : entries) {
    const auto text = QString::fromStdString(value);
    rows.push_back({text, {{text, look.is_copyable}}});
    if (look.columns.size() > 1) rows.back().cells.push_back({QString::fromStdString(description)});
  }
  return rows;
}

Entry entry_of(const EntryText& text) {
  return {text.first.toStdString(), text.second.toStdString()};
}

ToastVariant variant_of(const Outcome& outcome) {
  switch (outcome.kind) {
    case Outcome::success:
      return ToastVariant::Success;
    case Outcome::information:
      return ToastVariant::Informational;
    case Outcome::error:
      break;
  }
  return ToastVariant::Error;
}

void open_dialog(QWidget* context, const QString& title, QWidget* content) {
  // The cast drops the fraction: a window 1001 wide gives 850.85, and so a dialog of 850.
  const int width = static_cast<int>(context->window()->width() * share_of_window);
  Modal::show(context, title, content, {}, {.width = width, .scroll_bar = false});
}

class ListEditor : public QWidget {
 public:
  // `look` is copied because show_entries needs it later. The list is kept by reference and has to
  // outlive the editor.
  ListEditor(const ListLook& look, const EditorWords& words, EditableList& list)
      : look_(look), list_(list), note_(new Text({}, theme::body14_secondary)) {
    table_ =
        new ModifiableTable(look.columns, editing(words.hints), ModifiableTable::AddButton::Hidden);
    table_->table().set_most_height(look.most_height);
    table_->table().view().setAccessibleName(look.title);

    auto* add = new Button(words.add, ButtonVariant::Ghost, ButtonSize::Sm);
    add->set_icon(artwork::Icon::NumericAddOutline);
    on_click(add, [this] { table_->start_adding(); });
    auto* buttons = new WrapRow(theme::spacing.space8, 0, WrapRow::Lines::spread);
    buttons->addWidget(add);
    if (!words.restore_defaults.isEmpty()) {
      auto* restore = new Button(words.restore_defaults, ButtonVariant::Ghost, ButtonSize::Sm);
      on_click(restore, [this] { list_.restore_defaults(told()); });
      buttons->addWidget(restore);
    }
    setLayout(
        column({note_, Gap{theme::spacing.space16}, table_, Gap{theme::spacing.space12}, buttons}));
    follow(this, list.entries(), [this](const auto& entries) { show_entries(entries); });
  }

 private:
  // Adding and updating hand `finished` on to told, so the table learns whether the change was
  // done. Removing passes none, and its outcome shows as a toast at most.
  TableEditing editing(const EditorHints& hints) {
    return {.entry = [this](const QString& key) { return text_of(key); },
            .add = [this](const EntryText& text,
                          auto finished) { list_.add(entry_of(text), told(finished)); },
            .update =
                [this](const QString& key, const EntryText& text, auto finished) {
                  list_.update(key.toStdString(), entry_of(text), told(finished));
                },
            .remove = [this](const QString& key) { list_.remove(key.toStdString(), told()); },
            .check = [this](const std::optional<QString>& key,
                            const QString& text) -> std::optional<QString> {
              const auto edited = key ? std::optional(key->toStdString()) : std::nullopt;
              const auto verdict = list_.check(edited, text.toStdString());
              // The answer is turned round for the table: nullopt stands for a valid text, a
              // string for what is wrong with it.
              if (verdict.is_valid) return std::nullopt;
              return QString(verdict.problem);
            },
            .hints = hints};
  }

  // A key that is not in the list comes back as the value, with an empty description.
  EntryText text_of(const QString& key) const {
    const auto found = std::ranges::find(*list_.entries(), key.toStdString(), &Entry::value);
    if (found == list_.entries()->end()) return {key, {}};
    return {key, QString::fromStdString(found->description)};
  }

  // Tells the user of the outcome, unless the dialog has been left.
  EditableList::Finished told(TableEditing::Finished finished = {}) {
    // The QPointer becomes null when the editor is deleted. A late outcome then does not reach
    // `finished` either, as the table is a child of the editor and is gone with it.
    return [self = QPointer<ListEditor>(this), finished](const Outcome& outcome) {
      if (!self) return;
      if (!outcome.notice.empty()) Toast::show(self, {outcome.notice, variant_of(outcome)});
      if (finished) finished(outcome.is_done);
    };
  }

  // Scrolls to an entry that was added. With a and c shown and a, b, c coming in, the first new
  // row is 1 and the count grows from 2 to 3, so row 1 is brought into view. The first filling, a
  // removal and an update do not scroll. The queued call has the editor as its context, so Qt
  // drops it if the editor is deleted first.
  void show_entries(const std::vector<Entry>& entries) {
    auto rows = rows_of(entries, look_);
    // A copy, since set_rows below replaces the rows of the model.
    const auto shown = table_->table().model().rows();
    const auto is_new = [&](const TableRow& row) {
      return std::ranges::find(shown, row.key, &TableRow::key) == shown.end();
    };
    // This and has_grown are worked out before `rows` is moved into the table.
    const auto added = std::ranges::find_if(rows, is_new) - rows.begin();
    const bool has_grown = !shown.empty() && rows.size() > shown.size();
    table_->set_rows(std::move(rows));
    note_->setText(look_.note(entries.size()));
    if (!has_grown) return;
    // Once the table has its new height.
    QMetaObject::invokeMethod(
        this, [this, row = static_cast<int>(added)] { table_->table().view().show_row(row); },
        Qt::QueuedConnection);
  }

  ListLook look_;
  EditableList& list_;
  Text* note_;
  ModifiableTable* table_;
};

}  // namespace

void edit_list(QWidget* context, const ListLook& look, const EditorWords& words,
               EditableList& list) {
  open_dialog(context, look.title, new ListEditor(look, words, list));
}

ListView::ListView() { setLayout(column({})); }

void ListView::show_list(const ListLook& look, const std::vector<Entry>& entries) {
  const KeepFocus keep(this);  // without the keyboard, Escape would not close the dialog
  // Null on the first call, which delete allows. Deleting a child widget also takes it out of the
  // layout, so the new content does not end up below the old.
  delete content_;
  auto* table = new Table(look.columns);
  table->set_most_height(look.most_height);
  table->set_rows(rows_of(entries, look));
  table->view().setAccessibleName(look.title);
  content_ = new QWidget;
  const QString note = look.note(entries.size());
  content_->setLayout(note.isEmpty() ? column({table})
                                     : column({new Text(note, theme::body14_secondary),
                                               Gap{theme::spacing.space16}, table}));
  layout()->addWidget(content_);
  set_main_control(this, &table->view());
}

void ListView::open(QWidget* context, const QString& title) { open_dialog(context, title, this); }

}  // namespace settings_screen
