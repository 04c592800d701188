#pragma once

#include <QWidget>

#include "components/button.h"
#include "components/input.h"

namespace tables {

// The placeholders of the empty fields; "Value" and "Description (optional)" when none are given.
struct EditorHints {
  QString first = {};
  QString second = {};
};

// The fields in which a row of a table is written, with Cancel and Save. Return saves when that is
// possible, Escape cancels. It lies over the row, and only that part of it shows which the rows'
// area shows.
class RowEditor : public QWidget {
 public:
  RowEditor(bool has_second, const EditorHints& hints, QWidget* parent);

  // `check` judges the first text. Its problem may be without words, which shows nothing but keeps
  // the text from being saved.
  void begin(const QString& first, const QString& second, components::Validator check);
  void set_saving(bool saving);

  QString first() const { return first_->text().trimmed(); }
  QString second() const { return second_ ? second_->text().trimmed() : QString(); }
  bool can_save() const { return valid_ && !saving_; }

  void on_save(std::function<void()> callback) { save_ = std::move(callback); }
  void on_cancel(std::function<void()> callback) { cancel_ = std::move(callback); }
  void on_resized(std::function<void()> callback) { resized_ = std::move(callback); }

  // Places the fields under their columns; `first_end` is the boundary between the two.
  void place(const QRect& row, const QRect& visible, int first_end);

 protected:
  void paintEvent(QPaintEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void first_changed();

  components::Input* first_;
  components::Input* second_ = nullptr;
  QWidget* first_cell_;
  components::Button* save_button_;
  components::Validator check_;
  bool has_line_ = true;  // below it, where the frame has none
  bool valid_ = false;
  bool saving_ = false;
  std::function<void()> save_, cancel_, resized_;
};

}  // namespace tables
