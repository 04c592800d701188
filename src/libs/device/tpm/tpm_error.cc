/*
 * Words errors for people and for debug output. Both methods look up the kind in one table and add
 * the message; BackendFailure alone also shows its code.
 */
#include "tpm/tpm_error.h"

#include <fmt/format.h>

#include "text/enum_table.h"
#include "text/quote.h"

namespace tpm {

namespace {

struct Wording {
  const char* name;
  const char* text;
};
// The rows carry no kind of their own, so their order must match the enumerators of Kind. Texts
// that end in a colon and a space expect a message.
constexpr text::EnumTable<TpmError::Kind, Wording> wordings{{
    {"Busy", "backend is busy"},
    {"KeyAlreadyExists", "key already exists"},
    {"NotFound", "key was not found"},
    {"UnavailableBackend", "hardware-backed backend is unavailable"},
    {"PermissionDenied", "permission denied"},
    {"InvalidInput", "invalid input: "},
    {"EncodingFailure", "encoding failure: "},
    {"CorruptKey", "corrupt key"},
    {"BackendFailure", "backend failure"},
}};

std::string code_text(const std::optional<std::string>& code) {
  return code ? "Some(" + text::quoted(*code) + ")" : "None";
}

}  // namespace

std::string TpmError::to_text() const {
  const char* text = wordings[kind].text;
  // The message is appended without a separator: InvalidInput brings its own, and Busy with an
  // empty message reads "backend is busy".
  if (kind != Kind::BackendFailure) return text + message;
  return fmt::format("{} (code={}): {}", text, code_text(code), message);
}

std::string TpmError::to_debug() const {
  const char* name = wordings[kind].name;
  if (kind == Kind::BackendFailure) {
    return fmt::format("{} {{ code: {}, message: {} }}", name, code_text(code),
                       text::quoted(message));
  }
  return message.empty() ? name : fmt::format("{}({})", name, text::quoted(message));
}

}  // namespace tpm
