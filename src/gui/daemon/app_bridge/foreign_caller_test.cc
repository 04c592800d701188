/*
 * Starts a Python program as a child process, gives it the library's path and two records as JSON
 * files, and expects it to exit with success. The files lie below a temporary root, which the
 * child also gets as its platform root. The child's output is inherited, so its own messages
 * explain a failure.
 */
#include <gmock/gmock.h>

#include <fstream>

#include "async/child.h"
#include "async/testing.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "record/describe.h"
#include "settings/configuration_with_sources.h"
#include "settings/global_configuration.h"

namespace app_bridge {
namespace {

// The stream is a temporary, so the file is closed before the path is returned and the child can
// read it.
template <class T>
std::string written(const char* name, const T& value) {
  std::string path = platform::root() + "/" + name;
  std::ofstream(path) << record::to_json(value);
  return path;
}

// The program knows the library by its C interface alone.
ASYNC_TEST_ON_THREADS(ForeignCaller, CallsEveryFunction) {
  platform::TemporaryRoot root;
  auto python = async::Child::start(
      {.program = "/usr/bin/python3",
       .arguments = {FOREIGN_CALLER, LIBRARY,
                     written("configuration", settings::GlobalConfiguration()),
                     written("sources",
                             settings::ConfigurationWithSources{
                                 std::make_shared<settings::GlobalConfiguration>(), {}})},
       // The library brings the sanitizer that the interpreter has not.
       .environment = {"PLATFORM_ROOT=" + platform::root(), "LD_PRELOAD=" SANITIZER,
                       "ASAN_OPTIONS=detect_leaks=0", "PYTHONDONTWRITEBYTECODE=1"},
       .output = async::Child::Stream::inherited,
       .error = async::Child::Stream::inherited});
  CO_ASSERT(python);
  EXPECT_TRUE((co_await python->wait()).value().success());
}

}  // namespace
}  // namespace app_bridge
