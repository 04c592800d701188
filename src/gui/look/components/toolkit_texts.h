#pragma once

#include <QTranslator>

namespace components {

// The words of Qt's own menus in text fields, in the language of the app. Qt's own translations may
// not be installed.
class ToolkitTexts : public QTranslator {
 public:
  using QTranslator::QTranslator;

  QString translate(const char* context, const char* text, const char* remark,
                    int count) const override;
  bool isEmpty() const override { return false; }
};

}  // namespace components
