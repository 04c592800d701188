/*
 * Puts an error into words, once as a sentence and once in a form that names its kind. Both take
 * fixed words from one table and add the text of the cause, if there is one.
 */
#include "http/error.h"

#include <utility>

namespace http {
namespace {

// Both views point to string literals, so they stay valid after the function returns.
struct Wording {
  std::string_view name;
  std::string_view text;
};

// Has no default case, so that a compiler can warn about a kind without words. A new kind needs a
// case here: falling out of the switch reaches std::unreachable, which is undefined behaviour.
Wording wording_of(Error::Kind kind) {
  using enum Error::Kind;
  switch (kind) {
    case version:
      return {"Parse(Version)", "invalid HTTP version parsed"};
    case status:
      return {"Parse(Status)", "invalid HTTP status-code parsed"};
    case header_token:
      return {"Parse(Header(Token))", "invalid HTTP header parsed"};
    case content_length_invalid:
      return {"Parse(Header(ContentLengthInvalid))", "invalid content-length parsed"};
    case transfer_encoding_unexpected:
      return {"Parse(Header(TransferEncodingUnexpected))", "unexpected transfer-encoding parsed"};
    case too_large:
      return {"Parse(TooLarge)", "message head is too large"};
    case user_body:
      return {"User(Body)", "error from user's Body stream"};
    case body_write_aborted:
      return {"User(BodyWriteAborted)", "user body write aborted"};
    case incomplete_message:
      return {"IncompleteMessage", "connection closed before message completed"};
    case unexpected_message:
      return {"UnexpectedMessage", "received unexpected message from connection"};
    case canceled:
      return {"Canceled", "operation was canceled"};
    case io:
      return {"Io", "connection error"};
    case body:
      return {"Body", "error reading a body from connection"};
    case body_write:
      return {"BodyWrite", "error writing a body to connection"};
    case shutdown:
      return {"Shutdown", "error shutting down connection"};
    case http2:
      return {"Http2", "http2 error"};
  }
  std::unreachable();
}

}  // namespace

std::string Error::to_text() const {
  std::string text(wording_of(kind_).text);
  // With kind io and a cause that reads "operation timed out", the result is "connection error:
  // operation timed out".
  if (cause_) text += ": " + cause_->to_text();
  return text;
}

std::string Error::to_debug() const {
  std::string text = "sendrel_client::Error(";
  text += wording_of(kind_).name;
  // The cause appears in its plain wording here too; only the kind changes to its name, as in "Io,
  // operation timed out" between the parentheses.
  if (cause_) text += ", " + cause_->to_text();
  return text + ")";
}

}  // namespace http
