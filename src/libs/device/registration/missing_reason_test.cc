/*
 * Checks that an invalidation carries its reason through JSON, debug output and the text for
 * people, and that a reason without content is stored as a plain string.
 */
#include "registration/missing_reason.h"

#include <gtest/gtest.h>

#include "record/outcome.h"

namespace registration {
namespace {

TEST(RegistrationMissingReason, NamesWhatInvalidatedTheRegistration) {
  RegistrationMissingReason revoked = Invalidated{RegistrationInvalidatedReason::Revoked};
  EXPECT_EQ(record::to_json(revoked), R"({"Invalidated":"Revoked"})");
  EXPECT_EQ(record::from_json<RegistrationMissingReason>(R"({"Invalidated":"Revoked"})"), revoked);
  EXPECT_EQ(to_debug(revoked), "Invalidated(Revoked)");
  EXPECT_EQ(revoked.to_text(), "Revoked");
  // Here the stored name and the text differ by more than spaces, which shows that to_text takes
  // the text.
  EXPECT_EQ(
      RegistrationMissingReason(Invalidated{RegistrationInvalidatedReason::PersistenceMismatch})
          .to_text(),
      "Registration Persistence Mismatch");

  EXPECT_EQ(record::rewritten<RegistrationMissingReason>(R"("DaemonStartup")"),
            R"("DaemonStartup")");
  EXPECT_EQ(RegistrationMissingReason(DaemonStartup()).to_text(), "Daemon Startup");
}

}  // namespace
}  // namespace registration
