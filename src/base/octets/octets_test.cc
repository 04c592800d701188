/*
 * Checks the cursors by writing numbers, comparing the bytes as hex digits and reading them back
 * from the same buffer. Where a call must fail, the offset is checked too in several places, since
 * a caller may go on from there. The last cases ask small buffers for views on both sides of the
 * limit.
 */
#include "octets/octets.h"

#include <gtest/gtest.h>

#include "text/hex.h"

namespace octets {
namespace {

std::vector<std::uint8_t> hex(std::string_view digits) { return text::from_hex(digits).value(); }

TEST(Octets, VarintsHaveTheirShortestForm) {
  // The first four are those of RFC 9000 appendix A.1.
  const std::pair<std::uint64_t, std::string_view> forms[] = {
      {151'288'809'941'952'652, "c2197c5eff14e88c"},
      {494'878'333, "9d7f3e7d"},
      {15'293, "7bbd"},
      {37, "25"},
      {63, "3f"},
      {64, "4040"},
      {16'383, "7fff"},
      {16'384, "80004000"},
      {(1 << 30) - 1, "bfffffff"},
      {1 << 30, "c000000040000000"},
      {max_varint, "ffffffffffffffff"}};
  for (auto [value, form] : forms) {
    std::vector<std::uint8_t> bytes(form.size() / 2);
    // One byte less than the form needs, so put_varint has to fail before it moves. For 37 this is
    // an empty buffer.
    ByteWriter cramped(std::span(bytes).first(bytes.size() - 1));
    EXPECT_FALSE(cramped.put_varint(value));
    EXPECT_EQ(cramped.off(), 0u);
    EXPECT_EQ(text::to_hex(ByteWriter(bytes).put_varint(value).value()), form);

    // The buffer holds the whole form by now, and this view leaves out the last byte. For 15293
    // the first byte, 0x7b, announces two bytes and only one is there.
    ByteReader cut(std::span(bytes).first(bytes.size() - 1));
    EXPECT_FALSE(cut.get_varint());
    EXPECT_EQ(cut.off(), 0u);
    ByteReader reader(bytes);
    EXPECT_EQ(reader.get_varint(), value);
    EXPECT_EQ(reader.cap(), 0u);
  }
}

TEST(Octets, VarintsMayBeLongerThanNeeded) {
  std::array<std::uint8_t, 8> bytes{};
  // 37 | 0x4000 is 0x4025. The top bits 01 announce two bytes, and the mask 0x3fff removes them
  // when reading.
  EXPECT_EQ(text::to_hex(ByteWriter(bytes).put_varint_with_len(37, 2).value()), "4025");
  EXPECT_EQ(ByteReader(bytes).get_varint(), 37u);
  // Three bytes fit into the buffer, so the call passes the length check and throws because no
  // varint has the size 3.
  EXPECT_THROW(std::ignore = ByteWriter(bytes).put_varint_with_len(37, 3), std::logic_error);
  EXPECT_THROW(std::ignore = ByteWriter(bytes).put_varint(max_varint + 1), std::logic_error);
}

TEST(Octets, IntegersAreBigEndian) {
  std::array<std::uint8_t, 18> bytes{};
  ByteWriter writer(bytes);
  // put_u24 drops the top byte 0xff. The sizes 1 + 2 + 3 + 4 + 8 fill the 18 bytes exactly: one
  // more byte fails below, while an empty put_bytes still succeeds.
  ASSERT_TRUE(writer.put_u8(1) && writer.put_u16(0x0203) && writer.put_u24(0xff'aabbcc) &&
              writer.put_u32(0x04050607) && writer.put_u64(0x08090a0b0c0d0e0f));
  EXPECT_EQ(text::to_hex(writer.consumed()), "010203aabbcc0405060708090a0b0c0d0e0f");
  EXPECT_FALSE(writer.put_u8(0));
  EXPECT_TRUE(writer.put_bytes({}));

  ByteReader reader(bytes);
  EXPECT_EQ(reader.get_u8(), 1);
  EXPECT_EQ(reader.get_u16(), 0x0203);
  EXPECT_EQ(reader.get_u24(), 0xaabbccu);
  EXPECT_EQ(reader.get_u32(), 0x04050607u);
  EXPECT_EQ(reader.get_u64(), 0x08090a0b0c0d0e0fu);
  EXPECT_FALSE(reader.peek_u8());
}

TEST(Octets, ALengthThatLiesStaysConsumed) {
  auto bytes = hex("02616203aabb");
  ByteReader reader(bytes);
  EXPECT_EQ(reader.get_bytes_with_varint_length()->to_vec(), hex("6162"));
  // The cursor stands at 3. The length 03 is read, only two bytes follow, and the offset stays at
  // 4.
  EXPECT_FALSE(reader.get_bytes_with_u8_length());
  EXPECT_EQ(reader.off(), 4u);
}

TEST(Octets, ViewsCountFromTheBufferNotFromTheCursor) {
  auto bytes = hex("0001020304");
  ByteWriter writer(bytes);
  ASSERT_TRUE(writer.skip(2));
  EXPECT_EQ(text::to_hex(writer.slice_last(3).value()), "020304");
  // The buffer has five bytes, but only three lie ahead of the cursor.
  EXPECT_FALSE(writer.slice_last(4));
  EXPECT_EQ(writer.peek_bytes_mut(1)->to_vec(), hex("02"));
  EXPECT_EQ(writer.split_at(1)->second.to_vec(), hex("01020304"));
  EXPECT_EQ(writer.split_at(5)->second.cap(), 0u);
  EXPECT_FALSE(writer.split_at(6));
}

}  // namespace
}  // namespace octets
