/*
 * Checks how errors are made, wrapped, shown, searched and shared, first for Error and then for
 * IoError. Two small types serve as typed errors: Refusal is a plain enum with a to_text() beside
 * it, and Failure carries a further Error that searches can enter. Several expected texts hold the
 * messages and numbers of the platform's errno, so they depend on the system that runs them.
 */
#include "error/error.h"

#include <gtest/gtest.h>

#include <future>
#include <memory>
#include <thread>
#include <vector>

#include "error/io_error.h"
#include "error/try.h"

using error::Error;
using error::IoError;
using error::IoKind;

namespace fetch {

enum class Refusal { closed, busy };
std::string_view to_text(Refusal refusal) {
  return refusal == Refusal::closed ? "the port is closed" : "the server is busy";
}

// Wraps another error and lets searches look into it. Can be moved only.
struct Failure {
  std::unique_ptr<Error> wrapped;
  std::string to_text() const { return "fetch failed"; }
  // Null if nothing is wrapped, and then the search goes no deeper here.
  const Error* cause() const { return wrapped.get(); }
};

}  // namespace fetch

TEST(Error, ShowsItsChainOutermostFirst) {
  Error alone = "no such user";
  EXPECT_EQ(alone.message(), "no such user");
  EXPECT_EQ(alone.to_text(), "no such user");
  EXPECT_EQ(alone.to_debug(), "no such user");

  Error once = Error(fetch::Refusal::busy).context("failed to load the policy");
  EXPECT_EQ(once.message(), "failed to load the policy");
  EXPECT_EQ(once.to_text(), "failed to load the policy: the server is busy");
  // A single cause gets no number, just four spaces; from two on they are counted from 0, as
  // below.
  EXPECT_EQ(once.to_debug(), "failed to load the policy\n\nCaused by:\n    the server is busy");

  EXPECT_EQ(once.context("start").to_debug(),
            "start\n\nCaused by:\n    0: failed to load the policy\n    1: the server is busy");
}

TEST(Error, FindsTypedErrorsAnywhereInItsChain) {
  // The typed error lies under two contexts, so as() has to walk the whole chain.
  Error error = Error(IoError(IoKind::timed_out)).context("connect").context("start");
  ASSERT_NE(error.as<IoError>(), nullptr);
  EXPECT_EQ(error.as<IoError>()->kind(), IoKind::timed_out);
  EXPECT_EQ(error.as<fetch::Refusal>(), nullptr);

  Error outer(fetch::Failure(std::make_unique<Error>(error)));
  EXPECT_EQ(outer.to_text(), "fetch failed");
  EXPECT_NE(outer.as<fetch::Failure>(), nullptr);
  // The wrapped copy shares its chain with the first error, so both searches end at the very same
  // object and even the addresses agree.
  EXPECT_EQ(outer.as<IoError>(), error.as<IoError>());
}

TEST(Error, ComesOutOfTypedFailures) {
  // The enum becomes an Error on the way out, without a cast.
  auto fail = []() -> error::Result<int> { return std::unexpected(fetch::Refusal::closed); };
  EXPECT_EQ(fail().error().to_text(), "the port is closed");
}

TEST(Error, CopiesShareAChainAcrossThreads) {
  Error error = Error("inner").context("outer");
  std::vector<std::jthread> threads;
  threads.reserve(4);
  for (int t = 0; t < 4; ++t) {
    // Each thread holds its own Error, but all of them point to the same links, so it is the
    // counts that are put under strain.
    threads.emplace_back([error] {
      for (int i = 0; i < 1000; ++i) {
        Error copy = error;
        // The assignment drops the copy's own use of the shared link, while the new link in front
        // keeps one.
        copy = copy.context("more");
        ASSERT_EQ(copy.to_text(), "more: outer: inner");
      }
    });
  }
  // The threads may still be running. They captured copies, so moving this one away takes nothing
  // from them, and an error that was moved from can be assigned again.
  Error moved = std::move(error);
  error = moved;
  EXPECT_EQ(error.to_text(), "outer: inner");
}

TEST(IoError, SpeaksForTheSystemAndForItself) {
  IoError missing(std::make_error_code(std::errc::no_such_file_or_directory));
  EXPECT_EQ(missing.kind(), IoKind::not_found);
  EXPECT_EQ(missing.code(), ENOENT);
  EXPECT_EQ(missing.to_text(), "No such file or directory (os error 2)");
  EXPECT_EQ(missing.to_debug(),
            R"-(IoError(not found, "No such file or directory (os error 2)"))-");

  // A message given along with the kind takes the place of the kind's own text, and the kind then
  // shows only in to_debug().
  IoError early(IoKind::unexpected_end, "incomplete capsule header");
  EXPECT_EQ(early.to_text(), "incomplete capsule header");
  EXPECT_EQ(early.to_debug(), R"(IoError(unexpected end of file, "incomplete capsule header"))");
  EXPECT_EQ(IoError(IoKind::timed_out).to_text(), "timed out");
  EXPECT_EQ(IoError(IoKind::timed_out).to_debug(), "IoError(timed out)");
  // A kind survives the way through an error code and back, and brings neither a number nor a
  // message with it.
  std::error_code code = IoKind::timed_out;
  EXPECT_EQ(IoError(code).to_debug(), "IoError(timed out)");

  IoError wrapped(IoKind::other, fetch::Refusal::busy);
  EXPECT_EQ(wrapped.to_text(), "the server is busy");
  // The search passes through the IoError to the error that it wraps.
  EXPECT_NE(Error(wrapped).as<fetch::Refusal>(), nullptr);
}

TEST(IoError, ComesOutOfSystemCalls) {
  auto call = []() -> std::expected<int, std::error_code> {
    return std::unexpected(std::make_error_code(std::errc::broken_pipe));
  };
  // The error code turns into an Error that holds an IoError, and TRY puts the message around it.
  auto show = [&]() -> error::Result<int> { return TRY(call(), "failed to answer"); };
  EXPECT_EQ(show().error().to_text(), "failed to answer: Broken pipe (os error 32)");
  EXPECT_EQ(show().error().as<IoError>()->kind(), IoKind::broken_pipe);
  auto handle = [&]() -> std::expected<int, IoError> { return TRY(call()); };
  EXPECT_EQ(handle().error().kind(), IoKind::broken_pipe);
}

TEST(IoError, KnowsTheKindOfSystemErrors) {
  struct Case {
    int code;
    IoKind kind;
  };
  // The codes come in the system category and are matched by their portable meaning. Both EACCES
  // and EPERM count as denied, and EISDIR has no kind of its own.
  for (auto [code, kind] : {
           Case{EACCES, IoKind::permission_denied},
           Case{EPERM, IoKind::permission_denied},
           Case{EAGAIN, IoKind::would_block},
           Case{ETIMEDOUT, IoKind::timed_out},
           Case{ECONNRESET, IoKind::connection_reset},
           Case{EISDIR, IoKind::other},
       }) {
    EXPECT_EQ(IoError(std::error_code(code, std::system_category())).kind(), kind) << code;
  }

  // An error of a library keeps its message; its numbers are not the system's.
  IoError foreign(std::make_error_code(std::future_errc::broken_promise));
  EXPECT_EQ(foreign.kind(), IoKind::other);
  EXPECT_EQ(foreign.code(), 0);
  EXPECT_EQ(foreign.to_text(), "Broken promise");
}
