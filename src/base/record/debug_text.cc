/*
 * Adds leaf values to a log text, putting one fixed word in their place while it hides.
 */
#include "record/debug_text.h"

#include "text/quote.h"

namespace record {
namespace {

constexpr std::string_view hidden = "REDACTED";

}  // namespace

void DebugText::value(std::string_view text) { text_ += hides_ ? hidden : text; }

void DebugText::quoted(std::string_view text) { text_ += hides_ ? hidden : text::quoted(text); }

}  // namespace record
