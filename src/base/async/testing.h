// Tests whose bodies are tasks.
//
//   ASYNC_TEST(Heartbeat, StopsAfterFiveMinutes) {
//     auto heart = spawn("heart", beat());
//     co_await async::sleep(300s);          // takes no time: the test clock jumps
//     EXPECT_TRUE(heart.ended());
//   }
//
// ASYNC_TEST_ON_THREADS runs the body with the real clock and eight threads: for tests that wait
// for other processes, which the test clock does not. GoogleTest's ASSERT_ macros return, which a
// task cannot; CO_ASSERT ends one.

#pragma once

#include <gtest/gtest.h>

#include "async/runtime.h"

#define ASYNC_TEST(suite, name) \
  ASYNC_TEST_WITH(suite, name, (::async::Runtime::Options{.test_clock = true}))
#define ASYNC_TEST_ON_THREADS(suite, name) \
  ASYNC_TEST_WITH(suite, name, (::async::Runtime::Options{.threads = 8}))

#define ASYNC_TEST_WITH(suite, name, options)         \
  static ::async::Task<void> suite##_##name##_body(); \
  TEST(suite, name) {                                 \
    ::async::Runtime runtime(options);                \
    runtime.block_on(suite##_##name##_body());        \
  }                                                   \
  static ::async::Task<void> suite##_##name##_body()

#define CO_ASSERT(condition)                          \
  if (!(condition)) {                                 \
    ADD_FAILURE() << "CO_ASSERT failed: " #condition; \
    co_return;                                        \
  }
