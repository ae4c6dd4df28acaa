#pragma once

// Combines several behaviours into the value of a screen. A struct gives a name to the value of
// each behaviour, and a function converts the struct to the combined value:
//
//   struct Feed {
//     Value rows;
//     bool isRefreshing;
//   };
//   Table shownOf(const Feed& now);
//
//   combineB(&shownOf, {{&Feed::rows, rows}, {&Feed::isRefreshing, refreshing}});

#include "reactive/LkReactive.h"

namespace talvo {

/// A field of the struct, and the source of its value: a behaviour or a plain value. A bool field
/// is true unless the value is absent or false.
template <class Record>
struct FieldSource {
  template <class T>
  FieldSource(T Record::*field, Value source)
      : source(std::move(source)), show([field](Record& record, const Value& value) {
          if constexpr (std::same_as<T, bool>) {
            record.*field = value.isTrue();
          } else {
            record.*field = Parameter<T>::read(value);
          }
        }) {}

  Value source;
  std::function<void(Record&, const Value&)> show;
};

/// Returns a behaviour with the result of `function`, which is called again when a source changes.
/// Closing the behaviour closes the sources.
template <class F, class Record = std::tuple_element_t<0, ParametersOf<F>>>
BehaviorBy<F> combineB(F function,
                       const std::vector<FieldSource<std::type_identity_t<Record>>>& fields) {
  Values sources;
  std::vector<std::function<void(Record&, const Value&)>> shows;
  for (const auto& [source, show] : fields) {
    sources.push(source);
    shows.push_back(show);
  }
  const AnyBehavior values = LkReactive::argTupleB(sources, /*autoClose=*/true);
  return BehaviorBy<F>(
      values->closingMapB([function = std::move(function), shows](Args now) mutable {
        Record record{};
        for (size_t i = 0; i < shows.size(); i++) shows[i](record, now[i]);
        return function(record);
      }));
}

}  // namespace talvo
