#include "vayl_ipc/requests.h"

#include <gmock/gmock.h>

#include "api_request/api_request_error.h"
#include "record/outcome.h"
#include "vayl_ipc/answers.h"
#include "vayl_ipc/ipc_error.h"
#include "vayl_ipc/transient_update.h"

namespace vayl_ipc {
namespace {

using testing::HasSubstr;
using testing::Not;

const std::string id = "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77";

TEST(Requests, EachKindReadsBackAsItself) {
  const IpcRequest all[] = {
#define REQUEST(Name, tag, Value, Response, access) request::Name{},
#include "vayl_ipc/requests.inc"
#undef REQUEST
  };
  for (const IpcRequest& request : all) {
    auto read = record::from_json<IpcRequest>(record::to_json(request));
    EXPECT_TRUE(read && *read == request) << record::to_json(request);
  }
}

TEST(Requests, KeepTheirFormsOnTheSocket) {
  for (
      std::string_view text : {
          R"("get_app_settings")",
          R"({"set_always_on":true})",
          R"({"set_tunnel_m_t_u":null})",
          R"({"set_mode":"VaylProxy"})",
          R"({"set_gateway_id":[97,98]})",
          R"({"add_excluded_i_p":["192.0.2.10/24",null]})",
          R"({"add_fallback_domain":["corp","ours"]})",
          R"({"override_code":123456})",
          R"({"unlock_uninstall_protection":{"device_code":123456}})",
          R"({"set_pmtud_enabled":false})",
          R"({"set_pmtud_enabled":{"search_interval_secs":600}})",
          R"({"set_qlog":"enabled"})",
          R"({"start_speed_test":[["Default",{"Named":"en0"}],"Json"]})",
          R"({"set_suppress_broadcast":{"mode":"PowerStatus"}})",
          R"({"set_suppress_broadcast":{"mode":{"OnDemand":{"suppress":true}}}})",
          R"({"report_sso_token":{"id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77","result":{"Err":"Busy"}}})",
          R"({"start_packet_capture":{"interfaces":["All"],"packet_size":1,"time_limit":{"secs":2,"nanos":0},"size_limit_mb":3}})",
      }) {
    EXPECT_EQ(record::rewritten<IpcRequest>(text), text);
  }
  EXPECT_EQ(record::rewritten<IpcRequest>(R"({"reconnect":null})"), R"("reconnect")");
  EXPECT_EQ(record::rewritten<IpcRequest>(R"({"reconnect_extra_logging":{"force":true}})"),
            R"({"reconnect_extra_logging":{"force":true,"keep_state":false}})");
}

TEST(Requests, RefuseWhatIsNone) {
  for (std::string_view text : {
           R"("Reconnect")",
           R"("set_tunnel_m_t_u")",
           R"({"get_app_settings":{}})",
           R"({"set_always_on":true,"reconnect":null})",
           R"({"set_mode":{"VaylProxy":40000}})",
           R"({"set_vayl_proxy_port":65536})",
           R"({"override_code":1.0})",
           R"({"add_excluded_host":["a"]})",
           R"({"set_pmtud_enabled":{"search_interval_secs":0}})",
           R"({"start_speed_test":[["Default"]]})",
           R"({})",
           R"(12)",
       }) {
    EXPECT_FALSE(record::from_json<IpcRequest>(text)) << text;
  }
}

TEST(Requests, TheEnvelopeSkipsWhatItDoesNotKnowAndNothingElse) {
  std::string deep = std::string(1000, '[') + std::string(1000, ']');
  std::string good = R"({"request":"reconnect","x":)" + deep + R"(,"id":")" + id + "\"}";
  EXPECT_TRUE(IpcRequestWrapper::decode(good)->request.as<request::Reconnect>());
  EXPECT_TRUE(IpcRequestWrapper::decode("[\"" + id + "\",\"reconnect\"]"));
  EXPECT_FALSE(IpcRequestWrapper::decode(good + "x"));
  EXPECT_FALSE(IpcRequestWrapper::decode("[\"" + id + "\",{\"set_pmtud_enabled\":" + deep + "}]"));
  EXPECT_THAT(IpcRequestWrapper::decode("{}").error().to_text(), HasSubstr("missing field `id`"));
}

TEST(Requests, ShowNoSecrets) {
  for (
      std::string text : {
          R"({"guild_registration":"4711"})",
          R"({"vayl_connector_registration":"4711"})",
          R"({"override_code":4711})",
          R"({"override_code":"4711"})",
          R"({"unlock_uninstall_protection":{"device_code":4711}})",
          R"({"unlock_uninstall_protection":{"account_token":"4711"}})",
          R"({"report_sso_token":["8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",{"Ok":["4711","4711"]}]})",
      }) {
    EXPECT_THAT(record::shown<IpcRequest>(text), Not(HasSubstr("4711")));
  }
  EXPECT_THAT(IpcResponse(std::string("4711")).to_text(), Not(HasSubstr("4711")));
}

TEST(Responses, KeepTheirFormsOnTheSocket) {
  for (
      std::string_view text : {
          R"({"ipc_status":"invalid_j_w_t"})",
          R"({"ipc_status":{"api_error":{"code":403,"message":null}}})",
          R"({"ipc_status":{"admin_override":{"error":{"RateLimited":{"duration_secs":4}}}}})",
          R"({"ipc_status":{"uninstall_protection":{"error":{"InvalidDeviceCode":{"retry_in_secs":1}}}}})",
          R"({"ipc_status":{"target_api":"TooManyTargets"}})",
          R"({"ipc_status":{"failed_to_generate_override_code":7200}})",
          R"({"registration_info":null})",
          R"({"status":{"Disconnected":"Manual"}})",
          R"({"transient_update":{"tunnel_mtu_changed":{"state":"Degraded"}}})",
          R"({"d_n_s_log":"{}"})",
          R"({"file_written":{"Err":"full"}})",
          R"({"dns_fallbacks":{"Fallbacks":["192.0.2.1:53","[2001:db8::1]:53"]}})",
          R"({"speed_test_results":{"InProgress":null}})",
          R"({"diagnostics_collection":{"state":{"Running":"Standard"},"oldest_daemon_log_unix_ms":null}})",
      }) {
    EXPECT_EQ(record::rewritten<IpcResponse>(text), text);
  }
  EXPECT_EQ(IpcResponseWrapper{}.encode(), R"({"response":{"ipc_status":"success"}})");
  EXPECT_EQ(record::to_json(IpcError::of(IpcStatus::NotFound)),
            R"({"UnexpectedStatus":"not_found"})");
}

TEST(Statuses, SayWhatTheyCarry) {
  EXPECT_EQ(IpcStatus(LongestOverride{7200}).to_text(),
            "You can only request an override code for up to 2 hours");
  EXPECT_EQ(IpcStatus(AdminOverrideFailure{InvalidCode{1}}).to_text(),
            "The code is not valid. Try again in 1 second.");

  auto refused = [](std::uint64_t code) {
    return IpcStatus::of(api_request::ApiError{403, {{code, "no"}}});
  };
  EXPECT_EQ(refused(1056), IpcStatus::ApiErrorTooManyDevices);
  EXPECT_EQ(refused(2001), IpcStatus::ApiErrorInvalidClaim);
  EXPECT_EQ(refused(1).to_text(), "The service could not complete the request (403 Forbidden): no");
}

}  // namespace
}  // namespace vayl_ipc
