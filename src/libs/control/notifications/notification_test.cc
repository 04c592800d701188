/*
 * Checks how a Notification is read from JSON and written back, and how a NotificationResponse is
 * written. Both reading tests run a table of texts through one helper, which gives either the JSON
 * written anew or the error's text, so a plain string comparison serves both outcomes. Accepted
 * texts are compared in full, refused ones by a telling part of the error.
 */
#include "notifications/notification.h"

#include <gmock/gmock.h>

namespace notifications {
namespace {

using testing::HasSubstr;

std::string read(std::string_view text) {
  auto notification = record::from_json<Notification>(text);
  return notification ? record::to_json(*notification) : notification.error().to_text();
}

// The tags `type`, `action` and `name` may come after the fields whose meaning they decide: in the
// second case `data` stands before `type`. Unknown fields such as `x` and `y` are skipped, and a
// bare `authenticate` is written with its defaults. The offset +02:00 is kept, not turned into
// UTC.
TEST(Notification, IsReadInAnyOrder) {
  const std::string update =
      R"({"id":"a","type":"notification","data":{"action":"update-config"}})";
  const std::string authenticate =
      R"({"id":"b","type":"action","data":{"name":"authenticate","team":null,"rule":null,)"
      R"("allow_silent_reauth":true}})";
  const std::pair<const char*, std::string> cases[] = {
      {R"( {"id":"a","type":"notification","x":1,"data":{"action":"update-config","y":2}} )",
       update},
      {R"({"data":{"name":"authenticate"},"id":"b","type":"action"})", authenticate},
      {R"({"data":{"team":null,"name":"authenticate"},"type":"action","id":"b"})", authenticate},
      {R"({"id":"c","type":"action","data":{"disconnect":true,"name":"emergency-disconnect",)"
       R"("timestamp":"2026-01-02T03:04:05+02:00"}})",
       R"({"id":"c","type":"action","data":{"name":"emergency-disconnect","disconnect":true,)"
       R"("timestamp":"2026-01-02T03:04:05+02:00"}})"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(read(text), expected);
}

// One bad part refuses the whole text. No conversion is tried: the number 7 is not taken as an id,
// nor the string "true" as a boolean.
TEST(Notification, IsRefusedAsAWhole) {
  const std::pair<const char*, const char*> cases[] = {
      {"ping", "expected"},
      {R"(["a"])", "invalid type"},
      {R"({"id":7,"type":"notification","data":{"action":"update-config"}})", "expected a string"},
      {R"({"type":"notification","data":{"action":"update-config"}})", "missing field `id`"},
      {R"({"id":"a","id":"b","type":"notification","data":{"action":"update-config"}})",
       "duplicate field `id`"},
      {R"({"id":"a","data":{"action":"update-config"}})", "missing field `type`"},
      {R"({"id":"a","type":"notification"})", "missing field `data`"},
      {R"({"id":"a","type":"news","data":{}})", "`notification` or `action`"},
      {R"({"id":"a","type":"notification","data":{"action":"x"}})",
       "`update-config` or `client-notification`"},
      {R"({"id":"a","type":"notification","data":{"action":"client-notification",)"
       R"("timestamp":"2026-01-02T03:04:05Z","correlation_id":"","title":"","msg":""}})",
       "missing field `support_url`"},
      {R"({"id":"a","type":"action","data":{"name":"emergency-disconnect","disconnect":"true",)"
       R"("timestamp":"2026-01-02T03:04:05Z"}})",
       "expected a boolean"},
      {R"({"id":"a","type":"action","data":{"name":"exec-command"}})", "missing field `command`"},
  };
  for (const auto& [text, error] : cases) EXPECT_THAT(read(text), HasSubstr(error)) << text;
}

// `action` is not set here, so its default must be written. The quote and the backslash must be
// escaped for the JSON to give back the same id.
TEST(Notification, IsAcknowledgedByItsId) {
  EXPECT_EQ(record::to_json(NotificationResponse{.params = {"abc", "d\"e\\f"}}),
            R"({"action":"checkpoint","params":["abc","d\"e\\f"]})");
}

}  // namespace
}  // namespace notifications
