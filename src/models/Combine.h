#pragma once

// What a screen shows is often made of several behaviours. A struct names what each of them holds,
// for the function that makes one value of them:
//
//   struct Feed {
//     Value rows;
//     bool isRefreshing;
//   };
//   Table shownOf(const Feed& now);
//
//   combineB(&shownOf, {{&Feed::rows, rows}, {&Feed::isRefreshing, refreshing}});

#include "core/LkTableUtils.h"
#include "reactive/LkReactive.h"

namespace talvo {

/// A field, and the behaviour or plain value that it shows. A bool says whether that is true.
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

/// The function over a struct of the sources' values. Closing the result closes them.
template <class F, class Record = std::tuple_element_t<0, ParametersOf<F>>>
AnyBehavior combineB(F function,
                     const std::vector<FieldSource<std::type_identity_t<Record>>>& fields) {
  Values sources;
  std::vector<std::function<void(Record&, const Value&)>> shows;
  for (const auto& [source, show] : fields) {
    sources.push(source);
    shows.push_back(show);
  }
  return LkReactive::argTupleB(sources, /*autoClose=*/true)
      ->closingMapB([function = std::move(function), shows](Args now) mutable {
        Record record{};
        for (size_t i = 0; i < shows.size(); i++) shows[i](record, now[i]);
        return function(record);
      });
}

/// What is shown already, if the new value says the same: so it isn't sent again.
inline Value showIfNew(Value& shown, const Value& now) {
  if (!LkTableUtils::deepEquals(shown, now)) shown = now;
  return shown;
}

}  // namespace talvo
