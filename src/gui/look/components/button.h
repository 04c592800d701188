#pragma once

#include <QBasicTimer>
#include <QPointer>
#include <QPushButton>
#include <functional>

#include "artwork/icon.h"
#include "components/focus_ring.h"
#include "components/press.h"
#include "theme/text_style.h"

namespace components {

enum class ButtonVariant { Primary, Secondary, Ghost, Destructive, Outline, SecondaryDestructive };
enum class ButtonSize { Xs, Sm, Base, Lg };

// The colours of a button while it can be pressed; while it cannot, they are half as strong.
struct ButtonColors {
  theme::Color foreground;
  theme::Color background;
  theme::Color hover_background;
  theme::Color border = theme::transparent;
};

ButtonColors colors_of(ButtonVariant variant);

// A push button with a label, an icon or both. In the Vayl theme its ends are round.
class Button : public QPushButton, public HasFocusRing {
 public:
  explicit Button(const QString& label, ButtonVariant variant = ButtonVariant::Primary,
                  ButtonSize size = ButtonSize::Base, QWidget* parent = nullptr);

  // Without a label an icon needs a name, which screen readers say.
  Button(artwork::Icon icon, const QString& name, ButtonVariant variant = ButtonVariant::Ghost,
         ButtonSize size = ButtonSize::Lg, QWidget* parent = nullptr);

  enum class Side { Start, End };
  void set_icon(artwork::Icon icon, Side side = Side::Start);

  // While it loads, the button turns a spinner, shows this label instead and cannot be pressed. If
  // it had the keyboard, it gets that back afterwards, unless the user has moved on.
  void set_loading(bool loading, const QString& label = {});
  bool is_loading() const { return loading_; }

  // Colours in place of the variant's, looked up whenever the button is painted.
  void set_colors(std::function<ButtonColors()> colors);
  // Replaces the padding at the start and end, or on all sides of an icon.
  void set_padding(int padding);
  // The side of an icon button's icon; it makes the button a square of its size.
  void set_icon_side(int side);

  double corner_radius() const override;
  QSize sizeHint() const override;
  QSize minimumSizeHint() const override;

 protected:
  void paintEvent(QPaintEvent* event) override;
  void changeEvent(QEvent* event) override;
  void timerEvent(QTimerEvent* event) override;
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;
  bool event(QEvent* event) override;

 private:
  struct Metrics;
  const Metrics& metrics() const;
  bool has_label() const { return !text().isEmpty(); }
  QString shown_label() const { return loading_ ? loading_label_ : text(); }
  int leading_side() const;  // of the icon or spinner beside the label
  ButtonColors base_colors() const { return colors_ ? colors_() : colors_of(variant_); }
  ButtonColors shown_colors() const;

  ButtonVariant variant_;
  ButtonSize size_;
  std::optional<artwork::Icon> icon_;
  Side icon_side_ = Side::Start;
  std::optional<int> icon_pixels_;
  std::optional<int> padding_;
  std::function<ButtonColors()> colors_;
  bool loading_ = false;
  bool was_enabled_ = true;        // before it began to load
  QPointer<QWidget> keeps_focus_;  // for the button while it loads
  QString loading_label_;
  QBasicTimer spin_;  // runs only while the button can be seen
};

}  // namespace components
