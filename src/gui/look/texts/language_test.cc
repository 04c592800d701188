/*
 * Checks the choice of a language and the plural rules that come with each one. The choice is
 * tested on a copy of the app's languages that all have texts, because choose_language() passes
 * over those without. The plural rules are compared with ICU's for a long run of counts.
 */
#include "texts/language.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unicode/locid.h>
#include <unicode/plurrule.h>

namespace texts {
namespace {

// The app's languages as if all were translated.
std::vector<Language> all_translated() {
  std::vector<Language> all(languages().begin(), languages().end());
  // The spans all point to the English texts; their content does not matter here, only that they
  // are not empty.
  for (auto& language : all) language.texts = languages().front().texts;
  return all;
}

TEST(ChooseLanguage, TakesTheFirstPreferenceThatIsSpoken) {
  struct Case {
    std::vector<std::string> preferences;
    std::string_view chosen;
  };
  const auto offered = all_translated();
  // "zh-Hant" has a script but no country, so it ends at "zh", as does "zh-HK", whose country is
  // not offered. "in" is renamed to "id" by parse(), while "iw" stays as it is and falls back to
  // the first language.
  for (const auto& [preferences, chosen] : std::vector<Case>{
           {{}, "en"},
           {{"sv"}, "en"},
           {{"sv", "de_DE.UTF-8", "fr"}, "de"},
           {{"en-GB", "de"}, "en"},
           {{"pt-BR"}, "pt"},
           {{"zh"}, "zh"},
           {{"zh-CN"}, "zh_CN"},
           {{"zh_Hans_CN"}, "zh_CN"},
           {{"zh-Hant-TW"}, "zh_TW"},
           {{"zh-Hant"}, "zh"},
           {{"zh-HK"}, "zh"},
           {{"in_ID"}, "id"},
           {{"iw"}, "en"},
           {{"C"}, "en"},
           {{""}, "en"},
           {{"ZH-tw"}, "zh_TW"},
       })
    EXPECT_EQ(choose_language(preferences, offered).name, chosen)
        << testing::PrintToString(preferences);
}

TEST(ChooseLanguage, OffersNoLanguageWithoutTexts) {
  auto offered = all_translated();
  // Relies on "ar" being among the languages, since the result of the search is used unchecked.
  std::ranges::find(offered, "ar", &Language::name)->texts = {};
  EXPECT_EQ(choose_language(std::vector<std::string>{"ar", "fr"}, offered).name, "fr");
}

// The rules of translators' tools and those of Unicode are written differently.
TEST(PluralForms, GroupCountsAsUnicodeDoes) {
  for (const auto& language : languages()) {
    if (language.name.starts_with("zh")) continue;  // has a form for 1, which Unicode's rules lack
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<icu::PluralRules> rules(
        icu::PluralRules::forLocale(icu::Locale(std::string(language.name).c_str()), error));
    // Notes which of our forms occur in each of Unicode's categories. Only the grouping is
    // compared, so the order in which a language numbers its forms is free.
    std::map<std::string, std::set<std::size_t>> forms_by_category;
    std::set<std::size_t> forms;
    for (int count = 0; count <= 2000; ++count) {
      std::string category;
      rules->select(count).toUTF8String(category);
      const auto form = language.plural_form(static_cast<std::uint64_t>(count));
      forms_by_category[category].insert(form);
      forms.insert(form);
    }
    // Together with the check below this makes categories and forms match one to one. Alone, the
    // check below would accept a rule that gives the same form to two categories.
    EXPECT_EQ(forms_by_category.size(), forms.size()) << language.name;
    for (const auto& [category, taken] : forms_by_category)
      EXPECT_EQ(taken.size(), 1u) << language.name << " " << category;
  }
}

}  // namespace
}  // namespace texts
