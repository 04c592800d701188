/*
 * Checks the JSON of the statistics in both directions: what a request looks like, what an answer
 * keeps of members that it doesn't know, and which answers are refused.
 */
#include "exolane_vayl_client/stats.h"

#include <gtest/gtest.h>

namespace exolane_vayl_client {
namespace {

using namespace std::literals;

// An answer with these members, and the required ones that follow `rtt_us`.
auto read(const std::string& members) {
  // `members` must not be empty and has to contain `rtt_us`, unless its absence is what is tested,
  // since the rest begins with a comma.
  return StatsResponse::from_body(
      "{" + members +
      R"(,"min_rtt_us":2,"rtt_var_us":3,"packets_sent":4,"packets_recvd":5,"packets_lost":6,)"
      R"("packets_retrans":7,"bytes_sent":8,"bytes_recvd":9,"bytes_lost":10,"bytes_retrans":11})");
}

TEST(StatsRequest, HasEveryMember) {
  // The common fields stand beside the others within `stats`, and an optional without a value is
  // written as null instead of being left out.
  EXPECT_EQ(record::to_json(StatsRequest{.stats = {.common = {.rtt_us = -1}, .cwnd = 5}}),
            R"({"schema_version":"0","stats":{"rtt_us":-1,"min_rtt_us":0,"rtt_var_us":0,)"
            R"("packets_sent":0,"packets_recvd":0,"packets_lost":0,"packets_retrans":0,)"
            R"("bytes_sent":0,"bytes_recvd":0,"bytes_lost":0,"bytes_retrans":0,"pmtu":null,)"
            R"("max_rtt_us":null,"cwnd":5,"delivery_rate":null,"path_migration_count":null,)"
            R"("packets_lost_spurious":null}})");
}

TEST(StatsResponse, KeepsWhatItDoesNotKnow) {
  // Of the unknown member `a`, which comes twice, the last value stays. `stats` is unknown too,
  // because an answer has the statistics at its top level.
  auto response =
      read(R"("a":1,"interval":[30,0],"rtt_us":-1,"cwnd":null,"pmtu":1350,"a":[2],"stats":0)")
          .value();
  EXPECT_EQ(response.interval, 30s);
  EXPECT_EQ(response.stats,
            (StatsFields{{-1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}, 1350, {}, {}, {}, {}, {}}));
  EXPECT_EQ(json::Value(response.extra_fields).to_json(), R"({"a":[2],"stats":0})");
  // Nanoseconds beyond a second are carried over: 1 s + 1.5 s = 2.5 s.
  EXPECT_EQ(read(R"("interval":{"secs":1,"nanos":1500000000},"rtt_us":1)").value().interval,
            2500ms);
}

TEST(StatsResponse, IsRefusedAsAWhole) {
  // Every entry has one fault, such as a missing interval, a known member given twice or a number
  // out of range. In the sixth, the carry from the nanoseconds overflows the 64-bit seconds;
  // 9223372036854775808 is one more than a signed 64-bit number holds.
  for (const char* members : {
           R"("rtt_us":1)",
           R"("interval":[1,0])",
           R"("interval":30,"rtt_us":1)",
           R"("interval":{"secs":1},"rtt_us":1)",
           R"("interval":{"secs":1,"nanos":0,"more":0},"rtt_us":1)",
           R"("interval":[18446744073709551615,1000000000],"rtt_us":1)",
           R"("interval":[1,0],"interval":[1,0],"rtt_us":1)",
           R"("interval":[1,0],"rtt_us":1,"rtt_us":1)",
           R"("interval":[1,0],"rtt_us":1.5)",
           R"("interval":[1,0],"rtt_us":9223372036854775808)",
           R"("interval":[1,0],"rtt_us":1,"cwnd":-1)",
       }) {
    EXPECT_FALSE(read(members)) << members;
  }
  // The array has all the values in their order, yet only an object will do.
  for (const char* body : {"", "null", "[[1,0],1,2,3,4,5,6,7,8,9,10,11]"})
    EXPECT_FALSE(StatsResponse::from_body(body));
}

}  // namespace
}  // namespace exolane_vayl_client
