/*
 * Translates between the numbers of an enumeration and the texts that stand for them. Descriptions
 * are kept in the order they were added, and lookups go through them from the front. Reading finds
 * a description by text and stores its number, while writing and logging go from the number to a
 * text.
 */
#include "record/enumeration.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace record {

EnumerationValue& EnumerationValue::also(std::string_view text) {
  texts.push_back(text);
  return *this;
}

// The reference points into a vector, so it holds only until the next value is added.
EnumerationValue& Enumeration::add(std::int64_t number, const char* pretty_function,
                                   std::string_view text, std::string_view display) {
  return values_.emplace_back(EnumerationValue{
      .number = number,
      .name = last_word(pretty_function),
      .texts = {text},
      .display = display.empty() ? text : display,
  });
}

const EnumerationValue* Enumeration::find(std::string_view text) const {
  const EnumerationValue* for_others = nullptr;
  for (const EnumerationValue& value : values_) {
    if (std::ranges::find(value.texts, text) != value.texts.end()) return &value;
    // An exact match further on still wins, so this one is only remembered; of several, the last
    // counts.
    if (value.stands_for_others) for_others = &value;
  }
  return for_others;
}

const EnumerationValue* Enumeration::with_number(std::int64_t number) const {
  auto found = std::ranges::find(values_, number, &EnumerationValue::number);
  return found == values_.end() ? nullptr : &*found;
}

const EnumerationValue& Enumeration::operator[](std::int64_t number) const {
  if (const EnumerationValue* found = with_number(number)) return *found;
  std::fprintf(stderr, "an enumeration with %s has no description of its value %lld\n",
               std::string(values_.front().name).c_str(), static_cast<long long>(number));
  std::abort();
}

bool Enumeration::read(Reader& reader, const json::Node& node, void* value) const {
  VariantName variant;
  if (!read_variant_name(reader, node, variant)) return false;
  const EnumerationValue* found = find(variant.name->text());
  if (!found) {
    std::vector<std::string_view> known;
    for (const EnumerationValue& each : values_) {
      auto first = known.insert(known.end(), each.texts.begin(), each.texts.end());
      // Sorts only the texts of this value; the values themselves stay in the order of their
      // description.
      std::sort(first, known.end());
    }
    return reader.unknown_variant(*variant.name, known);
  }
  set(value, found->number);
  return read_nothing(reader, variant);
}

void Enumeration::write(json::Writer& writer, const void* value) const {
  // A text read through or_any_other() is not kept: what is written is the first text of that
  // value.
  writer.string((*this)[number(value)].texts.front());
}

void Enumeration::debug(DebugText& text, const void* value) const {
  text.value((*this)[number(value)].name);
}

}  // namespace record
