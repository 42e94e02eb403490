/*
 * Checks that pointing at the game's menus moves the cursor, the focus and the selected row to
 * what lies under the pointer. The geometry tests call the resolving functions with plain
 * rectangles. The others build a menu in guest memory, set the pointer, run a hooked game function
 * through Run and read what changed there, in the log and in the registers recorded by Reached.
 * Reached tells of the last Run only, while the hover code remembers earlier frames, so the order
 * of steps in a test matters.
 */
#include <cmath>

#include "overrides/menus/hover_geometry.h"
#include "scripted_game.h"
#include "zub/guest/floating_point.h"
#include "zub/title/input_bridge.h"

namespace qx4::test {
namespace {

namespace mnk = zub::input::mnk;
using game::Item;
using testing::ElementsAre;

constexpr int32_t kNone = -1;

Pointer PointerAt(float x, float y) { return {MakeHoverPoints({x, y}, {1920, 1080}), 0}; }

// The row is the distance below the list's top over the row height, plus the first row shown: 45 /
// 20 gives 2, or 7 when the list starts at row 5. A result past the end is held to the last row,
// and a negative start counts as 0. A height that cannot be right gives way to the list's height
// over its visible rows, 200 / 5 = 40, hence row 1.
TEST(HoverGeometry, ListBoxRows) {
  constexpr Rect kList[] = {{300, 100, 100, 200}};
  const struct {
    Point point;
    ListRows rows;
    int32_t row;
  } cases[] = {
      {{350, 145}, {30, 10, 0, 20}, 2},
      {{350, 145}, {30, 10, 5, 20}, 7},
      {{350, 245}, {10, 10, 5, 20}, 9},  // the last that exists
      {{350, 145}, {30, 10, -4, 20}, 2},
      {{350, 145}, {30, 5, 0, 1}, 1},  // the height is not believed
      {{350, 145}, {30, 5, 0, 209}, 1},
      {{350, 145}, {30, 5, 0, NAN}, 1},
      {{350, 245}, {30, 5, 0, 20}, kNone},  // below the visible rows
      {{520, 145}, {30, 10, 0, 20}, 2},     // beside it
      {{530, 145}, {30, 10, 0, 20}, kNone},
      {{180, 145}, {30, 10, 0, 20}, 5},  // inside it at 1280 by 720
      {{110, 50}, {30, 10, 0, 20}, 0},   // and at 1920 by 1080
  };
  // A point is also tried scaled: 180, 145 misses the list as it stands, but doubled across and
  // times 1.5 down it is 360, 217.5, which is 117.5 into the list and so in row 5.
  for (const auto& [point, rows, row] : cases) {
    EXPECT_EQ(ResolveListBoxHoverRow(kList, PointerAt(point.x, point.y), rows).value_or(kNone), row)
        << point.x << ", " << point.y;
  }
}

// The pointer is 299 below the top. Ten rows in 300 are 30 high and give row 9; thirteen are about
// 23 high and give row 12. The reach to the side ends between 65 and 66.
TEST(HoverGeometry, FeederRows) {
  const struct {
    Rect rect;
    int32_t count;
    int32_t row;
  } cases[] = {
      {{400, 100, 100, 300}, 10, 9},
      {{400, 100, 100, 300}, 30, 12},  // 13 are taken to be visible
      {{400, 100, 100, 300}, 19, 12},
      {{400, 100, 100, 300}, 2, 1},
      {{400, 100, 7, 300}, 10, kNone},
      {{515, 100, 100, 300}, 10, 9},
      {{516, 100, 100, 300}, 10, kNone},
      {{400, 100, 100, 1e30f}, 30, 0},
      {{400, 100, INFINITY, 300}, 10, kNone},
  };
  for (const auto& [rect, count, row] : cases) {
    EXPECT_EQ(ResolveFeederHoverRow({&rect, 1}, PointerAt(450, 399), count).value_or(kNone), row)
        << rect.x << ", " << count;
  }
}

// One menu on the stack, for the third client.
class Hover : public ScriptedGame {
 protected:
  static constexpr uint32_t kClient = 2;

