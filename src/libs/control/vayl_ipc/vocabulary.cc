/*
 * Reads, writes, prints and compares Tagged values by means of a table of variants. Tagged::index
 * is a position in that table, and the entry there supplies the record type that handles the value
 * behind the pointer. The index is not checked, so it must come from the same table.
 */
#include "vayl_ipc/vocabulary.h"

#include <algorithm>

#include "record/variant_name.h"

namespace vayl_ipc::detail {

bool Vocabulary::read(record::Reader& reader, const json::Node& node, void* value) const {
  record::VariantName found;
  if (!record::read_variant_name(reader, node, found)) return false;
  if (found.name->kind != json::Kind::string) return reader.wrong_type(*found.name, "a name");
  // The first entry with this tag wins, and its position becomes the index.
  auto variant = std::ranges::find(variants_, found.name->text(), &Variant::tag);
  if (variant == variants_.end()) {
    std::vector<std::string_view> tags;
    for (const Variant& known : variants_) tags.push_back(known.tag);
    return reader.unknown_variant(*found.name, tags);
  }

  std::shared_ptr<void> content;
  if (!variant->type) {
    if (!record::read_nothing(reader, found)) return false;
  } else if (!found.content) {
    // A bare tag came for a variant that must carry a value.
    return reader.fail("invalid type: unit variant, expected newtype variant", node.after);
  } else {
    // Filled while nobody else holds it: once stored it is const and shared by copies. The target
    // is assigned last, so a failed read leaves it as it was.
    content = variant->make();
    if (!variant->type->read(reader, *found.content, content.get())) return false;
  }
  get(value) = {static_cast<std::uint8_t>(variant - variants_.begin()), std::move(content)};
  return true;
}

void Vocabulary::write(json::Writer& writer, const void* value) const {
  const Variant& variant = variants_[get(value).index];
  if (!variant.type) return writer.string(variant.tag);
  writer.begin_object();
  writer.key(variant.tag);
  variant.type->write(writer, get(value).value.get());
  writer.end_object();
}

void Vocabulary::debug(record::DebugText& text, const void* value) const {
  const Variant& variant = variants_[get(value).index];
  text += variant.name;
  if (!variant.type) return;
  text += "(";
  variant.type->debug(text, get(value).value.get());
  text += ")";
}

bool Vocabulary::equal(const void* a, const void* b) const {
  if (get(a).index != get(b).index) return false;
  const record::Type* type = variants_[get(a).index].type;
  // Compares contents, not pointers; two Nothings of equal index are equal.
  return !type || type->equal(get(a).value.get(), get(b).value.get());
}

}  // namespace vayl_ipc::detail
