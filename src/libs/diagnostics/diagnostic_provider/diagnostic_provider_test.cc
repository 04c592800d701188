/*
 * Tests how files, folders and commands end up as report text, using real files and processes
 * below a temporary root. The fixture writes files, reads them through ReadPath rules and unpacks
 * the archives made from them, so that most checks cover both content_of and write_zip. Expected
 * messages show paths without the temporary root, as the code takes it off before showing them.
 * Root's rights are needed, since one test gives a file to another user.
 */
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "async/testing.h"
#include "diagnostic_provider/archive.h"
#include "diagnostic_provider/command_report.h"
#include "diagnostic_provider/files.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "text/bytes.h"
#include "zip/reader.h"

namespace diagnostic_provider {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Pair;
using testing::StartsWith;

class Files : public testing::Test {
 protected:
  Files() { std::filesystem::create_directory(folder_); }

  std::string write(const std::string& name, const std::string& content) {
    std::filesystem::create_directories(std::filesystem::path(folder_ + name).parent_path());
    std::ofstream(folder_ + name) << content;
    return folder_ + name;
  }

  // The entries of an archive with this item, by their names.
  static std::map<std::string, std::string> archived(const LogItem& item) {
    // Each value() here throws on an error, so a broken archive fails the test and cannot pass for
    // an empty one.
    auto archive = zip::Writer::create("/tmp", 100 << 20).value();
    EXPECT_TRUE(write_zip(archive, "item", item, {}));
    auto file = std::move(archive).finish().value();
    auto reader = zip::Reader::open(file.file()).value();
    std::map<std::string, std::string> entries;
    // Ends when next() gives an empty optional, which is the end of the archive and not an error.
    while (auto entry = reader.next().value())
      entries[entry->name] = text::characters_of(reader.read(100 << 20).value());
    return entries;
  }
  static LogItem read(ReadPath directory, DirectoryLimits limits) {
    return async::Runtime().block_on(read_directory(std::move(directory), limits));
  }
  // The default of 1000 bytes is more than the small files here hold, so nothing is left out
  // unless a test passes less.
  static std::string content(ReadPath path, FileKind kind = FileKind::Plain,
                             std::uint64_t most = 1000) {
    FileToRead file{std::move(path), kind, most};
    std::string whole = content_of(file);
    EXPECT_THAT(archived(file), ElementsAre(Pair("item", whole)));  // both ways to read it agree
    return whole;
  }

  // Declared before folder_, whose initialiser asks for platform::root() and needs the temporary
  // one to be in place.
  platform::TemporaryRoot root_;
  std::string folder_ = platform::root() + "/files/";
};

TEST_F(Files, AreReadByTheRuleOfTheirPath) {
  std::string path = write("log", "text");
  std::string link = folder_ + "link";
  std::filesystem::create_symlink("log", link);
  std::string theirs = write("theirs", "text");
  std::filesystem::permissions(theirs, std::filesystem::perms(0600));
  // The number must equal the uid of the user below, or the user_owned case would be refused.
  ASSERT_EQ(::chown(theirs.c_str(), 501, 501), 0) << "needs root's rights";
  users::User user{.home_dir = "/home/user", .uid = {501}};

  EXPECT_EQ(content(ReadPath::root_owned(path)), "text");
  EXPECT_EQ(content(ReadPath::unchecked(link)), "text");
  EXPECT_EQ(content(ReadPath::user_owned(user, theirs)), "text");
  // Opening without following links fails with ELOOP, which is error 40 on Linux. The unchecked
  // path above gets through, as it is resolved to its target first.
  EXPECT_EQ(content(ReadPath::root_owned(link)),
            "Failed to open file '/files/link': Too many levels of symbolic links (os error 40)");
  EXPECT_EQ(content(ReadPath::root_owned(theirs)),
            "File '/files/theirs' was not owned by root. Actual owner: 501");
  // The test runs as root, so the file it wrote has owner 0 and does not pass as the user's.
  EXPECT_EQ(content(ReadPath::user_owned(user, path)),
            "File '/files/log' did not belong to expected user. Expected: 501. Actual: 0");
  EXPECT_EQ(content(ReadPath::unchecked(folder_ + "none")),
            "Failed to open file '/files/none': No such file or directory (os error 2)");
  EXPECT_EQ(ReadPath::user_log(user, "ipc.log").path, "/home/user/Library/Logs/Quorvane/ipc.log");
}

TEST_F(Files, ThatAreTrapsDoNoHarm) {
  // The pipe has no writer, so an ordinary blocking open for reading would hang here instead of
  // failing.
  std::string pipe = folder_ + "pipe";
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0666), 0);
  EXPECT_THAT(content(ReadPath::unchecked(pipe)), EndsWith("it is no regular file"));

  std::string huge = write("huge", "");
  // On common file systems this makes a sparse file that takes hardly any disk space. The 7 bytes
  // of "the end" bring the size to 100000000007; with a limit of 7, the first 100000000000 are
  // skipped.
  std::filesystem::resize_file(huge, 100'000'000'000);
  std::ofstream(huge, std::ios::app) << "the end";
  EXPECT_EQ(content(ReadPath::unchecked(huge), FileKind::Plain, 7),
            "[The first 100000000000 bytes of this file are left out.]\nthe end");
}

