#include "device_keys/key_id.h"

#include "record/describe.h"

namespace device_keys {

DESCRIBE_RECORD(Macos) { record.field("blob_len", blob).key("blob"); }

DESCRIBE_UNION(KeyIdPayload) {
  choice.tagged_by("kind");
  choice.variant<Macos>("macos");
}

DESCRIBE_RECORD(V1) { record.field("payload", payload); }

DESCRIBE_UNION(KeyId) {
  choice.tagged_by("version");
  choice.variant<V1>("1");
}

KeyId::KeyId(KeyIdPayload payload)
    : variant(V1{std::make_shared<const KeyIdPayload>(std::move(payload))}) {}

}  // namespace device_keys
