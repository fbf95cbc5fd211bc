#include "gui/translate.h"

#include <libintl.h>

#include <clocale>

void BindTranslations(const char* domain) {
  setlocale(LC_ALL, "");
  bindtextdomain(domain, "/usr/share/locale");
  bind_textdomain_codeset(domain, "UTF-8");
  textdomain(domain);
}

const char* Translate(const char* text) { return gettext(text); }

std::string Fill(std::string text, const std::string& value) {
  const size_t place = text.find('%');
  if (place != std::string::npos) text.replace(place, 2, value);
  return text;
}
