/*
 * Plays a person who sends feedback through the collector's dialogue, and looks at what arrives at
 * the test bed's help desk. Answers come either from a file, whose end closes the input, or
 * through a terminal, where the dialogue can go on after the description. An accepted archive is
 * uploaded first, and the ticket then refers to it by its token. The later stories check the
 * messages for failures, and that nothing is sent where the environment forbids it or cannot be
 * determined.
 */
#include <fcntl.h>

#include <filesystem>
#include <fstream>

#include "paths/paths.h"
#include "platform/paths.h"
#include "scenarios/collector.h"

namespace scenarios {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

class Feedback : public Collector {
 protected:
  // Runs the dialogue with these answers. The end of the description ends the input.
  bed::Outcome give(const std::string& answers) {
    const std::string file = platform::resolve("/tmp/answers");
    std::filesystem::create_directories(platform::resolve("/tmp"));
    // The temporary stream closes at the end of this statement, so the answers are in the file
    // before it is opened for reading.
    std::ofstream(file) << answers;
    const platform::Descriptor input(::open(file.c_str(), O_RDONLY | O_CLOEXEC));
    // Waits here because the descriptor is closed when the function returns.
    return mac.start(collector({"feedback"}), input.get()).wait();
  }

  // Types them into a terminal, where Ctrl+D ends the description alone.
  bed::Outcome type(const std::string& answers) {
    // The typist gets the answers first and then the command to run, which is the test bed's
    // program with the collector's words after it.
    bed::Words words = {"python3", TYPIST, answers, bed::testbed_program(), "mac"};
    std::ranges::copy(collector({"feedback"}), std::back_inserter(words));
    return mac.run(words);
  }

