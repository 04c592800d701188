#pragma once

#include <vector>

#include "record/describe.h"
#include "vayl_ipc/tagged.h"

namespace vayl_ipc::detail {

// The record type of a class whose only member is a Tagged. It is written like any union: "tag", or
// {"tag": value}.
class Vocabulary final : public record::Typed<Tagged> {
 public:
  struct Variant {
    std::string_view name;
    std::string_view tag;
    const record::Type* type = nullptr;  // null for Nothing
    std::shared_ptr<void> (*make)() = nullptr;
  };

  template <class T>
  static Variant variant(std::string_view name, std::string_view tag) {
    if constexpr (std::is_same_v<T, Nothing>) {
      return {name, tag};
    } else {
      return {name, tag, &record::type_of<T>(),
              []() -> std::shared_ptr<void> { return std::make_shared<T>(); }};
    }
  }

  explicit Vocabulary(std::vector<Variant> variants) : variants_(std::move(variants)) {}

  const Variant& operator[](std::size_t index) const { return variants_[index]; }

  bool read(record::Reader& reader, const json::Node& node, void* value) const override;
  void write(json::Writer& writer, const void* value) const override;
  void debug(record::DebugText& text, const void* value) const override;
  bool equal(const void* a, const void* b) const override;
  void assign(void* to, const void* from) const override { get(to) = get(from); }

 private:
  std::vector<Variant> variants_;
};

}  // namespace vayl_ipc::detail
