#pragma once

#include <QLabel>

#include "theme/color_tokens.h"

namespace components {

enum class PillVariant {
  Primary,
  Secondary,
  Error,
  Destructive,
  Success,
  Warning,
  Info,
  Outline,
  Beta
};

struct PillColors {
  theme::Color background;
  theme::Color text;
  theme::Color border;
};

// A short text in a shape with round ends.
class Pill : public QLabel {
 public:
  using ColorsOf = PillColors (*)(const theme::ColorTokens&);

  explicit Pill(const QString& text, PillVariant variant = PillVariant::Secondary,
                QWidget* parent = nullptr);

  // Colours in place of the variant's.
  void set_colors(ColorsOf colors);

  QSize sizeHint() const override;
  QSize minimumSizeHint() const override { return sizeHint(); }

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  PillVariant variant_;
  ColorsOf colors_ = nullptr;
};

}  // namespace components
