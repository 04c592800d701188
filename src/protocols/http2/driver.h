#pragma once

#include <memory>
#include <mutex>

#include "async/byte_stream.h"
#include "async/notify.h"
#include "http2/engine.h"

namespace http2 {

// The engine of a connection, as its driver and the tasks of its streams share it.
struct SharedEngine {
  explicit SharedEngine(const Config& config) : engine(config, async::now()) {}

  // Calls `function` under the lock, and wakes the driver if that has given it work.
  template <class Function>
  auto with(Function function) {
    std::unique_lock lock(mutex);
    auto result = function(engine);
    const bool has_work = engine.wants_to_send();
    lock.unlock();
    if (has_work) work.notify_one();
    return result;
  }

  std::mutex mutex;
  Engine engine;
  async::Notify work;
  bool has_ended = false;  // the engine is closed and its last words are out
  async::WaitList waiting_for_end{mutex};
};

// Moves bytes between the engine and the transport until the engine has closed. Dropping the task
// closes it too.
async::Task<> drive(std::shared_ptr<SharedEngine> shared,
                    std::unique_ptr<async::ByteStream> transport, std::size_t max_frame_size);

}  // namespace http2
