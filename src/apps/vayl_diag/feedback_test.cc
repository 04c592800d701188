// The person's answers come through a pipe.

#include "vayl_diag/feedback.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "async/testing.h"

namespace vayl_diag {
namespace {

// The answers are written before anything reads them, so they have to fit into the pipe's buffer.
// The writing end closes when the constructor returns, so a reader finds the end of the input
// right behind the last answer.
struct Person {
  explicit Person(std::string_view answers) {
    int ends[2];
    EXPECT_EQ(::pipe(ends), 0);
    const platform::Descriptor writer(ends[1]);
    EXPECT_EQ(::write(writer.get(), answers.data(), answers.size()),
              static_cast<ssize_t>(answers.size()));
    dialogue.emplace(
        terminal::Console{
            .output = [this](std::string_view text) { return said += text, true; },
            .error = [this](std::string_view text) { return complaint += text, true; }},
        async::PipeReader(async::Descriptor(platform::Descriptor(ends[0]))));
  }

  // The console's functions write here through the captured "this", so a Person must stay where it
  // was built.
  std::string said;
  std::string complaint;
  std::optional<Dialogue> dialogue;
};

// Blank texts count as empty: "  " is no email, and a description of an empty line and a single
// space is none either.
ASYNC_TEST(Report, NeedsThreeTextsAndSaysWhichIsMissing) {
  for (const auto& [answers, complaint] : std::vector<std::pair<std::string, std::string>>{
           {"", "No email provided.\n"},
           {"  \n", "No email provided.\n"},
           {"ada@example.test\n\n", "No subject line provided.\n"},
           {"ada@example.test\nHelp\n\n \n", "No description provided.\n"}}) {
    Person person(answers);
    EXPECT_EQ(co_await ask_for_report(&*person.dialogue, "https://help.example"), std::nullopt);
    EXPECT_EQ(person.complaint, complaint);
  }
}

// The description runs to the end of the input and keeps its inner empty line. The question is
// still printed, but nobody answers it, so the suggested "Y" must not count as consent.
ASYNC_TEST(Report, AttachesNothingWhenTheInputEndsBeforeTheQuestion) {
  Person person(" ada@example.test \nHelp\nIt fails.\n\nAlways.\n");
  const auto report = co_await ask_for_report(&*person.dialogue, "https://help.example");
  EXPECT_EQ((*report)->email, "ada@example.test");
  EXPECT_EQ((*report)->subject, "Help");
  EXPECT_EQ((*report)->description, "It fails.\n\nAlways.");
  EXPECT_FALSE((*report)->attaches_archive);
  EXPECT_THAT(person.said, testing::EndsWith("Attach logs and debugging information? [Y/n]: "));
}

// Unlike the texts of a report, a comment keeps its outer spaces and line ends. Empty input is a
// complaint but no error, while the byte 0xff, which no UTF-8 text contains, is an error.
ASYNC_TEST(Comment, IsKeptAsItWasTyped) {
  Person person("two\nlines \n");
  EXPECT_EQ(co_await ask_for_comment(&*person.dialogue), "two\nlines \n");
  Person silent("");
  EXPECT_EQ(co_await ask_for_comment(&*silent.dialogue), "");
  EXPECT_EQ(silent.complaint, "No comment provided.\n");
  Person garbled("\xff");
  EXPECT_THAT((co_await ask_for_comment(&*garbled.dialogue)).error().to_text(),
              testing::StartsWith("Failed to read a valid string."));
}

}  // namespace
}  // namespace vayl_diag
