/*
 * Raises real signals in this process and checks that one satisfies this and later waits, for each
 * kind.
 */
#include "supervision/shutdown.h"

#include <gtest/gtest.h>

#include "async/join.h"
#include "async/testing.h"

ASYNC_TEST_ON_THREADS(Shutdown, IsRequestedOnceAndForGood) {
  for (int signal : {SIGTERM, SIGINT}) {
    supervision::ShutdownHandle shutdown;
    EXPECT_FALSE(co_await async::poll_once(shutdown.requested()));
    std::raise(signal);
    co_await shutdown.requested();
    co_await shutdown.requested();
  }
}
