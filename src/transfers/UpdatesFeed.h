#pragma once

// The service's feed of what has changed in a catalog, as all who follow it read a page.

#include "accounts/ServiceAnswer.h"

namespace talvo::UpdatesFeed {

/// The page in the body of an answer.
Table pageIn(const Value& body);
/// Whether the service has no such page, and never will: who follows its link has to begin anew.
bool isRefused(const ServiceAnswer& answer);

/// Counts a page's entries for the diagnostic log.
void addToHistory(const Table& entries);
/// Charts of how many entries, deletions and assets have come on this thread.
Table history();

}  // namespace talvo::UpdatesFeed
