// Property lists: the format of the Mac's preferences, launchd jobs and application descriptions.
//
//   auto list = plist::parse(bytes);
//   if (!list) return fail(list.error().to_text());
//   const plist::Dictionary* job = list->as_dictionary();
//   auto version = record::from_document<VersionInfo>(list->view());

#pragma once

#include <expected>
#include <span>
#include <string>
#include <string_view>

#include "json/error.h"
#include "plist/value.h"

namespace plist {

// Errors never show what the list holds, which may be a secret.
using Error = json::Error;

// How many arrays and dictionaries may stand in each other. What is nested deeper is unreadable.
inline constexpr int deepest_nesting = json::deepest_nesting;

// Reads all three forms; the content tells which one it is. The bytes may come from anywhere: what
// is wrong with one value makes only that one Unreadable, and reading takes time and memory in
// proportion to the size. Entities are not expanded, other than those that XML has by itself.
std::expected<Value, Error> parse(std::string_view bytes);
std::expected<Value, Error> parse(std::span<const std::uint8_t> bytes);

bool is_binary(std::string_view bytes);
bool is_xml(std::string_view bytes);

// The first value that could not be read, or null.
const Unreadable* first_unreadable(const Value& value);

// The XML form, indented by a tab a level. Fails when something in the value was not readable.
std::expected<std::string, Error> to_xml(const Value& value);

}  // namespace plist
