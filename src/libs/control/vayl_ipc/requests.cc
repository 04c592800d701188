#include "vayl_ipc/requests.h"

#include "registration/account.h"
#include "text/enum_table.h"
#include "vayl_ipc/answers.h"
#include "vayl_ipc/vocabulary.h"

namespace vayl_ipc {

namespace {

using detail::Vocabulary;

const Vocabulary& vocabulary() {
  static const auto& requests = *new Vocabulary({
#define REQUEST(Name, tag, Value, Response, access) Vocabulary::variant<Value>(#Name, tag),
#include "vayl_ipc/requests.inc"
#undef REQUEST
  });
  return requests;
}

constexpr text::EnumTable<RequestKind, Access> accesses{{
#define REQUEST(Name, tag, Value, Response, access) Access::access,
#include "vayl_ipc/requests.inc"
#undef REQUEST
}};

}  // namespace

template <class T>
const record::Type& Json<T>::type() {
  return record::type_of<T>();
}
template struct Json<std::vector<registration::VaylDevice>>;
template struct Json<std::vector<IpNetWithDescription>>;
template struct Json<std::vector<HostWithDescription>>;
template struct Json<MdmConfigurations>;
template struct Json<machine::WakeState>;

std::string_view to_text(RequestKind kind) { return vocabulary()[std::to_underlying(kind)].tag; }

Access access_to(RequestKind kind) { return accesses[kind]; }

const record::Type& IpcRequest::record_type() { return vocabulary(); }

DESCRIBE_RECORD(IpcRequestWrapper) {
  record.field("id", id);
  record.field("request", request);
}

std::expected<IpcRequestWrapper, record::ReadError> IpcRequestWrapper::decode(
    std::string_view text) {
  return record::from_json<IpcRequestWrapper>(text);
}

}  // namespace vayl_ipc
