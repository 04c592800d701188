/*
 * Checks that an interface kind read from JSON is written back as the same JSON, and that its text
 * for people differs: a WiFi kind with ssid Office reads "WiFi: Office".
 */
#include "machine/network_interface.h"

#include <gtest/gtest.h>

#include "record/outcome.h"

TEST(IfaceKind, HasOneFormForEveryReader) {
  using machine::IfaceKind;
  struct Case {
    std::string_view json, text;
  };
  for (auto [json, text] : {Case{R"("Other")", "Other"}, Case{R"("Tunnel")", "Tunnel"},
                            Case{R"({"WiFi":{"ssid":"Office"}})", "WiFi: Office"}}) {
    auto kind = record::from_json<IfaceKind>(json);
    ASSERT_TRUE(kind) << kind.error().to_text();
    EXPECT_EQ(record::to_json(*kind), json);
    EXPECT_EQ(kind->to_text(), text);
  }
}
