#pragma once

#include <type_traits>

#include "record/type.h"

namespace record {

// ---- Times ----

// A duration in nanoseconds is written as {"secs", "nanos"}, one in a larger unit as its number.
// The longest one stands for all that are longer. What is negative is written as zero.
class DurationType : public Type {
 public:
  bool read(Reader& reader, const json::Node& node, void* value) const final;
  void write(json::Writer& writer, const void* value) const final;
  void debug(DebugText& text, const void* value) const final;
  bool equal(const void* a, const void* b) const final { return count(a) == count(b); }
  void assign(void* to, const void* from) const final { set(to, count(from)); }

 protected:
  ~DurationType() = default;

  virtual std::int64_t units_in_second() const = 0;
  virtual std::int64_t count(const void* value) const = 0;
  virtual void set(void* value, std::int64_t count) const = 0;
};

template <class T>
class DurationOf final : public Typed<T, DurationType> {
  static_assert(T::period::num == 1 && std::is_integral_v<typename T::rep>);
  using Typed<T, DurationType>::get;
  std::int64_t units_in_second() const override { return T::period::den; }
  std::int64_t count(const void* value) const override { return get(value).count(); }
  void set(void* value, std::int64_t count) const override { get(value) = T(count); }
};

template <class T>
  requires requires { typename T::period; } && (!requires { typename T::clock; })
struct TypeOf<T> : Constant<DurationOf<T>> {};

// A point of the system clock with nanoseconds. The latest one, in 2262, stands for all that are
// later.
class TimeType : public Type {
 public:
  bool read(Reader& reader, const json::Node& node, void* value) const final;
  void write(json::Writer& writer, const void* value) const final;
  void debug(DebugText& text, const void* value) const final;
  bool equal(const void* a, const void* b) const final { return nanoseconds(a) == nanoseconds(b); }
  void assign(void* to, const void* from) const final { set(to, nanoseconds(from)); }

 protected:
  ~TimeType() = default;

  virtual std::int64_t nanoseconds(const void* value) const = 0;
  virtual void set(void* value, std::int64_t nanoseconds) const = 0;
};

template <class T>
class TimeOf final : public Typed<T, TimeType> {
  static_assert(T::period::den == 1'000'000'000, "only times in nanoseconds have a written form");
  using Typed<T, TimeType>::get;
  std::int64_t nanoseconds(const void* value) const override {
    return get(value).time_since_epoch().count();
  }
  void set(void* value, std::int64_t nanoseconds) const override {
    get(value) = T(typename T::duration(nanoseconds));
  }
};

template <class T>
  requires requires { typename T::clock; }
struct TypeOf<T> : Constant<TimeOf<T>> {};

}  // namespace record
