/*
 * Checks the table by using what it returns: for each listed call, source_of() must give a lookup
 * whose text ends with a line break or a program that exits with 0. The programs are really run,
 * so they must be installed where the tests run. A separate test covers a tool that has no row.
 */
#include "mac_tools/mac_tools.h"

#include <gmock/gmock.h>

#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace mac_tools {
namespace {

struct Call {
  const char* tool;
  Arguments arguments;
};

const Call calls[] = {
    {"/bin/date", {"+%z"}},
    {"/bin/hostname", {}},
    {"/bin/launchctl", {"dumpstate"}},
    {"/bin/ps", {"wwaux"}},
    {"/sbin/ifconfig", {"-vv"}},
    {"/sbin/route", {"-v", "-n", "get", "127.0.0.1"}},
    {"/usr/bin/curl", {"--version"}},
    {"/usr/bin/dig", {"-v"}},
    {"/usr/bin/log", {"show"}},
    {"/usr/bin/sw_vers", {}},
    {"/usr/bin/systemextensionsctl", {"diagnose"}},
    {"/usr/bin/uname", {"-a"}},
    {"/usr/bin/wdutil", {"info"}},
    {"/usr/sbin/ipconfig", {"getpacket", "en0"}},
    {"/usr/sbin/netstat", {"-nr"}},
    {"/usr/sbin/scutil", {}},
    {"/usr/sbin/scutil", {"--dns"}},
    {"/usr/sbin/scutil", {"--nc", "list"}},
    {"/usr/sbin/scutil", {"-d", "-v", "--nwi"}},
    {"/usr/sbin/system_profiler", {"-json", "SPApplicationsDataType"}},
    {"/usr/sbin/system_profiler", {"SPSoftwareDataType", "SPApplicationsDataType"}},
    {"/usr/sbin/traceroute", {"--version"}},
    {"/usr/sbin/traceroute6", {"--version"}},
};

// No test uses root_ by name; what counts is that it lives as long as the test.
class MacTools : public testing::TestWithParam<Call> {
  platform::TemporaryRoot root_;
};

TEST_P(MacTools, HaveASourceThatAnswers) {
  Source source = source_of(GetParam().tool, GetParam().arguments);
  if (const auto* lookup = std::get_if<Lookup>(&source)) {
    EXPECT_THAT(lookup->read(), testing::EndsWith("\n"));
    return;
  }
  // Throws for a NoEquivalent, so a call without a counterpart fails here and does not belong in
  // the list.
  auto& program = std::get<Program>(source);
  std::string command = program.path;
  for (const std::string& argument : program.arguments) {
    command += " '";
    // A quote inside an argument closes the quoted part, adds an escaped quote and opens it again:
    // it's becomes 'it'\''s'.
    for (char c : argument) command += c == '\'' ? "'\\''" : std::string(1, c);
    command += "'";
  }
  // Only the normal output is dropped; error messages stay visible beside the failed command.
  EXPECT_EQ(std::system((command + " >/dev/null").c_str()), 0) << command;
}

// Named by index, since test names cannot contain the slashes of the paths.
INSTANTIATE_TEST_SUITE_P(All, MacTools, testing::ValuesIn(calls),
                         [](const auto& test) { return std::to_string(test.index); });

TEST(MacTools, ThatTheTableDoesNotKnowLieBelowTheRoot) {
  // TEST does not use the fixture above, so this one needs a root of its own.
  platform::TemporaryRoot root;
  Source source = source_of("/sbin/pfctl", {"-s", "rules"});
  EXPECT_EQ(std::get<Program>(source).path, platform::root() + "/sbin/pfctl");
}

}  // namespace
}  // namespace mac_tools