  // Address, subject and description, a line each. The description is left open: give() ends it
  // with the file, and type() needs a \x04 after it.
  const std::string texts_ = "ada@example.test\nNo network\nIt fails.\n";
};

TEST_F(Feedback, ReachesTheHelpDeskWithTheArchiveThatThePersonAttaches) {
  enrol();
  // Two lines answer the question about the archive, "yep" and then "Y", and the archive must be
  // attached in the end.
  const bed::Outcome outcome = type(texts_ + "\x04yep\nY\n");
  EXPECT_EQ(outcome.status, 0) << outcome.output;
  EXPECT_THAT(outcome.output, HasSubstr("Feedback successfully submitted. Thank you!"));

  const bed::Request upload = bed.wait_for_request("help_desk_upload");
  EXPECT_EQ(upload.query, "filename=vayl-debugging-info.zip");
  const bed::Request ticket = bed.wait_for_request("help_desk_ticket");
  EXPECT_EQ(ticket.status, 201);
  EXPECT_THAT(
      ticket.body,
      AllOf(HasSubstr(R"("subject":"No network","comment":{"body":"It fails.","uploads":[)"),
            HasSubstr(R"({"id":900000000015,"value":")" + registration_id()),
            HasSubstr(R"({"id":900000000017,"value":"true"})")));
  // The ticket names the registration, but must not carry the device's secret token.
  EXPECT_THAT(ticket.body, Not(HasSubstr(bed.devices().at(0).token)));
  // The text uploads":[" is 11 characters long, so this is where the token begins. Its 32
  // characters are also the name under which the help desk keeps the archive.
  const std::size_t token = ticket.body.find("uploads\":[\"") + 11;
  unpack(platform::resolve("/testbed/help-desk/" + ticket.body.substr(token, 32)));
  EXPECT_THAT(entry("vayl-account.txt"), HasSubstr("acme"));
}

TEST_F(Feedback, SendsNoArchiveThatNobodyHasAgreedTo) {
  // One person declines, and the other's input ends before the question can be answered. Both runs
  // are over before the first check.
  for (const bed::Outcome& outcome : {type(texts_ + "\x04no\n"), give(texts_)}) {
    EXPECT_EQ(outcome.status, 0) << outcome.output << outcome.errors;
    EXPECT_THAT(outcome.output, HasSubstr("Thank you!"));
  }
  EXPECT_THAT(bed.requests("help_desk_upload"), IsEmpty());
  for (std::size_t i = 1; i <= 2; ++i) {
    const std::string ticket = bed.wait_for_request("help_desk_ticket", i).body;
    EXPECT_THAT(ticket, AllOf(Not(HasSubstr("uploads")), HasSubstr(R"("value":"false"})")));
  }
}

TEST_F(Feedback, SaysWhyItHasFailed) {
  // An empty first line ends the dialogue at the address, before anything is sent.
  EXPECT_EQ(give("\n").errors, "No email provided.\n");
  EXPECT_THAT(bed.requests("help_desk_ticket"), IsEmpty());

  bed({"script", "help_desk_upload", "503"});
  // The bare newline after the description accepts the archive, for the upload is attempted and
  // meets the 503.
  const bed::Outcome upload = type(texts_ + "\x04\n");
  EXPECT_EQ(upload.status, 1);
  EXPECT_THAT(upload.output, HasSubstr("Upload request to Zendesk failed with status: "
                                       "503 Service Unavailable"));
  // A failed upload also holds back the ticket. This has to be checked before the next run, which
  // does reach the ticket.
  EXPECT_THAT(bed.requests("help_desk_ticket"), IsEmpty());

  bed({"script", "help_desk_ticket", "422"});
  const bed::Outcome ticket = give(texts_);
  EXPECT_EQ(ticket.status, 1);
  EXPECT_EQ(ticket.errors,
            "Submitting ticket to Zendesk failed with status: 422 Unprocessable Entity\n");

  // Without a connection there is no status to report, so the message is a different one.
  bed({"block", "tcp", "443"});
  EXPECT_THAT(give(texts_).errors, HasSubstr("Failed to send Zendesk ticket request: "));
}

TEST_F(Feedback, NeverLeavesAnEnvironmentThatForbidsIt) {
  const std::string refusal = "Cannot submit feedback in FedRAMP High mode";
  mac.write_managed_policy(
      "<key>organization</key><string>acme</string>"
      "<key>environment</key><string>fedramp_high</string>");
  // No daemon runs and the person cannot read the policy. The collector refuses because it cannot
  // tell, and names the policy as the reason.
  EXPECT_THAT(give(texts_).output,
              HasSubstr("the managed policy, which says whether that is allowed"));
  const std::string policy = paths::mdm_path_override();
  std::filesystem::permissions(policy, std::filesystem::perms(0644));
  EXPECT_THAT(give(texts_).output, HasSubstr(refusal)) << "without the daemon";
  // Closes the file to the person again, so that the next refusal has to rest on what the daemon
  // says.
  std::filesystem::permissions(policy, std::filesystem::perms(0600));
  start();
  bed::wait_until("the policy", [&] { return mac.cli({"settings"}).contains("FedRAMP"); });
  EXPECT_THAT(give(texts_).output, HasSubstr(refusal));
  EXPECT_THAT(bed.requests("help_desk_ticket"), IsEmpty());
}

// The registration stays, and its environment with it. The settings no longer know of that.
TEST_F(Feedback, NeverLeavesItEitherWhileThePolicyHasATypo) {
  const std::string in_fedramp = "<key>environment</key><string>fedramp_high</string>";
  const std::string policy = paths::mdm_path_override();
  // The short debounce times let a broken policy count soon after it is written.
  enrol_unattended(in_fedramp +
                   "<key>mdm_file_debounce_secs</key><integer>1</integer>"
                   "<key>mdm_file_unavailable_debounce_secs</key><integer>0</integer>");
  // The first is not well-formed, for its ampersand is bare. The second is, but has an array at
  // its root, so the environment inside it does not count.
  for (const std::string& typo :
       {std::string("<string>a&b</string>"), "<array><dict>" + in_fedramp + "</dict></array>"}) {
    std::ofstream(policy) << typo;
    // Once the settings no longer name the local policy, the refusal can only come from the
    // registration.
    bed::wait_until("the typo to count",
                    [&] { return !mac.cli({"settings"}).contains("(local policy)"); });
    EXPECT_THAT(give(texts_).output, HasSubstr("Cannot submit feedback in FedRAMP High mode"));
  }
  // Now the daemon cannot tell of the registration, and the policy can be read but not understood.
  // That must still end in a refusal.
  mac.stop_daemon();
  std::filesystem::permissions(policy, std::filesystem::perms(0644));
  EXPECT_THAT(give(texts_).output,
              HasSubstr("the managed policy, which says whether that is allowed"));
  EXPECT_THAT(bed.requests("help_desk_ticket"), IsEmpty());
}

}  // namespace
}  // namespace scenarios
