// The console's locale, and the codes of countries and languages.

#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "xam/locale_tables.h"
#include "zub/core/flags.h"
#include "zub/core/status.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/guest_text.h"

// Turns the configured country into a locale, translates between the numbers of countries, locales
// and languages, and writes their codes as guest text. The lookups answer a number outside their
// tables with 0 or an empty code. The text exports gather their codes and end in WriteCodes, which
// alone decides about errors and buffer sizes. The only setting is the user_country flag, read
// anew at each call.
ZUB_FLAG_UINT32(user_country, 103, "Kernel", "User's country ID").range(0, 255);

namespace zub::kernel::xam {
namespace {

// The locale of a console that plays the games of all regions.
constexpr uint8_t kRegionLocale = 36;

// The table's size is part of its type, so the bound always fits the table. Outside it the answer
// is 0 for numbers and an empty text for codes, which WriteCodes reports as X_E_NOT_FOUND.
template <class T, size_t size>
T EntryOf(const T (&table)[size], uint8_t index) {
  return index < size ? table[index] : T();
}

uint8_t LocaleOfCountry(uint8_t country) {
  const auto locale = std::ranges::find(kCountryOfLocale, country);
  // The position in the table is the locale. If several locales name the country, the lowest wins,
  // and 0 stands for none.
  return locale == std::end(kCountryOfLocale) ? 0 : locale - kCountryOfLocale;
}

uint8_t LocaleOfOnlineCountry(uint8_t country) {
  if (country > kUnknownOnlineCountry) return 0;
  // Both numberings agree except on the unknown country, which is swapped before the search.
  return LocaleOfCountry(country == kUnknownOnlineCountry ? kUnknownCountry : country);
}

std::string_view OnlineCountryCode(uint8_t country) {
  if (country > kUnknownOnlineCountry) return {};
  // The unknown country has a different number online, so it takes its code from the entry for
  // kUnknownCountry.
  return kCountries[country == kUnknownOnlineCountry ? kUnknownCountry : country];
}

std::string_view LocaleCode(uint8_t locale) {
  if (locale >= std::size(kCountryOfLocale)) return {};
  // Locale 0 does not go through kCountryOfLocale: it has the code of the unknown country.
  return kCountries[locale ? kCountryOfLocale[locale] : kUnknownCountry];
}

// Joined by dashes. The length counts the terminator.
X_HRESULT WriteCodes(std::initializer_list<std::string_view> codes, int32_t length,
                     MappedPtr<be_u16> buffer) {
  // Must come before the cast below, which would turn a negative length into a huge one.
  if (length < 0) return X_E_INVALID_ARGUMENT;
  // One unknown part fails the whole text. It is tested ahead of the buffer, so a bad number is
  // told as such even when the buffer is too small.
  if (std::ranges::any_of(codes, &std::string_view::empty)) return X_E_NOT_FOUND;
  const std::u16string text = ToWideUnits(fmt::to_string(fmt::join(codes, "-")));
  // "en" and "US" make en-US, 5 units: a length of 5 is refused and 6 is enough. A null buffer
  // gets the same answer, and nothing is written.
  if (!buffer || static_cast<size_t>(length) <= text.size()) return X_E_INSUFFICIENT_BUFFER;
  WriteWideText({buffer.get(), text.size() + 1}, text);
  return X_S_OK;
}

}  // namespace

uint8_t XamGetLocale_entry() {
  // The flag's range ends at 255, so the cast loses nothing.
  const auto country = static_cast<uint8_t>(FLAGS(user_country));
  // Higher numbers would find locale 0, so they are given the region locale instead.
  return country <= kUnknownOnlineCountry ? LocaleOfOnlineCountry(country) : kRegionLocale;
}
ZUB_EXPORT(XamGetLocale);

// The title tells the highest numbers that it knows.
uint8_t XamGetLocaleEx_entry(uint8_t highest_country, uint8_t highest_locale) {
  const auto country = static_cast<uint8_t>(FLAGS(user_country));
  const uint8_t locale = LocaleOfOnlineCountry(country);
  // Both numbers must be known to the title. Country 103 with a highest country of 100 gives 36,
  // whatever its locale is.
  return country <= highest_country && locale <= highest_locale ? locale : kRegionLocale;
}
ZUB_EXPORT(XamGetLocaleEx);

uint8_t XamGetOnlineCountryFromLocale_entry(uint8_t locale) {
  return EntryOf(kCountryOfLocale, locale);
}
ZUB_EXPORT(XamGetOnlineCountryFromLocale);

// Despite their names, this and the next take the console's own number of a country.
uint8_t XamGetLocaleFromOnlineCountry_entry(uint8_t country) { return LocaleOfCountry(country); }
ZUB_EXPORT(XamGetLocaleFromOnlineCountry);

uint8_t XamGetCountryFromOnlineCountry_entry(uint8_t country) {
  if (country == kUnknownCountry) return kUnknownOnlineCountry;
  // The bound is tested first, so the table is not read beyond it. Numbers with an empty code are
  // gaps, and they give 0.
  return country < kUnknownOnlineCountry && !kCountries[country].empty() ? country : 0;
}
ZUB_EXPORT(XamGetCountryFromOnlineCountry);

uint8_t XamGetLanguageFromOnlineLanguage_entry(uint8_t language) {
  return EntryOf(kLanguageOfOnlineLanguage, language);
}
ZUB_EXPORT(XamGetLanguageFromOnlineLanguage);

X_HRESULT XamGetCountryString_entry(uint8_t country, int32_t length, MappedPtr<be_u16> buffer) {
  return WriteCodes({EntryOf(kCountries, country)}, length, buffer);
}
ZUB_EXPORT(XamGetCountryString);

X_HRESULT XamGetOnlineCountryString_entry(uint8_t country, int32_t length,
                                          MappedPtr<be_u16> buffer) {
  return WriteCodes({OnlineCountryCode(country)}, length, buffer);
}
ZUB_EXPORT(XamGetOnlineCountryString);

X_HRESULT XamGetLanguageString_entry(uint8_t language, int32_t length, MappedPtr<be_u16> buffer) {
  return WriteCodes({EntryOf(kLanguages, language)}, length, buffer);
}
ZUB_EXPORT(XamGetLanguageString);

X_HRESULT XamGetLocaleString_entry(uint8_t locale, int32_t length, MappedPtr<be_u16> buffer) {
  return WriteCodes({LocaleCode(locale)}, length, buffer);
}
ZUB_EXPORT(XamGetLocaleString);

X_HRESULT XamGetOnlineLanguageString_entry(uint8_t language, int32_t length,
                                           MappedPtr<be_u16> buffer) {
  return WriteCodes({EntryOf(kOnlineLanguages, language)}, length, buffer);
}
ZUB_EXPORT(XamGetOnlineLanguageString);

X_HRESULT XamGetLanguageLocaleString_entry(uint8_t language, uint8_t locale, int32_t length,
                                           MappedPtr<be_u16> buffer) {
  // The language comes first, and the length has to hold both codes, the dash and the terminator.
  return WriteCodes({EntryOf(kLanguages, language), LocaleCode(locale)}, length, buffer);
}
ZUB_EXPORT(XamGetLanguageLocaleString);

X_HRESULT XamGetOnlineLanguageAndCountryString_entry(uint8_t language, uint8_t country,
                                                     int32_t length, MappedPtr<be_u16> buffer) {
  // The country is looked up directly, without the swap that OnlineCountryCode makes for the
  // unknown one.
  return WriteCodes({EntryOf(kOnlineLanguages, language), EntryOf(kCountries, country)}, length,
                    buffer);
}
ZUB_EXPORT(XamGetOnlineLanguageAndCountryString);

}  // namespace zub::kernel::xam