  Hover() {
    Set("mnk_menu_direct_hover_padding", "-2");
    Set("mnk_menu_direct_hover_stable_frames", "1");
    ui->client = kClient;
    ui->stack[0] = menu.guest_address();
    ui->stack_count = 1;
    menu->cursors = cursors.guest_address();
    menu->items = items.guest_address();
    cursor = kNone;
    Answer(Menu_GetFocused, menu.guest_address());
    Answer(Item_IsVisible, 1);
    Script(Item_CanFocus, [this](PPCContext& ctx) {
      zub::guest::EnsureVectorFpMode(ctx);
      return ctx.r4.u32 != disabled;
    });
  }

  game::Ptr<Item> Add(game::ItemRect rect) {
    const auto item = New<Item>();
    item->rect = rect;
    items.get()[menu->item_count] = item.guest_address();
    menu->item_count += 1;
    return item;
  }

  // The menu's cursor after a frame.
  int32_t PointAt(float x, float y) {
    // The old mark is cleared first, so that IsHandled tells of this frame alone. The result of
    // Run shows that the hook still let the game's function go ahead.
    mnk::SetMenuPointer(x, y, true);
    mnk::ClearMenuDirectHoverItem();
    EXPECT_EQ(Run(Menu_Paint, {ui.guest_address(), menu.guest_address()}), kBodyResult);
    return cursor;
  }

  static bool IsHandled() {
    uint32_t counter;
    return mnk::GetMenuPointer(nullptr, nullptr, &counter) && mnk::IsMenuDirectHoverItem(counter);
  }

