// The library as a file and as a component: what it exports, what it needs, and the types that it registers.
#include <elf.h>
#include <link.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>

#include "library_fixture.h"

namespace tavorine {
namespace {

/// All types in the order in which they are offered: number, kind (i interface, s functions only, a family without
/// objects; nothing for a class), parent, the type whose role it also takes, and + for an extended descriptor.
constexpr const char* offeredTypes =
    "300a<31 301a<300 302<301 303<301 676<3+ 306<4+ 358i 307a<4 308a<307 309<308 310<308 501<308=310 311<308 "
    "500<308=311 502<308 583<308+ 312a<307 635a<312+ 313a<635+ 314<313+ 315<313+ 351i 636a<635+ 637<636+ 320<8 "
    "353i 316<313+ 317<312 503<4+ 318<307 319<307 352i 400i 350i 628<3+ 627<3+ 321<4 620a<8+ 322a<620+ "
    "621<322=322+ 622<322=322+ 623<322=322+ 629<3+ 630<3+ 632<3+ 633<3+ 323a<620+ 624<323=323+ 625<323=323+ "
    "626<323=323+ 354i 355i 356i 401i+ 512a<3+ 513<512 514<512 515<512 516<512 517<512 518<512 519<512 520<3 "
    "677<512+ 678<3+ 521a<3+ 575<521 576<521 648<521+ 526<3 527<3 528i 504<3 505<4 529a<3+ 530<529+ 531<529+ "
    "532a<3+ 533<532+ 534<532+ 536i+ 537<3+ 615a<3+ 541<615+ 616<615+ 640<615+ 547i+ 548<3+ 549<3+ 550<3+ 551<3+ "
    "597<3+ 598<584+ 599<584+ 664<3+ 665<3+ 666<584+ 617a<3+ 539<617+ 618<617+ 634<3+ 577a<3+ 578<577+ 619<577+ "
    "579<577+ 580<577+ 581<577+ 673<577+ 674<3+ 582<577+ 596<577+ 642<577+ 663<577+ 684<577+ 593<577+ 594<3+ "
    "595<3+ 545i+ 643i+ 546<512+ 644<3+ 646i+ 647<3+ 669<3+ 651a<3+ 652<651+ 653<651+ 654a<651+ 655<654+ "
    "656<654+ 657<654+ 658<654+ 659<654+ 660<654+ 661<654+ 675<654+ 662<654+ 670<654+ 552a<3+ 553<552+ 554<563+ "
    "555<563+ 556a<552+ 557<556+ 558<563+ 559<552+ 560<552+ 561<563+ 562<552+ 574<3+ 563a<552+ 564<556+ 565<3+ "
    "566<3+ 567<3+ 568<3+ 569<3+ 570<3+ 571<3+ 572<3+ 1320s<3+ 584a<3+ 585<584+ 668i+ 586<584+ 587<584+ 612<584+ "
    "641<584+ 671<584+ 588<584+ 589<584+ 590<584+ 667<584+ 613<584+ 614<584+ 672<584+ 591<3+ 592i 679i+ 324<300+ "
    "403i+ 325<4+ 404i+ 326<8+ 405i+ 610<584+ 600a<3+ 601<600+ 602<600+ 603<600+ 604<600+ 605<600+ 606<600+ "
    "607<3+ 680a<3+ 608<680+ 681<680+ 682a<3+ 609<682+ 683<682+ 611<4+ ";

std::string describeType(const void* descriptor) {
  constexpr const char* kinds[] = {"i", "s", "a", ""};
  const auto* extended = static_cast<const ExtendedTypeDescriptor*>(descriptor);
  const bool isExtended = extended->form == 4;
  const auto& type = isExtended ? extended->basic : *static_cast<const BasicTypeDescriptor*>(descriptor);
  std::string text = std::to_string(type.typeId) + kinds[type.kind & 3];
  if (type.parentId != -1) text += "<" + std::to_string(type.parentId);
  if (type.compatibleId != -1) text += "=" + std::to_string(type.compatibleId);
  return text + (isExtended ? "+ " : " ");
}

std::string typesOfferedTo(const host::EngineOptions& options) {
  host::Engine engine(options);
  std::string types;
  const AcceptType write = [](Context&, const void* descriptor, void* to) -> i32 {
    *static_cast<std::string*>(to) += describeType(descriptor);
    return 7;
  };
  EXPECT_EQ(libraryRecord().registerTypes(engine.context(), write, &types), 7);
  EXPECT_TRUE(engine.loadComponent(TAVORINE_LIBRARY)) << "refused type " << engine.lastErrorArgument();
  return types;
}

TEST(LibraryTypes, areOfferedInOrderInBothForms) {
  EXPECT_EQ(typesOfferedTo({}), offeredTypes);
  std::string withoutMarks = offeredTypes;
  std::erase(withoutMarks, '+');
  EXPECT_EQ(typesOfferedTo({.capabilities = {}}), withoutMarks);
  EXPECT_EQ(std::ranges::count(withoutMarks, ' '), 201);
}

TEST(LibraryTypes, areNoLongerOfferedOnceOneIsRefused) {
  host::Engine engine;
  for (i32 accepted : {0, 200}) {
    i32 left = accepted;
    const AcceptType refuseNext = [](Context&, const void*, void* count) -> i32 {
      return (*static_cast<i32*>(count))-- > 0;
    };
    EXPECT_EQ(libraryRecord().registerTypes(engine.context(), refuseNext, &left), 0);
    EXPECT_EQ(left, -1);
  }
}

/// An ELF file of the kind that this machine loads.
class LibraryFile {
 public:
  explicit LibraryFile(const char* path) {
    std::ifstream file(path, std::ios::binary);
    bytes_.assign(std::istreambuf_iterator<char>(file), {});
  }

  template <class Entry, class Visit>
  void forEach(u32 sectionType, const Visit& visit) const {
    const auto header = at<ElfW(Ehdr)>(0);
    for (u32 i = 0; i < header.e_shnum; i++) {
      const auto section = at<ElfW(Shdr)>(header.e_shoff + i * sizeof(ElfW(Shdr)));
      if (section.sh_type != sectionType) continue;
      const auto names = at<ElfW(Shdr)>(header.e_shoff + section.sh_link * sizeof(ElfW(Shdr)));
      for (u64 offset = 0; offset < section.sh_size; offset += sizeof(Entry)) {
        visit(at<Entry>(section.sh_offset + offset), &bytes_.at(names.sh_offset));
      }
    }
  }

 private:
  template <class T>
  T at(u64 offset) const {
    T value;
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
    const bool isLocal = symbol.st_info >> 4 == STB_LOCAL, isVersionNode = symbol.st_shndx == SHN_ABS;
    if (symbol.st_shndx != SHN_UNDEF && !isLocal && !isVersionNode)
      exported += std::string(names + symbol.st_name) + " ";
  });
  file.forEach<ElfW(Dyn)>(SHT_DYNAMIC, [&](const ElfW(Dyn) & entry, const char* names) {
    if (entry.d_tag == DT_NEEDED) needed += std::string(names + entry.d_un.d_val) + " ";
  });
  EXPECT_EQ(exported, "TavorineHWR ");
  EXPECT_TRUE(needed == "libm.so.6 libc.so.6 " || needed == "libc.so.6 ") << needed;

  void* const library = dlopen(TAVORINE_LIBRARY, RTLD_NOW | RTLD_LOCAL);
  EXPECT_EQ(dlvsym(library, "TavorineHWR", "TavorineHWR_4.0"), &libraryRecord());
  dlclose(library);
}

}  // namespace
}  // namespace tavorine
