/*
 * Cuts white space from both ends of a view by comparing with the UTF-8 text of each space;
 * nothing is copied, so the result points into the caller's text.
 */
#include "text/trim.h"

#include <algorithm>
#include <array>

namespace text {
namespace {

// The characters with the property White_Space.
constexpr std::array<std::string_view, 25> spaces = {
    " ",      "\t",     "\n",     "\v",     "\f",     "\r",     "\u0085", "\u00a0", "\u1680",
    "\u2000", "\u2001", "\u2002", "\u2003", "\u2004", "\u2005", "\u2006", "\u2007", "\u2008",
    "\u2009", "\u200a", "\u2028", "\u2029", "\u202f", "\u205f", "\u3000",
};

}  // namespace

std::string_view trim(std::string_view text) {
  auto leads = [&](std::string_view space) { return text.starts_with(space); };
  auto trails = [&](std::string_view space) { return text.ends_with(space); };
  // One space goes per round until none matches; empty text matches none, which ends both loops.
  for (auto at = spaces.end(); (at = std::ranges::find_if(spaces, leads)) != spaces.end();) {
    text.remove_prefix(at->size());
  }
  // Each entry is a whole character, so in valid UTF-8 a match cannot be the tail of another.
  for (auto at = spaces.end(); (at = std::ranges::find_if(spaces, trails)) != spaces.end();) {
    text.remove_suffix(at->size());
  }
  return text;
}

}  // namespace text
