#pragma once

#include <QBoxLayout>
#include <QWidget>
#include <functional>
#include <optional>

#include "artwork/icon.h"
#include "components/paint.h"
#include "theme/layout_tokens.h"
#include "theme/text_style.h"

namespace components {

// The card on which every section of a screen stands: a header, if any, over a content, if any.
class Surface : public QWidget {
 public:
  explicit Surface(QWidget* header = nullptr, QWidget* content = nullptr,
                   QWidget* parent = nullptr);

  void set_padding(const QMargins& padding);
  // The content takes all the height that is left, as on a page of one card.
  void stretch();
  // Fill and border in place of a card's.
  void set_look(std::function<Box()> look);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  QBoxLayout* box_;
  QWidget* content_;
  std::function<Box()> look_;
};

struct SurfaceHeader {
  std::optional<artwork::Icon> icon;
  theme::ColorOf icon_color = [](const theme::ColorTokens& colors) { return colors.text.primary; };
  int icon_side = artwork::icon_base;
  int icon_gap = theme::spacing.space12;
  QString title;
  theme::TextStyle title_style = theme::bold14;
  QString subtitle;
  theme::TextStyle subtitle_style =
      theme::body14.in([](const theme::ColorTokens& colors) { return colors.text.strong; });
  int subtitle_gap = 0;
  QWidget* subtitle_view = nullptr;  // in place of a text
  QWidget* trailing = nullptr;
  int below = theme::spacing.space12;
};

QWidget* make_header(const SurfaceHeader& header);

// An icon in a layout. It says nothing to screen readers.
QWidget* icon_view(
    artwork::Icon icon, int side,
    theme::ColorOf color = [](const theme::ColorTokens& colors) { return colors.text.primary; });

// One card with several parts, which lines divide.
class SurfaceList : public QWidget {
 public:
  explicit SurfaceList(const std::vector<QWidget*>& items, QWidget* parent = nullptr);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  std::vector<QWidget*> items_;
};

}  // namespace components
