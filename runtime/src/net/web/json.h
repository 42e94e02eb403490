// The service's bodies. Its answers may hold anything, so they are read through these alone.
#pragma once

#include <cstdint>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>

namespace zub::system::web {

using Json = nlohmann::json;

// How xuids and session ids stand in bodies.
std::string IdText(uint64_t id);

// An empty text is null, one that is no JSON is discarded.
Json ParseJson(const std::string& text);

// Null when there is no such member, or no object.
const Json& JsonField(const Json& object, const char* key);
// A string, made printable, or an integer's decimal text.
std::string JsonTextField(const Json& object, const char* key, std::string fallback = "");
// An integer's low half, 0 for a negative one, or the number that a string begins with.
uint32_t JsonCountField(const Json& object, const char* key, uint32_t fallback = 0);
std::optional<uint64_t> JsonIdField(const Json& object, const char* key);

}  // namespace zub::system::web
