/*
 * Tests that frames survive encoding and decoding, and that damaged or excessive ones are refused.
 * Most cases go through body_of, which splits off the length as a receiver would.
 */
#include "xpc/frame.h"

#include <gtest/gtest.h>

namespace xpc {
namespace {

Data body_of(const Frame& frame) {
  Data bytes = encode(frame);
  EXPECT_EQ(body_size(std::span(bytes).first<frame_length_size>()),
            bytes.size() - frame_length_size);
  return {bytes.begin() + frame_length_size, bytes.end()};
}

Frame with_every_type() {
  Frame frame{.kind = Frame::Kind::request, .id = 7, .content = {}};
  frame.content.set("yes", true);
  frame.content.set("signed", std::int64_t{-1});
  frame.content.set("unsigned", std::uint64_t{1});
  frame.content.set("data", Data{0, 255});
  frame.content.set("text", std::string("utun3"));
  // The argument is a copy made before the call, so "inner" holds the five entries set above and
  // not itself. With it, all six alternatives of Value occur.
  frame.content.set("inner", frame.content);
  return frame;
}

TEST(Frame, KeepsValuesAndTheirTypes) {
  auto read = decode_body(body_of(with_every_type()));
  ASSERT_EQ(read, with_every_type());
  EXPECT_EQ(*read->content.get<std::int64_t>("signed"), -1);
  EXPECT_EQ(read->content.get<std::int64_t>("unsigned"), nullptr);
  EXPECT_EQ(read->content.get<bool>("missing"), nullptr);
}

TEST(Frame, RefusesWhatIsCutShortOrGoesOn) {
  Data body = body_of(with_every_type());
  // Every proper prefix must fail, wherever the cut falls: in a number, a key or a nested
  // dictionary.
  for (std::size_t size = 0; size < body.size(); ++size)
    EXPECT_FALSE(decode_body(std::span(body).first(size))) << size;
  body.push_back(0);
  EXPECT_FALSE(decode_body(body));
}

TEST(Frame, RefusesWhatWouldExhaustTheReader) {
  EXPECT_FALSE(body_size(std::array<std::uint8_t, 4>{255, 255, 255, 255}));
  Frame deep;
  // Each pass wraps the content once more, so the innermost dictionary has depth 20, while
  // decoding stops above 8. Encoding sets no such limit.
  for (int level = 0; level < 20; ++level) deep.content.set("inner", deep.content);
  EXPECT_FALSE(decode_body(body_of(deep)));
}

}  // namespace
}  // namespace xpc
