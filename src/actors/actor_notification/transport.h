// The socket on which the service pushes, as the channel sees it.

#pragma once

#include <expected>
#include <memory>
#include <optional>
#include <string>

#include "api_session/session_context.h"
#include "async/task.h"

namespace actor_notification {

struct TransportError {
  enum Kind : std::uint8_t {
    Stream,             // it failed, for `cause`
    EndOfStream,        // the service has closed it
    UnexpectedMessage,  // the service has sent something that is no text
    Timeout,            // it does not answer
  };
  Kind kind;
  std::optional<error::Error> cause = std::nullopt;

  std::string to_text() const;  // Stream(...)
};

template <class T = void>
using Transported = std::expected<T, TransportError>;

struct TransportData {
  bool is_pong = false;
  std::string text;  // unless it is a pong
};

// One open connection, for one task. Reading loses nothing when it is dropped.
class NotificationTransport {
 public:
  virtual ~NotificationTransport() = default;
  virtual async::Task<Transported<TransportData>> read_data() = 0;
  virtual async::Task<Transported<>> send_text(std::string text) = 0;
  virtual async::Task<Transported<>> close() = 0;

  // The service answers it as a text too: read_data() tells.
  async::Task<Transported<>> ping() { return send_text("ping"); }
};

class NotificationConnector {
 public:
  virtual ~NotificationConnector() = default;
  virtual async::Task<error::Result<std::unique_ptr<NotificationTransport>>> connect(
      api_session::GuildSessionContext session) const = 0;
};

// Over a websocket to the device API. The service knows the device by its token, and by the key in
// its hardware if it has one.
std::shared_ptr<const NotificationConnector> websocket_connector();

}  // namespace actor_notification
