// Evaluates the organisation's posture rules periodically.
//
//   Scheduler scheduler(rules);
//   co_await select(on(scheduler.next_results(), [](auto batch) { upload(*batch); }), ...);
//
// Rules with the same schedule are a cluster, which has a task: it evaluates them all at once,
// sends the batch and waits for the interval and up to two seconds more. That of the rules without
// a schedule ends after one pass, but for those that could not be measured: when the daemon starts,
// the disk is often busy and nobody is logged in yet.

#pragma once

#include <functional>

#include "async/channel.h"
#include "async/spawn.h"
#include "device_posture/report.h"
#include "posture_checks/evaluation.h"

namespace posture_checks {

// Used by one task at a time. Dropping it ends the tasks of its clusters.
class Scheduler {
 public:
  using Checks = std::vector<device_posture::PostureCheck>;
  using Evaluate = std::function<async::Task<Measurement>(device_posture::PostureCheck)>;

  // Starts at once. Here and in update(), rules that are not meant for a Mac are dropped.
  explicit Scheduler(Checks checks, Evaluate evaluate = run_inner);

  // Unchanged rules keep their results and their rhythm. New ones run with the next pass of their
  // cluster; new ones without a schedule wait for restart() or run_all().
  void update(Checks checks);
  // Starts a pass of every cluster now.
  void restart();
  // Evaluates all rules once, as one batch. Such runs follow each other, and one that comes within
  // ten seconds of the last leaves its results as they are. The task may outlive the scheduler.
  async::Task<> run_all() const;

  // Completes with the next batch, which may be empty.
  auto next_results() { return batches_.receiver.receive(); }

  // The rules with their last results, by ascending schedule.
  std::vector<device_posture::ReportablePostureResult> get_reportable_posture_results() const;
  std::vector<device_posture::DisplayRows> get_flattened() const;

 private:
  using Key = std::optional<device_posture::Schedule>;
  struct Shared;

  static async::Task<> drive_cluster(Key key, std::shared_ptr<Shared> shared);
  static async::Task<> run_once(std::shared_ptr<Shared> shared);
  void spawn_task(Key key);

  async::UnboundedChannel<device_posture::PostureResults> batches_;
  std::shared_ptr<Shared> shared_;
  std::map<Key, async::TaskHandle<>> tasks_;
};

}  // namespace posture_checks
