/*
 * Lets the user add, change and delete the entries of a table in place, with one editor that is
 * laid over the edited row. Each use of the editor is a session, which holds the key of its entry,
 * or none for a new one. Beginning a session ends the former one, gives the row the editor's
 * height and puts the editor there. A save hands the texts to the owner's functions, and the
 * session goes on until they accept, the user cancels or new rows end it.
 */
#include "tables/modifiable_table.h"

#include <QEvent>
#include <QHeaderView>
#include <QPointer>
#include <QScrollArea>
#include <QScrollBar>

#include "components/layout.h"
#include "components/menu.h"
#include "texts/localizations.h"

namespace tables {

using namespace components;

namespace {

// The page or dialog around the table shows all of the editor, also its buttons.
void scroll_page(QWidget& editor) {
  // Only the nearest scroll area is moved.
  for (QWidget* around = editor.parentWidget(); around; around = around->parentWidget())
    if (auto* page = qobject_cast<QScrollArea*>(around)) return page->ensureWidgetVisible(&editor);
}

}  // namespace

ModifiableTable::ModifiableTable(std::vector<TableColumn> columns, TableEditing editing,
                                 AddButton add_button, QWidget* parent)
    : QWidget(parent), editing_(std::move(editing)) {
  // Asked before `columns` is moved away in the next line.
  const bool has_second = columns.size() > 1;
  table_ = new Table(std::move(columns), Table::RowMenu::Yes);
  // The editor is a child of the table and not of its viewport, so it does not scroll with the
  // rows: place_editor() has to be called whenever they move.
  editor_ = new RowEditor(has_second, editing_.hints, table_);
  auto* lines = column({table_});
  if (add_button == AddButton::Shown) {
    auto* add =
        new Button(editing_.add_label.isEmpty() ? QString(texts::current().tableAddEntryLabel())
                                                : editing_.add_label,
                   ButtonVariant::Ghost, ButtonSize::Sm);
    add->set_icon(artwork::Icon::NumericAddOutline);
    on_click(add, [this] { start_adding(); });
    lines->addSpacing(theme::spacing.space12);
    lines->addLayout(row({add, Stretch{}}));
  }
  setLayout(lines);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);

  table_->on_actions([this](int row, QPoint below) { open_menu(row, below); });
  table_->installEventFilter(this);
  // The viewport can be resized while the table keeps its size, as when a scroll bar appears.
  table_->view().viewport()->installEventFilter(this);
  connect(table_->view().verticalScrollBar(), &QScrollBar::valueChanged, this,
          [this] { place_editor(); });
  connect(table_->view().horizontalHeader(), &QHeaderView::sectionResized, this,
          [this] { place_editor(); });
  editor_->on_save([this] { save(); });
  editor_->on_cancel([this] { cancel_editing(); });
  editor_->on_resized([this] { make_room(); });
}

void ModifiableTable::set_rows(std::vector<TableRow> rows) {
  // Compared before the old rows are replaced.
  const bool same_count = rows.size() == table_->model().rows().size();
  table_->set_rows(std::move(rows));
  if (!session_) return;
  // The count alone would miss an entry that was exchanged for another; the key alone would say
  // nothing about a new entry, which has none.
  if (!same_count || edited_row() < 0) return cancel_editing();
  make_room();
}

void ModifiableTable::start_adding() { begin({}, {}); }

void ModifiableTable::start_editing(const QString& key) { begin(key, editing_.entry(key)); }

void ModifiableTable::begin(std::optional<QString> key, const EntryText& text) {
  cancel_editing();
  session_ = std::make_shared<Session>(std::move(key));
  // For a new entry edited_row() takes the last row, so the additional row must be there before
  // make_room().
  table_->model().set_new_row(!session_->key);
  editor_->begin(text.first, text.second, [this](const QString& first) -> std::optional<QString> {
    if (editing_.check) return editing_.check(session_->key, first);
    // An empty string is a problem without words, while std::nullopt means that the text is valid.
    if (first.isEmpty()) return QString();
    return std::nullopt;
  });
  make_room();
  // Queued, so that the layouts around the table can first take up its new height.
  QMetaObject::invokeMethod(editor_, [this] { scroll_page(*editor_); }, Qt::QueuedConnection);
}

