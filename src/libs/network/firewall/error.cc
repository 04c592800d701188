/*
 * Puts an error into words, either as a sentence or in a short form with the detail quoted;
 * `NotRunning` has no detail to show in either.
 */
#include "firewall/error.h"

#include "text/quote.h"

namespace firewall {

std::string Error::to_text() const {
  if (kind == NotRunning) return "The firewall engine is no longer running";
  if (kind == FailedToEnable) return "Failed to enable firewall: " + detail;
  return "An error occurred while trying to apply firewall rules: " + detail;
}

std::string Error::to_debug() const {
  if (kind == NotRunning) return "NotRunning";
  return (kind == ApplyError ? "ApplyError(" : "FailedToEnable(") + text::quoted(detail) + ")";
}

}  // namespace firewall
