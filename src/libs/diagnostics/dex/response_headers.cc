/*
 * Gives DexResponseHeaders its record type: a flat JSON array with one name and value object for
 * each header value. It goes one way only, as reading always fails. The type is a stateless
 * constant that works on values through untyped pointers.
 */
#include "dex/response_headers.h"

#include "record/describe.h"

namespace dex {
namespace {

class ResponseHeadersType final : public record::Typed<DexResponseHeaders> {
  bool read(record::Reader& reader, const json::Node& node, void*) const override {
    return reader.fail("response headers are only written", node.after);
  }

  void write(json::Writer& writer, const void* value) const override {
    writer.begin_array();
    for (const http::Header& header : get(value).headers) {
      // The comparison is exact and relies on names being held in lower case.
      if (header.name == "set-cookie") continue;
      for (const http::HeaderValue& each : header.values) write_entry(writer, header.name, each);
    }
    writer.end_array();
  }

  static void write_entry(json::Writer& writer, std::string_view name,
                          const http::HeaderValue& value) {
    writer.begin_object();
    writer.key("name");
    writer.string(name);
    writer.key("value");
    if (auto text = value.text()) {
      writer.string(*text);
    } else {
      // A value that is no text makes the writing fail with this message. The object is still
      // closed, so begin and end calls stay paired.
      writer.refuse(to_text(text.error()));
    }
    writer.end_object();
  }

  void debug(record::DebugText& text, const void*) const override {
    text += "DexResponseHeaders { headers: \"<redacted>\" }";
  }
  bool equal(const void* a, const void* b) const override {
    return get(a).headers == get(b).headers;
  }
  void assign(void* to, const void* from) const override { get(to) = get(from); }
};

}  // namespace

const record::Type& DexResponseHeaders::record_type() {
  return record::Constant<ResponseHeadersType>::get();
}

}  // namespace dex
