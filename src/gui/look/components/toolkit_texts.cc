/*
 * Answers Qt's requests for the words of its text field menus from the app's own messages. A
 * request is answered only when its context is one of two classes and its text equals an entry of
 * the table; for others the null string tells Qt that there is no translation.
 */
#include "components/toolkit_texts.h"

#include "texts/localizations.h"

namespace components {

QString ToolkitTexts::translate(const char* context, const char* text, const char*, int) const {
  using Message = texts::Text (texts::QuorvaneLocalizations::*)() const;
  using texts::QuorvaneLocalizations;
  // The ampersands belong to the key: "Cu&t" is found, "Cut" is not.
  static constexpr std::pair<std::string_view, Message> messages[] = {
      {"&Undo", &QuorvaneLocalizations::undo},
      {"&Redo", &QuorvaneLocalizations::redo},
      {"Cu&t", &QuorvaneLocalizations::cut},
      {"&Copy", &QuorvaneLocalizations::copy},
      {"&Paste", &QuorvaneLocalizations::paste},
      {"Delete", &QuorvaneLocalizations::deleteLabel},
      {"Select All", &QuorvaneLocalizations::selectAll}};
  const std::string_view place = context;
  if (place != "QLineEdit" && place != "QWidgetTextControl") return {};
  for (const auto& [original, message] : messages)
    if (original == text) return (texts::current().*message)();
  return {};
}

}  // namespace components
