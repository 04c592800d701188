#pragma once

#include "actor_configuration/api_requests.h"
#include "api_endpoints/registration_upkeep.h"
#include "async/select.h"
#include "async/task.h"
#include "async/time.h"
#include "backoff/backoff.h"

namespace actor_configuration {

struct Subjects;
using MissingConfigRequest = api_endpoints::GetConfigToSwitchRegistrationRequest;

// Brings the stored registration into force when the daemon starts.
//
//   the keychain           the config file    then
//   has no registration                       the device has none, and may enrol
//   has one                fits it            it is in force
//   has one                is lost            the device API is asked for the config until it has
//                                             given that, at once in each new network
//   does not answer                           it is read again, with pauses that grow
//   works, but does not give this item        the same; after five minutes the device has none
//
// In the last three cases the registration is loading (registration_state.h), under the policy that
// is stored beside it. That is overdue after five minutes in which the Mac was awake; the reading
// and the search go on. An enrolment by a user interrupts the search for the config, and ends it by
// succeeding.
class StartupLoad {
 public:
  explicit StartupLoad(Subjects& subjects) : subjects_(&subjects) {}

  // Loads the stored registration and begins the first requests to the device API. Waits for the
  // API only when the config has to be fetched, and for the managed policy only when the
  // registration was made under one that cannot be read yet.
  async::Task<> begin();
  // Asks the device API for the config if it is lost. To be called in each new network.
  void fetch_missing_config();
  async::Task<> on_registration_changed();

  // The event that the run loop waits for: another attempt at the keychain or the config is due.
  auto next() {
    return async::on(async::Sleep(std::min({next_read_, next_search_, patience_end_})),
                     [this] { return go_on(); });
  }

 private:
  async::Task<> read();
  async::Task<> go_on();
  async::Task<> read_again();
  void publish_loading();
  void lose_patience();
  async::Task<IpcResponse> end_search(int number, Answered<MissingConfigRequest> answered);

  Subjects* subjects_;
  bool is_enrolling_ = false;
  int searches_ = 0;  // for the config
  async::Instant next_search_ = async::never;
  async::Instant next_read_ = async::never;
  async::Instant patience_end_ = async::never;
  backoff::Delays pauses_{backoff::Exponential()};
};

}  // namespace actor_configuration
