#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "api_dex/dex_test_requests.h"
#include "bed/bed.h"
#include "record/describe.h"
#include "scenarios/patience.h"
#include "timing/date_time.h"
#include "uuid/identifier.h"

namespace scenarios {

// Somebody who manages the devices of "acme" from afar. They hear of everything by a push, once
// they listen.
class Administrator {
 public:
  explicit Administrator(const bed::Bed& bed) : bed_(bed) {}

  // Has the devices do this; `further` are members of its JSON object.
  void push_action(const std::string& name, const std::string& further) const {
    bed_({"notify",
          fmt::format(R"({{"type": "action", "data": {{"name": "{}", {}}}}})", name, further)});
  }

  // Whether the devices have acted on all that was pushed.
  bool has_been_heard() const {
    return bed_({"notifications"}).ends_with(R"("acknowledged":true})");
  }

  void let_sign_ins_expire() const { push_action("authenticate", R"("team": "acme")"); }

  // ---- Commands: "pcap", "speed-test" or "vayl-diag" ----

  // Gives the command's id.
  std::string order(const std::string& name, const std::string& args = "{}",
                    std::chrono::seconds lifetime = std::chrono::minutes(10),
                    const std::string& further = "") const {
    const std::string id = uuid::Uuid::random().to_text();
    push_command(fmt::format(R"({{"id": "{}", "expiration": "{}", "name": "{}", "args": {}{}}})",
                             id, time_after(lifetime), name, args, further));
    return id;
  }
  void push_command(const std::string& command) const {
    push_action("exec-command", R"("command": )" + command);
  }
  // The count-th report about a command: its body.
  std::string wait_for_report(const std::string& id, std::ptrdiff_t count = 1) const {
    std::string report;
    wait_patiently("the report", [&] {
      std::ptrdiff_t left = count;
      for (const bed::Request& request : bed_.requests("remote_dex_cmd_status"))
        if (request.path.contains(id) && --left == 0) report = request.body;
      return left <= 0;
    });
    return report;
  }

  // ---- Emergencies ----

  // Orders the devices off the tunnel, or lets them back.
  void declare_emergency(bool disconnect) const {
    const std::string now = emergency(disconnect);
    bed_({"org", R"({"emergency": {)" + now + "}}"});
    push_action("emergency-disconnect", now);
  }
  // The same, but the API does not say it to those who ask.
  void push_emergency(bool disconnect) const {
    push_action("emergency-disconnect", emergency(disconnect));
  }

  // ---- Experience tests ----

  // Gives the id of a new test, which set_tests() then sends to the devices.
  std::string add_test(const std::string& data, const std::string& name = "A test") {
    const std::string id = uuid::Uuid::random().to_text();
    tests_ += fmt::format(
        R"({}{{"test_id": "{}", "name": "{}", "interval": 300, "enabled": true,)"
        R"("updated": "2026-01-01T00:00:00Z", "created": "2026-01-01T00:00:00Z", "data": {}}})",
        tests_.empty() ? "" : ",", id, name, data);
    return id;
  }
  void set_tests() const { bed_({"org", R"({"registration": {"dex_tests": [)" + tests_ + "]}}"}); }
  // The first that is uploaded. A change of the tests has the devices connect anew, as any change
  // of their registration; a run that falls into that is left out, and the next one comes after
  // five minutes.
  api_dex::DexTest result_of(const std::string& id) const {
    return first_result(id, [](const api_dex::DexTest&) { return true; });
  }
  api_dex::DexTest result_from_tunnel(const std::string& id) const {
    return first_result(id, [](const api_dex::DexTest& test) { return test.tunnel; });
  }

 private:
  api_dex::DexTest first_result(const std::string& id,
                                const std::function<bool(const api_dex::DexTest&)>& counts) const {
    std::optional<api_dex::DexTest> result;
    const uuid::Uuid wanted = uuid::Uuid::from_text(id).value();
    wait_patiently("the result of a test", [&] {
      for (const bed::Request& upload : bed_.requests("dex_test_results")) {
        for (auto& test : record::from_json<std::vector<api_dex::DexTest>>(upload.body).value()) {
          if (test.test_id != wanted || !counts(test)) continue;
          result = std::move(test);
          return true;
        }
      }
      return false;
    });
    return *std::move(result);
  }

  static std::string time_after(std::chrono::seconds delay) {
    return timing::DateTime(std::chrono::system_clock::now() + delay).to_text();
  }
  static std::string emergency(bool disconnect) {
    return fmt::format(R"("disconnect": {}, "timestamp": "{}")", disconnect,
                       time_after(std::chrono::seconds(0)));
  }

  const bed::Bed& bed_;
  std::string tests_;
};

}  // namespace scenarios
