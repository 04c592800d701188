/*
 * Sorts an HTTP status into the refusals that have a meaning of their own and the rest, which keep
 * the text of their status.
 */
#include "exolane_vayl_client/request_error.h"

namespace exolane_vayl_client {

std::optional<RequestError> RequestError::from_status(std::uint16_t number) {
  if (number < 100 || number > 999) return std::nullopt;
  Kind kind = OtherStatus;
  if (number == 404) kind = NotFound;
  if (number == 413) kind = RequestTooLarge;
  if (number == 422) kind = BadSchemaVersion;
  return RequestError{kind, http::StatusCode(number)};
}

std::string RequestError::to_text() const {
  constexpr std::string_view texts[] = {"not found", "request too large", "bad schema version"};
  // `kind` is the index, so the texts must stand in the order of the enumerators, with OtherStatus
  // last as it has none.
  return kind == OtherStatus ? status.to_text() : std::string(texts[kind]);
}

}  // namespace exolane_vayl_client
