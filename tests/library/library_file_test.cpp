// The library as a file and as a component: what it exports, what it needs, and the types that it registers.
#include <elf.h>
#include <link.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>
#include <sstream>

#include "library_fixture.h"
#include "tavorine/properties.h"

namespace tavorine {
namespace {

/// All types in the order in which they are offered: number, kind (i interface, s functions only, a family without
/// objects; nothing for a class), parent, and the type whose role it also takes. After a colon its tables: r a class
/// record, t the functions of an interface or of a type that has only those, s static functions, x values that the host
/// keeps for the class. Then + for an extended descriptor, with its flags unless they are 01000000.
constexpr const char* offeredTypes =
    "300a<31:rx 301a<300:r 302<301:r 303<301:r 676<3:rs+ 306<4:rs+01010000 358i:t 307a<4:rx 308a<307:rs 309<308:r "
    "310<308:r 501<308=310:r 311<308:r 500<308=311:r 502<308:rs 583<308:r+ 312a<307:r 635a<312:r+01000002 "
    "313a<635:rs+01000001 314<313:rs+01000002 315<313:rs+01010001 351i:t 636a<635:r+ 637<636:r+ 320<8:r 353i:t "
    "316<313:r+01000001 317<312:r 503<4:rs+ 318<307:rs 319<307:rs 352i:t 400i:t 350i:t 628<3:rs+ 627<3:rs+ 321<4:rs "
    "620a<8:r+ 322a<620:rs+01000001 621<322=322:r+ 622<322=322:r+ 623<322=322:r+ 629<3:rs+ 630<3:rs+ 632<3:rs+ "
    "633<3:rs+ 323a<620:rs+ 624<323=323:r+ 625<323=323:r+ 626<323=323:r+ 354i:t 355i:t 356i:t 401i:t+ "
    "512a<3:r+01001000 513<512:r 514<512:r 515<512:r 516<512:r 517<512:r 518<512:r 519<512:rs 520<3:rs 677<512:r+ "
    "678<3:r+ 521a<3+01020000 575<521:r 576<521:r 648<521:r+ 526<3:rs 527<3:rs 528i 504<3:rs 505<4:rs 529a<3+ "
    "530<529:r+01010000 531<529:rs+ 532a<3:s+01010000 533<532:r+02000000 534<532:r+ 536i+ 537<3:rs+ 615a<3+ "
    "541<615:r+ 616<615:r+ 640<615:r+ 547i+ 548<3:r+ 549<3:r+ 550<3:r+ 551<3:r+ 597<3:r+ 598<584:r+ 599<584:r+ "
    "664<3:r+ 665<3:r+ 666<584:r+ 617a<3+ 539<617:r+ 618<617:r+ 634<3:r+ 577a<3+ 578<577:r+ 619<577:r+ 579<577:r+ "
    "580<577:r+ 581<577:r+ 673<577:r+ 674<3:r+ 582<577:r+ 596<577:r+ 642<577:r+ 663<577:rs+ 684<577:r+ "
    "593<577:r+02000000 594<3:rs+01010000 595<3:rs+01010000 545i+ 643i+ 546<512:rs+ 644<3:r+ 646i+ 647<3:r+ 669<3:r+ "
    "651a<3+ 652<651:r+ 653<651:rs+ 654a<651:r+ 655<654:r+ 656<654:rs+ 657<654:r+ 658<654:r+01000001 659<654:r+ "
    "660<654:r+ 661<654:r+ 675<654:r+ 662<654:r+ 670<654:r+ 552a<3:s+ 553<552:r+ 554<563:r+ 555<563:r+ 556a<552:rs+ "
    "557<556:r+ 558<563:r+ 559<552:r+ 560<552:rs+01000001 561<563:r+ 562<552:rs+01000001 574<3:rs+ 563a<552:r+ "
    "564<556:r+ 565<3:rs+ 566<3:rs+ 567<3:rs+ 568<3:rs+ 569<3:rs+ 570<3:rs+ 571<3:rs+ 572<3:r+ 1320s<3:t+01010000 "
    "584a<3+ 585<584:r+ 668i+ 586<584:r+ 587<584:rs+ 612<584:r+ 641<584:r+ 671<584:r+ 588<584:r+ 589<584:r+ "
    "590<584:r+ 667<584:r+ 613<584:rs+ 614<584:r+ 672<584:r+ 591<3:rs+ 592i 679i+ 324<300:rs+ 403i:t+ 325<4:r+ "
    "404i:t+ 326<8:r+ 405i:t+ 610<584:r+ 600a<3:r+ 601<600:rs+ 602<600:r+ 603<600:r+ 604<600:r+ 605<600:r+ 606<600:r+ "
    "607<3:r+00000000 680a<3+ 608<680:r+ 681<680:r+ 682a<3+ 609<682:r+ 683<682:r+ 611<4:r+ ";

// Writes out each type that the library registers as one short word and compares the sequence with
// the list above; the other tests check the property numbers, the stop after a refused type, and
// the symbols and needed libraries of the built file. A descriptor comes in a basic or an extended
// form, and `form` tells which, so the basic part has to be found before anything else is read. As
// an example, type 314 with parent 313, a class record, static functions and flags 01000002
// becomes "314<313:rs+01000002". The callback gathers these words in the order in which the
// library offers the types.
std::string describeType(const void* descriptor) {
  constexpr const char* kinds[] = {"i", "s", "a", ""};
  const auto* extended = static_cast<const ExtendedTypeDescriptor*>(descriptor);
  const bool isExtended = extended->form == 4;
  const auto& type = isExtended ? extended->basic : *static_cast<const BasicTypeDescriptor*>(descriptor);
  std::string text = std::to_string(type.typeId) + kinds[type.kind & 3];
  // -1 means that there is no such type, for the parent as for the role.
  if (type.parentId != -1) text += "<" + std::to_string(type.parentId);
  if (type.compatibleId != -1) text += "=" + std::to_string(type.compatibleId);

  std::string tables;
  // The same field is a table of functions for interfaces and static families, and a class record
  // for the other kinds.
  if (type.tables) tables += type.kind == KindInterface || type.kind == KindStatic ? 't' : 'r';
  if (type.kind != KindInterface && type.statics) tables += 's';
  if (type.kind != KindInterface && type.extension) tables += 'x';
  if (!tables.empty()) text += ":" + tables;
  if (!isExtended) return text;
  // Eight digits and the closing zero. The text stays empty for the usual flags, so such a type
  // ends in a bare "+".
  char flags[9] = "";
  if (extended->flags != 0x01000000) std::snprintf(flags, sizeof flags, "%08X", extended->flags);
  return text + "+" + flags;
}

// Returns the words for all types offered to an engine with these options, and also loads the
// component into that engine to see that a real registration accepts them.
std::vector<std::string> typesOfferedTo(const host::EngineOptions& options) {
  host::Engine engine(options);
  std::vector<std::string> types;
  // The callback is a plain function pointer and can capture nothing, so the vector travels
  // through the last argument.
  const AcceptType write = [](Context&, const void* descriptor, void* to) -> i32 {
    static_cast<std::vector<std::string>*>(to)->push_back(describeType(descriptor));
    // Not zero, so the type counts as accepted. An unusual value shows that registerTypes() hands
    // back the callback's own answer and not a fixed 1.
    return 7;
  };
  EXPECT_EQ(libraryRecord().registerTypes(engine.context(), write, &types), 7);
  // The call above went to the test's callback; this one registers the types in the engine itself,
  // and a refusal names the type at fault.
  EXPECT_TRUE(engine.loadComponent(TAVORINE_LIBRARY)) << "refused type " << engine.lastErrorArgument();
  return types;
}

TEST(LibraryTypes, areOfferedInOrderInBothForms) {
  // An engine with its default capabilities is offered extended descriptors. With none it gets the
  // basic form.
  const auto extended = typesOfferedTo({}), basic = typesOfferedTo({.capabilities = {}});
  std::istringstream list(offeredTypes);
  // The list is split at white space, so the blanks between the words separate them and the one at
  // the end adds nothing.
  const std::vector<std::string> expected(std::istream_iterator<std::string>(list), {});
  EXPECT_EQ(extended, expected);
  // Stops the test before the loop below could index past the end of `basic`.
  ASSERT_EQ(basic.size(), expected.size());
  // Basic descriptors have no flags, so everything from "+" on is cut off. A word without "+"
  // stays whole, because find() then gives npos and substr() takes all.
  for (size_t i = 0; i < expected.size(); i++) EXPECT_EQ(basic[i], expected[i].substr(0, expected[i].find('+')));
}

TEST(LibraryProperties, keepTheirNumbers) {
  // The numbers are written out here a second time, so a constant that is changed or moved in the
  // header fails the test instead of going along unnoticed.
  constexpr std::pair<u32, u32> properties[] = {{CandidateCountCProperty, 0x012d0003},
                                                {CandidateCountBProperty, 0x012d0002},
                                                {CandidateCountAProperty, 0x012d0001},
                                                {SpeedQualityProperty, 0x012c0000},
                                                {PrecisionStepProperty, 0x012c0001},
                                                {InkModeProperty, 0x012d0000},
                                                {AltPathProperty, 0x012e0000},
                                                {PipelineFlag4Property, 0x012d0004},
                                                {PipelineFlag8Property, 0x012d0008},
                                                {PipelineFlag5Property, 0x012d0005},
                                                {StrokeGapThresholdProperty, 0x012d0009},
                                                {Tolerance50Property, 0x012d000a},
                                                {OptionalModeAProperty, 0x012d0006},
                                                {OptionalModeBProperty, 0x012d0007},
                                                {TwoPassProperty, 0x012d000b},
                                                {Flag4InvertedProperty, 0x012d0064},
                                                {Option65Property, 0x012d0065},
                                                {Option66Property, 0x012d0066},
                                                {Option67Property, 0x012d0067},
                                                {Option68Property, 0x012d0068},
                                                {Option69Property, 0x012d0069},
                                                {Option6aProperty, 0x012d006a},
                                                {LevelProperty, 0x000000c9},
                                                {SteppingSettingProperty, 0x000000cf},
                                                {ListSettingProperty, 0x000000d0},
                                                {ResourceNameProperty, 0x01330000},
                                                {ResourceWordProperty, 0x01330001},
                                                {ResourceGroupProperty, 0x0132ffff},
                                                {ClassifierScaleProperty, 0x085f2e4a},
                                                {ResourceWeightProperty, 0x01390000},
                                                {UnitScaleAProperty, 0x01390001},
                                                {UnitScaleBProperty, 0x01390003},
                                                {MatchModeProperty, 0x01390004},
                                                {ExactMatchProperty, 0x01390002},
                                                {CaseModeProperty, 0x01390005},
                                                {WordCountProperty, 0x013b0000},
                                                {LongestWordProperty, 0x013b0001},
                                                {AutomatonWeightProperty, 0x0138ffff},
                                                {SkipDeterminizeProperty, 0x0138fffe},
                                                {SkipMinimizeProperty, 0x0138fffd}};
  for (const auto& [named, number] : properties) EXPECT_EQ(named, number);
}

TEST(LibraryTypes, areNoLongerOfferedOnceOneIsRefused) {
  host::Engine engine;
  // Refuses the very first type, then the 201st after 200 accepted ones.
  for (i32 accepted : {0, 200}) {
    i32 left = accepted;
    const AcceptType refuseNext = [](Context&, const void*, void* count) -> i32 {
      // Compares first and then lowers the count, so it also counts calls made after the refusal.
      return (*static_cast<i32*>(count))-- > 0;
    };
    EXPECT_EQ(libraryRecord().registerTypes(engine.context(), refuseNext, &left), 0);
    // The refusing call takes the count from 0 to -1. One more offer after it would give -2, so -1
    // proves that the library stopped at once.
    EXPECT_EQ(left, -1);
  }
}

/// An ELF file of the kind that this machine loads.
class LibraryFile {
 public:
  // The whole file is read into memory, so that the headers can be followed by their offsets.
  explicit LibraryFile(const char* path) {
    std::ifstream file(path, std::ios::binary);
    bytes_.assign(std::istreambuf_iterator<char>(file), {});
  }

