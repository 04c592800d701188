#include "platform/code_signature.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "platform/test_child.h"

namespace platform {

namespace {

namespace fs = std::filesystem;

constexpr const char* updater =
    R"(anchor apple generic and identifier "vayl-updater" and certificate leaf[subject.OU] = "T3AMQX0Z9K")";

std::error_code error_of(const Result<>& result) {
  return result ? std::error_code() : result.error();
}

}  // namespace

TEST(CodeRequirement, IsReadWholeOrRefused) {
  auto requirement = parse_requirement(updater);
  ASSERT_TRUE(requirement);
  EXPECT_EQ(requirement->identifier, "vayl-updater");
  EXPECT_EQ(requirement->team, "T3AMQX0Z9K");

  for (const char* text : {
           "",
           "anchor apple generic and ",
           "anchor apple generic and anchor apple generic",
           "anchor apple generic or identifier \"a\"",
           "not identifier \"a\"",
           "identifier \"\"",
           "identifier \"a",
           "identifier \"a\" and identifier \"b\"",
           "identifier \"a\" and certificate leaf[subject.CN] = \"b\"",
       }) {
    EXPECT_EQ(parse_requirement(text).error(), CodeError::unknown_requirement) << text;
  }
}

class CodeSignatureTest : public testing::Test {
 protected:
  CodeSignatureTest() {
    fs::copy_file("/bin/sleep", program_);
    EXPECT_TRUE(sign_file(program_, "vayl-updater", "T3AMQX0Z9K"));
  }

  TemporaryRoot root_;
  std::string program_ = resolve("/program");
  CodeRequirement requirement_ = *parse_requirement(updater);
};

TEST_F(CodeSignatureTest, NamesWhoSignedTheProgram) {
  TestChild child({.program = program_, .arguments = {"60"}, .suspended = true});
  auto check = [&](const CodeRequirement& requirement) {
    return error_of(check_process(child.id, requirement));
  };
  EXPECT_EQ(check(requirement_), std::error_code());
  EXPECT_EQ(check({}), std::error_code());
  EXPECT_EQ(check({.identifier = "QuorvaneVayl"}), CodeError::requirement_not_met);
  EXPECT_EQ(check({.team = "another"}), CodeError::requirement_not_met);

  EXPECT_EQ(error_of(check_file("/bin/true", {})), CodeError::not_signed);
  int id = child.id;
  kill(id, SIGKILL);
  child.wait();
  EXPECT_EQ(error_of(check_process(id, requirement_)), std::errc::no_such_process);
}

TEST_F(CodeSignatureTest, TamperedProgramIsRefusedWhateverLiesAtItsPath) {
  std::string genuine = resolve("/genuine");
  fs::copy_file(program_, genuine);
  std::ofstream(program_, std::ios::app) << '\0';
  EXPECT_EQ(error_of(check_file(program_, requirement_)), CodeError::not_signed);

  TestChild tampered({.program = program_, .arguments = {"60"}, .suspended = true});
  fs::rename(genuine, program_);
  EXPECT_EQ(error_of(check_file(program_, requirement_)), std::error_code());
  EXPECT_EQ(error_of(check_process(tampered.id, requirement_)), CodeError::not_signed);
}

}  // namespace platform