void ModifiableTable::cancel_editing() {
  if (!session_) return;
  // Looked up before the session ends, since edited_row() finds nothing without one.
  const int row = edited_row();
  session_.reset();
  // Asked before the editor is hidden, because hiding takes the focus from it.
  const bool had_focus = editor_->isAncestorOf(editor_->window()->focusWidget());
  editor_->hide();
  table_->model().set_new_row(false);
  // The row of a new entry was the last one and may have gone with the line above, hence the check
  // of the range.
  if (row >= 0 && row < table_->model().rowCount()) table_->set_row_room(row, 0);
  table_->fit();
  if (had_focus) table_->setFocus();
}

void ModifiableTable::save() {
  if (!session_ || !editor_->can_save()) return;
  editor_->set_saving(true);
  // The answer may come late. It does nothing when the table has been destroyed or when its
  // session has ended, even if another one has begun since.
  auto finished = [self = QPointer<ModifiableTable>(this),
                   session = std::weak_ptr(session_)](bool accepted) {
    if (!self || session.expired()) return;
    if (accepted) {
      self->cancel_editing();
    } else {
      self->editor_->set_saving(false);
    }
  };
  const EntryText text{editor_->first(), editor_->second()};
  if (session_->key) {
    // A copy, because the owner may call `finished` before `update` returns, and that destroys the
    // session with its key.
    const QString key = *session_->key;
    editing_.update(key, text, finished);
  } else {
    editing_.add(text, finished);
  }
}

void ModifiableTable::open_menu(int row, QPoint below) {
  // The menu keeps the key and not the row, which may belong to another entry by the time the user
  // chooses.
  const QString key = table_->model().rows().at(static_cast<std::size_t>(row)).key;
  open_menu_at(
      this, below,
      {{texts::current().modify(), artwork::Icon::EditOutline, [this, key] { start_editing(key); }},
       {texts::current().deleteLabel(), artwork::Icon::GarbageOutline,
        [this, key] { editing_.remove(key); }, true}});
}

int ModifiableTable::edited_row() const {
  if (!session_) return -1;
  return session_->key ? table_->model().row_of(*session_->key) : table_->model().rowCount() - 1;
}

// The row grows to the height of the editor, and scrolls to where all of it can be seen.
void ModifiableTable::make_room() {
  const int row = edited_row();
  if (row < 0) return;
  // Brings the layout up to date, so that the height below is that of the present contents.
  editor_->layout()->activate();
  const int width = table_->view().viewport()->width();
  const int height =
      editor_->hasHeightForWidth() ? editor_->heightForWidth(width) : editor_->sizeHint().height();
  // The order matters: the height of the row decides how far to scroll, and both decide where the
  // editor goes.
  table_->set_row_room(row, height);
  table_->view().show_row(row);
  place_editor();
}

void ModifiableTable::place_editor() {
  const int row = edited_row();
  if (row < 0) return;
  const QTableView& view = table_->view();
  const QWidget* area = view.viewport();
  // Rows are measured from the viewport, but the editor is placed in the table, so positions are
  // shifted by the viewport's corner.
  const QPoint corner = area->mapTo(table_, QPoint(0, 0));
  const QRect visible(corner, area->size());
  const QRect place(corner.x(), corner.y() + view.rowViewportPosition(row), area->width(),
                    view.rowHeight(row));
  editor_->place(place, visible, table_->boundary_after(0));
}

bool ModifiableTable::eventFilter(QObject* object, QEvent* event) {
  if (event->type() == QEvent::Resize && session_) {
    // The filter runs before the resized widget handles the event. Queued, the work finds the new
    // sizes, but the session may have ended by then and is checked again.
    QMetaObject::invokeMethod(
        this,
        [this] {
          if (session_) make_room();
        },
        Qt::QueuedConnection);
  }
  return QWidget::eventFilter(object, event);
}

}  // namespace tables
