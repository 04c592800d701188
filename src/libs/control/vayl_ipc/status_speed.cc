// Microseconds from question to answer, one at a time, the best of several rounds.
//
//   vayl_ipc_status_speed status    of the daemon that runs, through the client
//   vayl_ipc_status_speed echo      of a process that sends as many bytes back, with bare calls

#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>

#include "async/runtime.h"
#include "daemon_status/daemon_status.h"
#include "vayl_ipc/client.h"

namespace {

using Clock = std::chrono::steady_clock;
constexpr int rounds = 10;
constexpr int per_round = 5000;

double microseconds_each(Clock::time_point start) {
  return std::chrono::duration<double, std::micro>(Clock::now() - start).count() / per_round;
}

async::Task<double> status() {
  auto client = (co_await vayl_ipc::AsyncIpcClient::connect()).value();
  double best = 1e9;
  for (int round = 0; round < rounds; ++round) {
    auto start = Clock::now();
    for (int i = 0; i < per_round; ++i)
      (co_await client.send(vayl_ipc::request::GetDaemonStatus{})).value();
    best = std::min(best, microseconds_each(start));
  }
  co_return best;
}

double echo() {
  int ends[2];
  char bytes[100] = {};
  if (::socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) std::abort();
  if (::fork() == 0) {
    ::close(ends[0]);
    while (::read(ends[1], bytes, sizeof(bytes)) > 0 &&
           ::write(ends[1], bytes, sizeof(bytes)) > 0) {
    }
    ::_exit(0);
  }
  double best = 1e9;
  for (int round = 0; round < rounds; ++round) {
    auto start = Clock::now();
    for (int i = 0; i < per_round; ++i) {
      if (::write(ends[0], bytes, sizeof(bytes)) <= 0 || ::read(ends[0], bytes, sizeof(bytes)) <= 0)
        std::abort();
    }
    best = std::min(best, microseconds_each(start));
  }
  return best;
}

async::Task<double> on_the_worker() {
  auto task = async::spawn("status", status());
  co_return (co_await task.wait()).value();
}

}  // namespace

int main(int count, char** arguments) {
  bool is_echo = count > 1 && std::string_view(arguments[1]) == "echo";
  std::printf("%.1f\n",
              is_echo ? echo() : async::Runtime({.threads = 1}).block_on(on_the_worker()));
}
