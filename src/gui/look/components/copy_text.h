#pragma once

#include <QBasicTimer>
#include <QVariantAnimation>

#include "components/button.h"
#include "components/text.h"

// Texts that can be put on the clipboard.
namespace components {

// Looks like plain text. A small copy button appears at its end while the pointer is over it or the
// keyboard is at the button, and shows a check mark for 2 seconds after a copy. The text gives up
// room for the button. An empty text stands for a value that is missing: it reads "N/A" and cannot
// be copied.
class CopyableText : public QWidget {
 public:
  explicit CopyableText(const QString& text,
                        const theme::TextStyle& style = theme::body12.in(theme::secondary_text),
                        QWidget* parent = nullptr);

  void set_text(const QString& text);
  // At the end of the line the button stands before the text.
  void stand_at_end(bool is_at_end);
  QString text() const { return is_missing_ ? QString() : text_->text(); }

  QSize sizeHint() const override;
  QSize minimumSizeHint() const override;

 protected:
  void resizeEvent(QResizeEvent* event) override;
  void enterEvent(QEnterEvent* event) override;
  void leaveEvent(QEvent* event) override;
  bool eventFilter(QObject* object, QEvent* event) override;
  void timerEvent(QTimerEvent* event) override;

 private:
  bool shows_button() const;
  void place();
  void copy();

  Text* text_;
  Button* button_;
  bool is_missing_ = false;
  bool is_at_end_ = false;
  QBasicTimer copied_;
};

// A text in a frame with a copy button at its end, as for error codes. After a copy the button
// slides away for 3 seconds, and a check mark takes its place.
class ClipboardText : public QWidget {
 public:
  explicit ClipboardText(const QString& text, QWidget* parent = nullptr);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  Text* text_;
};

}  // namespace components
