#pragma once

#include <QString>
#include <functional>
#include <optional>
#include <vector>

namespace components {

// Returns what is wrong with a text, in words for the user, or nothing.
using Validator = std::function<std::optional<QString>(const QString& text)>;

namespace validators {

// The text holds more than white space.
Validator required(QString message);

// email() and digits_only() let an empty text pass: put `required` before them to refuse it.
Validator email(QString message);
Validator digits_only(QString message);

// Runs them in order; the first failure names the problem.
Validator compose(std::vector<Validator> validators);

}  // namespace validators
}  // namespace components
