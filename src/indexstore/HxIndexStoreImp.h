#pragma once

// The worker of an index. There is one for each definition and store of documents. It owns the
// index's database and answers the requests of its clients (HxIndexStore.h).
//
// A definition (HxIndexStoreSchema.h) is registered together with the modules of its folder:
//
//   HxIndexStoreImp::addDefinition(registry, "ZuCatalogIndexDefinitions", &catalogSchema);

#include "indexstore/HxIndexStoreQueryServer.h"

namespace talvo {

class ModuleRegistry;

class HxIndexStoreImp final : public Closeable {
 public:
  /// Registers a definition by its name, under which HxIndexStore starts the worker.
  static void addDefinition(ModuleRegistry& registry, std::string name,
                            std::function<HxIndexStoreSchema()> makeSchema);
  /// Makes this thread the worker of an index. `docStoreId` is the id of the documents' store
  /// (IndexSource.h). Raises an Error when it is called again: after a `haltAndDelete` a new worker
  /// is needed.
  static void start(HxIndexStoreSchema schema, std::string_view docStoreId);

  HxIndexStoreImp(HxIndexStoreSchema schema, std::string_view docStoreId);
  /// Closes the index for all clients and deletes its files.
  void haltAndDelete();
  LogSection sendDiagnosticLogData() const;

  // Both raise an Error if the index has been deleted.
  HxIndexStoreQueryServer& queries() const;
  HxIndexStoreMapServer& tables() const;
  std::string_view className() const noexcept override { return "HxIndexStoreImp"; }

 private:
  Ref<IndexDatabase> database_;
  Ref<HxIndexStoreMapServer> mapServer_;
  Ref<HxIndexStoreQueryServer> queryServer_;
};

}  // namespace talvo
