/*
 * Turns a function number and encoded arguments into a call, and its result or exception into a
 * message. Both entry points expand the same table into the cases of a switch, and define as
 * nothing the entries that belong to the other. The synchronous one returns its message. The other
 * reads the arguments at once and then starts a task that posts the outcome to the port, except
 * for parts of records, which it posts directly.
 */
#include "app_bridge/dispatch.h"

#include "app_bridge/app.h"
#include "app_bridge/functions.h"
#include "app_bridge/parts.h"
#include "app_bridge/requests.h"
#include "app_bridge/transient_subscription.h"

namespace app_bridge {
namespace {

using namespace api_wire;
namespace request = vayl_ipc::request;

[[noreturn]] void refuse(std::int32_t function) {
  throw DecodeError("there is no function " + std::to_string(function));
}

// Posts one message whether the call returns or throws, so the port is not left without an answer
// when a call fails.
async::Task<> answer(std::int64_t port, async::Task<Message> call) {
  std::optional<Message> outcome;
  try {
    outcome.emplace(co_await std::move(call));
  } catch (const std::exception& thrown) {
    outcome.emplace(panic(thrown.what()));
  }
  post(port, *std::move(outcome));
}

// ---- The functions of functions.h ----

template <class... Values>
std::tuple<Values...> read_all(Arguments& arguments) {
  // The braces matter: they make the reads run from left to right, in the order in which the
  // arguments were written. In a call with parentheses the compiler could choose any order.
  std::tuple<Values...> values{arguments.read<Values>()...};
  arguments.end();
  return values;
}

// Takes the function and the values by value, because the coroutine goes on after the dispatching
// function has returned.
template <class Result, class... Values>
async::Task<Message> run(async::Task<Result> (*function)(Values...), std::tuple<Values...> values) {
  if constexpr (std::is_void_v<Result>) {
    co_await std::apply(function, std::move(values));
    co_return success();
  } else {
    co_return outcome_of(co_await std::apply(function, std::move(values)));
  }
}

// Not a coroutine itself, so the arguments are read before it returns. Bad ones throw in
// dispatch_primary(), and no task is started.
template <class Result, class... Values>
async::Task<Message> call(async::Task<Result> (*function)(Values...), Arguments& arguments) {
  return run(function, read_all<Values...>(arguments));
}

template <class Result, class... Values>
Message call_now(Result (*function)(Values...), Arguments& arguments) {
  auto values = read_all<Values...>(arguments);
  if constexpr (std::is_void_v<Result>) {
    std::apply(function, std::move(values));
    return success();
  } else {
    return outcome_of(std::apply(function, std::move(values)));
  }
}

// ---- Parts of records ----

template <class Record, class Part>
Message get(Part part, Arguments& arguments) {
  auto [record] = read_all<Handle<Record>>(arguments);
  if constexpr (std::is_void_v<std::invoke_result_t<Part, const Record&>>) {
    std::invoke(part, std::as_const(*record));
    return success();
  } else {
    return success(std::invoke(part, std::as_const(*record)));
  }
}

// The type of the value follows from the member, so the app has to send exactly what the member
// holds.
template <class Record, class Value>
Message set(Value Record::* part, Arguments& arguments) {
  auto [record, value] = read_all<Handle<Record>, Value>(arguments);
  record.change([&](Record& changed) { changed.*part = std::move(value); });
  return success();
}

}  // namespace

// The handler at the end covers what fails before the task runs: an unknown number, unreadable
// arguments, or no app. Later failures are caught in answer().
void dispatch_primary(std::int32_t function, std::int64_t port, Arguments arguments) try {
  auto start_call = [&](async::Task<Message> call) {
    start("function " + std::to_string(function), answer(port, std::move(call)));
  };
  switch (function) {
#define CALL(number, name, Request) \
  case number:                      \
    return start_call(request_of<request::Request>(arguments));
#define TAKES(number, name, Request, Argument) \
  case number:                                 \
    return start_call(request_from<request::Request, Argument>(arguments));
#define SENDS(number, name, Request, ...) \
  case number:                            \
    return start_call(fixed_request(arguments, request::Request{__VA_ARGS__}));
#define GIVES(number, name, Request, Result) \
  case number:                               \
    return start_call(request_giving<request::Request, Result>(arguments));
#define FUNCTION(number, name, ...) \
  case number:                      \
    return start_call(call(functions::name, arguments));
#define PART(number, name, Type, part)      \
  case number: {                            \
    using Record [[maybe_unused]] = Type;   \
    post(port, get<Type>(part, arguments)); \
    return;                                 \
  }
// Entries of the synchronous kind get no case here, so their numbers end in refuse().
#define SYNC(...)
#define GET(...)
#define SET(...)
#include "api_wire/functions.inc"
    default:
      break;
  }
  refuse(function);
} catch (const std::exception& thrown) {
  post(port, panic(thrown.what()));
}

Message dispatch_sync(std::int32_t function, Arguments arguments) try {
  switch (function) {
#define SYNC(number, name, ...) \
  case number:                  \
    return call_now(functions::name, arguments);
#define GET(number, name, Type, part)     \
  case number: {                          \
    using Record [[maybe_unused]] = Type; \
    return get<Type>(part, arguments);    \
  }
#define SET(number, name, Type, part)  \
  case number: {                       \
    using Record = Type;               \
    return set<Type>(part, arguments); \
  }
#define CALL(...)
#define TAKES(...)
#define SENDS(...)
#define GIVES(...)
#define FUNCTION(...)
#define PART(...)
#include "api_wire/functions.inc"
    default:
      break;
  }
  refuse(function);
} catch (const std::exception& thrown) {
  return panic(thrown.what());
}

}  // namespace app_bridge
