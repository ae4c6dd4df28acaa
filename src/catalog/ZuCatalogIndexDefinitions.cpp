#include "catalog/ZuCatalogIndexDefinitions.h"

#include "catalog/IndexTables.h"
#include "core/ModuleRegistry.h"
#include "indexstore/HxIndexStoreImp.h"
#include "runtime/HxCapabilities.h"
#include "transfers/HxZuSyncStatus.h"

namespace talvo {

namespace {

/// "albums" of "CREATE TABLE albums( ... )".
std::string nameIn(const std::string& sql) {
  constexpr size_t kWords = 2;
  size_t begin = 0;
  for (size_t word = 0; word < kWords; word++) begin = sql.find(' ', begin) + 1;
  return sql.substr(begin, sql.find_first_of(" (", begin) - begin);
}

std::string nameOf(const IndexTable& table) {
  return table.tableName.empty() ? nameIn(table.sql) : table.tableName;
}

Table filtered(const char* chain, const Table& definitions) {
  Values result = HxCapabilities::callFilters(chain, {definitions});
  return result[0].table();
}

}  // namespace

HxIndexStoreSchema ZuCatalogIndexDefinitions::indexStoreSchema() {
  Table tables, indexes;
  std::vector<IndexTables::Definition> parts = {IndexTables::ofAssets(), IndexTables::ofTags(),
                                                IndexTables::ofTransfers(),
                                                IndexTables::ofSharing()};
  for (const auto& part : parts) {
    for (const IndexTable& table : part.tables) tables.set(nameOf(table), true);
    for (const std::string& index : part.indexes) indexes.set(nameIn(index), index);
  }
  tables = filtered("ZuCatalogIndexDefinitions.tableDefinitions", tables);
  indexes = filtered("ZuCatalogIndexDefinitions.indexDefinitions", indexes);

  HxIndexStoreSchema schema;
  for (auto& part : parts)
    for (IndexTable& table : part.tables)
      if (tables[nameOf(table)].isTrue()) schema.addTable(std::move(table));
  if (HxCapabilities::getCapability("ZuDocStore.disable"))
    HxZuSyncStatus::generateIndexSchema(schema);
  for (auto [name, sql] : indexes) schema.addIndex(std::string(sql.text()));
  return schema;
}

void ZuCatalogIndexDefinitions::addTo(ModuleRegistry& registry) {
  HxIndexStoreImp::addDefinition(registry, "ZuCatalogIndexDefinitions", &indexStoreSchema);
}

}  // namespace talvo
