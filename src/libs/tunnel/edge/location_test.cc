/*
 * Checks the parsing of trace pages and the names derived from them, with results and errors
 * compared as text.
 */
#include "edge/location.h"

#include <gtest/gtest.h>

namespace edge {
namespace {

std::string read(std::string_view page) {
  auto trace = TraceResult::from_page(page);
  return trace ? to_debug(*trace) : trace.error();
}

TEST(TraceResult, IsReadFromLines) {
  EXPECT_EQ(read("fl=88f123\nhost=edge.example\nip=2001:db8::1\ncolo=SJC\nmore=a=b"),
            R"(TraceResult { metal_id: "88f123", colo: "SJC", ip: 2001:db8::1 })");
  // Carriage returns and spaces are trimmed, the heading has no "=" and is skipped, and an empty
  // colo is accepted at this stage.
  EXPECT_EQ(read("\r\n[trace]\r\n fl = 1f \r\ncolo=\r\nip=192.0.2.1\r\n"),
            R"(TraceResult { metal_id: "1f", colo: "", ip: 192.0.2.1 })");
  EXPECT_EQ(read("fl=1f\nip=192.0.2.1\n"), "missing field `colo`");
  // The first missing key in the order fl, colo, ip is the one reported.
  EXPECT_EQ(read("<html></html>"), "missing field `fl`");
  EXPECT_EQ(read("fl=1f\nfl=1f"), "duplicate field `fl`");
  EXPECT_EQ(read("fl=1f\ncolo=SJC\nip=192.0.2.256"), "invalid IP address syntax");
}

TEST(MetalInfo, IsMadeOfWhatCanBeALocation) {
  auto info = MetalInfo::create("sjc", "88f123");
  ASSERT_TRUE(info);
  EXPECT_EQ(info->colo_display_name(), "SJC");
  EXPECT_EQ(info->to_text(), "88f123 : sjc");
  EXPECT_FALSE(MetalInfo::create("sj", "88f123"));
  EXPECT_FALSE(MetalInfo::create("sjc", "88123"));
  EXPECT_EQ(MetalInfo::colo_airport_name("sjc06"), "SJC");
  // Three characters but four bytes. Only ASCII letters are raised, so the accented one stays.
  EXPECT_EQ(MetalInfo::colo_airport_name("sj\u00e9x"), "SJ\u00e9");
  EXPECT_EQ(MetalInfo::colo_airport_name("s"), "S");
}

}  // namespace
}  // namespace edge
