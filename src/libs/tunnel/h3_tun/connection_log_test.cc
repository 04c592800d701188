#include <gmock/gmock.h>
#include <unistd.h>

#include <thread>

#include "async/blocking.h"
#include "async/testing.h"
#include "fs/directory.h"
#include "fs/file.h"
#include "h3_tun/dialer.h"
#include "masque_testing/device.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"

namespace h3_tun {
namespace {

using namespace std::literals;
using namespace masque_testing;
using enum tunnel_protocol::ConnectionLogState;
using testing::AllOf;
using testing::HasSubstr;

// Reads the trace whose name begins with `prefix`.
std::string trace(const std::string& prefix) {
  for (const std::string& name : fs::read_dir(paths::qlog_path()).value()) {
    if (name.starts_with(prefix))
      return fs::read_to_string_nofollow(paths::qlog_path() + "/" + name).value();
  }
  return "";
}

// The collector has a thread of its own, for which the test clock must wait.
async::Task<> until_buffers_are(std::size_t count) {
  co_await async::blocking([count] {
    while (fs::read_dir(paths::always_on_qlog_buffer_path())
               .value_or(std::vector<std::string>())
               .size() != count)
      std::this_thread::sleep_for(1ms);
  });
}

ASYNC_TEST(ConnectionLog, MovesBetweenTheAlwaysOnBufferAndAFile) {
  platform::TemporaryRoot root;
  Link link(dialer());
  link.attempt.settings.always_on_qlog_max_bytes = 1 << 20;
  CO_ASSERT(co_await link.connect() == "connected");
  const std::string scid = link.tunnel().connection_id().value();
  co_await until_buffers_are(1);

  EXPECT_EQ(co_await link.tunnel().enable_connection_logging("/nowhere"), Disabled);
  EXPECT_EQ(co_await link.tunnel().enable_connection_logging(paths::qlog_path()), Enabled);
  co_await until_buffers_are(0);
  EXPECT_THAT(trace(scid + "-final-"),
              AllOf(HasSubstr("corvel-async qlog"), HasSubstr("handshake")));
  EXPECT_TRUE(co_await link.tunnel().flush_connection_logging());
  EXPECT_EQ(trace(scid + "-flush-"), "");

  co_await async::sleep(2s);
  EXPECT_EQ(co_await link.tunnel().disable_connection_logging(), Disabled);
  EXPECT_THAT(trace(scid + ".sqlog"),
              AllOf(HasSubstr("vayl client dynamic qlog for " + scid), HasSubstr("packet_sent")));
  co_await until_buffers_are(1);
  auto flushing = async::spawn("flush", link.tunnel().flush_connection_logging());
  co_await async::blocking([&] {
    while (!trace(scid + "-flush-").contains("vayl client always-on qlog"))
      std::this_thread::sleep_for(1ms);
  });
  EXPECT_EQ(co_await flushing.wait(), true);

  link.connection.protocol.reset();
  co_await until_buffers_are(0);
}

ASYNC_TEST(ConnectionLog, IsAFileFromTheStartWhenTheSettingsSaySo) {
  platform::TemporaryRoot root;
  Link link(dialer());
  link.attempt.settings.qlog = Enabled;
  const std::string old = paths::create_qlog_dir().value() + "/old.sqlog";
  EXPECT_EQ(::ftruncate(fs::create_file_nofollow(old).value().descriptor(), 1 << 30), 0);
  CO_ASSERT(co_await link.connect() == "connected");
  EXPECT_FALSE(fs::open_nofollow(old)) << "it has to make room";
  EXPECT_EQ(co_await link.tunnel().enable_connection_logging("/nowhere"), Enabled);
  EXPECT_EQ(co_await link.tunnel().disable_connection_logging(), Disabled);
  EXPECT_THAT(trace(link.tunnel().connection_id().value() + ".sqlog"), HasSubstr("handshake"));
}

}  // namespace
}  // namespace h3_tun
