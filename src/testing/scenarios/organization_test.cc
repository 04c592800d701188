// What an organisation does with its devices.

#include <algorithm>
#include <filesystem>

#include "fs/atomic_write.h"
#include "fs/file.h"
#include "mesh_dns/records.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "scenarios/configurations.h"
#include "scenarios/product.h"
#include "settings/config.h"
#include "settings/global_configuration.h"
#include "vayl_ipc/answers.h"

namespace scenarios {
namespace {

using namespace testing;

class Organization : public Product {
 protected:
  // Replaces the whole managed policy, so a configuration that is missing from a later offer is
  // withdrawn.
  void offer(const std::string& configurations) const {
    mac.write_managed_policy(choice_of(configurations));
  }
  static std::string switch_to(const std::string& name) {
    return status_of(request::SetMDMConfiguration{settings::Config(settings::NamedConfig{name})});
  }
  static auto active_configuration() { return ask(request::GetMDMConfigurations{}).active; }
};

TEST_F(Organization, KeepsItsRegistrationWhileTheMacIsWithAnother) {
  // "work" and "lab" belong to the same organisation, so going from one to the other must keep the
  // registration. "client" belongs to another and needs its own.
  offer(configuration(bed, "work", "acme") + configuration(bed, "lab", "acme") +
        configuration(bed, "client", "globex"));
  start();
  const std::string acme = wait_for_registration();
  EXPECT_EQ(switch_to("nowhere"), "NotFound");
  EXPECT_EQ(switch_to("lab"), "Success");
  // A kill leaves no time to save anything, so the choice has to be on disk by the time the switch
  // reports success.
  kill_and_start();
  EXPECT_EQ(active_configuration(), "lab");
  EXPECT_EQ(registration_id(), acme);

  EXPECT_EQ(switch_to("client"), "Success");
  const std::string globex = wait_for_registration(acme);

  // A switch that fails loses nothing, even with a kill after it.
  bed({"script", "/v0/reg/" + acme, "400"});
  // The service refuses acme's registration, so the client has to stay with globex, in memory and
  // on disk.
  EXPECT_EQ(switch_to("work"), "ApiError");
  kill_and_start();
  EXPECT_EQ(active_configuration(), "client");
  EXPECT_EQ(registration_id(), globex);

  // The refresh makes the service accept the registration that was taken up again. An equal id
  // alone would not show that it still works.
  for (const auto& [name, id] : {std::pair("work", acme), std::pair("client", globex)}) {
    EXPECT_EQ(switch_to(name), "Success");
    ask(request::RefreshRegistration{});
    EXPECT_EQ(active_configuration(), name);
    EXPECT_EQ(registration_id(), id);
  }
  // One for each organisation, in spite of all the switches and kills.
  EXPECT_THAT(bed.requests("new_registration"), SizeIs(2));

  // One that the service has deleted meanwhile is made anew.
  bed({"devices", "remove", acme});
  // The switch succeeds although its registration is gone, and the new one follows later, hence
  // the wait.
  EXPECT_EQ(switch_to("work"), "Success");
  const std::string again = wait_for_registration(globex);
  EXPECT_THAT(bed.devices(),
              ElementsAre(Field(&bed::Device::id, globex), Field(&bed::Device::id, again)));

  // "client" is no longer offered, so its device at globex has to go, while the active
  // registration stays untouched.
  offer(configuration(bed, "work", "acme"));
  bed::wait_until("the other to be deleted", [&] { return bed.devices().size() == 1; });
  EXPECT_EQ(registration_id(), again);
}

TEST_F(Organization, IsToldNothingOfTheTimeWithAnother) {
  offer(configuration(bed, "work", "acme") + configuration(bed, "client", "globex"));
  start();
  const std::string acme = wait_for_registration();
  ask(request::SetAlwaysOn{false});
  EXPECT_EQ(switch_to("client"), "Success");
  const std::string globex = wait_for_registration(acme);
  ask(request::SetAlwaysOn{false});
  ask(request::UploadStats{});

  // Each registration's logs may name its own organisation and not the other one.
  for (const auto& [id, name, other] :
       {std::tuple(acme, "acme", "globex"), std::tuple(globex, "globex", "acme")}) {
    const std::string logs = "/v0/" + id + "/observe_events";
    // The logs are sent in the background, and without this wait the loop might pass over an empty
    // list.
    bed.wait_for_request(logs);
    for (const bed::Request& request : bed.requests(logs)) {
      EXPECT_EQ(request.status, 200);
      EXPECT_THAT(request.body, HasSubstr(std::string(R"("account_name":")") + name));
      EXPECT_THAT(request.body, Not(HasSubstr(std::string(R"("account_name":")") + other)));
    }
  }
  // All statistics of the time with acme went to acme before the first ones went to globex.
  auto reports = bed.requests("report_aggregate_stats");
  // The inner function keeps its own copy of the id, because it is used after the outer call has
  // returned.
  auto is_for = [](const std::string& id) {
    return [id](const bed::Request& request) { return request.path.contains(id); };
  };
  // Needed beside the next check, which would also hold if acme had received no report at all.
  EXPECT_TRUE(std::ranges::any_of(reports, is_for(acme)));
  // The order acme, acme, globex passes, while acme, globex, acme does not.
  EXPECT_TRUE(std::ranges::is_partitioned(reports, is_for(acme)));
}

TEST_F(Organization, ConnectsAMacWhoseResolversItLeavesAlone) {
  // No request to register or connect follows: the managed policy alone has to bring the Mac
  // online.
  enrol_unattended("<key>switch_locked</key><true/><key>non_primary_dns</key><true/>");
  mac.wait_for_status("Connected");
  EXPECT_THAT(mac.fetch("https://site.example").value_or(""), HasSubstr("tunnel"));
}

// Devices go back to this version, and their policy keeps what the next one has brought.
TEST_F(Organization, KeepsItsDevicesWhenItsPolicyHasValuesThatTheyDoNotKnow) {
  const std::string id = enrol();
  // An unknown mode stands beside two values that are known. The support URL shows that the rest
  // of the policy is still taken over.
  bed.set_policy(
      R"({"operation_mode": "something_new", "allowed_to_leave": false, "support_url": "u"})");
  ask(request::RefreshRegistration{});
  EXPECT_EQ(ask(request::GetSupportUrl{}), "u");

  // The daemon must not run while its file is edited, as it could write its own state over the
  // change.
  mac.stop_daemon();
  std::string stored = fs::read_to_string_nofollow(paths::system_reg_config_path()).value();
  const std::string unset = R"("operation_mode":null)";
  // Leaves the file as a newer version might have written it. If the text to replace were not
  // there, `replace` would throw, so the test cannot go on with an unchanged file.
  stored.replace(stored.find(unset), unset.size(), R"("operation_mode":"something_new")");
  // The checksum no longer fits the edited text, so it is cut off with all that follows it, and
  // the brace closes the object again.
  stored.replace(stored.rfind(R"(,"checksum")"), stored.npos, "}");
  fs::atomic_write_with(paths::system_reg_config_path(), stored).value();
  start();
  // The same id and a single device show that the stored registration was read and not replaced by
  // a new one.
  EXPECT_EQ(registration_id(), id);
  EXPECT_EQ(ask(request::GetAppSettings{})->allowed_to_leave, false);
  EXPECT_THAT(bed.devices(), SizeIs(1));
}

TEST_F(Organization, IsToldThePosture) {
  const std::string rule = "00000000-0000-0000-0000-000000000001";
  bed({"org",
       R"({"posture": {")" + rule + R"(": {"id": ")" + rule +
           R"(", "name": "wall", "type": "firewall", "check": {}, "match": [{"platform": "mac"}]}}})"});
  enrol();
  EXPECT_THAT(bed.wait_for_request("patch_posture_rules").body, HasSubstr(rule));
  EXPECT_THAT(ask(request::RunDevicePosture{vayl_ipc::OutputFormat::Json}), HasSubstr("wall"));
  // The run on request has to be reported before the Mac sleeps. Otherwise its report could be
  // taken for the one after waking.
  bed.wait_for_request("patch_posture_rules", 2);
  bed({"sleep"});
  bed({"wake"});
  bed.wait_for_request("patch_posture_rules", 3);

  ask(request::DeleteRegistration{});
  // The results go with the registration. An empty list reads "[]" in the text format too.
  EXPECT_EQ(ask(request::GetDevicePosture{vayl_ipc::OutputFormat::Text}), "[]");
}

TEST_F(Organization, HasItsRootTrustedAsLongAsItListsIt) {
  // Polls, because the store may follow a little after the request. With the bed's own root,
  // trusts(1) waits for two entries and trusts(0) for one.
  auto trusts = [](std::ptrdiff_t count) {  // beside the bed's own
    bed::wait_until("the roots to follow", [=] {
      const std::string roots = platform::resolve("/var/db/platform/trusted_roots");
      return std::distance(std::filesystem::directory_iterator(roots), {}) == count + 1;
    });
  };
  bed({"account-root", "add"});
  enrol();
  trusts(1);
  bed({"account-root", "remove"});
  ask(request::RefreshRegistration{});
  trusts(0);
  bed({"account-root", "add"});
  ask(request::RefreshRegistration{});
  trusts(1);

  // The new registration does not belong to the organisation, so the root has to go although the
  // account still lists it.
  ask(request::DeleteRegistration{});
  ask(request::NewRegistration{});
  trusts(0);
}

TEST_F(Organization, LetsTheUserChooseAmongItsVirtualNetworks) {
  const std::string usual = "00000000-0000-0000-0000-00000000000a";
  const std::string other = "00000000-0000-0000-0000-00000000000b";
  // The ids are put between the quotes of a one-element list, so a caller with two of them brings
  // the inner quotes along: a", "b becomes ["a", "b"].
  auto allow = [&](const std::string& ids) {
    bed.set_policy(R"({"virtual_networks": {"default": ")" + usual + R"(", "allowed": [")" + ids +
                   "\"]}}");
  };
  auto in_use = [] { return ask(request::GetAccount{}).virtual_network_in_use; };
  allow(usual + R"(", ")" + other);
  enrol();
  EXPECT_EQ(in_use(), usual);
  // "b" is not a whole id and is refused as such. A well-formed id that the policy does not allow
  // gets another error, as at the end.
  EXPECT_EQ(status_of(request::SetVirtualNetwork{"b"}), "InvalidVNetId");
  ask(request::SetVirtualNetwork{other});
  // The service has to know the choice too, not just the client.
  EXPECT_EQ(bed.devices().at(0).virtual_network, other);
  kill_and_start();
  EXPECT_EQ(in_use(), other);

  allow(usual);
  ask(request::RefreshRegistration{});
  // The user's choice is no longer allowed, so the default takes its place without anyone asking
  // for it.
  EXPECT_EQ(in_use(), usual);
  EXPECT_EQ(status_of(request::SetVirtualNetwork{other}), "VirtualNetworkNotAllowed");
}

TEST_F(Organization, KeepsTheMacsNamesInItsMeshDns) {
  using namespace mesh_dns;
  auto manage = [](MeshDnsOperation operation) { return status_of(request::MeshDns{operation}); };
  auto names = [] { return std::get<Hostnames>(ask(request::MeshDns{List{}})).hostnames; };
  start();
  // Even listing the names needs a registration.
  EXPECT_EQ(manage(List{}), "MissingRegistration");
  ask(request::GuildRegistration{sign_in_token()});

  // Each step builds on those before it. Clearing without a name succeeds while there is none, but
  // fails once "desk" and "spare" both exist, as it does not say which is meant. Renaming "desk"
  // to "spare" fails because that name is taken.
  const std::pair<MeshDnsOperation, const char*> steps[] = {
      {Clear{}, "Success"},
      {Set{"desk"}, "Success"},
      {Set{"DESK"}, "Success"},
      {Set{"spare"}, "Success"},
      {Set{"Spare", true}, "Success"},
      {Clear{}, "InvalidUserData"},
      {Update{"desk", std::nullopt, false}, "InvalidUserData"},
      {Update{"sofa", "couch", false}, "NotFound"},
      {Update{"desk", "spare", false}, "ApiError"},
      {Update{"desk", "bench", false}, "Success"},
  };
  for (const auto& [operation, status] : steps)
    EXPECT_EQ(manage(operation), status) << record::to_json(operation);
  // "Spare" has changed the flag of "spare" and added no second name, and "bench" has taken the
  // place of "desk".
  EXPECT_THAT(names(),
              ElementsAre(MeshDnsHostname{"bench", false}, MeshDnsHostname{"spare", true}));
  // Four settings have succeeded but only "desk" and "spare" were created: case makes no new name.
  EXPECT_THAT(bed.requests("create_device_hostname"), SizeIs(2));

  // Once "spare" is gone a single name is left, so the next step may clear it without naming it.
  EXPECT_EQ(manage(Clear{"SPARE"}), "Success");
  EXPECT_EQ(manage(Clear{}), "Success");
  EXPECT_THAT(names(), IsEmpty());
}

}  // namespace
}  // namespace scenarios
