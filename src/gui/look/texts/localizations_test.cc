/*
 * Follows messages from the call to the finished string: wording, numbers, moments, plural forms,
 * the fallback to English and the conversion to a toolkit's string. Other languages are made up by
 * translated(), which lays a few translations over the real list of English messages, so the tests
 * do not depend on the app's own translations. Several tests set TZ for the whole process, and it
 * stays set after them.
 */
#include "texts/localizations.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "texts/language.h"

namespace texts {
namespace {

using namespace std::chrono;
using namespace std::string_view_literals;

// Late enough in the day that Tokyo, nine hours ahead of UTC, already has the next date.
constexpr timing::WallTime afternoon = sys_days{2026y / 3 / 5} + 15h + 7min;

// The name must be one of the app's languages, since the result of the search is used unchecked.
const Language& language(std::string_view name) {
  return *std::ranges::find(languages(), name, &Language::name);
}

// A language into which some messages are translated, each given by its English text.
QuorvaneLocalizations translated(std::string_view name,
                                 const std::map<std::string_view, std::string_view>& translations) {
  struct Translation {
    std::vector<std::string_view> texts;
    Language language;
  };
  // A deque leaves its elements in place when it grows, so the pointers held by objects returned
  // earlier stay valid. A vector would move them.
  static std::deque<Translation> all;  // as long-lived as those of the app
  const auto english = languages().front().texts;
  auto& [texts, translation] = all.emplace_back();
  // Messages that are not given stay empty, which language_of() takes as not translated.
  texts.resize(english.size());
  // The place of the English text is the number of the message. If there is no such text, the
  // place lies past the end and at() throws, so a test with an outdated wording fails instead of
  // testing nothing.
  for (const auto& [original, text] : translations)
    texts.at(static_cast<std::size_t>(std::ranges::find(english, original) - english.begin())) =
        text;
  // The name is only a view, so callers must pass one that lasts, such as a literal.
  translation = {name, language(name).plural_form, texts};
  return QuorvaneLocalizations(translation);
}

TEST(Localizations, SayTheMessagesInEnglish) {
  const auto& texts = english();
  EXPECT_EQ(texts.homePage_status_connected(), "Connected");
  EXPECT_EQ(texts.continue_(), "Continue");
  EXPECT_EQ(texts.entriesBypassNetwork(1),
            "This 1 entry bypasses Quorvane's network and uses your regular Internet connection.");
  // English uses the plural for 0 as well.
  EXPECT_EQ(texts.minutesCount(0), "0 minutes");
  EXPECT_EQ(texts.accessRequestDuration(1),
            "Each access request lasts for 1 minute. After 1 minute, you will need to request "
            "access again.");
  EXPECT_EQ(texts.cpuAndMemory(8, 15.5), "8 CPUs · 15.5 GB memory");
  EXPECT_EQ(texts.diagnosticsPage_deviceNetwork_dnsTimedOut(1), "1 timed out");
  EXPECT_EQ(texts.diagnosticsPage_deviceNetwork_wifiSignalMinutesAgo(-1061, 2),
            "-1061 dBm · 2 min ago");
  // Whole numbers in messages are not grouped, unlike the "1,234.5 ms" of a decimal number.
  EXPECT_EQ(texts.diagnosticsPage_path_countOfTotal(1000, 1200), "1000/1200");
  // A value that looks like a placeholder must come out unchanged, not be replaced again.
  EXPECT_EQ(texts.disabledOnTrustedNetwork("{networkName}"),
            "Disabled on trusted network: {networkName}");
  EXPECT_EQ(
      texts.termsSentence("<a>", "<b>", "</>"),
      "By continuing with Mirrowan, you agree to our Application's <a>Terms of Service</> and "
      "<b>Privacy Policy</>.");
}

TEST(Localizations, WriteNumbersAsTheLanguageDoes) {
  EXPECT_EQ(english().durationMs(1234.5), "1,234.5 ms");
  EXPECT_EQ(english().durationMs(12.0), "12 ms");
  EXPECT_EQ(english().durationMs(0.12345), "0.123 ms");
  // Rounding carries into the whole part, and the decimal is kept though it is 0.
  EXPECT_EQ(english().format_decimal(1, 9.96), "10.0");
  EXPECT_EQ(english().format_decimal(0, 1234.5), "1,235");
  EXPECT_EQ(translated("de", {}).format_decimal(1, 9.96), "10,0");
  // The translation differs from English only in its no-break space, which shows that the pattern
  // was taken from German and not just the decimal comma.
  EXPECT_EQ(translated("de", {{"{value} ms", "{value}\u00a0ms"}}).durationMs(12.5), "12,5\u00a0ms");
}

TEST(Localizations, WriteMomentsAsTheLanguageDoesInTheTimeZoneOfTheMachine) {
  setenv("TZ", "UTC", 1);
  // ICU writes a narrow no-break space, U+202F, before PM.
  EXPECT_EQ(english().activeUntil(afternoon), "Active until 3/5/2026, 3:07\u202fPM");
  EXPECT_EQ(english().homePage_status_lanAccessExpires(afternoon),
            "Local Network Access expires at Mar 5, 2026 3:07\u202fPM");
  const auto german =
      translated("de", {{"Active until {date}, {time}", "Aktiv bis {date}, {time} Uhr"}});
  EXPECT_EQ(german.activeUntil(afternoon), "Aktiv bis 5.3.2026, 15:07 Uhr");
  // Takes effect on the same object, since the zone is asked for on each call: 15:07 UTC is 00:07
  // on the 6th in Tokyo.
  setenv("TZ", "Asia/Tokyo", 1);
  EXPECT_EQ(german.activeUntil(afternoon), "Aktiv bis 6.3.2026, 00:07 Uhr");
}

TEST(Localizations, WriteTheTimeOfDayAsTheSystemsClockDoes) {
  const platform::TemporaryRoot root;
  setenv("TZ", "UTC", 1);
  const auto german = translated("de", {});
  // Stands for the user's choice in the system settings. The objects made before it must follow it
  // from their next call on.
  const auto choose = [](const char* hours) {
    const std::filesystem::path file = platform::resolve("/var/db/platform/clock_hours");
    std::filesystem::create_directories(file.parent_path());
    std::ofstream(file) << hours;
  };
  // Nothing is chosen yet, so each language uses its own clock.
  EXPECT_EQ(english().format_time_of_day(afternoon), "3:07\u202fPM");
  EXPECT_EQ(german.format_time_of_day(afternoon), "15:07");
  choose("24");
  EXPECT_EQ(english().format_time_of_day(afternoon), "15:07");
  choose("12");
  EXPECT_EQ(german.format_time_of_day(afternoon), "3:07\u202fPM");
  // The message is not translated here, so its words are English, while date and time are still
  // written the German way.
  EXPECT_EQ(german.activeUntil(afternoon), "Active until 5.3.2026, 15:07");  // messages do not
}

TEST(Localizations, FallBackToEnglishWithItsOwnPluralForms) {
  // The suffix sv keeps the null characters between the forms; without it, each literal would end
  // at the first one. The key has to contain all the English forms, as they are one text in the
  // list.
  const auto russian =
      translated("ru", {{"1 hour\0{count} hours"sv, "{count} час\0{count} часа\0{count} часов"sv}});
  EXPECT_EQ(russian.hoursCount(21), "21 час");
  EXPECT_EQ(russian.hoursCount(22), "22 часа");
  EXPECT_EQ(russian.hoursCount(25), "25 часов");
  // This message has no Russian text, so English's rule must choose the form too. Russian's rule
  // would take 21 for the first form, as it does for hours above.
  EXPECT_EQ(russian.minutesCount(21), "21 minutes");
  EXPECT_EQ(russian.homePage_status_connected(), "Connected");
}

TEST(Localizations, KnowTheDirectionOfTheirScript) {
  for (const auto& each : languages())
    EXPECT_EQ(QuorvaneLocalizations(each).is_right_to_left(),
              each.name == "ar" || each.name == "fa")
        << each.name;
}

TEST(Localizations, FollowThePreferencesOfTheUser) {
  // Holds only while nothing in this process has called follow_preferences(), as all tests share
  // the one current object.
  EXPECT_EQ(current().locale_name(), "en");
  follow_preferences(std::vector<std::string>{"nb-NO", "en-GB"});
  EXPECT_EQ(current().locale_name(), "en");
}

// As strict as the string of a toolkit, whose functions have overloads.
struct ToolkitString {
  // Has the name, parameters and result that the conversion in Text asks for.
  static ToolkitString fromUtf8(const char* text, std::ptrdiff_t size) {
    return {std::string(text, static_cast<std::size_t>(size))};
  }
  std::string text;
};
struct Label {
  void setText(const ToolkitString& text) { shown = text.text; }
  // Makes the call ambiguous if Text would convert to anything at all. Its conversion is limited
  // to types with a fitting fromUtf8, which int lacks, so only the other overload remains.
  void setText(int number) { shown = std::to_string(number); }
  std::string shown;
};

TEST(Text, BecomesTheStringOfTheToolkit) {
  Label label;
  label.setText(english().connect());
  EXPECT_EQ(label.shown, "Connect");
  const ToolkitString direct(english().connect());
  EXPECT_EQ(direct.text, "Connect");
}

// Turns a call that does not compile into false, so that refused arguments can be tested as well.
template <class... Arguments>
concept HopCountTakes = requires(Arguments... arguments) { english().hopCount(arguments...); };
static_assert(HopCountTakes<std::size_t>);
// A fraction, a truth value and a string must each be refused at compile time rather than become a
// count.
static_assert(!HopCountTakes<double> && !HopCountTakes<bool> && !HopCountTakes<const char*>);
static_assert(!HopCountTakes<> && !HopCountTakes<int, int>);

}  // namespace
}  // namespace texts
