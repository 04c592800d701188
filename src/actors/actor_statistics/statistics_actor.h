#pragma once

#include <memory>

#include "api_client/api_client.h"
#include "async/watch.h"
#include "bus/actor.h"
#include "registration/messages.h"
#include "stats/recorder.h"
#include "vayl_stats/messages.h"

namespace actor_statistics {

// Reports the statistics of the process to the organisation, every hour and on request. What was
// recorded under one registration is reported under it: when that changes, a last report goes out
// with the old credentials, and everything begins at zero. Consumers' statistics stay on the Mac.
class StatisticsActor : public bus::Actor {
 public:
  StatisticsActor(async::WatchReceiver<registration::RegistrationState> registration,
                  std::shared_ptr<stats::StatisticsRecorder> recorder);

 private:
  async::Task<> run() override;
  void follow_registration();
  void on_record_into_histogram(const vayl_stats::RecordIntoHistogramInfo& order);
  void report(std::string_view trigger);

  std::shared_ptr<stats::StatisticsRecorder> recorder_;
  // Is ahead of the updates on the bus. Who enrols and then orders a report expects one.
  async::WatchReceiver<registration::RegistrationState> registration_;
  api_session::MaybeSessionContext session_;
  api_client::ApiClient api_;
};

}  // namespace actor_statistics
