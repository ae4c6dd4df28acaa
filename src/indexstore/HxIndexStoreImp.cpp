/*
 * Sets up one index on a worker thread and passes client messages on to it. The registered
 * module's function builds the schema and calls start, which makes one object and shares it among
 * the message handlers. Queries go to the query server, which is built on the map server, which in
 * turn uses the database and the document source. Once the object is closed, handlers that ask for
 * either server raise an Error.
 */
#include "indexstore/HxIndexStoreImp.h"

#include "core/ModuleRegistry.h"
#include "core/Universe.h"
#include "indexstore/HxIndexStoreMessages.h"
#include "runtime/workers/HxRequestDispatcher.h"

namespace talvo {

namespace Messages = HxIndexStoreMessages;

namespace {

struct Start final : ModuleState {
  // Set before the index is made and not reset here, so a start that fails halfway also uses up
  // the one start of its Universe.
  bool hasHappened = false;
};

using Encoder = std::function<Value(const Rows& rows)>;

/// Returns the encoder that a text like "PhotoGrid.byYear" names. Without a name, returns one that
/// packs the rows, so that they can be sent to other threads.
Encoder encoderNamed(std::string_view name) {
  if (name.empty()) return [](const Rows& rows) { return Value(make<DataBlob>(rows.block())); };
  const size_t point = name.find('.');
  // The first point splits the text: in "PhotoGrid.byYear" it is at 9, which gives the namespace
  // "PhotoGrid" and the function "byYear". Texts like ".byYear" or "PhotoGrid." lack one half and
  // are refused before a module is loaded.
  if (point == name.npos || point == 0 || point + 1 == name.size())
    throw Error("malformed encoder : no namespace");
  const Function* encoder =
      ModuleRegistry::load(name.substr(0, point)).function(name.substr(point + 1));
  if (!encoder) throw Error("No such field in namespace");
  return [encoder = *encoder](const Rows& rows) { return encoder(rows)[0]; };
}

}  // namespace

void HxIndexStoreImp::addDefinition(ModuleRegistry& registry, std::string name,
                                    std::function<HxIndexStoreSchema()> makeSchema) {
  registry.add(std::move(name), [makeSchema = std::move(makeSchema)](Module& module) {
    module.functions.emplace(
        "initMessageProcessor",
        Function([makeSchema](std::string_view docStoreId) { start(makeSchema(), docStoreId); }));
  });
}

void HxIndexStoreImp::start(HxIndexStoreSchema schema, std::string_view docStoreId) {
  if (std::exchange(Universe::current().state<Start>().hasHappened, true))
    throw Error("Can only create one HxIndexStoreImp per message processor");
  auto index = make<HxIndexStoreImp>(std::move(schema), docStoreId);

  using HxRequestDispatcher::onMessage;
  using Text = std::string_view;
  onMessage(Messages::queryP,
            [index](Text sql, const Table& arguments, std::optional<Table> ids, Text encoder) {
              return index->queries()
                  .queryP({.sql = std::string(sql), .arguments = arguments, .tempIds = ids})
                  ->mapDataP(encoderNamed(encoder));
            });
  onMessage(Messages::queryB,
            [index](Text sql, const Table& arguments, std::optional<Table> ids, Text encoder,
                    double calm, bool notice, Text threadName, Text traceback) {
              // The name is resolved before the query is made, so a wrong encoder name raises an
              // Error before queryB is called.
              auto encode = encoderNamed(encoder);
              Behavior rows = index->queries().queryB({.sql = std::string(sql),
                                                       .arguments = arguments,
                                                       .tempIds = ids,
                                                       .calm = calm,
                                                       .outOfDateNotice = notice,
                                                       .threadName = std::string(threadName),
                                                       .traceback = Traceback::ofBytes(traceback)});
              // Each result is a pair: the encoded rows and the out-of-date flag. The flag is read
              // from the notes of the rows here, because an encoder's value needn't contain it.
              return Behavior<Value, bool>(rows->closingMapB([encode](const Rows& rows) {
                return Values{encode(rows), rows.notes().isOutOfDate};
              }));
            });
  onMessage(Messages::sizeOfIndexQueueB, [index] { return index->tables().sizeOfIndexQueueB(); });
  HxRequestDispatcher::onMessageNoCancel(Messages::haltAndDelete,
                                         [index] { index->haltAndDelete(); });
}

HxIndexStoreImp::HxIndexStoreImp(HxIndexStoreSchema schema, std::string_view docStoreId) {
  LkLogging::log("HxIndexStoreImp " + std::string(docStoreId))
      .debug("initializing with docStore = %s", docStoreId);
  auto documents = make<IndexSource>(docStoreId);
  addCloseTarget(documents);
  database_ = make<IndexDatabase>(std::move(schema), documents);
  addCloseTarget(database_);
  mapServer_ = make<HxIndexStoreMapServer>(documents, database_);
  addCloseTarget(mapServer_);
  queryServer_ = make<HxIndexStoreQueryServer>(mapServer_);
  HxCloseSupport::mustCloseAtThreadTermination(this);
  // Registered last, because the provider reads database_, mapServer_ and queryServer_, which must
  // be set by then.
  HxDiagnosticLog::addLogProvider(this, [this] { return sendDiagnosticLogData(); });
}

void HxIndexStoreImp::haltAndDelete() {
  // Closing comes first, so that queries() and tables() already refuse requests when the files are
  // deleted. database_ still refers to the closed database, which deleteFiles needs.
  close();
  database_->deleteFiles();
}

HxIndexStoreQueryServer& HxIndexStoreImp::queries() const {
  (void)tables();
  return *queryServer_;
}

HxIndexStoreMapServer& HxIndexStoreImp::tables() const {
  if (hasBeenOrWillBeClosed()) throw Error("The index has been deleted");
  return *mapServer_;
}

LogSection HxIndexStoreImp::sendDiagnosticLogData() const {
  Table queries = queryServer_->queryBStats();
  // Has to be read before the next line clears the entry. The total then gets a field of its own,
  // apart from the list of queries.
  Value created = queries["nQueryBehaviorsCreated"];
  queries.set("nQueryBehaviorsCreated", {});
  return {.name = "Index Store Performance :: " + Universe::current().name(),
          .id = "HxIndexStoreImp-" + HxDiagnosticLog::threadInId(),
          .weight = 1800,
          .body = Table{{"path", database_->path()},
                        {"currentQueryRequests", queries},
                        {"tableUpdateProfile", mapServer_->indexUpdatePerformanceStats()},
                        {"nQueryRequestsCreated", created},
                        {"nQueryRequestsActive", queries.length()},
                        {"existingIndexStatus", database_->existingIndexStatus()}}};
}

}  // namespace talvo
