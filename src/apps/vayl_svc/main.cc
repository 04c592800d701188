// The privileged daemon.

#include <cstdio>

#include "async/runtime.h"
#include "async/signals.h"
#include "child_process/nobody.h"
#include "events/log.h"
#include "events/text_log.h"

namespace {

async::Task<> serve() {
  async::Signals stop{SIGINT, SIGTERM};
  LOG_INFO("Service started");
  int signal = co_await stop.next();
  LOG_INFO("Service stopped").with("signal", signal);
}

}  // namespace

int main(int count, char** arguments) {
  child_process::exec_as_nobody_if_requested({arguments, static_cast<std::size_t>(count)});
  std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);  // a line at a time, also into a file
  events::install(std::make_shared<events::TextLog>(stdout, events::Level::debug));
  async::Runtime runtime;
  runtime.block_on(serve());
}
