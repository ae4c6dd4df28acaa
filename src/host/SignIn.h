#pragma once

// How people sign in at the prompt. The program takes the part of an app's login view: it is given
// the same pages and loads the same addresses, but shows none of them; it fills in their forms.

#include "core/Usage.h"
#include "reactive/LkPromises.h"

namespace talvo::SignIn {

/// Asks the person at the terminal; a secret isn't shown. Whoever answers nothing gives up.
using Question = std::function<Promise<std::string>(const std::string& text, bool isSecret)>;

using Text = std::optional<std::string>;

/// Makes an account, and signs in. Without `ask`, everything has to be given.
AnyPromise signUpP(const Text& email, const Text& password, const Text& firstName,
                   const Text& lastName, const Question& ask = {});

/// signIn, signUp, signOut and resetPassword, for whom the prompt lists them.
std::vector<Described<Value>> commands(const Question& ask);

}  // namespace talvo::SignIn
