/*
 * Describes how key ids are written, read and shown in debug text. An id nests two tagged unions:
 * "version" picks the outer form and "kind" the system whose key it is. Stored ids depend on these
 * tags and keys, so a change to them makes existing ids unreadable.
 */
#include "device_keys/key_id.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "record/describe.h"

namespace device_keys {

// The debug name differs from the stored key because KeyBlob shows only its length there: three
// bytes appear as blob_len: 3.
DESCRIBE_RECORD(Macos) { record.field("blob_len", blob).key("blob"); }

std::string TpmHandle::to_debug() const { return fmt::format("{:#x}", value); }

// Two digits for each byte keep leading zeros: the bytes 0 and 11 give "000B".
std::string TpmName::to_debug() const { return fmt::format("\"{:02X}\"", fmt::join(bytes, "")); }

DESCRIBE_RECORD(Linux) {
  record.field("persistent_handle", persistent_handle);
  record.field("name", name);
}

DESCRIBE_RECORD(Windows) { record.field("key_name", key_name); }

DESCRIBE_ENUMERATION(BackendKind) {
  enumeration.value<BackendKind::SecureEnclave>("SecureEnclave");
  enumeration.value<BackendKind::Tpm2>("Tpm2");
  enumeration.value<BackendKind::NcryptTpm>("NcryptTpm");
  enumeration.value<BackendKind::NotAvailable>("NotAvailable");
}

DESCRIBE_UNION(KeyIdPayload) {
  choice.tagged_by("kind");
  choice.variant<Linux>("linux");
  choice.variant<Macos>("macos");
  choice.variant<Windows>("windows");
}

BackendKind KeyIdPayload::backend_kind() const {
  if (std::holds_alternative<Macos>(*this)) return BackendKind::SecureEnclave;
  // What is neither Macos nor Linux must be Windows, so a further variant would need its own case
  // here. NotAvailable is never returned.
  return std::holds_alternative<Linux>(*this) ? BackendKind::Tpm2 : BackendKind::NcryptTpm;
}

DESCRIBE_RECORD(V1) { record.field("payload", payload); }

DESCRIBE_UNION(KeyId) {
  choice.tagged_by("version");
  choice.variant<V1>("1");
}

KeyId::KeyId(KeyIdPayload payload)
    : variant(V1{std::make_shared<const KeyIdPayload>(std::move(payload))}) {}

}  // namespace device_keys
