#include "tpm/tpm_error.h"

#include <fmt/format.h>

#include <array>
#include <utility>

#include "text/quote.h"

namespace tpm {

namespace {

// Name and text, in the order of the kinds.
constexpr std::array<std::pair<const char*, const char*>, 9> wordings = {{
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
  const char* text = wordings.at(std::to_underlying(kind)).second;
  if (kind != Kind::BackendFailure) return text + message;
  return fmt::format("{} (code={}): {}", text, code_text(code), message);
}

std::string TpmError::to_debug() const {
  const char* name = wordings.at(std::to_underlying(kind)).first;
  if (kind == Kind::BackendFailure) {
    return fmt::format("{} {{ code: {}, message: {} }}", name, code_text(code),
                       text::quoted(message));
  }
  return message.empty() ? name : fmt::format("{}({})", name, text::quoted(message));
}

}  // namespace tpm
