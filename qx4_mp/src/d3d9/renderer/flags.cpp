/*
 * Defines the console settings of the Direct3D 9 renderer, each with its type, name, default,
 * group and help text; nothing here acts on them. Most serve debugging and work in families: one
 * setting selects draws or a shader, and its neighbours say what is done to the selection. Shaders
 * are named either by guest object, an address that changes between loads, or by the low half of
 * the microcode hash, which does not. The defaults leave the debugging aids idle.
 */
#include "d3d9/renderer/flags.h"

// Off by default, so the other backend draws unless this is asked for. The lifecycle mark tells
// the settings system what the help text tells the reader: a new value counts from the next start.
ZUB_FLAG_BOOL(
    qx4_d3d9, false, "GPU",
    "Render QX4 through a native D3D9 device instead of the Yarvik PM4 backend. Launch-time only: "
    "the Yarvik backend is disabled once at GPU init and the D3D9 device is never torn down, so "
    "this cannot be toggled mid-run -- set it before starting the game.")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(qx4_d3d9_record, false, "GPU",
              "Report the deferred-translation recorder's per-frame cost (PROF/record). Recording "
              "itself is unconditional as of step 2 -- every draw executes from its record -- so "
              "this gates the log line only");
// With the overlap, the guest may be well ahead of what has been translated, so a result of the
// draws is there only after a wait such as DrawWorker::WaitUntilIdle.
ZUB_FLAG_BOOL(qx4_d3d9_async, false, "GPU",
              "Translate recorded GPU commands on a worker thread, overlapping our translation "
              "with the guest's own between-draw logic. Ahead of translating at once in every load "
              "that was measured");
// Off is -1 because 0 is a real factor, D3DBLEND_ZERO in kBlendFactors. The number is the guest's
// and not Direct3D's: ordinary alpha blending is source 6 and destination 7 here, but 5 and 6 as
// D3DBLEND values.
ZUB_FLAG_INT32(qx4_d3d9_dbg_blend_src, -1, "GPU",
               "Xenos colour SRC factor of the draws to isolate/verify; -1 = off");
ZUB_FLAG_INT32(qx4_d3d9_dbg_blend_dst, -1, "GPU",
               "Xenos colour DST factor of the draws to isolate/verify; -1 = off");
// Holds a guest address, so a value noted in one run does not carry over to the next.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_blend_ps, 0, "GPU",
                "Restrict the blend isolate/verify to draws using this guest pixel-shader object "
                "(from the BLENDPS log lines); 0 = all matching draws");
ZUB_FLAG_UINT32(
    qx4_d3d9_dbg_pick, 0, "GPU",
    "Debug: set to 1 while pointing at a surface. For ONE frame the scissor is clamped to a box at "
    "the screen centre and every draw is wrapped in an occlusion query; the draws that covered "
    "that box are logged with their material and microcode hash, last line = frontmost. "
    "Auto-disarms. That frame renders only the centre box -- expected, not a fault");
// Signed, since the point may lie on either side of the centre. On a picture 1280 pixels wide the
// centre is at 640, and 100 puts the point 100 pixels away from it.
ZUB_FLAG_INT32(qx4_d3d9_dbg_pick_ox, 0, "GPU",
               "Debug: horizontal offset of the pick point from the screen centre, in pixels. In a "
               "first-person game the VIEWMODEL occupies the centre, so an unoffset pick returns "
               "the weapon rather than what you are aiming at");
ZUB_FLAG_INT32(qx4_d3d9_dbg_pick_oy, 0, "GPU",
               "Debug: vertical offset of the pick point from the screen centre");
// Half of the hash is compared, so two shaders that agree in these bits are dropped together.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_pick_ignore_lo32, 0, "GPU",
                "Debug: drop hits from the shader with these low-32 hash bits when picking. The "
                "viewmodel is drawn late and close, so it wins the nearest-hit ranking whenever it "
                "covers the box. Keyed on the hash, not ps_object, so it survives a restart");
// A side of 8 makes a box of 64 pixels. A larger one forgives poor aim but gathers more draws,
// since more of them touch it.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_pick_size, 8, "GPU",
                "Debug: side length in pixels of the picker box at the screen centre");
// Skipped draws write no depth either, so surfaces of this shader that are normally hidden behind
// others show up too.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_solo_ps, 0, "GPU",
                "Debug: draw ONLY this pixel-shader object -- everything else is skipped. "
                "Wireframe highlighting a large flat surface shows just an outline and one "
                "diagonal, which is easy to miss; solo is unambiguous");
// The rest of the scene stays, which shows where the object sits. Its lines still pass the depth
// test, so what is hidden stays hidden.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_highlight_ps, 0, "GPU",
                "Debug: draw this pixel-shader object in WIREFRAME so it is unmistakable on "
                "screen. Lets a pick be confirmed by eye before anything is probed -- the nearest "
                "draw at a pixel is often a decal or overlay rather than the surface, and probing "
                "the wrong material reads as a false negative");
