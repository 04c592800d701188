/*
 * Parses a small part of Apple's language of code requirements: clauses joined by " and ", in any
 * order. The helpers cut what they recognize off the front of the text. Failures get an error
 * category of their own.
 */
#include "platform/code_signature.h"

namespace platform {

namespace {

struct CodeErrorCategory : std::error_category {
  const char* name() const noexcept override { return "code signature"; }
  std::string message(int error) const override {
    switch (CodeError(error)) {
      case CodeError::unknown_requirement:
        return "the code requirement is not understood";
      case CodeError::not_signed:
        return "the code is not signed, or was changed afterwards";
      case CodeError::requirement_not_met:
        return "the code is signed as another program";
    }
    return "unknown error";
  }
};

// Leaves the text as it was unless it begins with `start`.
bool take(std::string_view& text, std::string_view start) {
  if (!text.starts_with(start)) return false;
  text.remove_prefix(start.size());
  return true;
}

// Takes `start` and the quoted text behind it, which must not be empty, nor `value` be set already.
bool take_value(std::string_view& text, std::string_view start, std::string& value) {
  if (!value.empty() || !take(text, start) || !take(text, "\"")) return false;
  // Without a closing quote the value is the whole rest, and the last take() fails.
  value = text.substr(0, text.find('"'));
  text.remove_prefix(value.size());
  return !value.empty() && take(text, "\"");
}

}  // namespace

// Error codes compare categories by address, so there must be just one object.
std::error_code make_error_code(CodeError error) {
  static const CodeErrorCategory category;
  return {static_cast<int>(error), category};
}

Result<CodeRequirement> parse_requirement(std::string_view text) {
  CodeRequirement requirement;
  bool anchored = false;
  do {
    // A repeated clause is refused, as its flag or value is set already.
    bool understood = (!anchored && (anchored = take(text, "anchor apple generic"))) ||
                      take_value(text, "identifier ", requirement.identifier) ||
                      take_value(text, "certificate leaf[subject.OU] = ", requirement.team);
    if (!understood) return std::unexpected(CodeError::unknown_requirement);
  } while (take(text, " and "));
  // Refuses a text that goes on after a clause with anything but " and ".
  if (!text.empty()) return std::unexpected(CodeError::unknown_requirement);
  return requirement;
}

}  // namespace platform
