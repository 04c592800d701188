#pragma once

#include "error/error.h"

// The value of a std::expected; when it holds an error, the function returns that error instead,
// below a context if one is given. The context is made only then.
//
//   File log = TRY(open(path), "failed to open " + path);
//   TRY(log.write(header));
//   Policy policy = CO_TRY(co_await fetch(url), "failed to fetch the policy");
//
// CO_TRY is for coroutines. An expression whose commas do not stand in parentheses needs a pair of
// its own: TRY((parse<Key, Value>(text))).
#define TRY(...) ERROR_TRY(return, __COUNTER__, __VA_ARGS__)
#define CO_TRY(...) ERROR_TRY(co_return, __COUNTER__, __VA_ARGS__)

// The number makes the variable's name unique, so that one TRY can stand inside another.
#define ERROR_TRY(leave, number, ...) ERROR_TRY_AS(leave, number, __VA_ARGS__)
#define ERROR_TRY_AS(leave, number, ...) ERROR_TRY_NAMED(leave, tried_##number, __VA_ARGS__)
#define ERROR_TRY_NAMED(leave, tried, expression, ...)                                      \
  ({                                                                                        \
    auto&& tried = (expression);                                                            \
    if (!tried) [[unlikely]] {                                                              \
      leave std::unexpected(__VA_OPT__(::error::Error)(                                     \
          std::forward<decltype(tried)>(tried).error()) __VA_OPT__(.context(__VA_ARGS__))); \
    }                                                                                       \
    *std::forward<decltype(tried)>(tried);                                                  \
  })