// Each step halves the index range, and nine halvings tell 2^9 = 512 materials apart, which covers
// 500. If the surface vanishes with 0 to 250, go on with 0 to 125, otherwise with 250 to 375.
ZUB_FLAG_UINT32(
    qx4_d3d9_dbg_hide_matched, 0, "GPU",
    "Debug: SKIP every draw the blend-isolate selection matches (ps / ps_lo-hi / idx_lo-hi) "
    "instead of overriding its blend. Blend overrides can only mark a material that blends, so "
    "they cannot identify an opaque world surface; hiding works for anything. Binary-search "
    "idx_lo/idx_hi and watch for the surface to vanish -- ~9 steps over 500 materials");
// As the upper bound is excluded, the halves 0 to 250 and 250 to 500 share no index and miss none.
// Index 7 alone is 7 to 8.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_blend_idx_lo, 0, "GPU",
                "Debug: with idx_hi, restrict the blend isolate to BLENDPS discovery indices [lo, "
                "hi). Indices are stable within a session, so a whole bisection can be walked in "
                "one run without recomputing value midpoints");
// An exclusive upper bound of 0 could match nothing, which leaves 0 free to mean disabled.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_blend_idx_hi, 0, "GPU",
                "Debug: upper bound (exclusive) of the BLENDPS index range; 0 = disabled");
ZUB_FLAG_UINT32(qx4_d3d9_dbg_force_zero_src_ps, 0, "GPU",
                "Debug: force SRCBLEND=ZERO for draws using this pixel-shader object, so only "
                "dst*(1-alpha) remains and the shader's real alpha becomes visible");
ZUB_FLAG_UINT32(qx4_d3d9_dbg_kill_sampler_ps, 0, "GPU",
                "Debug: pixel-shader object whose sampler slots to unbind (see "
                "dbg_kill_sampler_mask); a killed slot samples as zero");
// Bit n stands for slot n, so 0x5 takes slots 0 and 2. The shader and the mask are both needed:
// with a mask of 0 there is no slot to replace.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_kill_sampler_mask, 0, "GPU",
                "Debug: bitmask of sampler slots to replace for dbg_kill_sampler_ps");
// A shader that tests a channel against 0.5 takes one side with zero and the other with white, so
// running both values shows what each side draws.
ZUB_FLAG_UINT32(
    qx4_d3d9_dbg_kill_sampler_white, 0, "GPU",
    "Debug: 0 = unbind the killed slots (they sample as ZERO), 1 = bind 1x1 opaque WHITE instead. "
    "A shader that predicates on a sampled channel cannot be diagnosed by zeroing it -- zero is "
    "the suspected failure value -- so forcing the opposite is what separates the cases");
ZUB_FLAG_UINT32(qx4_d3d9_dbg_opaque_ps, 0, "GPU",
                "Debug: force SRCBLEND=ONE/DESTBLEND=ZERO for this pixel-shader object, so what "
                "the shader writes is shown verbatim. Required alongside the oC0 register probe: "
                "under the premultiplied blend a register whose .w is 0 turns the draw additive "
                "and reads as white whatever its colour is");
// MapSampler gives the same filter to base map textures alone; this setting widens it to samplers
// whose mips are valid, so distant surfaces will shimmer.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_nomips, 0, "GPU",
                "Debug: force MIPFILTER=NONE on every sampler, so only level 0 is ever sampled. "
                "The confetti speckle is distance-dependent and level 0 is measured clean, so if "
                "the speckle vanishes here it is coming from the mip chain (which we GENERATE on "
                "the host) rather than from the guest texels");
ZUB_FLAG_BOOL(
    qx4_d3d9_dbg_fetchcmp, false, "GPU",
    "Debug: for the material in dbg_blend_ps, compare the fetch constant we read (the guest D3D "
    "shadow copy) against the PM4 register file the reference backend uses (what the GPU was "
    "actually handed). A mismatch means we bind a different texture than the guest asked for");
// Corresponds to honors_base_map in MapSampler. Without it such a texture gets D3DTEXF_LINEAR,
// because MapFilter takes whatever is not point for linear, and the mips are then sampled.
ZUB_FLAG_BOOL(
    qx4_d3d9_basemap, true, "GPU",
    "Honour xenos mip_filter kBaseMap (MIPFILTER=NONE): the game's signal that a texture's mips "
    "are not resident and level 0 is the only valid data. The reference clamps sampling to the "
    "base for these; overriding it is what sampled the unfilled mip pool as the distance confetti");
ZUB_FLAG_UINT32(qx4_d3d9_dbg_mipclamp_ps, 0, "GPU",
                "Debug: pixel-shader object whose sampler mips to clamp");
