#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "record/record_type.h"

namespace record {

// One field of the records of type R, for code that treats all fields alike.
template <class R>
class FieldOf {
 public:
  explicit FieldOf(const Field& field) : field_(&field) {}

  std::string_view name() const { return field_->name; }
  std::string_view key() const { return field_->keys.front(); }

  bool is_set(const R& record) const { return field_->type->is_set(field_->in(&record)); }
  bool equal(const R& a, const R& b) const {
    return field_->type->equal(field_->in(&a), field_->in(&b));
  }
  void copy(R& to, const R& from) const {
    field_->type->assign(field_->in(&to), field_->in(&from));
  }
  std::string to_debug(const R& record) const { return debug_text(*field_, &record); }

 private:
  const Field* field_;
};

// All fields in the order of the description.
template <class R>
const std::vector<FieldOf<R>>& fields_of() {
  static const auto& fields = *new std::vector<FieldOf<R>>(
      R::record_type().as_record()->fields().begin(), R::record_type().as_record()->fields().end());
  return fields;
}

}  // namespace record
