#pragma once

#include <vector>

#include "api_client/api_client.h"
#include "async/watch.h"
#include "bus/actor.h"
#include "json/value.h"
#include "registration/messages.h"

namespace actor_structured_log {

// Sends what still waits, and is answered once the service has everything. For the daemon's end.
struct FlushStructuredLogs {
  static constexpr auto kind = bus::ActorRequest::FlushStructuredLogs;
  using Answer = void;
};

// Uploads the records that the log makes for the organisation (structlog/structlog.h), in batches.
// It takes every record at once, as the log does not wait, and drops those of devices without an
// organisation. A batch goes to the organisation under which its records were logged.
class StructuredLogActor : public bus::Actor {
 public:
  static constexpr bool can_reinitialize = false;  // there is only one end of the channel

  StructuredLogActor(const async::WatchReceiver<registration::RegistrationState>& registration,
                     async::Receiver<json::Value> records);

 private:
  async::Task<> run() override;
  void on_record(std::optional<json::Value> record);
  void on_registration_changed(const registration::RegistrationChanged& update);
  void on_flush(FlushStructuredLogs, bus::Reply<FlushStructuredLogs> reply);
  void take_waiting_records();
  void upload();
  void answer_flushes();

  async::Receiver<json::Value> records_;
  api_session::MaybeSessionContext session_;
  json::Array batch_;
  async::Instant upload_at_ = async::never;  // while the batch is empty
  std::vector<bus::Reply<FlushStructuredLogs>> flushes_;
  api_client::ApiClient api_;
};

}  // namespace actor_structured_log
