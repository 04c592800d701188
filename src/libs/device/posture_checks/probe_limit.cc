#include "posture_checks/probe_limit.h"

#include <map>
#include <memory>
#include <mutex>

#include "async/blocking.h"
#include "events/log.h"
#include "text/quote.h"

namespace posture_checks {
namespace {

struct Running {};

// The probes that were given up, by their paths. Each holds its Running until it returns.
class GivenUp {
 public:
  bool has(const std::string& path) {
    std::lock_guard lock(mutex_);
    std::erase_if(probes_, [](const auto& probe) { return probe.second.expired(); });
    return probes_.contains(path);
  }
  void add(const std::string& path, std::weak_ptr<Running> probe) {
    std::lock_guard lock(mutex_);
    probes_[path] = std::move(probe);
  }

 private:
  std::mutex mutex_;
  std::map<std::string, std::weak_ptr<Running>> probes_;
};

}  // namespace

async::Task<Measurement> measure_in_time(std::string path, std::function<Measurement()> probe,
                                         async::Duration limit) {
  static GivenUp given_up;
  if (!given_up.has(path)) {
    auto running = std::make_shared<Running>();
    const std::weak_ptr<Running> seen = running;
    const auto measured = co_await async::timeout(
        limit, async::blocking([probe, running = std::move(running)] { return probe(); }));
    if (measured) co_return *measured;
    given_up.add(path, seen);
  }
  LOG_WARN_TO("device_posture", "The volume of a rule's file does not answer")
      .with("path", text::quoted(path));
  co_return std::nullopt;
}

}  // namespace posture_checks
