// Tokens come from outside: none may do harm. An input is the header and the claims, a line each,
// or else the token itself.

#include "registration/access_jwt.h"
#include "text/base64.h"
#include "text/bytes.h"

namespace {

std::string encoded(std::string_view text) {
  return text::to_base64(text::bytes_of(text), text::Base64::url);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  std::string_view input(data, size);
  std::string token(input);
  if (std::size_t end = input.find('\n'); end != input.npos)
    token = encoded(input.substr(0, end)) + "." + encoded(input.substr(end + 1)) + ".";

  auto jwt = registration::AccessJwt::parse(token);
  if (jwt && (jwt->jwt.reveal() != token || jwt->organization.name.empty())) std::abort();
  return 0;
}
