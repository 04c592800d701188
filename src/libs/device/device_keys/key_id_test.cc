/*
 * Pins down the stored JSON of key ids, their debug text and the inputs that are refused. The
 * expected texts are literals, so a change to the stored form fails here even if writing and
 * reading still agree with each other.
 */
#include "device_keys/key_id.h"

#include <gtest/gtest.h>

#include "record/outcome.h"

namespace device_keys {
namespace {

TEST(KeyId, IsStoredWithItsVersionAndKind) {
  KeyId id(Macos{{{1, 0, 255}}});
  std::string_view text = R"({"version":"1","payload":{"kind":"macos","blob":[1,0,255]}})";
  EXPECT_EQ(record::to_json(id), text);
  EXPECT_EQ(record::from_json<KeyId>(text), id);
  // Reading depends neither on the order of members nor on the absence of others: "size" is
  // unknown and ignored.
  EXPECT_EQ(record::from_json<KeyId>(
                R"({"payload":{"blob":[1,0,255],"kind":"macos","size":3},"version":"1"})"),
            id);
  EXPECT_NE(KeyId(Macos{{{1, 0}}}), id);
  // Only the length of the blob may show, none of its bytes.
  EXPECT_EQ(to_debug(id), "V1 { payload: Macos { blob_len: 3 } }");
}

TEST(KeyId, OfOtherSystems) {
  auto payload =
      record::from_json<KeyIdPayload>(R"({"kind":"linux","persistent_handle":17,"name":[0,11]})");
  // 17 is shown as 0x11, and the bytes 0 and 11 as "000B".
  EXPECT_EQ(to_debug(payload.value()), R"(Linux { persistent_handle: 0x11, name: "000B" })");
  KeyId named(Windows{VaylKeyName::generate()});
  EXPECT_EQ(record::from_json<KeyId>(record::to_json(named)), named);
  EXPECT_NE(KeyId(Windows{VaylKeyName::generate()}), named);
  // The suffix has the right length, so the check that refuses it is the one for lower-case
  // digits.
  EXPECT_EQ(VaylKeyName::from_text("vayl-tpm-" + std::string(32, 'A')).error().to_text(),
            "invalid key name: key name random suffix must be lowercase hex");
}

TEST(KeyId, RefusesWhatItCannotUse) {
  // Among these are a version given as a number, a version and a kind that are not known, a blob
  // that is text or holds 256, which does not fit a byte, a key name that is too short, and ids
  // that lack a member.
  for (std::string_view text : {
           R"({"version":1,"payload":{"kind":"macos","blob":[]}})",
           R"({"version":"2","payload":{"kind":"macos","blob":[]}})",
           R"({"version":"1","payload":{"kind":"MACOS","blob":[]}})",
           R"({"version":"1","payload":{"kind":"macos","blob":"AQ=="}})",
           R"({"version":"1","payload":{"kind":"macos","blob":[256]}})",
           R"({"version":"1","payload":{"kind":"macos"}})",
           R"({"version":"1","payload":{"kind":"windows","key_name":"vayl-tpm-0"}})",
           R"({"version":"1"})",
           R"({"payload":{"kind":"macos","blob":[]}})",
       }) {
    EXPECT_FALSE(record::from_json<KeyId>(text)) << text;
  }
}

}  // namespace
}  // namespace device_keys
