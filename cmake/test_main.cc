// The main function of every test program.
//
// A module's tests are linked into one program, and CTest runs it once for each of its test files
// with `--file=<name>_test.cc`: a crash costs one file, and no test has to be listed anywhere.
// A filter that only excludes, `--gtest_filter=-PATTERN`, holds beside that.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <string>
#include <string_view>

// Reports name functions and lines. Debian installs the symbolizer under a versioned name, which
// the sanitizers do not look for.
#define SYMBOLIZER "external_symbolizer_path=/usr/bin/llvm-symbolizer-19"
extern "C" const char* __asan_default_options() { return SYMBOLIZER; }
extern "C" const char* __ubsan_default_options() { return SYMBOLIZER ":print_stacktrace=1"; }
extern "C" const char* __tsan_default_options() { return SYMBOLIZER ":second_deadlock_stack=1"; }
// Qt paints large areas on threads of its own, whose locks the sanitizer does not see.
extern "C" const char* __tsan_default_suppressions() {
  return "called_from_lib:libQt6Core.so\ncalled_from_lib:libQt6Gui.so\n";
}

namespace {

// The filter that admits the tests written in `file`; empty when there are none.
std::string tests_of_file(std::string_view file) {
  std::string filter;
  const auto& unit = *testing::UnitTest::GetInstance();
  for (int s = 0; s < unit.total_test_suite_count(); ++s) {
    const auto& suite = *unit.GetTestSuite(s);
    for (int t = 0; t < suite.total_test_count(); ++t) {
      const auto& test = *suite.GetTestInfo(t);
      if (std::string_view path = test.file(); path.ends_with(file)) {
        filter += std::string(suite.name()) + "." + test.name() + ":";
      }
    }
  }
  return filter;
}

// One line for each skipped test, which ./test gathers at its end.
void name_skipped_tests() {
  const auto& unit = *testing::UnitTest::GetInstance();
  for (int s = 0; s < unit.total_test_suite_count(); ++s) {
    const auto& suite = *unit.GetTestSuite(s);
    for (int t = 0; t < suite.total_test_count(); ++t) {
      const auto& test = *suite.GetTestInfo(t);
      if (!test.should_run() || !test.result()->Skipped()) continue;
      std::printf("Skipped: %s.%s: %s\n", suite.name(), test.name(),
                  test.result()->GetTestPartResult(0).message());
    }
  }
}

}  // namespace

int main(int argc, char** argv) {
  testing::InitGoogleMock(&argc, argv);
  for (int i = 1; i < argc; ++i) {
    constexpr std::string_view option = "--file=";
    std::string_view argument = argv[i];
    if (!argument.starts_with(option)) continue;
    std::string filter = tests_of_file("/" + std::string(argument.substr(option.size())));
    if (filter.empty()) {
      std::fprintf(stderr, "no test stands in %s\n", argv[i] + option.size());
      return 1;
    }
    const std::string given = testing::GTEST_FLAG(filter);
    testing::GTEST_FLAG(filter) = given.starts_with('-') ? filter + given : filter;
  }
  int status = RUN_ALL_TESTS();
  name_skipped_tests();
  return status;
}
