#include "dex/sealed_headers.h"

#include "record/describe.h"

namespace dex {

DESCRIBE_RECORD(DexTestEncryptedHeadersResponse) {
  record.field("encapsulated_key", encapsulated_key);
  record.field("cipher_text", cipher_text);
  record.field("aad", aad);
}

DESCRIBE_RECORD(DexHeaders) {
  record.objects_only();
  record.field("headers", headers);
}

DESCRIBE_RECORD(DexHeaderErrors) {
  record.objects_only();
  record.field("errors", errors);
}

DESCRIBE_UNION(DexHeaderResult) {
  choice.untagged<DexHeaders>().named("Success");
  choice.untagged<DexHeaderErrors>().named("Errors");
}

}  // namespace dex
