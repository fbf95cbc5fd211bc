#pragma once

#include <string>

/// Takes translations from the system's catalogues of this name. Call it before any text is made.
void BindTranslations(const char* domain);

/// The text in the user's language.
const char* Translate(const char* text);

/// A text with the value in the place of its "%s" or "%d", if its translator has kept that.
std::string Fill(std::string text, const std::string& value);
