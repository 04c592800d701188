/*
 * Builds checks for text fields as functions that return a message or nothing. Each keeps copies
 * of its message and of what else it needs, so it can outlive the call that made it.
 */
#include "components/validators.h"

#include <QRegularExpression>

namespace components::validators {
namespace {

Validator matches(const QString& pattern, QString message) {
  // Anchored, so that the whole text must match: "12a" does not pass as digits.
  const QRegularExpression expression(QRegularExpression::anchoredPattern(pattern));
  return [expression, message](const QString& text) -> std::optional<QString> {
    if (text.isEmpty() || expression.match(text).hasMatch()) return {};
    return message;
  };
}

}  // namespace

Validator required(QString message) {
  return [message](const QString& text) -> std::optional<QString> {
    if (text.trimmed().isEmpty()) return message;
    return {};
  };
}

Validator email(QString message) {
  // One to 255 characters, with a letter or digit at both ends: "a-b" matches, "a-" does not.
  const QString label = "[a-zA-Z0-9](?:[a-zA-Z0-9-]{0,253}[a-zA-Z0-9])?";
  // The group with the dot may be absent, so "a@b" passes.
  return matches("[a-zA-Z0-9.!#$%&'*+/=?^_`{|}~-]+@" + label + "(?:\\." + label + ")*", message);
}

Validator digits_only(QString message) { return matches("[0-9]+", message); }

Validator compose(std::vector<Validator> validators) {
  return [validators](const QString& text) -> std::optional<QString> {
    for (const auto& validator : validators) {
      if (auto problem = validator(text)) return problem;
    }
    return {};
  };
}

}  // namespace components::validators
