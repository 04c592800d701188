// Events for the service: what is logged with a target that begins with "structlog" also becomes a
// JSON record, which the daemon uploads.
//
//   LOG_INFO_TO("structlog", "Tunnel changed").with("event", "tunnel_change").with("count", 3);

#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "async/channel.h"
#include "async/task.h"
#include "events/subscriber.h"
#include "json/value.h"

namespace structlog {

// Makes the records. It never waits for the uploader: a record that finds the channel full is lost,
// and the log says so. The first record of all waits for the version of the operating system.
class StructLogLayer final : public events::Subscriber {
 public:
  // Asked once, on a thread and a runtime of its own. It must give up soon, as whoever logs
  // waits for it. Without one, or without its answer, the version stays "unknown".
  using OsVersion = std::function<async::Task<std::optional<std::string>>()>;

  StructLogLayer(async::Sender<json::Value> uploader, OsVersion os_version)
      : uploader_(std::move(uploader)), look_up_os_version_(std::move(os_version)) {}

  events::Interest interest(const events::CallSite& site) override;
  void on_event(const events::Event& event) override;

 private:
  const std::string& os_version();

  const async::Sender<json::Value> uploader_;
  const OsVersion look_up_os_version_;
  std::once_flag os_version_known_;
  std::string os_version_;
};

}  // namespace structlog
