/*
 * Connects the templates of record.h, which pass a Type and an untyped pointer, with the code that
 * does the work. JSON text and stored values both become a document, and read() lets the type fill
 * the value from its root. Writing runs the type against a json::Writer over a string, with
 * variants that report a refusal or protect a secret.
 */
#include "record/record.h"

#include <cstdio>
#include <cstdlib>

#include "json/value.h"
#include "record/enumeration.h"
#include "record/type.h"
#include "secret/secret.h"

namespace record {

bool Form::read_members(Reader& reader, Members& members, void*) const {
  return reader.fail("the value has no members", members.object().after);
}

// Reading can report a type without members as an error, but this function has no way to return
// one, so it stops the program.
void Form::write_members(json::Writer&, const void*) const {
  std::fputs("a flattened field has a type without members\n", stderr);
  std::abort();
}

bool read(const Type& type, const json::Document& document, void* value, ReadError& error) {
  Reader reader(document);
  bool is_read = type.read(reader, document.root(), value);
  // The value may read well and the text still be broken behind it, as in {"ips":5} x. The result
  // is then a failure although the value has been filled.
  if (is_read && document.fault()) is_read = reader.cut();  // after the value
  if (!is_read) error = reader.error();
  return is_read;
}

bool read_json(const Type& type, std::string_view text, void* value, ReadError& error) {
  return read(type, json::Document::parse(text), value, error);
}

bool read_value(const Type& type, const json::Value& source, void* value, ReadError& error) {
  return read(type, source.view(), value, error);
}

std::string to_json(const Type& type, const void* value, json::Layout layout) {
  std::string text;
  json::Writer writer(text, layout);
  type.write(writer, value);
  return text;
}

std::expected<std::string, std::string> try_to_json(const Type& type, const void* value,
                                                    json::Layout layout) {
  std::string text;
  json::Writer writer(text, layout);
  type.write(writer, value);
  // The refusal is asked for once the whole value is written; if there is one, the text is
  // dropped.
  if (!writer.refusal().empty()) return std::unexpected(writer.refusal());
  return text;
}

secret::Text to_secret_json(const Type& type, const void* value) {
  std::string text;
  json::Writer writer(text, json::Layout::compact, [](std::string& out, std::size_t room) {
    // Letting the string grow by itself would release the old buffer with the secret still in it.
    // So the text is copied to a larger buffer and the old one wiped first. Doubling keeps such
    // copies few: 100 bytes with room for 28 more reserve 256.
    std::string larger;
    larger.reserve(2 * (out.size() + room));
    larger += out;
    secret::wipe(out);
    out = std::move(larger);
  });
  type.write(writer, value);
  return secret::Text::take(text);
}

std::string to_debug(const Type& type, const void* value) {
  DebugText text;
  type.debug(text, value);
  return text.take();
}

bool equal(const Type& type, const void* a, const void* b) { return type.equal(a, b); }

const Type& as_type(const Enumeration& enumeration) { return enumeration; }

std::string_view text_of(const Enumeration& type, std::int64_t value) {
  return type[value].texts.front();
}

std::string_view display_of(const Enumeration& type, std::int64_t value) {
  return type[value].display;
}

bool has_number(const Enumeration& type, std::int64_t number) { return type.with_number(number); }

std::optional<std::int64_t> number_of(const Enumeration& type, std::string_view text) {
  const EnumerationValue* found = type.find(text);
  return found ? std::optional(found->number) : std::nullopt;
}

}  // namespace record
