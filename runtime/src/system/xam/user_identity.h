// Who the player is when no setting says so.
//
// The first start draws an id and keeps it in a file beside the saves, so that it survives new
// names and networks. It follows from nothing that another machine may have too: peers and the web
// service take players with one id for one player, and most machines have the same name.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string_view>

namespace zub::system::xam {

// Earlier versions derived it from the gamertag and the machine's name. Saves that belong to such
// an id are taken over, unless there are newer ones.
uint64_t KeptXuid(const std::filesystem::path& content_root, std::string_view gamertag);

// After a first start that had no room for the id. False as long as there is none, and when another
// copy of the program has kept its own meanwhile.
bool KeepXuid(const std::filesystem::path& content_root, std::string_view gamertag, uint64_t xuid);

// Where the settings lie that a title keeps for the player.
std::filesystem::path ProfileFolder(const std::filesystem::path& title_folder, uint64_t xuid);

// Earlier versions named that folder after the gamertag. What is found under the name at the
// player's first start is taken over, and nothing later.
void TakeOverProfiles(const std::filesystem::path& content_root, std::string_view gamertag,
                      uint64_t xuid);

}  // namespace zub::system::xam
