#pragma once

#include <expected>

#include "secret/secret.h"
#include "text/base64.h"

// Base64 that leaves no copy of what it converts.
namespace secret {

Text to_base64(const Bytes& bytes, text::Base64 form = text::Base64::standard);
std::expected<Bytes, text::Base64Error> from_base64(const Text& text,
                                                    text::Base64 form = text::Base64::standard);

}  // namespace secret
