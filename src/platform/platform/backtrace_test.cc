/*
 * Checks that a trace begins in the calling function at the exact line, and that an exception
 * carried over from another thread leads to a trace with this file in it.
 */
#include "platform/backtrace.h"

#include <gmock/gmock.h>

#include <thread>

namespace platform {
namespace {

using testing::Contains;
using testing::EndsWith;
using testing::Field;
using testing::HasSubstr;

// Were it inlined, the return address would be that of the test's own caller.
[[gnu::noinline]] Backtrace ask() { return Backtrace::from(__builtin_return_address(0)); }

TEST(Backtrace, BeginsWithTheCaller) {
  // The call has to stay on the line right below this one.
  int line = __LINE__ + 1;
  auto frames = describe(ask());
  ASSERT_FALSE(frames.empty());
  EXPECT_THAT(frames[0].function, HasSubstr("BeginsWithTheCaller"));
  EXPECT_THAT(frames[0].file, EndsWith("backtrace_test.cc"));
  EXPECT_EQ(frames[0].line, line);
}

// Thrown inside the standard library, on another thread, and thrown on since.
TEST(Backtrace, TellsWhereAnExceptionWasThrown) {
  std::exception_ptr failure;
  std::thread([&] {
    try {
      std::ignore = std::vector<int>().at(2);
    } catch (...) {
      failure = std::current_exception();
    }
  }).join();
  try {
    // Makes the exception that is looked up no longer the latest one thrown.
    throw 1;
  } catch (int other) {
    EXPECT_EQ(other, 1);
  }
  try {
    std::rethrow_exception(failure);
  } catch (...) {
    auto place = thrown_at(std::current_exception());
    ASSERT_TRUE(place);
    EXPECT_THAT(describe(*place),
                Contains(Field(&StackFrame::file, EndsWith("backtrace_test.cc"))));
  }
}

}  // namespace
}  // namespace platform
