#include "extras/LkHostDataEncoder.h"

#include "core/Error.h"
#include "core/NestingLimit.h"
#include "core/Table.h"

namespace talvo {

namespace {

class Encoder {
 public:
  Value operator()(std::nullptr_t) const { return {}; }
  Value operator()(const auto& scalar) const { return scalar; }
  Value operator()(const HostArray& array) const {
    Table list;
    for (size_t i = 0; i < array.size(); i++) list.set(i + 1, inside(array[i]));
    return list;
  }
  Value operator()(const HostDictionary& dictionary) const {
    Table table;
    for (const auto& [key, value] : dictionary) table.set(inside(key), inside(value));
    return table;
  }

 private:
  Value inside(const HostData& data) const {
    if (level_ == kDeepestNesting)
      throw Error(
          "LkHostDataEncoder does not support encoding recursive tables, or nested tables deeper "
          "than " +
          std::to_string(kDeepestNesting) + " levels");
    Encoder next;
    next.level_ = level_ + 1;
    return std::visit(next, data.data);
  }
  int level_ = 0;
};

}  // namespace

Value LkHostDataEncoder::encode(const HostData& data) { return std::visit(Encoder(), data.data); }

}  // namespace talvo
