// The privileged daemon.

#include <cstdio>

#include "async/runtime.h"
#include "async/signals.h"

namespace {

async::Task<int> wait_for_stop() {
  async::Signals stop{SIGINT, SIGTERM};
  co_return co_await stop.next();
}

}  // namespace

int main() {
  async::Runtime runtime;
  runtime.block_on(wait_for_stop());
}
