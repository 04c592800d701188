#pragma once

#include <gmock/gmock.h>

#include "async/runtime.h"
#include "bed/scenario.h"
#include "registration/registration_info.h"
#include "vayl_ipc/client.h"

namespace scenarios {

namespace request = vayl_ipc::request;
using vayl_ipc::IpcStatus;

// A scenario that talks to the daemon, as root.
class Product : public bed::Scenario {
 protected:
  template <class R>
  using Answered = vayl_ipc::IpcResult<typename R::Answer>;

  template <class R>
  static Answered<R> try_to_ask(R asked) {
    return async::Runtime({.threads = 1}).block_on(asking(std::move(asked)));
  }
  // Throws unless it succeeds.
  template <class R>
  static typename R::Answer ask(R asked) {
    auto answer = try_to_ask(std::move(asked));
    if (!answer) throw std::runtime_error("the daemon said: " + answer.error().to_text());
    if constexpr (!std::is_void_v<typename R::Answer>) return *std::move(answer);
  }
  // The name of the status, "Success" for one.
  template <class R>
  static std::string status_of(R asked) {
    auto answer = try_to_ask(std::move(asked));
    if (answer) return "Success";
    const auto* status = answer.error().status();
    return status ? std::string(status->variant_name()) : answer.error().to_text();
  }

  // Returns when the daemon answers.
  void start() {
    mac.start_daemon();
    mac.cli({"status"});
  }
  void kill_and_start() {
    mac.stop_daemon(SIGKILL);
    start();
  }

  // Empty without a registration, also while the stored one is loading.
  static std::string registration_id() {
    if (status_of(request::GetRegistrationInfo{}) == "StorageError") return "";
    auto info = ask(request::GetRegistrationInfo{});
    return info ? info->id.to_text() : "";
  }
  // Gives the id of one that is not `other_than`, once that is in force.
  static std::string wait_for_registration(const std::string& other_than = "") {
    std::string id;
    bed::wait_until("a registration",
                    [&] { return !(id = registration_id()).empty() && id != other_than; });
    return id;
  }

  secret::Text sign_in_token() const {
    const std::string url = bed.sign_in_url();
    return secret::Text(url.substr(url.find("token=") + 6));
  }
  // These start the daemon, enrol it in "acme", and give the registration's id.
  std::string enrol() {
    start();
    mac.cli({"registration", "token", bed.sign_in_url()});
    return registration_id();
  }
  std::string enrol_unattended(const std::string& further_keys = "") {
    mac.write_managed_policy(mac.service_token_keys() + further_keys);
    start();
    return wait_for_registration();
  }

 private:
  template <class R>
  static async::Task<Answered<R>> asking(R asked) {
    auto client = co_await vayl_ipc::AsyncIpcClient::connect();
    if (!client) co_return std::unexpected(vayl_ipc::DaemonUnavailable{client.error().to_text()});
    co_return co_await client->send(std::move(asked), bed::patience);
  }
};

}  // namespace scenarios
