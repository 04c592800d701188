#include "corvel_async/request_error.h"

namespace corvel_async {

bool SendRequestError::is_stream_limit() const {
  const auto* refusal = other ? other->as<H3ConnectionError>() : nullptr;
  return (refusal ? refusal->h3 : h3_error) ==
         corvel_h3::Error(corvel::Error(corvel::Error::StreamLimit));
}

std::string SendRequestError::to_text() const {
  if (kind == Other) return other->to_text();
  if (kind == StreamReset) return "stream " + std::to_string(stream_id) + " was reset by the peer";
  return h3_error ? "H3 connection error: " + h3_error->to_text()
                  : "H3 connection shut down without error";
}

}  // namespace corvel_async
