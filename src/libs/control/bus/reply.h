#pragma once

#include "async/spawn.h"
#include "bus/message.h"

namespace bus {

// The one answer to a request of type M, for a handler that cannot give it at once. It may be kept
// and handed to other tasks. Dropping it tells whoever asked that no answer will come.
template <Request M>
class Reply {
 public:
  using Answer = typename M::Answer;

  explicit Reply(async::OneshotSender<detail::AnyAnswer> sender) : sender_(std::move(sender)) {}

  // The answer or a failure; `{}` where the answer is void. False when nobody waits for it.
  bool send(error::Result<Answer> answer) {
    if (!answer) return sender_.send(std::unexpected(std::move(answer.error())));
    if constexpr (std::is_void_v<Answer>) {
      return sender_.send(nullptr);
    } else {
      return sender_.send(std::make_shared<Answer>(std::move(*answer)));
    }
  }

  // Answers with what `task` returns.
  template <class T>
  async::Task<> send_result_of(async::Task<T> task) && {
    return deliver(std::move(task), std::move(*this));
  }

  // The same on a detached task, which must own everything that it uses.
  template <class T>
  void defer(async::Task<T> task) && {
    async::spawn("deferred answer", deliver(std::move(task), std::move(*this))).detach();
  }

 private:
  template <class T>
  static async::Task<> deliver(async::Task<T> task, Reply reply) {
    if constexpr (std::is_void_v<T>) {
      co_await std::move(task);
      reply.send({});
    } else {
      reply.send(co_await std::move(task));
    }
  }

  async::OneshotSender<detail::AnyAnswer> sender_;
};

}  // namespace bus
