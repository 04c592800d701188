/*
 * Runs a blocking probe under a time limit and refuses a new one while an earlier probe of the
 * same files is overdue. The closure on the probe's thread owns a token and the table refers to it
 * weakly, so the token expires when the thread is done, whatever became of the waiting task.
 */
#include "posture_checks/probe_limit.h"

#include <map>
#include <memory>
#include <mutex>

#include "async/blocking.h"
#include "events/log.h"
#include "text/quote.h"

namespace posture_checks {
namespace {

// Each probe holds one until it returns.
struct Running {
  async::Instant deadline;
};

// The longest-running probe of each set of files.
class Probes {
 public:
  // Returns null while a probe of the same files is overdue.
  std::shared_ptr<const Running> begin(const std::string& files, async::Duration limit) {
    auto begun = std::make_shared<const Running>(async::after(limit));
    std::lock_guard lock(mutex_);
    // Entries of finished probes must go first, or the insertion below would keep them.
    std::erase_if(oldest_, [](const auto& probe) { return probe.second.expired(); });
    // An existing entry is kept, so the oldest probe's deadline decides. A second probe may start
    // before that deadline but is not recorded.
    const auto oldest = oldest_.try_emplace(files, begun).first->second.lock();
    return oldest && oldest != begun && oldest->deadline <= async::now() ? nullptr : begun;
  }

 private:
  std::mutex mutex_;
  std::map<std::string, std::weak_ptr<const Running>> oldest_;
};

}  // namespace

async::Task<Measurement> measure_in_time(std::string files, std::function<Measurement()> probe,
                                         async::Duration limit) {
  // One table serves the whole process, so all rules see each other's blocked probes.
  static Probes probes;
  if (auto running = probes.begin(files, limit)) {
    const auto measured = co_await async::timeout(
        limit, async::blocking([probe, running = std::move(running)] { return probe(); }));
    if (measured) co_return *measured;
  }
  if (files.empty()) {
    LOG_WARN_TO("device_posture", "The keychain does not answer");
  } else {
    LOG_WARN_TO("device_posture", "The volume of a rule's files does not answer")
        .with("files", text::quoted(files));
  }
  co_return std::nullopt;
}

}  // namespace posture_checks
