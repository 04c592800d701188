#pragma once

#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTimer>

#include "components/text.h"
#include "components/validators.h"

namespace components {

enum class InputSize { Sm, Base };

// The label above a field and the problem below it, which both kinds of input have.
class InputBase : public QWidget {
 public:
  // Runs the validator and shows what it finds. From then on the field is checked at every change.
  bool validate();
  void set_validator(Validator validator);

  // A problem that the caller has found; an empty text takes it away.
  void set_error(const QString& message);
  bool has_error() const { return !error_->text().isEmpty(); }

  virtual QString text() const = 0;

 protected:
  // `field` is the editing widget, which has the focus and the frame.
  InputBase(const QString& label, QWidget* field, QWidget* parent);
  void text_changed();
  void changeEvent(QEvent* event) override;

 private:
  QWidget* field_;
  Text* label_;
  QWidget* error_line_;
  Text* error_;
  Validator validator_;
  bool checks_changes_ = false;
};

// A field for one line of text.
class Input : public InputBase {
 public:
  explicit Input(const QString& label = {}, const QString& hint = {},
                 InputSize size = InputSize::Base, QWidget* parent = nullptr);
  static Input* search(const QString& hint);
  // Without a frame, for the cells of a table: a line under the text shows focus and problems.
  static Input* in_row(const QString& hint);

  QLineEdit& field() const { return *line_; }
  QString text() const override { return line_->text(); }
  void set_text(const QString& text);

  // After every edit by the user, also through a screen reader or by dictation, and when Return is
  // pressed.
  void on_change(std::function<void(const QString&)> callback);
  void on_submit(std::function<void(const QString&)> callback);

 private:
  Input(const QString& label, QLineEdit* line, QWidget* parent);

  QLineEdit* line_;
  bool is_being_set_ = false;  // by its owner
};

// A field for a longer text, eight lines high and growing with it.
class InputArea : public InputBase {
 public:
  explicit InputArea(const QString& label = {}, const QString& hint = {},
                     QWidget* parent = nullptr);

  QPlainTextEdit& field() const { return *area_; }
  QString text() const override { return area_->toPlainText(); }

 private:
  InputArea(const QString& label, QPlainTextEdit* area, QWidget* parent);
  bool eventFilter(QObject* object, QEvent* event) override;
  void fit_height();
  void show_cursor();

  QPlainTextEdit* area_;
  QTimer selection_pause_;
};

// Puts the frame of a text field around the widget: the look of `Input`, also for fields of other
// kinds.
struct FieldLook {
  bool focused = false;
  bool hovered = false;
  bool enabled = true;
  bool wrong = false;
};
void paint_field(QPainter& painter, const QRectF& rectangle, const FieldLook& look);

}  // namespace components