TEST_F(Files, ThatFailWhileTheyAreReadCostNoOthers) {
  // /proc/self/mem can be opened, and then has nothing at its beginning.
  Directory both{{"bad", FileToRead{ReadPath::unchecked("/proc/self/mem")}}, {"good", "text"}};
  // The failed file keeps its entry, here empty, and the reason gets one beside it. That "good"
  // follows shows that the archive goes on.
  EXPECT_THAT(
      archived(both),
      ElementsAre(Pair("item/", ""), Pair("item/bad", ""),
                  Pair("item/bad.error.txt",
                       "Failed to read file '/proc/self/mem': Input/output error (os error 5)"),
                  Pair("item/good", "text")));
}

TEST_F(Files, HaveFormsForPeople) {
  std::string policy =
      "<dict><key>organization</key><string>acme</string>"
      "<key>auth_client_secret</key><string>hidden-secret</string></dict>";
  std::string path = write("mdm.plist", policy);
  // The policy was written without any tabs, so one in the result proves that the list was parsed
  // and printed anew.
  EXPECT_THAT(content(ReadPath::unchecked(path)), HasSubstr("\t<key>organization</key>"));
  // The file is the same; only the kind decides that credentials are taken out.
  std::string source = content(ReadPath::unchecked(path), FileKind::LocalPolicySource);
  EXPECT_THAT(source, HasSubstr("acme"));
  EXPECT_THAT(source, Not(HasSubstr("hidden-secret")));
  std::string settings = content(ReadPath::unchecked(path), FileKind::LocalPolicy);
  EXPECT_THAT(settings, HasSubstr("        organization: "));
  EXPECT_THAT(settings, Not(HasSubstr("hidden-secret")));
}

TEST_F(Files, OfAFolderAreServedBeforeThoseFurtherDown) {
  for (auto name : {"c", "b", "a", "y/1", "y/2", "y/3", "y/4", "z/1", "y/deep/1"})
    write(name, name);
  write("large", std::string(11, ' '));
  std::filesystem::create_symlink("a", folder_ + "0");

  // Files may have 10 bytes, 5 are kept, and folders are entered one level down. "large" has 11
  // bytes and "0" is a link, so both are left out. a, b and c leave a budget of 2, which y/1 and
  // y/2 use up; z then gets no entry at all.
  auto all = read(ReadPath::unchecked(folder_), {10, 5, 1});
  EXPECT_THAT(
      archived(all),
      ElementsAre(Pair("item/", ""), Pair("item/a", "a"), Pair("item/b", "b"), Pair("item/c", "c"),
                  Pair("item/y/", ""), Pair("item/y/1", "y/1"), Pair("item/y/2", "y/2")));
  // A folder that does not exist gives an empty directory, not an error.
  all = read(ReadPath::unchecked(folder_ + "none"), {10, 5, 1});
  EXPECT_THAT(archived(all), ElementsAre(Pair("item/", "")));
}

ASYNC_TEST_ON_THREADS(Commands, LeaveTheirOutcomeAsText) {
  platform::TemporaryRoot root;
  // For this format date prints a single percent sign, so the output does not depend on the time
  // of day. The time taken does vary, hence only the start is compared.
  EXPECT_THAT(
      (co_await run({"/bin/date", {"+%%"}})).to_text(),
      StartsWith("\n====\n==== Command { std: \"/usr/bin/date\" \"+%%\", kill_on_drop: false "
                 "}\n====\n\nstdout\n------\n%\n\n\nstderr\n------\n\n\nexit status\n"
                 "-----------\nExited with status code: 0\n\nexecution time\n-----------\n"));
  EXPECT_THAT((co_await run({"/sbin/none", {}})).to_text(),
              HasSubstr("stderr\n------\nCommand failed with error: No such file or directory (os "
                        "error 2)\n\nexit status\n-----------\nNo exit status was obtained; see "
                        "stderr\n"));
  // Answered by a lookup, whose name stands where a program has its command line.
  EXPECT_THAT((co_await run({"/usr/sbin/scutil", {"--dns"}})).to_text(),
              StartsWith("\n====\n==== the configuration store\n====\n"));
  // Without a label there are no headings, just the reason and a newline.
  EXPECT_EQ((co_await run({"/usr/bin/profiles", {"show"}})).to_text(),
            "This system has no configuration profiles.\n");

  // The script prints 20 MB. Less than 9 MiB of it may be kept, and a line at the end has to say
  // that some is missing.
  std::string flood = platform::resolve("/bin/flood");
  std::filesystem::create_directory(platform::resolve("/bin"));
  std::ofstream(flood) << "#!/bin/sh\nhead -c 20000000 /dev/zero\n";
  std::filesystem::permissions(flood, std::filesystem::perms(0755));
  std::string output = (co_await run({"/bin/flood", {}})).result.output;
  EXPECT_LT(output.size(), 9u << 20);
  EXPECT_THAT(output.substr(output.size() - 50),
              EndsWith("[The rest of the output is left out.]\n"));

  // The byte ff never occurs in UTF-8, so it must come out as U+FFFD, which is ef bf bd.
  child_process::CommandResult result{.output = "\xff",
                                      .elapsed = 30250ms,
                                      .outcome = child_process::CommandResult::Outcome::timed_out};
  EXPECT_THAT(
      format_command_result("label", result),
      testing::AllOf(HasSubstr("\n\xef\xbf\xbd\n"),
                     EndsWith("exit status\n-----------\nTimed out after 30.25s; output "
                              "below is partial\n\nexecution time\n-----------\n30.25s\n\n")));
  // As a wait status, 9 means killed by signal 9, so there is no exit code to show.
  result = {.status = {9}, .outcome = child_process::CommandResult::Outcome::completed};
  EXPECT_THAT(format_command_result("label", result), HasSubstr("Process terminated by signal\n"));
}

}  // namespace
}  // namespace diagnostic_provider
