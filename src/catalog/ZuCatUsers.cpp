#include "catalog/ZuCatUsers.h"

#include "reactive/SharedBehavior.h"

namespace talvo {

namespace {

struct State {
  SharedBehavior<Value> users;
};

}  // namespace

Behavior<Value> ZuCatUsers::catalogUsersB(ZuCatalogServiceImp& catalog) {
  return catalog.state<State>().users.get([&] {
    return catalog.docStore()
        .fieldValueB("catalog", catalog.getCatalogId(), "catalogUsers")
        ->mapB([](Value users) { return users; });
  });
}

}  // namespace talvo
