#pragma once

// Pages of the feed in which the service reports the changes to a catalog.

#include "accounts/ServiceAnswer.h"

namespace talvo::UpdatesFeed {

/// Returns the page in the body of a response; an empty table if the body is empty. Raises an Error
/// if the body isn't a JSON object.
Table pageIn(const Value& body);
/// Returns whether the service refuses this page for good. Its link is then useless, and the feed
/// has to be read from another point.
bool isRefused(const ServiceAnswer& answer);

/// Counts a page's entries for the diagnostic log.
void addToHistory(const Table& entries);
/// Returns charts of how many entries, deletions and assets have arrived on this thread.
Table history();

}  // namespace talvo::UpdatesFeed
