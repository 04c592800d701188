// Requests about the daemon's own working: statistics, tasks, load, experience tests, crashes.

#include <stdexcept>

#include "actor_ipc/dispatcher.h"
#include "actor_ipc/topics.h"
#include "api_client/in_flight.h"
#include "api_dex/messages.h"
#include "async/blocking.h"
#include "error/try.h"
#include "events/log.h"
#include "load_meter/messages.h"
#include "record/describe.h"
#include "registration/registration.h"
#include "stats/formatter.h"
#include "stats/histogram_report.h"
#include "stats/recorder.h"
#include "vayl_stats/messages.h"

namespace actor_ipc {
namespace {

// Answers at once, without a task. A format other than Json gives text.
std::string get_stats(request::GetStats request, const Call& call) {
  using enum stats::StatisticsFormatter;
  return stats::format(request.value == vayl_ipc::OutputFormat::Json ? Json : Text,
                       call.daemon.recorder->export_statistics());
}

// Sorts every histogram's samples.
Task<Outcome<std::string>> get_enhanced_stats(request::GetEnhancedStats request, Call call) {
  // Sorting can take long, so it is handed to async::blocking instead of being done in the
  // coroutine. The lambda captures its own copies of the recorder handle and of the query, and so
  // refers to nothing in the coroutine's frame.
  co_return co_await async::blocking([recorder = call.daemon.recorder, query = request.value] {
    return stats::histogram_report(recorder->export_histograms().histograms, query.metric,
                                   query.group_by);
  });
}

std::string dump_task_state(request::DumpTaskState, const Call& call) {
  // Taken once and used twice, so the log and the client have the same dump.
  std::string dump = call.daemon.dump_tasks();
  // The dump is passed as an argument, not as the format, so braces in it are not read as
  // placeholders.
  LOG_INFO_TO("task-dump", "{}", dump);
  return dump;
}

Task<Outcome<std::string>> in_flight_requests(request::InFlightRequests, Call) {
  // CO_TRY leaves with the error if the ask fails, so to_text is called only on an answer that
  // came. The two functions below make their JSON in the same way.
  co_return CO_TRY(co_await ask_actor(api_client::GetInFlightRequests{})).to_text();
}

Task<Outcome<std::string>> get_system_load(request::GetSystemLoad, Call) {
  co_return record::to_json(CO_TRY(co_await ask_actor(load_meter::GetSystemLoad{})));
}

Task<Outcome<std::string>> get_dex_data(request::GetDexData, Call) {
  co_return record::to_json(CO_TRY(co_await ask_actor(api_dex::GetDexTestResults{})),
                            json::Layout::pretty);
}

// Orders the upload, which may take long, and answers at once.
Task<Outcome<>> upload_stats(request::UploadStats, Call call) {
  // Has to come before the team check, which dereferences the registration. An unregistered client
  // thus learns why it is unregistered, and a registered one outside a team gets
  // InvalidAccountType.
  if (!call.registration) co_return std::unexpected(call.why_unregistered());
  if (!call.registration->secrets.registration_id.is_team())
    co_return std::unexpected(IpcStatus::InvalidAccountType);
  co_await bus::send(vayl_stats::UploadStatistics{});
  co_return {};
}

// Shows that crashes are reported. The client is told CriticalError.
Outcome<> force_panic(request::ForcePanic, const Call&) {
  // Thrown, not returned as an error, so that it leaves the handler the way an unforeseen
  // exception would.
  throw std::logic_error("Forced panic from IPC");
}

}  // namespace

void add_diagnostics_requests(Dispatcher& dispatcher) {
  using namespace request;
  // The handlers differ in form: some return a plain string or an outcome at once, others a task.
  // The coroutines take their Call by value, since they may still need it after a suspension.
  dispatcher.on<GetStats>(get_stats);
  dispatcher.on<GetEnhancedStats>(get_enhanced_stats);
  dispatcher.on<DumpTaskState>(dump_task_state);
  dispatcher.on<InFlightRequests>(in_flight_requests);
  dispatcher.on<GetSystemLoad>(get_system_load);
  dispatcher.on<GetDexData>(get_dex_data);
  dispatcher.on<UploadStats>(upload_stats);
  dispatcher.on<ForcePanic>(force_panic);
}

}  // namespace actor_ipc
