#pragma once

#include <cstdint>
#include <string>

namespace tls {

// Why a connection was not made.
struct HandshakeError {
  enum class Kind : std::uint8_t {
    transport,    // the connection below failed or ended
    protocol,     // the two found nothing to agree on, or one refused the other
    certificate,  // the server's certificate is not to be trusted
  };

  Kind kind = Kind::protocol;
  std::string reason;
  // The certificate would be trusted on another day: it has expired, or this computer's date is
  // wrong.
  bool is_of_dates = false;

  std::string to_text() const;
};

}  // namespace tls
