/*
 * Reads JSON into the union and writes it back, so that one comparison of strings covers both
 * directions as well as the errors, then checks texts, debug output and equality.
 */
#include "registration/auth_method.h"

#include <gtest/gtest.h>

#include "record/outcome.h"

namespace registration {
namespace {

using record::rewritten;

TEST(RegistrationAuthMethod, IsTaggedByItsType) {
  for (std::string_view text :
       {R"({"type":"Access"})", R"({"type":"Consumer"})",
        R"({"type":"ServiceToken","id":"i","key":"k"})", R"({"type":"VaylConnectorToken"})"}) {
    EXPECT_EQ(rewritten<RegistrationAuthMethod>(text), text);
  }
  // Order is free on input: the tag may come last. The unknown member x is dropped, and the output
  // has the tag first, then the fields in the order of their description.
  EXPECT_EQ(
      rewritten<RegistrationAuthMethod>(R"({"key":"k","x":1,"id":"i","type":"ServiceToken"})"),
      R"({"type":"ServiceToken","id":"i","key":"k"})");
  EXPECT_EQ(rewritten<RegistrationAuthMethod>(R"({"type":"Access","id":5})"),
            R"({"type":"Access"})");

  // The tag could still follow until the object ends, so its absence is reported at the closing
  // brace, column 10.
  EXPECT_EQ(rewritten<RegistrationAuthMethod>(R"({"id":"i"})"),
            "missing field `type` at line 1 column 10");
  EXPECT_EQ(rewritten<RegistrationAuthMethod>(R"({"type":"access"})"),
            "unknown variant `access`, expected one of `Access`, `Consumer`, `ServiceToken`, "
            "`VaylConnectorToken` at line 1 column 16");
  EXPECT_EQ(rewritten<RegistrationAuthMethod>(R"({"type":"ServiceToken","id":"i"})"),
            "missing field `key` at line 1 column 32");
  // The first id comes before the tag and still counts: the second is refused at the end of its
  // name, column 36.
  EXPECT_EQ(rewritten<RegistrationAuthMethod>(R"({"id":"i","type":"ServiceToken","id":"i"})"),
            "duplicate field `id` at line 1 column 36");
}

TEST(RegistrationAuthMethod, HasTextsForPeopleAndLogs) {
  RegistrationAuthMethod token = ServiceToken{"i", secret::Text("k")};
  EXPECT_EQ(token.to_text(), "Service Token");
  EXPECT_EQ(RegistrationAuthMethod(VaylConnectorToken()).to_text(), "Vayl Connector Token");
  EXPECT_EQ(to_debug(token), R"(ServiceToken { id: "i", key: REDACTED })");
  EXPECT_EQ(to_debug(RegistrationAuthMethod(Consumer())), "Consumer");
  EXPECT_NE(token, (ServiceToken{"i", secret::Text("other")}));
}

}  // namespace
}  // namespace registration
