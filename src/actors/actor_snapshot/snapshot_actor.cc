#include "actor_snapshot/snapshot_actor.h"

#include "actor_snapshot/snapshot.h"
#include "events/log.h"
#include "fs/async.h"

namespace actor_snapshot {

namespace {

constexpr const char* target = "snapshots-collection";
constexpr std::size_t most_at_once = 10;
constexpr std::uint64_t most_bytes = 25 << 20;

}  // namespace

SnapshotActor::SnapshotActor(std::string directory)
    : Actor(bus::ActorName::Snapshot), directory_(std::move(directory)) {
  inbox.handle([this](snapshots::HappyEyeballs command) {
    if (races_.take_if_now())
      start("Happy Eyeballs Failure", check_happy_eyeballs(std::move(command)));
  });
  inbox.handle([this](snapshots::PathEvidence command) {
    start("Path Evidence", check_path_evidence(std::move(command)));
  });
  inbox.handle([this](snapshots::FailedDnsTcp command) {
    start("Failed DNS Connection", check_failed_dns_tcp(std::move(command)));
  });
}

async::Task<> SnapshotActor::run() {
  if (auto made = co_await fs::async_::create_dir_all_safe(directory_); !made) {
    LOG_WARN("Failed to create snapshots directory; snapshot captures will fail until it exists")
        .with("err", made.error());
  }
  co_await enforce_storage_policy();
  ticks_.reset();
  while (inbox.is_open()) {
    co_await async::select_fair(
        inbox.next(),
        async::on(tasks_.next(),
                  [this](Tasks::Ended ended) { return on_completed(std::move(ended)); }),
        async::on(ticks_.tick(), [this](async::Instant) { return enforce_storage_policy(); }));
  }
}

void SnapshotActor::start(const char* kind, async::Task<Sections> collector) {
  if (tasks_.size() >= most_at_once) {
    LOG_WARN_TO(target, "Dropping snapshot request: at concurrent capacity")
        .with("in_flight", tasks_.size())
        .with("cap", most_at_once);
    return;
  }
  std::string id = new_snapshot_id();
  tasks_.spawn(id, "snapshot " + id,
               run_for_a_minute({id, kind, directory_ + '/' + id + ".log"}, std::move(collector)));
  LOG_INFO_TO(target, "Started snapshot capture").with("id", id).with("in_flight", tasks_.size());
}

async::Task<> SnapshotActor::on_completed(Tasks::Ended ended) {
  const auto& [id, outcome] = ended;
  if (!outcome) {
    LOG_ERROR_TO(target, "Snapshot task panicked or was aborted")
        .with("id", id)
        .with("error", outcome.error());
  } else if (!*outcome) {
    LOG_WARN_TO(target, "Snapshot failed").with("id", id).with("error", outcome->error());
  } else {
    LOG_INFO_TO(target, "Snapshot completed").with("id", id).with("path", **outcome);
  }
  co_await enforce_storage_policy();
}

async::Task<> SnapshotActor::enforce_storage_policy() {
  auto enforced = co_await fs::async_::enforce_dir_policy(directory_, most_bytes);
  if (!enforced) {
    LOG_WARN_TO(target, "Failed to enforce snapshots directory policy")
        .with("dir", directory_)
        .with("error", enforced.error());
  }
}

}  // namespace actor_snapshot
