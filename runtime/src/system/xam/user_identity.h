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

}  // namespace zub::system::xam
