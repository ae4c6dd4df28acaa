/*
 * Puts together the schema of a catalog's index and opens index stores that use it. The
 * definitions from IndexTables become plain records, pass through the host's filters and are
 * turned back into a schema, to which tables are added before indexes. Index stores refer to the
 * schema by name, so addTo has to run before a store made by indexOver looks it up.
 */
#include "catalog/ZuCatalogIndexDefinitions.h"

#include <algorithm>

#include "catalog/IndexTables.h"
#include "core/ModuleRegistry.h"
#include "docstore/overlay/ZuDocStore.h"
#include "docstore/slots/HxDocStore.h"
#include "indexstore/HxIndexStoreImp.h"
#include "runtime/HxCapabilities.h"
#include "transfers/slots/HxZuSyncStatus.h"

namespace talvo {

namespace {

// addTo and indexOver must use the same name, or the store won't find the definition.
constexpr const char* kName = "ZuCatalogIndexDefinitions";

/// Returns the name in a CREATE statement: "albums" for "CREATE TABLE albums( ... )".
std::string nameIn(const std::string& sql) {
  // Exactly two words may precede the name. In "CREATE TABLE albums( ... )" the spaces at 6 and 12
  // move `begin` to 7 and then 13; the name ends before the parenthesis at 19.
  constexpr size_t kWords = 2;
  size_t begin = 0;
  for (size_t word = 0; word < kWords; word++) begin = sql.find(' ', begin) + 1;
  return sql.substr(begin, sql.find_first_of(" (", begin) - begin);
}

std::string nameOf(const IndexTable& table) {
  return table.tableName.empty() ? nameIn(table.sql) : table.tableName;
}

// Converts table definitions to the records that filters get, and back.

using Map = decltype(IndexTable::map);

/// Returns the table's `map` as a function that filters can call: with a document, and a function
/// that gets the values of each row.
Function callable(const IndexTable& table) {
  HxIndexStoreSchema schema;  // only to count the columns
  schema.addTable(table);
  return Function([map = table.map, columns = schema.tables().begin()->second.columns](
                      const Table& document, const Function& emit) {
    // Collects the values of all rows in one flat list. With 3 columns and 6 values, `emit` is
    // called for the values from 0 and from 3.
    Emit rows(columns);
    map(document, rows);
    for (size_t row = 0; row < rows.values().size(); row += columns)
      emit(Args(&rows.values()[row], columns));
  });
}
// The counterpart of `callable`. Rows are copied and passed on only after `map` has returned: a
// function that the host keeps and calls later can't reach an `emit` that is gone, and a `map`
// that throws halfway adds no rows.
Map native(const Function& map) {
  return [map](const Table& document, Emit& emit) {
    auto rows = std::make_shared<std::vector<Values>>();  // `map` may keep the function
    map(document, Function([rows](Args row) { rows->emplace_back(row); }));
    for (const Values& row : *rows) emit(Args(row));
  };
}

Table described(const IndexTable& table, const Function& map) {
  auto list = [](const std::vector<std::string>& names) {
    Table result;
    for (const std::string& name : names) result.append(name);
    return result;
  };
  return {{"sql", table.sql},
          {"tableName", table.tableName},
          {"fields", list(table.fields)},
          {"niceToHave", list(table.niceToHave)},
          {"mapVersion", table.mapVersion},
          {"map", map}};
}
// The inverse of `described`. The host may omit fields: they become an empty text or list. The map
// is passed separately because indexStoreSchema chooses which one to use.
IndexTable declared(const Table& description, Map map) {
  auto text = [&](const char* field) {
    const Value& value = description[field];
    return value.isAbsent() ? "" : std::string(value.text());
  };
  auto list = [&](const char* field) {
    std::vector<std::string> names;
    if (const Value& value = description[field]; !value.isAbsent())
      for (const Value& name : value.table().items()) names.emplace_back(name.text());
    return names;
  };
  return {.sql = text("sql"),
          .tableName = text("tableName"),
          .fields = list("fields"),
          .niceToHave = list("niceToHave"),
          .mapVersion = text("mapVersion"),
          .map = std::move(map)};
}

// A filter has to return the table of definitions as its first result.
Table filtered(const char* chain, const Table& definitions) {
  Values result = HxCapabilities::callFilters(chain, {definitions});
  return result[0].table();
}

}  // namespace

HxIndexStoreSchema ZuCatalogIndexDefinitions::indexStoreSchema() {
  Table tables, indexes;
  std::vector<std::pair<Function, Map>> own;  // to call our own maps directly
  for (const auto& part : {IndexTables::ofAssets(), IndexTables::ofTags(),
                           IndexTables::ofTransfers(), IndexTables::ofSharing()}) {
    for (const IndexTable& table : part.tables) {
      // Remembers which function stands for which of our maps, for the comparison after the
      // filters.
      own.emplace_back(callable(table), table.map);
      tables.set(nameOf(table), described(table, own.back().first));
    }
    for (const std::string& index : part.indexes) indexes.set(nameIn(index), index);
  }
  // Runs after all four parts are gathered, so that the host sees the complete set.
  tables = filtered("ZuCatalogIndexDefinitions.tableDefinitions", tables);
  indexes = filtered("ZuCatalogIndexDefinitions.indexDefinitions", indexes);

  HxIndexStoreSchema schema;
  for (auto [name, description] : tables) {
    const Function map = description.table()["map"].function();
    // A function that the host passed on unchanged is found here, and the original map is used
    // without converting each row twice. A replaced or new one isn't found and is wrapped by
    // `native`.
    auto known = std::ranges::find(own, map, &std::pair<Function, Map>::first);
    schema.addTable(
        declared(description.table(), known == own.end() ? native(map) : known->second));
  }
  // Added only if no table has this name yet, so a definition from the host takes precedence.
  if (HxCapabilities::getCapability("ZuDocStore.disable") &&
      !schema.tables().contains("zuSyncStatusForUI"))
    HxZuSyncStatus::generateIndexSchema(schema);
  // The name was only a key for the filters; the schema gets just the SQL.
  for (auto [name, sql] : indexes) schema.addIndex(std::string(sql.text()));
  return schema;
}

void ZuCatalogIndexDefinitions::addTo(ModuleRegistry& registry) {
  HxIndexStoreImp::addDefinition(registry, kName, &indexStoreSchema);
}

Ref<HxIndexStore> ZuCatalogIndexDefinitions::indexOver(const DocumentStore::Opened& documents) {
  // Slots take precedence. Without them the store has to be a ZuDocStore, because the cast below
  // doesn't check it.
  if (documents.slots) return make<HxIndexStore>(documents.slots, kName);
  return make<HxIndexStore>(Ref(static_cast<ZuDocStore*>(documents.store.get())), kName);
}

}  // namespace talvo
