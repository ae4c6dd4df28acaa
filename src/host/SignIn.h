#pragma once

// Signing in at the prompt, or in an app that shows no web pages. This stands in for an app's login
// view. It gets the same pages, but instead of showing them it asks for the fields of their forms,
// and sends the forms.

#include "core/Usage.h"
#include "reactive/LkPromises.h"

namespace talvo::SignIn {

/// Asks the person at the terminal for a text. A secret isn't shown while it is typed. If the
/// answer is empty, signing in fails.
using Question = std::function<Promise<std::string>(const std::string& text, bool isSecret)>;

using Text = std::optional<std::string>;

/// Creates an account with a first library, and signs in. Resolves with a table that has the
/// library's id as `libraryId`; absent if the service stops answering after the sign-in. Fails if
/// somebody is signed in already. Missing arguments are asked for with `ask`; without `ask`, none
/// may be missing.
AnyPromise signUpP(const Text& email, const Text& password, const Text& firstName,
                   const Text& lastName, const Question& ask = {});

/// Signs in with an account that exists, and finds its library. The arguments and the result are
/// those of `signUpP`.
AnyPromise signInP(const Text& email, const Text& password, const Question& ask = {});

/// Returns the id of the library to open for the user who is signed in, and saves it
/// (TalZuAccountService::defaultCatalog). This is the saved one, unless it was deleted or isn't
/// shared with the user any more; then, and if none is saved, one of the user's own. Creates the
/// first library of a new account if the network broke off during the sign-up. Absent if there is
/// no library. Fails if none is saved and the service can't be reached.
Promise<std::optional<std::string>> findLibraryP();
/// Calls `findLibraryP` in the background until it succeeds. `talvo` does this when it starts.
void keepFindingLibrary();

/// Returns the functions `signIn`, `signUp`, `signOut` and `resetPassword` for the prompt.
std::vector<Described<Value>> commands(const Question& ask);

}  // namespace talvo::SignIn
