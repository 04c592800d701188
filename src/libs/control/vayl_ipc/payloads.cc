#include "vayl_ipc/payloads.h"

#include "record/describe.h"

namespace vayl_ipc {

DESCRIBE_ENUMERATION(OperationMode) {
  enumeration.value<OperationMode::DnsOverHttps>("DnsOverHttps");
  enumeration.value<OperationMode::DnsOverTls>("DnsOverTls");
  enumeration.value<OperationMode::Vayl>("Vayl");
  enumeration.value<OperationMode::VaylWithDnsOverHttps>("VaylWithDnsOverHttps");
  enumeration.value<OperationMode::VaylWithDnsOverTls>("VaylWithDnsOverTls");
  enumeration.value<OperationMode::VaylProxy>("VaylProxy");
  enumeration.value<OperationMode::PostureOnly>("PostureOnly");
  enumeration.value<OperationMode::TunnelOnly>("TunnelOnly");
}

DESCRIBE_ENUMERATION(OutputFormat) {
  enumeration.value<OutputFormat::Text>("Text");
  enumeration.value<OutputFormat::Json>("Json");
}

DESCRIBE_ENUMERATION(LocalNetworkAccessRequest) {
  enumeration.value<LocalNetworkAccessRequest::Allow>("Allow");
  enumeration.value<LocalNetworkAccessRequest::StopCurrentAccess>("StopCurrentAccess");
}

DESCRIBE_ENUMERATION(QlogLoggingSetting) {
  enumeration.value<QlogLoggingSetting::Disabled>("disabled");
  enumeration.value<QlogLoggingSetting::Enabled>("enabled");
}

DESCRIBE_ENUMERATION(DiagnosticsCollection) {
  enumeration.value<DiagnosticsCollection::Standard>("Standard");
  enumeration.value<DiagnosticsCollection::CaptivePortal>("CaptivePortal");
}

DESCRIBE_ENUMERATION(InterfaceState) {
  enumeration.value<InterfaceState::Up>("Up");
  enumeration.value<InterfaceState::Down>("Down");
}

DESCRIBE_ENUMERATION(SsoTokenError) {
  enumeration.value<SsoTokenError::InvalidConfiguration>("InvalidConfiguration");
  enumeration.value<SsoTokenError::NoAccount>("NoAccount");
  enumeration.value<SsoTokenError::MultipleAccounts>("MultipleAccounts");
  enumeration.value<SsoTokenError::InteractionRequired>("InteractionRequired");
  enumeration.value<SsoTokenError::TenantMismatch>("TenantMismatch");
  enumeration.value<SsoTokenError::TokenUnavailable>("TokenUnavailable");
  enumeration.value<SsoTokenError::UnsupportedPlatform>("UnsupportedPlatform");
  enumeration.value<SsoTokenError::Busy>("Busy");
  enumeration.value<SsoTokenError::TimedOut>("TimedOut");
  enumeration.value<SsoTokenError::AcquisitionFailed>("AcquisitionFailed");
  enumeration.value<SsoTokenError::NativeBridgeFailed>("NativeBridgeFailed");
}

DESCRIBE_RECORD(SsoTokens) {
  record.field("id_token", id_token);
  record.field("access_token", access_token);
}

DESCRIBE_RECORD(SsoTokenReport) {
  record.field("id", id);
  record.field("result", result);
}

DESCRIBE_RECORD(ReauthCompletion) { record.field("callback_url_host", callback_url_host); }

DESCRIBE_RECORD(EnabledWithSearchInterval) {
  record.field("search_interval_secs", search_interval_secs);
}

DESCRIBE_RECORD(OnDemand) { record.field("suppress", suppress); }

DESCRIBE_RECORD(BroadcastChoice) { record.field("mode", mode); }

DESCRIBE_RECORD(PacketCaptureOrder) {
  record.field("interfaces", interfaces);
  record.field("packet_size", packet_size);
  record.field("time_limit", time_limit);
  record.field("size_limit_mb", size_limit_mb);
}

DESCRIBE_RECORD(EnhancedStatsQuery) {
  record.field("metric", metric);
  record.field("group_by", group_by);
}

DESCRIBE_RECORD(InterfaceStateChange) {
  record.field("interface_name", interface_name);
  record.field("state", state);
}

DESCRIBE_RECORD(ExtraLoggingReconnect) {
  record.field("force", force);
  record.field("keep_state", keep_state).or_default();
}

DESCRIBE_UNION(SsoTokenOutcome) {
  choice.variant<SsoTokens>("Ok");
  choice.variant<SsoTokenFailure>("Err", &SsoTokenFailure::error);
}

DESCRIBE_UNION(UninstallProtectionCredential) {
  choice.secret();
  choice.variant<DeviceCode>("device_code", &DeviceCode::code);
  choice.variant<AccountToken>("account_token", &AccountToken::token);
}

DESCRIBE_UNION(SetPmtudEnabledPayload) {
  choice.untagged<PmtudEnabled>(&PmtudEnabled::enabled);
  choice.untagged<EnabledWithSearchInterval>();
}

DESCRIBE_UNION(SuppressBroadcastMode) {
  choice.variant<WhileSuspended>("PowerStatus");
  choice.variant<OnDemand>("OnDemand");
}

namespace {

// Reads as this record, which like all records may be an array of its fields.
template <class T>
struct DescribedFields {
  T value;
  std::optional<std::string> description;

  void describe(record::FieldList& record) const {
    record.field("value", value);
    record.field("description", description).required();
  }
};

template <class T>
class DescribedType final : public record::Leaf<WithDescription<T>> {
  using record::Leaf<WithDescription<T>>::get;
  using Pair = std::pair<T, std::optional<std::string>>;

  bool read(record::Reader& reader, const json::Node& node, void* entry) const override {
    static const auto& type = record::describe_record<DescribedFields<T>>("WithDescription");
    DescribedFields<T> fields;
    if (!type.read(reader, node, &fields)) return false;
    if (fields.description == "") fields.description.reset();
    get(entry) = {std::move(fields.value), std::move(fields.description)};
    return true;
  }
  void write(json::Writer& writer, const void* entry) const override {
    Pair pair(get(entry).value, get(entry).description);
    record::type_of<Pair>().write(writer, &pair);
  }
  void debug(record::DebugText& text, const void* entry) const override {
    Pair pair(get(entry).value, get(entry).description);
    record::type_of<Pair>().debug(text, &pair);
  }
};

}  // namespace

template <class T>
const record::Type& WithDescription<T>::record_type() {
  return record::Constant<DescribedType<T>>::get();
}
template struct WithDescription<ip::Network>;
template struct WithDescription<std::string>;

}  // namespace vayl_ipc
