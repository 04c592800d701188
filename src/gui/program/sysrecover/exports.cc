/*
 * Keeps one recovery watch for the process and reports through plain integers; `sysrecover_read`
 * needs a successful `sysrecover_start` before it.
 */
#include <optional>

#include "platform/recovery.h"
#include "sysrecover/sysrecover.h"

namespace {
std::optional<platform::RecoveryWatch> watch;
}

int sysrecover_start() {
  auto started = platform::RecoveryWatch::start();
  if (!started) return -1;
  return watch.emplace(*std::move(started)).descriptor();
}

int sysrecover_read() {
  const auto has_recovered = watch->has_recovered();
  return has_recovered ? *has_recovered : -1;
}
