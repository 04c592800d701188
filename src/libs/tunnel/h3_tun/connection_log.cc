#include "h3_tun/connection_log.h"

#include "async/blocking.h"
#include "error/try.h"
#include "events/log.h"
#include "h3_tun/commands.h"
#include "qlog/writer.h"
#include "qlog_sink/directory.h"

namespace h3_tun {
namespace {

constexpr std::size_t file_buffer_size = 8192;

void attach(corvel::Connection& quic, std::unique_ptr<qlog::QlogSink> sink,
            const std::string& title) {
  quic.set_qlog_sink_with_level(std::move(sink), title,
                                title + " for " + quic.source_id().to_text(),
                                qlog::Importance::base, async::now(), async::wall_now());
}

error::IoResult<> log_to_file(corvel::Connection& quic, const std::string& directory) {
  std::string path = directory + "/" + qlog::qlog_file_name(quic.source_id().to_text());
  attach(quic, TRY(qlog::make_qlog_writer_from_path(path, file_buffer_size)),
         "vayl client dynamic qlog");
  LOG_DEBUG("Enabled dynamic qlog");
  return {};
}

error::IoResult<> log_to_buffer(corvel::Connection& quic,
                                const std::optional<qlog_sink::QlogCollectorHandle>& collector) {
  quic.clear_qlog_sink();
  if (collector) {
    attach(quic, collector->create_sink(quic.source_id().to_text()), "vayl client always-on qlog");
    LOG_DEBUG("Re-installed always-on qlog");
  }
  LOG_DEBUG("Disabled dynamic qlog");
  return {};
}

// `verb` is "enable" or "disable".
bool has_switched(const CommandResult<error::IoResult<>>& answer, std::string_view verb) {
  if (answer && *answer) return true;
  if (answer) {
    LOG_ERROR("Failed to {} dynamic qlog", verb).with("err", answer->error());
  } else if (answer.error() == CommandFailure::not_sent) {
    LOG_ERROR("Failed to send QUIC command. Dynamic qlog cannot be {}d", verb)
        .with("err", answer.error());
  } else if (answer.error() == CommandFailure::unanswered) {
    LOG_ERROR("Failed to {} dynamic qlog due to receive error", verb).with("err", answer.error());
  } else {
    LOG_ERROR("Failed to {} dynamic qlog in the allotted time", verb).with("err", answer.error());
  }
  return false;
}

}  // namespace

ConnectionLog::ConnectionLog(const edge_dialer::TunnelConnectionSettings& settings)
    : state_(settings.qlog) {
  if (settings.always_on_qlog_max_bytes) collector_.emplace(*settings.always_on_qlog_max_bytes);
}

auto ConnectionLog::enable(corvel_async::H3Controller controller, std::string directory)
    -> async::Task<State> {
  auto answer = co_await ask(
      controller, [directory](corvel::Connection& quic) { return log_to_file(quic, directory); });
  if (has_switched(answer, "enable")) state_ = State::Enabled;
  co_return state_;
}

auto ConnectionLog::disable(corvel_async::H3Controller controller) -> async::Task<State> {
  auto answer = co_await ask(controller, [collector = collector_](corvel::Connection& quic) {
    return log_to_buffer(quic, collector);
  });
  if (has_switched(answer, "disable")) state_ = State::Disabled;
  co_return state_;
}

async::Task<bool> ConnectionLog::flush(std::string scid) const {
  auto collector = always_on();
  if (!collector) {
    LOG_DEBUG("No always-on qlog collector to flush");
    co_return true;
  }
  auto directory = co_await async::blocking(qlog_sink::directory_with_room);
  if (!directory) {
    LOG_ERROR("Failed to create qlog dir for flush").with("err", directory.error());
    co_return false;
  }
  auto path = co_await collector->flush(std::move(scid), *std::move(directory));
  if (path) {
    LOG_INFO("Flushed always-on qlog buffer").with("path", *path);
  } else {
    LOG_ERROR("Failed to flush always-on qlog buffer").with("err", path.error());
  }
  co_return path.has_value();
}

}  // namespace h3_tun
