// The console's numbers for countries, languages and locales. An empty code marks a number that is
// not in use. The online service has numbers of its own.
#pragma once

#include <cstdint>
#include <string_view>

namespace zub::kernel::xam {

// clang-format off
inline constexpr std::string_view kCountries[237] = {
    "ZZ", "AE", "AL", "AM", "AR", "AT", "AU", "AZ", "BE", "BG",  // 0
    "BH", "BN", "BO", "BR", "BY", "BZ", "CA", "",   "CH", "CL",  // 10
    "CN", "CO", "CR", "CZ", "DE", "DK", "DO", "DZ", "EC", "EE",  // 20
    "EG", "ES", "FI", "FO", "FR", "GB", "GE", "GR", "GT", "HK",  // 30
    "HN", "HR", "HU", "ID", "IE", "IL", "IN", "IQ", "IR", "IS",  // 40
    "IT", "JM", "JO", "JP", "KE", "KG", "KR", "KW", "KZ", "LB",  // 50
    "LI", "LT", "LU", "LV", "LY", "MA", "MC", "MK", "MN", "MO",  // 60
    "MV", "MX", "MY", "NI", "NL", "NO", "NZ", "OM", "PA", "PE",  // 70
    "PH", "PK", "PL", "PR", "PT", "PY", "QA", "RO", "RU", "SA",  // 80
    "SE", "SG", "SI", "SK", "",   "SV", "SY", "TH", "TN", "TR",  // 90
    "TT", "TW", "UA", "US", "UY", "UZ", "VE", "VN", "YE", "ZA",  // 100
    "ZW", "AF", "",   "AD", "AO", "AI", "",   "AG", "AW", "BS",  // 110
    "BD", "BB", "BJ", "BM", "BT", "BA", "BW", "BF", "BI", "KH",  // 120
    "CM", "CV", "KY", "CF", "TD", "CX", "CC", "KM", "CG", "CD",  // 130
    "CK", "CI", "CY", "DJ", "DM", "",   "GQ", "ER", "ET", "FK",  // 140
    "FJ", "GF", "PF", "GA", "GM", "GH", "GI", "GL", "GD", "GP",  // 150
    "",   "GG", "GN", "GW", "GY", "HT", "JE", "KI", "LA", "LS",  // 160
    "LR", "MG", "MW", "ML", "MT", "MH", "MQ", "MR", "MU", "YT",  // 170
    "FM", "MD", "ME", "MS", "MZ", "MM", "NA", "NR", "NP", "AN",  // 180
    "NC", "NE", "NG", "NU", "NF", "",   "PW", "PS", "PG", "PN",  // 190
    "RE", "RW", "WS", "SM", "ST", "SN", "RS", "SC", "SL", "SB",  // 200
    "SO", "LK", "SH", "KN", "LC", "PM", "VC", "SR", "SZ", "TJ",  // 210
    "TZ", "TL", "TG", "TK", "TO", "TM", "TC", "TV", "UG", "VU",  // 220
    "VA", "",   "VG", "WF", "EH", "ZM", "ZZ",                    // 230
};

// Two numbers share the code "zh", 8 and 17, so a search by code from the front finds 8 and never
// 17. Whoever needs to tell them apart has to keep the number. Number 10 is empty here.
inline constexpr std::string_view kLanguages[18] = {
    "zz", "en", "ja", "de", "fr", "es", "it", "ko", "zh", "pt",  // 0
    "",   "pl", "ru", "sv", "tr", "nb", "nl", "zh",              // 10
};

// Agrees with kLanguages from 0 to 9, then goes its own way: 10 is a second "zh" here but empty
// there, and "sv" is 17 here but 13 there. A number from one table must not be used as an index
// into the other.
inline constexpr std::string_view kOnlineLanguages[61] = {
    "zz", "en", "ja", "de", "fr", "es", "it", "ko", "zh", "pt",  // 0
    "zh", "pl", "ru", "da", "fi", "nb", "nl", "sv", "cs", "el",  // 10
    "hu", "sk", "id", "ms", "ar", "bg", "et", "hr", "he", "is",  // 20
    "kk", "lt", "lv", "ro", "sl", "th", "tr", "uk", "vi", "ps",  // 30
    "sq", "hy", "bn", "be", "km", "am", "fo", "ka", "kl", "sw",  // 40
    "ky", "lb", "mk", "mt", "mn", "ne", "ur", "rw", "wo", "si",  // 50
    "tk",                                                        // 60
};

// Indexed by the online number, giving an index into kLanguages. Online 10, the second "zh",
// becomes 17, which is also "zh"; 17, "sv", becomes 13; 36, "tr", becomes 14. A language that the
// console lacks becomes 1, English: "da" at 13, for example. Entries must stay in step with
// kOnlineLanguages, and none may be 10, which is not in use.
inline constexpr uint8_t kLanguageOfOnlineLanguage[61] = {
      0,   1,   2,   3,   4,   5,   6,   7,   8,   9,  // 0
     17,  11,  12,   1,   1,  15,  16,  13,   1,   1,  // 10
      1,   1,   1,   1,   1,   1,   1,   1,   1,   1,  // 20
      1,   1,   1,   1,   1,   1,  14,   1,   1,   1,  // 30
      1,   1,   1,   1,   1,   1,   1,   1,   1,   1,  // 40
      1,   1,   1,   1,   1,   1,   1,   1,   1,   1,  // 50
      1,                                               // 60
};

// Locale 0 is none: its country has no locale, and its code is that of no country.
inline constexpr uint8_t kCountryOfLocale[44] = {
      2,   6,   5,   8,  13,  16,  19,  20,  21,  23,  // 0
     25,  32,  34,  24,  37,  39,  42,  46,  44,  50,  // 10
     53,  56,  71,  74,  76,  75,  82,  84,  91,  93,  // 20
    109,  31,  90,  18, 101,  35, 103,  88, 236,  99,  // 30
      4,  89,  45,   1,                                // 40
};
// clang-format on

// Online, the countries below this have the same numbers, and the others have none.
inline constexpr uint8_t kUnknownOnlineCountry = 111;
// The last index of kCountries, whose code is "ZZ". Entry 0 has the same code, so a search for
// "ZZ" from the front gives 0 and not this number. Locale 38 has it as its country. If countries
// are added at the end, this has to be looked at again.
inline constexpr uint8_t kUnknownCountry = 236;

}  // namespace zub::kernel::xam
