#include "core/Takes.h"

namespace talvo {
namespace {

template <class... P>
using With = void (*)(P...);

static_assert(Takes<With<std::string_view>, std::string>);
static_assert(Takes<With<const std::string&, double>, std::string, int>);
static_assert(Takes<With<Value>, Table> && Takes<With<Table>, Value>);
static_assert(Takes<With<std::optional<Table>>, Table>);
static_assert(Takes<With<>, Table> && Takes<With<Table>, Table, bool>);
static_assert(Takes<With<Table, Value, std::optional<int>>, Table>);
static_assert(Takes<With<Table, Args>, Table> && Takes<With<Table, Args>, Table, int, bool>);
static_assert(Takes<With<Ref<Object>>, Ref<FunctionBody>>);
static_assert(Takes<With<>, void> && Takes<With<Value>, void> && !Takes<With<bool>, void>);
static_assert(Takes<With<Table, bool>>);  // no types are given

static_assert(!Takes<With<Table>, std::string> && !Takes<With<std::string>, Table>);
static_assert(!Takes<With<int>, double> && !Takes<With<int>, bool> && !Takes<With<bool>, int>);
static_assert(!Takes<With<Table>, std::optional<Table>>);
static_assert(!Takes<With<Table, bool>, Table>);
static_assert(!Takes<With<Ref<FunctionBody>>, Ref<Object>>);

}  // namespace
}  // namespace talvo
