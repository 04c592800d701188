/*
 * Runs a task on the tunnel's thread until it ends or its token is cancelled; the destructor
 * cancels and leaves, while stop() cancels and waits.
 */
#include "vayl_edge/tunnel_task.h"

#include "async/select.h"

namespace vayl_edge {

namespace {

async::Task<> run_until(async::CancellationToken stopping, async::Task<> task) {
  co_await async::select(async::on(stopping.cancelled(), [] {}), async::on(std::move(task), [] {}));
}

}  // namespace

TunnelTask::TunnelTask(const async::Spawner& tunnel_thread, std::string name, async::Task<> task)
    : handle_(tunnel_thread.spawn(std::move(name), run_until(stopping_, std::move(task)))) {}

TunnelTask::~TunnelTask() {
  // Cancelled before the detach, or the task would run on with no owner.
  stopping_.cancel();
  std::move(handle_).detach();
}

async::Task<> TunnelTask::stop() {
  stopping_.cancel();
  co_await handle_.wait();
}

}  // namespace vayl_edge
