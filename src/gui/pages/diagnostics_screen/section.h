#pragma once

#include <QWidget>

#include "components/disclosure.h"
#include "components/text.h"

namespace diagnostics_screen {

// The frame of most cards: a title that shows and hides what stands under it.
class DiagnosticsSection : public QWidget {
 public:
  explicit DiagnosticsSection(const QString& title, const QString& description = {},
                              QWidget* child = nullptr, QWidget* trailing = nullptr);

  void set_description(const QString& description);

 private:
  components::Text* description_;
};

}  // namespace diagnostics_screen
