#include "record/debug_text.h"

#include "json/text.h"

namespace record {
namespace {

constexpr std::string_view hidden = "REDACTED";

}  // namespace

void DebugText::value(std::string_view text) { text_ += hides_ ? hidden : text; }

void DebugText::quoted(std::string_view text) {
  if (hides_) {
    text_ += hidden;
  } else {
    json::append_quoted(text_, text);
  }
}

}  // namespace record
