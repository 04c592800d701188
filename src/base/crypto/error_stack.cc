/*
 * Empties the calling thread's queue of library errors into one text, joined by commas, or a fixed
 * text if there were none.
 */
#include "crypto/error_stack.h"

#include <openssl/err.h>

namespace crypto {

ErrorStack ErrorStack::take() {
  ErrorStack stack;
  while (std::uint32_t code = ERR_get_error()) {
    char text[256];
    ERR_error_string_n(code, text, sizeof text);
    if (!stack.text_.empty()) stack.text_ += ", ";
    stack.text_ += text;
  }
  if (stack.text_.empty()) stack.text_ = "no reason given";
  return stack;
}

}  // namespace crypto
