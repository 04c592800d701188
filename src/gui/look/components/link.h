#pragma once

#include <QLabel>
#include <functional>

#include "components/focus_ring.h"
#include "components/press.h"
#include "theme/text_style.h"

namespace components {

inline constexpr theme::ColorOf link_color = [](const theme::ColorTokens& colors) {
  return colors.text.brand;
};

// An underlined text that is pressed, alone in its place. Screen readers call it a link.
class Link : public QAbstractButton, public HasFocusRing {
 public:
  enum class ExternalIcon { No, Yes };
  explicit Link(const QString& text, const theme::TextStyle& style = theme::body14.in(link_color),
                ExternalIcon icon = ExternalIcon::No, QWidget* parent = nullptr);

  double corner_radius() const override { return 2; }
  QSize sizeHint() const override;
  QSize minimumSizeHint() const override { return sizeHint(); }

 protected:
  bool event(QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

 private:
  theme::TextStyle style_;
  ExternalIcon icon_;
};

struct InlineLink {
  QString text;  // as it stands in the paragraph
  std::function<void()> open;
};

// A text that wraps and has links in it, each with the external-link icon. The rest of it is never
// markup. Tab goes from link to link, Return opens one. The text can be selected. Each link is a
// child of the text to screen readers.
class Paragraph : public QLabel {
 public:
  explicit Paragraph(const QString& text, std::vector<InlineLink> links = {},
                     const theme::TextStyle& style = theme::body14, QWidget* parent = nullptr);

  void set_content(const QString& text, std::vector<InlineLink> links = {});
  // Returns itself, for use in layouts.
  Paragraph* center();
  void align_to_end(bool at_end);

  const std::vector<InlineLink>& links() const { return links_; }
  // The number of the link that has the keyboard, or -1.
  int focused_link() const;

 protected:
  void changeEvent(QEvent* event) override;
  void contextMenuEvent(QContextMenuEvent* event) override;
  void focusInEvent(QFocusEvent* event) override;
  bool focusNextPrevChild(bool next) override;

 private:
  void write();
  QString selected_words() const;

  QString content_;
  std::vector<InlineLink> links_;
  theme::TextStyle style_;
};

}  // namespace components
