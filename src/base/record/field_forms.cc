/*
 * Tries the current form of a value before an older one and, when both fail, can report both
 * reasons.
 */
#include "record/field_forms.h"

namespace record {

bool WithOlderForm::read(Reader& reader, const json::Node& node, void* value) const {
  if (!reader.is_whole(node)) return false;
  Held held(reader, node);
  if (current_.read(reader, node, value)) return true;
  // Copied first, because the second attempt uses the same reader.
  std::string failure = reader.message();
  if (read_old(reader, node, value)) return true;
  if (reader.message().empty()) return reader.fail(std::move(failure), node.after);
  return reader.fail(failure + "; in the older form: " + reader.message(), node.after);
}

}  // namespace record
