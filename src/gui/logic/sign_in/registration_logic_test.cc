/*
 * Takes RegistrationLogic through one device's life against a test daemon: not known yet,
 * registered, a refused logout, then one that succeeds. The daemon's answers read local variables,
 * so the test steers it by assigning to them between the steps.
 */
#include "sign_in/registration_logic.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "ipc_manager/test_daemon.h"

namespace sign_in {
namespace {

using ipc_manager::answer;
using registration::RegistrationInfo;
using registration::VaylAccount;
using std::chrono::milliseconds;
using vayl_ipc::IpcError;
using vayl_ipc::IpcStatus;

const IpcError missing = IpcError::of(IpcStatus::MissingRegistration);

ASYNC_TEST(RegistrationLogic, LogsOut) {
  ipc_manager::TestDaemon daemon;
  vayl_ipc::IpcResult<RegistrationInfo> info =
      RegistrationInfo{.account = VaylAccount::Team{.organization = "acme"}};
  vayl_ipc::IpcResult<> deletion = std::unexpected(IpcError::of(IpcStatus::NotAuthorized));
  daemon.calls.get_registration_info = [&] { return answer(info); };
  daemon.calls.delete_registration = [&] {
    // Only a deletion that succeeds removes the registration, so after the refused one log_out()
    // still reads "acme" and keeps the error.
    if (deletion) info = std::unexpected(missing);
    return answer(deletion);
  };
  ipc_manager::IpcManager manager(daemon);
  repositories::Repositories repositories(manager);
  RegistrationLogic logic(manager.calls(), repositories);
  EXPECT_EQ(logic.state()->kind, RegistrationState::initial);
  co_await async::sleep(milliseconds(1));
  EXPECT_EQ(logic.state()->kind, RegistrationState::registered);
  EXPECT_EQ(logic.state()->team_name, "acme");

  logic.logout();
  co_await async::sleep(milliseconds(1));
  EXPECT_EQ(logic.state()->kind, RegistrationState::registered);
  EXPECT_EQ(logic.state()->error_message, deletion.error().to_text());

  deletion = {};
  logic.logout();
  co_await async::sleep(milliseconds(1));
  // Compares the whole state: the team name, the loading flag and the first attempt's error must
  // be gone too.
  EXPECT_EQ(*logic.state(), (RegistrationState{.kind = RegistrationState::unregistered}));
}

}  // namespace
}  // namespace sign_in
