/*
 * Checks the JSON form of accounts and devices and the questions an account answers. Most tests
 * use rewritten(), which reads a text as the type and writes it again, or gives the error text if
 * it cannot be read, so one comparison covers both directions.
 */
#include "registration/account.h"

#include <gtest/gtest.h>

#include "record/describe.h"
#include "record/outcome.h"

namespace registration {
namespace {

using record::rewritten;

TEST(VaylAccount, IsTaggedByItsType) {
  std::string_view text = R"({"account_type":"team","id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",)"
                          R"("managed":"managed","organization":"Acme"})";
  EXPECT_EQ(rewritten<VaylAccount>(text), text);
  // The same account in another guise: keys in another order with the tag last, an id in capitals
  // without hyphens, "api" as an object with null, and a role that a team does not have. All of it
  // is brought to the form above.
  EXPECT_EQ(
      rewritten<VaylAccount>(R"({"managed":{"api":null},"organization":"Acme","role":"child",)"
                             R"("id":"8F14E45FCEEA467FA2F45E3B1C0D9A77","account_type":"team"})"),
      text);
  // A limited account without a role must come back without the key, not with null.
  for (std::string_view consumer : {
           R"({"account_type":"free","id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77"})",
           R"({"account_type":"limited","id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77"})",
           R"({"account_type":"unlimited","id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",)"
           R"("role":"child"})",
       }) {
    EXPECT_EQ(rewritten<VaylAccount>(consumer), consumer);
  }
  // Five spellings are read, but only two are ever written.
  EXPECT_EQ(
      rewritten<std::vector<Managed>>(R"(["mdm","not_api_managed","not_managed","api","managed"])"),
      R"(["not_managed","not_managed","not_managed","managed","managed"])");
}

TEST(VaylAccount, SaysWhatIsWrong) {
  struct Case {
    std::string_view text, error;
  };
  // A missing field is reported at the closing brace, an unknown name at its closing quote: "TEAM"
  // ends at column 22. The last case also lacks its id, but the bad value is met first.
  for (auto [text, error] : {
           Case{R"({"id":"x"})", "missing field `account_type` at line 1 column 10"},
           Case{R"({"account_type":"TEAM"})",
                "unknown variant `TEAM`, expected one of `free`, `limited`, `unlimited`, `team` at "
                "line 1 column 22"},
           Case{R"({"account_type":"team","id":"8f14e45fceea467fa2f45e3b1c0d9a77",)"
                R"("organization":"Acme"})",
                "missing field `managed` at line 1 column 85"},
           Case{R"({"account_type":"team","managed":"no"})",
                "unknown variant `no`, expected one of `mdm`, `not_api_managed`, `not_managed`, "
                "`api`, `managed` at line 1 column 37"},
       }) {
    EXPECT_EQ(rewritten<VaylAccount>(text), error) << text;
  }
}

TEST(VaylAccount, HasAnOrganizationOnlyAsATeam) {
  // A random id will do, as it is only compared with itself.
  identifiers::AccountId id{uuid::Uuid::random()};
  VaylAccount team = VaylAccount::Team{id, Managed::Managed, "Acme"};
  EXPECT_EQ(team.organization(), "Acme");
  EXPECT_EQ(team.id(), id);
  EXPECT_TRUE(team.is_managed());
  // Team and Unlimited are the last two alternatives, so these lines would notice if the variant
  // and the enumeration fell out of step there.
  EXPECT_EQ(to_debug(team.account_type()), "Team");
  EXPECT_EQ(to_debug(VaylAccount(VaylAccount::Unlimited{.id = id}).account_type()), "Unlimited");
  EXPECT_EQ(VaylAccount(VaylAccount::Free{id}).organization(), std::nullopt);
  // The ids are equal, so it is the kind and its fields that tell the two apart.
  EXPECT_NE(VaylAccount(VaylAccount::Free{id}), team);
}

TEST(VaylDevice, LeavesOutWhatItDoesNotHave) {
  // A null name counts as absent and is dropped, and the keys come back in the described order.
  EXPECT_EQ(rewritten<VaylDevice>(R"({"active":true,"name":null,"type":"mac","id":"1"})"),
            R"({"id":"1","type":"mac","active":true})");
  std::string_view text = R"({"id":"1","type":"mac","name":"n","model":"m","active":false})";
  EXPECT_EQ(rewritten<VaylDevice>(text), text);
  // `active` has a default in the struct but must still be in the text.
  EXPECT_EQ(rewritten<VaylDevice>(R"({"id":"1","type":"mac"})"),
            "missing field `active` at line 1 column 23");
}

}  // namespace
}  // namespace registration
