#include "test_enrolment/enrol.h"

#include "api_endpoints/registration_response.h"

namespace test_enrolment {

registration::Registration enrol(const bed::Mac& mac, settings::VaylTunnelProtocol protocol) {
  auto kind = registration::RegistrationTunnelKeys::for_protocol(protocol);
  auto keys = kind.generate_keypair().value();
  std::string request = record::to_json(kind);
  request.insert(1, R"("type":"macos","tos":"2026-01-01T00:00:00Z","key":")" +
                        keys.public_key.to_text() + "\",");
  auto answer = mac.fetch("https://api.quorvane.example/v0/reg",
                          {"--json", request, "--user-agent", "Vayl for macOS", "--header",
                           "Api-Version: 2026-11-05", "--header", "Qz-Client-Version: m-test"});
  auto result = *json::Value::parse(answer.value()).value().find("result");
  auto response = record::from_value<api_endpoints::VaylRegistrationResponse>(result).value();
  response.tunnel_key_data = kind;
  auto config = std::move(response).into_registration_config({}).value();
  return api_endpoints::build_registration(config, {.keys = keys}, {});
}

}  // namespace test_enrolment
