#pragma once

// A photo or an album that a screen has open. Any device can delete it meanwhile. Then the screen
// says so, and every further change is refused with the same message. Changes are also refused once
// the library has closed, such as after signing out:
//
//   const OpenItem photo = OpenItem::photo(catalog, assetId);
//   auto model = make<HxModel>(LkReactive::tableB(
//       Table{{"deletedMessage", photo.deletedMessageB()},
//             {"canCaption", photo.untilDeletedB(true, /*afterwards=*/false)}}));
//   model->onEvent("setCaption(text)", "sets the caption", [=](std::string_view text) {
//     return photo.changeP([&] { return ZuCatCaptions::setAssetCaptionP(*catalog, assetId, text);
//     })
//         ->observeP(&PhotoChanges::reportIfUnsaved);
//   });

#include "bridge/PendingErrors.h"
#include "catalog/ZuCatalogService.h"

namespace talvo {

class OpenItem {
 public:
  static OpenItem photo(const Ref<Catalog>& catalog, std::string_view assetId);
  static OpenItem album(const Ref<Catalog>& catalog, std::string_view albumId);

  const Ref<Catalog>& catalog() const noexcept { return catalog_; }
  const std::string& id() const noexcept { return id_; }
  /// Returns the text that tells the user that the item was deleted.
  const std::string& deletedMessage() const noexcept { return deletedMessage_; }

  // For the model's value.

  /// The text `deletedMessage` once the item was deleted; absent until then.
  Behavior<std::optional<std::string>> deletedMessageB() const {
    return untilDeletedB({}, deletedMessage_);
  }
  /// The value `present`, which can be a behaviour, until the item is deleted; then `afterwards`.
  Behavior<Value> untilDeletedB(const Value& present, const Value& afterwards) const;

  // For the model's events. The message of `errorFor` tells the user what has failed.

  /// Calls `change`, which returns a promise, and returns the outcome of that promise. Fails if the
  /// item was deleted before the change or during it, since the change is then lost. Fails without
  /// calling `change` if the library has closed. A change that fails after another user has signed
  /// in is canceled instead, so that this user doesn't hear of it.
  template <class F>
  auto changeP(F change) const {
    return runP(std::move(change), Replaced::all);
  }
  /// Like `changeP`, for work whose result remains although the item is deleted, such as a copy. So
  /// this succeeds if `work` does, even if the item is deleted meanwhile. If the item was deleted
  /// before, this fails without calling `work`.
  template <class F>
  auto useP(F work) const {
    return runP(std::move(work), Replaced::failures);
  }
  /// Returns the outcome of a change that has no open item, such as a new album. If the change
  /// fails and the library has closed, this fails or is canceled like `changeP`.
  template <class... T>
  static Promise<T...> withoutItemP(Catalog& catalog, const Promise<T...>& change) {
    return Promise<T...>(change->mapP([catalog = Ref(&catalog)](const Outcome& outcome) {
      return checkClosedP(*catalog, outcome);
    }));
  }
  /// Returns whether `changeP` or `useP` has failed because the item was deleted.
  static bool isDeletion(const Outcome& outcome);
  /// Returns whether `changeP` or `useP` has failed because the library has closed.
  static bool isClosing(const Outcome& outcome);
  /// Returns the error to show for a failure of `changeP` or `useP`: that the item was deleted,
  /// that the library has closed, that the disk is full, or `otherwise` if none is the reason.
  static PendingError errorFor(const Outcome& outcome, const PendingError& otherwise);

 private:
  /// The outcomes of an operation that a deletion of the item replaces.
  enum class Replaced : bool { failures, all };

  OpenItem(const Ref<Catalog>& catalog, std::string_view type, std::string_view id,
           std::string deletedMessage);
  template <class F>
  auto runP(F work, Replaced replaced) const {
    using P = decltype(typed(work()));
    if (const auto refusal = refusalNow()) return P(LkPromises::resolvedPromiseP(*refusal));
    return P(work()->mapP([self = *this, replaced](const Outcome& outcome) {
      return self.checkedP(outcome, replaced);
    }));
  }
  template <class... T>
  static Promise<T...> typed(const Promise<T...>& promise);

  Outcome deletion() const;
  /// Returns why the item can't be changed, as far as this is known without reading its document.
  std::optional<Outcome> refusalNow() const;
  AnyPromise checkedP(const Outcome& outcome, Replaced replaced) const;
  static AnyPromise checkClosedP(const Catalog& catalog, const Outcome& outcome);

  Ref<Catalog> catalog_;
  std::string type_;
  std::string id_;
  std::string deletedMessage_;
  Behavior<std::optional<bool>> isDeleted_;  // without a value until the document has been read
};

}  // namespace talvo
