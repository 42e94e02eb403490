#include "engine/system.h"

#include "engine/common.h"
#include "engine/files.h"

namespace sample {
namespace {

constexpr char kSavePath[] = "save:\\best.dat";

struct State {
  be_u32 best_score;
};
constexpr Global<State, Owner::kSystem> state;

}  // namespace

void Live_Init() { FS_Read(kSavePath, &state->best_score, sizeof(state->best_score)); }
void Live_Shutdown() {}
void Live_Frame() {}

const char* Live_PlayerName() { return "Player"; }

uint32_t Live_BestScore() { return state->best_score; }

void Live_SaveBestScore(uint32_t score) {
  state->best_score = score;
  if (!FS_Write(kSavePath, &state->best_score, sizeof(state->best_score))) {
    Com_Printf("the best score cannot be saved");
  }
}

void Live_AskName() {}
void Live_AskQuit() { Com_Quit_f(); }
bool Live_IsDialogOpen() { return false; }

}  // namespace sample
