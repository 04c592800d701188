#include "settings/operation_mode.h"

#include <gtest/gtest.h>

#include "record/describe.h"
#include "record/outcome.h"
#include "settings/service_mode.h"
#include "toml/toml.h"

using record::rewritten;
using settings::OperationMode;

namespace {

TEST(OperationMode, IsWrittenByItsName) {
  for (std::string_view text :
       {R"("DnsOverHttps")", R"("DnsOverTls")", R"("Vayl")", R"("VaylWithDnsOverHttps")",
        R"("VaylWithDnsOverTls")", R"("PostureOnly")", R"("TunnelOnly")", R"({"VaylProxy":40000})",
        R"({"VaylProxy":null})"}) {
    EXPECT_EQ(rewritten<OperationMode>(text), text);
  }
  EXPECT_EQ(rewritten<OperationMode>(R"({"TunnelOnly":null})"), R"("TunnelOnly")");
  EXPECT_EQ(rewritten<OperationMode>(R"("Tunnel")"),
            "unknown variant `Tunnel`, expected one of `DnsOverHttps`, `DnsOverTls`, `Vayl`, "
            "`VaylWithDnsOverHttps`, `VaylWithDnsOverTls`, `VaylProxy`, `PostureOnly`, "
            "`TunnelOnly` at line 1 column 8");
  EXPECT_EQ(rewritten<OperationMode>(R"("VaylProxy")"),
            "invalid type: unit variant, expected newtype variant at line 1 column 11");
}

TEST(OperationMode, ShowsThePortOfTheProxy) {
  EXPECT_EQ(OperationMode(OperationMode::PostureOnly).to_text(), "PostureOnly");
  EXPECT_EQ(OperationMode::vayl_proxy(40000).to_text(), "VaylProxy on port 40000");
  EXPECT_EQ(OperationMode::vayl_proxy({}).to_text(), "VaylProxy on port <undefined>");
  EXPECT_EQ(record::to_debug(OperationMode::vayl_proxy(1)), "VaylProxy(Some(1))");
}

// Another port needs another connection.
TEST(OperationMode, WithAnotherPortIsAnotherModeOfTheSameKind) {
  EXPECT_NE(OperationMode::vayl_proxy(1), OperationMode::vayl_proxy({}));
  EXPECT_EQ(OperationMode::vayl_proxy(1), OperationMode::VaylProxy);
}

struct Layer {
  std::optional<OperationMode> operation_mode;
  RECORD(Layer);
};
DESCRIBE_RECORD(Layer) { record.field("operation_mode", operation_mode); }

TEST(OperationMode, HasATomlForm) {
  auto from_toml = [](std::string_view text) {
    auto layer = record::from_document<Layer>(toml::parse(text));
    return layer ? record::to_json(*layer) : layer.error().message;
  };
  EXPECT_EQ(from_toml("operation_mode = 'Vayl'"), R"({"operation_mode":"Vayl"})");
  EXPECT_EQ(from_toml("operation_mode = { VaylProxy = 40000 }"),
            R"({"operation_mode":{"VaylProxy":40000}})");
  EXPECT_TRUE(
      from_toml("operation_mode = {}").starts_with("wanted exactly 1 element, found 0 elements"));
}

struct Policy {
  std::optional<OperationMode> operation_mode;
  RECORD(Policy);
};
DESCRIBE_RECORD(Policy) {
  record.field("operation_mode", operation_mode).or_from(settings::to_operation_mode);
}

TEST(OperationMode, IsReadFromTheServiceModesOfOlderPolicies) {
  struct Case {
    std::string_view policy, mode;
  };
  for (auto [policy, mode] : {
           Case{R"({"mode":"vayl","port":1})", R"("VaylWithDnsOverHttps")"},
           Case{R"({"mode":"mirrow"})", R"("DnsOverHttps")"},
           Case{R"({"mode":"proxy","port":8080})", R"({"VaylProxy":8080})"},
           Case{R"({"mode":"proxy"})", R"({"VaylProxy":null})"},
           Case{R"({"mode":"posture_only"})", R"("PostureOnly")"},
           Case{R"(["vayl_tunnel_only",null])", R"("TunnelOnly")"},
           Case{R"({"port":8080})", "null"},
       }) {
    EXPECT_EQ(rewritten<Policy>(R"({"operation_mode":)" + std::string(policy) + "}"),
              R"({"operation_mode":)" + std::string(mode) + "}");
  }
}

}  // namespace
