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
/// library's id as `libraryId`. Fails if somebody is signed in already. Missing arguments are asked
/// for with `ask`; without `ask`, none may be missing.
AnyPromise signUpP(const Text& email, const Text& password, const Text& firstName,
                   const Text& lastName, const Question& ask = {});

/// Signs in with an account that exists, and finds its library if this device has opened none yet
/// (TalZuAccountService::defaultCatalog). The arguments are those of `signUpP`.
AnyPromise signInP(const Text& email, const Text& password, const Question& ask = {});

/// Returns the functions `signIn`, `signUp`, `signOut` and `resetPassword` for the prompt.
std::vector<Described<Value>> commands(const Question& ask);

}  // namespace talvo::SignIn
