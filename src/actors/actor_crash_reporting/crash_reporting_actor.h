#pragma once

#include <deque>
#include <string>

#include "api_client/api_client.h"
#include "api_uploads/reports.h"
#include "async/watch.h"
#include "bus/actor.h"
#include "registration/messages.h"
#include "settings/receivers.h"

namespace actor_crash_reporting {

// Uploads the crash events that the processes of this system have written, one after the other and
// the oldest first: at its start, when the registration changes, and every ten minutes. A file goes
// when the service has taken or refused it. While the service cannot be reached, all stay.
//
// Events from before the present registration are sent without its credentials: they may tell of
// another organisation. They go to the service of the configured compliance environment all the
// same.
class CrashReportingActor : public bus::Actor {
 public:
  CrashReportingActor(const async::WatchReceiver<registration::RegistrationState>& registration,
                      settings::ConfigurationReceiver settings);

 private:
  using Response = api_client::ApiClientResponse<api_uploads::CrashReport>;

  async::Task<> run() override;
  void on_registration_changed(const registration::RegistrationChanged& update);
  async::Task<> sweep();
  async::Task<> upload_next();
  async::Task<> on_uploaded(std::string name, Response response);
  api_session::MaybeSessionContext session_for(const panic_logger::SentryEventDiskFormat& event);

  settings::ConfigurationReceiver settings_;
  api_session::MaybeSessionContext session_;
  timing::WallTime registered_since_ = timing::WallTime::min();  // unless it changed: always
  async::Instant next_sweep_ = async::now();  // waits for the end of one that is under way
  std::deque<std::string> waiting_;           // the names of the files
  api_client::ApiClient api_;
};

}  // namespace actor_crash_reporting
