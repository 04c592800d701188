/*
 * Checks names as text, the limits on their size, and their comparison. Each table runs one text
 * per row through from_text() and looks at the written form, the error or the result of covers().
 */
#include "dns/name.h"

#include <gtest/gtest.h>

namespace dns {
namespace {

Name name(std::string_view text) { return Name::from_text(text).value(); }

TEST(Name, IsReadAndWritten) {
  for (auto [text, written] : std::initializer_list<std::pair<const char*, const char*>>{
           {".", "."},
           {"Example.COM", "Example.COM"},
           {"_sip._tcp.example.", "_sip._tcp.example."},
           {R"(a\.b.\065\010\\.)", R"(a\.b.A\010\\.)"},
           {"bücher.example.", "xn--bcher-kva.example."}})
    EXPECT_EQ(name(text).to_text(), written);
  // The escaped dot belongs to the first label, "a.b", and only the second dot separates.
  EXPECT_EQ(name(R"(a\.b.c)").label_count(), 2u);
}

TEST(Name, RefusesWhatNoMessageCouldCarry) {
  // Three labels of 64 bytes and one of 62, lengths included, make 254. With the root's byte that
  // is 255, so a single further letter is too much.
  std::string longest = std::string(63, 'a') + "." + std::string(63, 'b') + "." +
                        std::string(63, 'c') + "." + std::string(61, 'd');
  EXPECT_EQ(name(longest).followed_by(name("e")).error(), NameError::name_too_long);
  for (const auto& [text, error] : std::initializer_list<std::pair<std::string, NameError>>{
           {"", NameError::empty_label},
           {"a..b", NameError::empty_label},
           {".a", NameError::empty_label},
           {std::string(64, 'a'), NameError::label_too_long},
           {longest + "d", NameError::name_too_long},
           {"a b", NameError::malformed_label},
           {R"(a\256)", NameError::malformed_label},
           {R"(a\)", NameError::malformed_label},
           {"\xff", NameError::malformed_label}})
    EXPECT_EQ(Name::from_text(text), std::unexpected(error)) << text;
}

TEST(Name, ComparesWholeLabelsInAnyCase) {
  EXPECT_EQ(name("A.corp."), name("a.CORP."));
  EXPECT_EQ(std::hash<Name>()(name("A.corp.")), std::hash<Name>()(name("a.CORP.")));
  EXPECT_NE(name("a.corp."), name("a.corp"));
  for (auto below : {"corp", "corp.", "A.B.Corp."}) EXPECT_TRUE(name("corp").covers(name(below)));
  // The label x\004corp ends in the very bytes that store "corp", 4 and its letters, so comparing
  // only the last bytes of both names would wrongly match.
  for (auto other : {"notcorp", "corp.example", ".", R"(x\004corp)"})
    EXPECT_FALSE(name("corp").covers(name(other))) << other;
  EXPECT_TRUE(Name().covers(name("anything")));
}

}  // namespace
}  // namespace dns