  // Calls `visit` for every entry of every section of the given type, with the string table that
  // belongs to it. `Entry` must be the record that such a section holds, since its size is the
  // step from one entry to the next.
  template <class Entry, class Visit>
  void forEach(u32 sectionType, const Visit& visit) const {
    const auto header = at<ElfW(Ehdr)>(0);
    for (u32 i = 0; i < header.e_shnum; i++) {
      const auto section = at<ElfW(Shdr)>(header.e_shoff + i * sizeof(ElfW(Shdr)));
      if (section.sh_type != sectionType) continue;
      // For symbol tables and dynamic sections alike, `sh_link` is the index of the section with
      // their strings.
      const auto names = at<ElfW(Shdr)>(header.e_shoff + section.sh_link * sizeof(ElfW(Shdr)));
      for (u64 offset = 0; offset < section.sh_size; offset += sizeof(Entry)) {
        // Entries hold their names as offsets, so the visitor gets the start of the string table
        // and adds them itself.
        visit(at<Entry>(section.sh_offset + offset), &bytes_.at(names.sh_offset));
      }
    }
  }

 private:
  template <class T>
  T at(u64 offset) const {
    T value;
    // Copied byte by byte, because the position in the file gives no alignment that `T` could rely
    // on.
    std::memcpy(&value, bytes_.substr(offset, sizeof value).data(), sizeof value);
    return value;
  }
  std::string bytes_;
};

TEST(LibraryFile, exportsItsRecordAndNeedsOnlyTheSystemsOwnLibraries) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the checks bring symbols and libraries of their own";
#endif
  const LibraryFile file(TAVORINE_LIBRARY);
  std::string exported, needed;
  file.forEach<ElfW(Sym)>(SHT_DYNSYM, [&](const ElfW(Sym) & symbol, const char* names) {
    // The upper four bits of `st_info` are the binding. The name of a symbol version appears among
    // the symbols as an absolute one and is not an export of its own.
    const bool isLocal = symbol.st_info >> 4 == STB_LOCAL, isVersionNode = symbol.st_shndx == SHN_ABS;
    // An undefined symbol is one that the library takes from elsewhere, so it does not count as
    // exported.
    if (symbol.st_shndx != SHN_UNDEF && !isLocal && !isVersionNode)
      exported += std::string(names + symbol.st_name) + " ";
  });
  file.forEach<ElfW(Dyn)>(SHT_DYNAMIC, [&](const ElfW(Dyn) & entry, const char* names) {
    // For DT_NEEDED the value is the offset of the library's name in the string table; other tags
    // use the field differently.
    if (entry.d_tag == DT_NEEDED) needed += std::string(names + entry.d_un.d_val) + " ";
  });
  EXPECT_EQ(exported, "TavorineHWR ");
  // The names keep the order of the file. The mathematics library may be missing from it, the C
  // library may not.
  EXPECT_TRUE(needed == "libm.so.6 libc.so.6 " || needed == "libc.so.6 ") << needed;

  void* const library = dlopen(TAVORINE_LIBRARY, RTLD_NOW | RTLD_LOCAL);
  // The symbol is asked for by name and version together, so a lost or renamed version fails here
  // even if the name is still exported. The address must be that of the record that the other
  // tests use.
  EXPECT_EQ(dlvsym(library, "TavorineHWR", "TavorineHWR_4.0"), &libraryRecord());
  dlclose(library);
}

}  // namespace
}  // namespace tavorine