ZUB_FLAG_UINT32(qx4_d3d9_dbg_mipclamp_mask, 0, "GPU",
                "Debug: bitmask of sampler slots to clamp for dbg_mipclamp_ps");
// Direct3D 9 counts from the most detailed level, so this is the finest one allowed: 2 on a
// texture of 1024 starts at 1024 >> 2 = 256. At 0 no level is refused, so the shader and the mask
// by themselves change nothing.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_mipclamp_level, 0, "GPU",
                "Debug: D3DSAMP_MAXMIPLEVEL for the clamped slots -- refuse mips above this");
ZUB_FLAG_UINT32(qx4_d3d9_dbg_shaderid_n, 0, "GPU",
                "Debug: log the microcode hash of the first N distinct pixel-shader objects drawn. "
                "The hash names tools/new_shader_dump/shader_<HASH>.ucode.frag");
// Both ends belong to the range here, unlike in the index range, so equal bounds select a single
// object. Addresses are unevenly spaced, and halving their range need not halve the number of
// shaders in it.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_blend_ps_lo, 0, "GPU",
                "Restrict the blend isolate/verify to draws whose pixel-shader object is >= this "
                "value; 0 = no lower bound");
ZUB_FLAG_UINT32(qx4_d3d9_dbg_blend_ps_hi, 0, "GPU",
                "Restrict the blend isolate/verify to draws whose pixel-shader object is <= this "
                "value; 0 = no upper bound");
// Off is -1 because slot 0 is a real sampler.
ZUB_FLAG_INT32(qx4_d3d9_dbg_blend_track_sampler, -1, "GPU",
               "With blend verify on, automatically point qx4_d3d9_dbg_track_addr at this "
               "sampler's texture in the matched draw. Avoids hand-copying an address between "
               "runs, which is invalid -- guest allocations move every launch");
// What the device returns are D3DBLEND values: for the guest's factors 6 and 7 that have been
// applied, 5 and 6 come back.
ZUB_FLAG_BOOL(qx4_d3d9_dbg_blend_verify, false, "GPU",
              "With dbg_blend_src/dst set, read the device's ACTUAL render states back for that "
              "config instead of hiding it -- tells apart \"we never issued the blend\" from \"we "
              "issued it and it did not take\"");
ZUB_FLAG_BOOL(qx4_d3d9_dbg_blend_log, false, "GPU",
              "Log every distinct blend configuration the guest asks for, once each "
              "(glass-transparency hunt)");
// The three conditions complement one another: a clean mask says nothing of a newly bound shader,
// nor the shader of new values. If constants look stale, turning this off shows whether the
// skipping is involved.
ZUB_FLAG_BOOL(qx4_d3d9_skip_clean_constants, true, "GPU",
              "Skip the shader constant upload when the guest's dirty mask, the PM4 ring "
              "generation and the bound shader all say nothing changed");
ZUB_FLAG_BOOL(qx4_d3d9_profile, false, "GPU",
              "Debug: log where per-frame renderer time goes (per-phase ms + draw count).");
ZUB_FLAG_UINT32(qx4_d3d9_dbg_dump_sm3_lo32, 0, "GPU",
                "Debug: write the translated SM3 bytecode of the shader whose microcode hash has "
                "these low 32 bits, to sm3_<hash>.bin next to the exe");
ZUB_FLAG_UINT32(qx4_d3d9_dbg_const_obj, 0, "GPU",
                "Debug: guest shader object whose constant register to report");
// Register 0 is a real register, so this value can't switch the report off; the object above does
// that.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_const_reg, 0, "GPU",
                "Debug: HOST constant register index to report for dbg_const_obj");
// Bit n stands for TEXCOORDn, so 0x6 rewrites the reads of TEXCOORD1 and TEXCOORD2. The shader's
// code changes and not the state of a draw, hence the restart.
ZUB_FLAG_UINT32(qx4_d3d9_orphan_texcoords, 0, "GPU",
                "Bitmask of pixel-shader TEXCOORD indices that no vertex shader produces. Reads of "
                "those inputs are rewritten to a constant instead of being left unbound and "
                "undefined by D3D9's semantic linkage")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
// This picks the shader for the whole oc0 family; the settings for register, type, component, sign
// and position say what it shows. The opaque blend that goes with it is keyed on the object, so a
// probe needs both names of the same shader.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_oc0_lo32, 0, "GPU",
                "Debug: for the shader whose microcode hash has these low 32 bits, force the final "
                "colour write to output dbg_oc0_reg instead of the shaded result");
ZUB_FLAG_UINT32(qx4_d3d9_dbg_oc0_reg, 0, "GPU",
                "Debug: temp register index to display via dbg_oc0_lo32");
