/*
 * Checks how exports and modules are found: first the export tables by themselves, then the
 * kernel's variables and functions as a guest sees them, then guest libraries and the host's
 * shared libraries. The SystemModules tests share a fixture with a whole GuestKernel, whose tables
 * map an ordinal to a record and whose exports turn names or ordinals into guest addresses.
 * Handles and addresses come back through guest words, which later steps reuse.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <fstream>

#include "empty_image.h"
#include "guest_kernel.h"
#include "zub/core/status.h"
#include "zub/system/shared_library.h"

namespace {

using namespace zub;
using runtime::ExportRecord;
using test::GuestKernel;

TEST(ExportTableSet, FindsByTheBeginningOfTheName) {
  ExportRecord record = {2, runtime::ExportKind::kFunction, "Two"};
  ExportRecord other = {5, runtime::ExportKind::kVariable, "Five"};
  // The position in a table is the ordinal, so gaps are filled with null. Tables hold pointers to
  // records, not copies.
  const std::vector<ExportRecord*> first = {nullptr, nullptr, &record};
  const std::vector<ExportRecord*> second = {nullptr, nullptr, nullptr, nullptr, nullptr, &other};
  runtime::ExportTableSet set;
  EXPECT_EQ(set.FindByOrdinal("lib.exe", 2), nullptr);
  set.AddModuleTable("lib.exe", &first);
  set.AddModuleTable("lib.exe", &second);
  // The extension may be left out and case does not matter, but "li" below is too short to match.
  for (const char* name : {"lib", "lib.exe", "LIB.EXE"}) {
    EXPECT_EQ(set.FindByOrdinal(name, 2), &record) << name;
  }
  EXPECT_EQ(set.FindByOrdinal("lib", 0), nullptr);
  EXPECT_EQ(set.FindByOrdinal("lib", 5), nullptr);  // of a later table
  EXPECT_EQ(set.FindByOrdinal("li", 2), nullptr);
  // Writes the address into the record the table points to, which is why the local record changes.
  set.MapVariable("lib", 2, 0x1234);
  EXPECT_TRUE(record.is_mapped());
  EXPECT_EQ(record.value, 0x1234u);
}

struct SystemModules : testing::Test {
  template <class T>
  T* Variable(uint16_t ordinal) {
    // Once a record is mapped its value is a guest address, which is turned into a host pointer
    // for the test to read.
    const ExportRecord* record = guest.export_tables.FindByOrdinal("xboxkrnl.exe", ordinal);
    EXPECT_TRUE(record && record->is_mapped()) << ordinal;
    return guest.At<T>(static_cast<uint32_t>(record->value)).get();
  }
  GuestKernel guest;
};

TEST_F(SystemModules, PlaceTheKernelsVariables) {
  const auto* thread_type = Variable<ObjectTypeRecord>(27);
  // The tag is four characters without a terminator, so the length has to be given.
  EXPECT_EQ(std::string_view(thread_type->tag, 4), "Thrd");
  // Compares addresses, not contents: the exported variable has to be the very field that the
  // kernel itself uses.
  EXPECT_EQ(Variable<DISPATCHER_HEADER>(731),
            &guest.kernel_state->kernel_block()->usb_enumeration_done);
  EXPECT_STREQ(Variable<char>(430), "\"default.xex\"");
  EXPECT_EQ(*Variable<be_u32>(448), 500u);
  const uint8_t kCalibrationLock[28] = {1, 40, 0, 0, 0, 0, 0,    0,    0,    0,
                                        0, 0,  0, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF};
  EXPECT_EQ(std::memcmp(Variable<uint8_t>(449), kCalibrationLock, 28), 0);
}

TEST_F(SystemModules, BindTheirFunctionsForTheGuest) {
  guest.Run([&] {
    const auto module = guest.New<be_u32>();
    const auto address = guest.New<be_u32>();
    const auto name = guest.New<char>(32);
    std::strcpy(name.get(), "XBOXKRNL.exe");
    ASSERT_EQ(guest.Call("XexGetModuleHandle", name, module), X_STATUS_SUCCESS);
    // The caller's module is found by the return address.
    system::GuestThreadState::Current()->context()->lr = GuestKernel::kCodeBase;

    std::strcpy(name.get(), "NtClose");
    ASSERT_EQ(guest.Call("XexGetProcedureAddress", *module, name, address), X_STATUS_SUCCESS);
    const uint32_t thunk = *address;
    // The address given to the guest is a thunk that the dispatcher resolves to the host handler,
    // registered under the name with its __imp__ prefix.
    EXPECT_EQ(guest.dispatcher.FindHostFunction(thunk),
              kernel::GetExportRegistry().Find("__imp__NtClose"));
    ASSERT_EQ(guest.Call("XexGetProcedureAddress", *module, name, address), X_STATUS_SUCCESS);
    EXPECT_EQ(*address, thunk);
    // Thunks are kept and reused until their range is forgotten; after that the same name gets a
    // new one at another address.
    guest.kernel_state->FindKernelModule("xboxkrnl")->ForgetThunksInRange(thunk, thunk + 1);
    ASSERT_EQ(guest.Call("XexGetProcedureAddress", *module, name, address), X_STATUS_SUCCESS);
    EXPECT_NE(*address, thunk);

    // A function by ordinal, a variable, one without a handler, none.
    EXPECT_EQ(guest.Call("XexGetProcedureAddress", *module, 82, address), X_STATUS_SUCCESS);
    // The argument that took a pointer to a name takes a small number as an ordinal. For a
    // variable the result is the address of its data, not a thunk.
    EXPECT_EQ(guest.Call("XexGetProcedureAddress", *module, 448, address), X_STATUS_SUCCESS);
    EXPECT_EQ(*guest.At<be_u32>(*address), 500u);
    for (uint32_t ordinal : {3, 999}) {
      EXPECT_EQ(guest.Call("XexGetProcedureAddress", *module, ordinal, address),
                X_STATUS_NOT_FOUND);
      EXPECT_EQ(*address, 0u);
    }

    // A byte outside ASCII in the name must simply lead to no match, and the handle word is
    // cleared.
    std::strcpy(name.get(), "b\xFF.xex");
    EXPECT_EQ(guest.Call("XexGetModuleHandle", name, module), X_STATUS_NOT_FOUND);
    EXPECT_EQ(*module, 0u);
  });
}

// A guest library without code.
struct Library : test::EmptyImage {
  // Fills in the address and size for any name, so the return value alone tells whether the
  // resource exists.
  bool FindResource(std::string_view name, uint32_t* address, uint32_t* size) const override {
    *address = 0x90000100;
    *size = 12;
    return name == "data";
  }
  uint32_t FindExport(uint16_t ordinal) const override { return ordinal == 7 ? 0x90000200 : 0; }
};

TEST_F(SystemModules, GuestLibrariesStayUntilTheirLastUserGoes) {
  // The directory becomes the guest's game: drive, so the file written below is opened as
  // game:\library.xex.
  guest.MountGame("disk", true);
  const uint8_t kHeader[32] = {'X', 'E', 'X', '2', 0, 0, 0, 8, 0, 0, 0, 28};
  std::ofstream("disk/library.xex").write(reinterpret_cast<const char*>(kHeader), 32);
  // Ignores the bytes of the file and always succeeds, so the failure for none.xex has to come
  // from the lookup of the file.
  guest.load_image = [](std::string_view, std::unique_ptr<runtime::GuestImage>* out_image) {
    *out_image = std::make_unique<Library>();
    return X_STATUS_SUCCESS;
  };
  guest.Run([&] {
    const auto name = guest.New<char>(32);
    const auto module = guest.New<be_u32>();
    const auto again = guest.New<be_u32>();
    std::strcpy(name.get(), "game:\\none.xex");
    EXPECT_EQ(guest.Call("XexLoadImage", name, 0, 0, module), X_STATUS_NO_SUCH_FILE);
    std::strcpy(name.get(), "game:\\library.xex");
    ASSERT_EQ(guest.Call("XexLoadImage", name, 0, 0, module), X_STATUS_SUCCESS);
    // Loading the same file again returns the same handle and counts as a second user, so it takes
    // two unloads before the name is no longer found.
    ASSERT_EQ(guest.Call("XexLoadImage", name, 0, 0, again), X_STATUS_SUCCESS);
    EXPECT_EQ(*module, *again);

    const auto address = guest.New<be_u32>();
    const auto size = guest.New<be_u32>();
    const auto section = guest.New<char>(8);
    std::strcpy(section.get(), "data");
    EXPECT_EQ(guest.Call("XexGetModuleSection", *module, section, address, size), X_STATUS_SUCCESS);
    EXPECT_EQ(*address, 0x90000100u);
    EXPECT_EQ(*size, 12u);
    EXPECT_EQ(guest.Call("XexGetProcedureAddress", *module, 7, address), X_STATUS_SUCCESS);
    EXPECT_EQ(*address, 0x90000200u);

    guest.Call("XexUnloadImage", *module);
    EXPECT_EQ(guest.Call("XexGetModuleHandle", name, again), X_STATUS_SUCCESS);
    guest.Call("XexUnloadImage", *module);
    EXPECT_EQ(guest.Call("XexGetModuleHandle", name, again), X_STATUS_NOT_FOUND);

    const auto header = guest.New<uint8_t>(64);
    // The module is unloaded by now, so the headers have to come from the file itself.
    EXPECT_EQ(guest.Call("XexLoadImageHeaders", guest.NewString("game:\\library.xex"), header, 64),
              X_STATUS_SUCCESS);
    EXPECT_EQ(header.get()[11], 28);
    EXPECT_EQ(header.get()[0], 'X');
  });
}

TEST(SharedLibrary, LoadsAndLooksUp) {
  system::SharedLibrary library;
  // A failed load leaves the object usable: lookups return null, and a later Load on the same
  // object can succeed.
  EXPECT_FALSE(library.Load("/no/such/library.so"));
  EXPECT_EQ(library.LookupSymbol("cos"), nullptr);
  // This is the name of the C math library on Linux with glibc, so the test depends on such a
  // host.
  ASSERT_TRUE(library.Load("libm.so.6"));
  EXPECT_NE(library.LookupSymbol("cos"), nullptr);
  EXPECT_EQ(library.LookupSymbol("no_such_symbol"), nullptr);
}

}  // namespace