  const game::Ptr<game::UiContext> ui = New<game::UiContext>();
  const game::Ptr<game::Menu> menu = New<game::Menu>();
  const game::Ptr<game::MenuCursors> cursors = New<game::MenuCursors>();
  const game::Ptr<zub::be_u32> items = New<zub::be_u32>(16);
  zub::be_s32& cursor = cursors->indices[kClient];
  uint32_t disabled = 0;
};

TEST_F(Hover, TheBestHitGetsTheCursor) {
  Add({100, 100, 100, 100});
  Add({100, 100, 40, 20});
  Add({120, 100, 40, 20});
  Add({350, 270, 20, 10});  // under the scaled pointer, when it is in the first
  Add({100, 170, 20, 20})->flags = Item::kDecorationFlag;
  disabled = Add({140, 170, 20, 20}).guest_address();
  const auto aligned = Add({-100, -40, 50, 20});
  aligned->horizontal_alignment = 3;
  aligned->vertical_alignment = 10;
  menu->item_count += 1;  // a null
  const struct {
    Point point;
    int32_t index;
  } cases[] = {{{180, 183}, 0}, {{128, 110}, 1},     {{132, 110}, 2},    {{110, 180}, 0},
               {{150, 180}, 0}, {{360, 275}, 3},     {{60, 74}, 1},      {{560, 450}, 6},
               {{495, 464}, 6}, {{491, 464}, kNone}, {{560, 466}, kNone}};
  // Where items 1 and 2 overlap, the nearer centre wins: 128 is 8 from 120 and 12 from 140. A
  // direct hit goes before a scaled one: 180, 183 is in item 0, though scaled to 360, 274.5 it is
  // in item 3. Decorations and items that refuse the focus yield to the one behind them. Item 6 is
  // placed from the right and bottom of 640 by 480, at 540, 440.
  for (const auto& [point, index] : cases) {
    cursor = kNone;
    EXPECT_EQ(PointAt(point.x, point.y), index) << point.x << ", " << point.y;
    EXPECT_EQ(IsHandled(), index != kNone);
  }
  EXPECT_EQ(log.Count("menu hover probe menu="), 1u);
  EXPECT_EQ(log.Count("menu hover probe item 7 null"), 1u);
  EXPECT_EQ(log.Take().size(), 9u);
}

TEST_F(Hover, TheFocusMovesOnlyWhenItHasTo) {
  const auto item = Add({400, 400, 100, 20});
  int releases = 0;
  Script(Menu_ClearFocus, [&](PPCContext&) { return ++releases; });
  PointAt(450, 410);
  EXPECT_EQ(releases, 1);
  EXPECT_EQ(Reached(Item_ClearState)->r5.u64, 2u);
  EXPECT_EQ(Reached(Item_SetFocus)->r4.u64, item.guest_address());
  PointAt(451, 410);
  EXPECT_FALSE(Reached(Item_SetFocus));
  // The cursor has been moved away, so the focus is set again although the pointer rests on the
  // same item.
  cursor = 5;
  PointAt(451, 410);
  EXPECT_TRUE(Reached(Item_SetFocus));
  Set("mnk_menu_direct_hover_cursor_only", "false");
  cursor = 5;
  PointAt(451, 410);
  EXPECT_FALSE(Reached(Item_SetFocus));
  EXPECT_EQ(Reached(Menu_SetCursor)->r3.u64, kClient);

  // A match in between.
  const uint32_t motion = New<zub::be_f32>().guest_address();
  mnk::AccumulateNativeMouseLookDelta(1, 1);
  // This makes the hover code forget its item, so the focus is set and the probe logged again for
  // an unchanged point.
  Run(CL_GetMouseMovement, {0, motion, motion});
  PointAt(451, 410);
  EXPECT_TRUE(Reached(Item_SetFocus));
  EXPECT_EQ(log.Count("menu hover probe menu="), 2u);
}

TEST_F(Hover, ANewItemWaitsUnlessItIsChosen) {
  Set("mnk_menu_direct_hover_stable_frames", "2");
  Add({400, 300, 100, 20});
  Add({400, 360, 100, 60});
  EXPECT_EQ(PointAt(450, 310), kNone);
  EXPECT_TRUE(IsHandled());
  EXPECT_EQ(PointAt(450, 310), 0);

  mnk::SetMenuPointer(450, 425, true);  // within a key's padding only
  for (const auto& [key, is_down, index] : {std::tuple{154u, 1u, 0}, {13, 0, 0}, {163, 1, 1}}) {
    // The script answers with the cursor as the game's handler finds it, so the result shows
    // whether the hook moved it beforehand. Only the third key does, and without waiting for a
    // second frame.
    Script(Menu_HandleKey, [&](PPCContext&) { return cursor.value(); });
    EXPECT_EQ(Run(Menu_HandleKey, {ui.guest_address(), menu.guest_address(), key, is_down}), index);
    EXPECT_EQ(Reached(Menu_HandleKey)->r5.u64, key);
  }
}

TEST_F(Hover, OnlyTheFrontMenuIsServed) {
  Add({400, 400, 100, 20});
  Answer(Menu_GetFocused, 0);
  ui->stack[0] = 0x100;
  EXPECT_EQ(PointAt(450, 410), kNone);
  EXPECT_EQ(PointAt(450, 411), kNone);
  EXPECT_THAT(log.Take(),
              ElementsAre(fmt::format("QX4 MP: menu hover skipped menu={} top=256 focused=0 "
                                      "active_count=0 stack_count=1",
                                      menu.guest_address())));
  // With this count the menu is served after all, but only when the pointer is inside an item; 390
  // is 10 short of it.
  ui->stack_count = 65;
  EXPECT_EQ(PointAt(390, 410), kNone);  // near is not enough here
  Set("mnk_menu_direct_hover", "false");
  EXPECT_EQ(PointAt(450, 410), kNone);
  Set("mnk_menu_direct_hover", "true");
  EXPECT_EQ(PointAt(450, 410), 0);
  ui->client = 4;
  PointAt(450, 410);
  EXPECT_FALSE(IsHandled());
  for (const GameFunction& hook :
       {Menu_Paint, Menu_HandleKey, Menu_PaintAll, Item_Paint, Item_ListBox_Paint}) {
    EXPECT_EQ(Run(hook, {0, 0}), kBodyResult) << hook.name;
  }
}

TEST_F(Hover, APassServesItsLastMenu) {
  Add({400, 400, 100, 20});
  menu->flags = game::Menu::kSecondPassFlag;
  ui->active_menus[0] = New<game::Menu>().guest_address();
  ui->active_count = 1;
  PointAt(450, 410);
  Run(Menu_PaintAll, {ui.guest_address(), 2});
  EXPECT_FALSE(IsHandled());
  // Nothing is set between the two runs, so the mark that appears comes from this call alone.
  Run(Menu_PaintAll, {ui.guest_address(), 1});
  EXPECT_TRUE(IsHandled());
}

TEST_F(Hover, ListBoxesSelectTheRow) {
  const auto item = Add({400, 300, 100, 100});
  const auto list = New<game::ListBox>();
  item->feeder = 4;
  list->first_rows[kClient] = 3;
  Answer(Item_GetListBox, list.guest_address());
  Script(UI_FeederCount, [](PPCContext& ctx) { return ctx.f[1].f64 == 4 ? 20 : 0; });
  Answer(Item_ListBox_RowCount, 5);
  // Five rows in a height of 100 are 20 each. The pointer is 50 down, two rows below the first
  // shown, which is 3, so row 5 is selected.
  EXPECT_EQ(PointAt(450, 350), 0);
  EXPECT_TRUE(Reached(Item_SetFocus));
  EXPECT_EQ(Reached(Item_ListBox_Select)->r5.u64, 5u);
  EXPECT_EQ(Reached(Item_ListBox_Select)->r6.u64, 5u);
  item->selected_rows[kClient] = 5;
  PointAt(450, 351);
  EXPECT_FALSE(Reached(Item_ListBox_Select));

  mnk::SetMenuPointer(450, 390, true);
  Run(Item_ListBox_Paint, {ui.guest_address(), item.guest_address()});
  EXPECT_EQ(Reached(Item_ListBox_Select)->r6.u64, 7u);
  EXPECT_EQ(Reached(Item_ListBox_Paint)->r4.u64, item.guest_address());
  EXPECT_TRUE(IsHandled());
}

TEST_F(Hover, FeedersSelectThroughTheirMenuWhereTheyCan) {
  const auto item = Add({400, 300, 100, 100});
  item->data_type = Item::kOwnerDrawType;
  item->feeder = 4;
  Answer(UI_FeederCount, 5);
  const auto paint = [&] { Run(Item_Paint, {ui.guest_address(), item.guest_address()}); };
  EXPECT_EQ(PointAt(450, 350), 0);
  EXPECT_EQ(Reached(Menu_SetFeederSelection)->r5.u64, 4u);
  EXPECT_EQ(Reached(Menu_SetFeederSelection)->r6.u64, 2u);
  paint();  // the game has not taken it
  EXPECT_TRUE(Reached(Menu_SetFeederSelection));
  item->selected_rows[kClient] = 2;
  paint();
  EXPECT_FALSE(Reached(Menu_SetFeederSelection));

  // An integer register cannot carry 4.5, so the selection goes through UI_FeederSelection, which
  // takes the feeder as a float.
  item->feeder = 4.5f;
  paint();
  EXPECT_EQ(Reached(UI_FeederSelection)->f[1].f64, 4.5);
  item->feeder = 4;
  // Without a menu on the stack there is none to select through, and the hover code writes the
  // item's selected row itself.
  ui->stack_count = 0;
  mnk::SetMenuPointer(450, 390, true);
  paint();
  EXPECT_EQ(Reached(UI_FeederSelection)->r5.u64, 4u);
  EXPECT_EQ(item->selected_rows[kClient], 4);
}

// No item gives the rectangle here, so it comes from the arguments: 390 + 10 and 280 + 20 make
// 400, 300. The owner is read from the stack, 0x5C above the pointer that Run sets. Counts of 1
// and 513 are turned down; 5 selects row 2 at both paints but is logged once.
TEST_F(Hover, FeedersWithoutAnItemSelectWhileTheyAreDrawn) {
  *game::At<zub::be_u32>(base, 0x7000005C) = 77;
  mnk::SetMenuPointer(380, 350, true);
  for (const uint64_t count : {1, 513, 5, 5}) {
    Answer(UI_FeederCount, count);
    Run(UI_DrawFeeder, {kClient}, {390, 280, 100, 100, 10, 20, 4});
    EXPECT_EQ(Reached(UI_DrawFeeder)->f[1].f64, 390);
    EXPECT_EQ(Reached(UI_FeederSelection) != nullptr, count == 5);
  }
  EXPECT_EQ(Reached(UI_FeederSelection)->r5.u64, 2u);
  EXPECT_THAT(log.Take(), ElementsAre("QX4 MP: ownerdraw feeder hover owner=77 feeder=4 count=5 "
                                      "rect=(400, 300, 100, 100) selection=2"));
}

}  // namespace
}  // namespace qx4::test