// With the body gone, pixel kills inside it are gone too, so cut-out parts of a surface fill in.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_solid_lo32, 0, "GPU",
                "Debug: draw the shader with these low-32 hash bits as SOLID MAGENTA, body "
                "discarded. Wireframe highlighting is easy to miss on a large flat surface; this "
                "is not. Keyed on the microcode hash, so it survives a restart -- unlike "
                "ps_object, which is a guest address reassigned on every fastfile load");
// At 0 the selector stays as it is. The picture at 0 then matches that of 1 or 2 wherever the
// shader takes that side by itself.
ZUB_FLAG_UINT32(
    qx4_d3d9_dbg_force_branch, 0, "GPU",
    "Debug: for the dbg_oc0_lo32 shader, force the final colour select to one side -- 1 = always "
    "the first operand (the lit path), 2 = always the second (the fallback). Only the SELECTOR "
    "changes, so every colour and the alpha channel are still computed normally: this answers 'is "
    "the branch choice the bug' without disturbing the values the branch chooses between");
// The two kinds are numbered separately: register 3 is r3 with type 0 and v3 with type 1.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_oc0_type, 0, "GPU",
                "Debug: what dbg_oc0_reg names -- 0 = temp register rN, 1 = INPUT register vN (an "
                "interpolator). Lets a varying be displayed directly instead of inferred from the "
                "arithmetic that consumes it");
// A value of -0.25 shows black, then dark grey once negated; 0.25 shows the reverse, and 0 is
// black both times.
ZUB_FLAG_UINT32(
    qx4_d3d9_dbg_oc0_neg, 0, "GPU",
    "Debug: negate the displayed value. A greyscale display clamps everything <= 0 to black, so "
    "zero and negative look identical -- and `cmp` treats 0 >= 0 as TRUE while a negative fails, "
    "which is exactly the distinction that matters for a sign gate. Black normally + WHITE negated "
    "means the value is genuinely negative; black in both means it is zero");
// A register of (0.2, 0.5, 0.9, 0.25) shows as a blue tone with 0, and as a dark grey of 0.25 with
// 4.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_oc0_swz, 0, "GPU",
                "Debug: component to broadcast when displaying -- 0 = xyzw as colour, 1/2/3/4 = "
                "x/y/z/w as greyscale. Needed to read a scalar such as a lerp factor, which is "
                "invisible in an xyzw display");
// Counts dwords and not instructions, and need not hit the start of one: if instructions start at
// 10 and 14, a value of 11 cuts at 14.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_oc0_at, 0, "GPU",
                "Debug: truncate the shader at the first instruction at or after this dword and "
                "output dbg_oc0_reg there. Registers are reused, so displaying one at the END of "
                "the shader shows a later value than the instruction under investigation consumed "
                "-- this reads it at the point that matters");
// The two constants differ in w alone, which matters to a shader that multiplies by it: the result
// is lost with 0 and kept with 1.
ZUB_FLAG_BOOL(qx4_d3d9_orphan_paramgen, false, "GPU",
              "Treat an orphan pixel-shader input as the PARAM GEN register rather than an "
              "interpolator: substitute (0,0,0,0) as the reference does, not the interpolator "
              "default (0,0,0,1). The reference's signature shows this shader family uses "
              "SV_Position where ours invents a phantom TEXCOORD")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
// Four registers are reported for each shader, so a budget of 10 gives up to 40 values.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_literals, 0, "GPU",
                "Debug: report what c252-c255 resolve to for the first N distinct shaders, and "
                "whether each value came from the shader literal table or fell back to the shadow. "
                "Set it IN GAME -- at launch the budget is spent on menu shaders");
ZUB_FLAG_UINT32(
    qx4_d3d9_dmacopy_mirror, 0, "GPU",
    "ImageCache_DmaCopy handling: 0=off (default), 1=log arguments, 2=log and mirror the GPU copy "
    "in CPU-visible guest RAM. MODE 2 IS HARMFUL as written: DmaCopy is a GPU blit through a "
    "vertex shader with memexport, and the reason to move data that way rather than by memcpy is "
    "that it TRANSFORMS the layout in flight. Our verbatim byte copy puts untiled data in a slot "
    "the decoder reads as tiled, which renders as a regular block CHECKERBOARD -- measured "
    "directly: a dumpster whose body was checkered with mirroring on came back as correct rusty "
    "metal with it off. Re-enable only with the tiling transform replicated");
// The GPU runs behind the CPU, so a comparison before the blit retires could read a destination
// that has not been written yet.
ZUB_FLAG_BOOL(qx4_d3d9_dbg_dmaverify, false, "GPU",
              "Compare each DMA destination against its source AFTER the blit retires, to settle "
              "whether ImageCache_DmaCopy transforms the layout or moves bytes verbatim. Needs the "
              "reference rasterising so guest RAM holds real results");
