/*
 * Tests the binary format of BinarySerializer in both directions. Values are serialized and
 * compared with exact bytes or read back, and files assembled by hand with FileBuilder are given
 * to the reader to see what it accepts, converts, skips or rejects. A body has a fixed order: the
 * record types with their member names, the pool of repeated texts, then the root value, in which
 * a record starts with the index of its type. Reads go through the fixture's Read, which replaces
 * `messages`, so a test checks both the value and the errors of its latest read.
 */
#include <map>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "FileBuilder.h"
#include "storage/BinarySerializer.h"
#include "story/AppData.h"
#include "story/Chapter.h"
#include "story/Commands.h"
#include "story/StoryRecords.h"

namespace Plotvane {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Compression = BinarySerializer::Compression;

// Leaves the body as plain bytes, so that tests can compare it, predict its size, cut it short or
// flip single bits in it.
constexpr BinarySerializer::WriteOptions Uncompressed{.compression = Compression::None};

// Registers the story types after `serializer` has been built from `types`, and some tests add
// further types later still. The tests therefore rely on the serializer seeing types that are
// added after its construction.
struct BinarySerializerTest : testing::Test {
  BinarySerializerTest() { RegisterStoryRecordTypes(types); }

  /// Deserializes a file. Afterwards, `messages` contains the errors of this call.
  template <class T>
  std::optional<T> Read(const Bytes& file) {
    // Without this, errors of an earlier call would remain and the exact lists that tests expect
    // would not match.
    messages.clear();
    const auto recordMessage = [this](const std::string& message) { messages.push_back(message); };
    // The factory and the limit are taken from the fixture at the time of the call, so a test
    // changes them by assigning the members before it reads.
    return serializer.Deserialize<T>(
        file, {.typeFactory = typeFactory, .onError = recordMessage, .memoryLimit = memoryLimit});
  }

  // Must stay above `serializer`, because members are initialized in the order of their
  // declaration and the serializer is constructed from this one.
  RecordTypes types;
  BinarySerializer serializer{types};
  // Empty unless a test assigns it. It can supply a record type for a name found in a file.
  std::function<const RecordType*(std::string_view)> typeFactory;
  std::vector<std::string> messages;
  // Large enough for the ordinary tests. The test of the limits lowers it to reach them with small
  // files.
  std::size_t memoryLimit = 100'000'000;
};

TEST_F(BinarySerializerTest, WritesExpectedBytes) {
  const std::optional<std::string> nothing;
  // The header takes 14 bytes: four letters, the version 2, the compression 0, the body size as a
  // little-endian number and four more bytes that differ between the two files here. The body has
  // 9 bytes: zero types, zero pooled texts and 0xFF for null.
  EXPECT_EQ(serializer.Serialize(nothing, Uncompressed),
            (Bytes{0x54, 0x42, 0x53, 0x44, 2, 0, 9, 0, 0, 0, 0x23, 0xFB,
                   0x0B, 0xCB, 0,    0,    0, 0, 0, 0, 0, 0, 0xFF}));
  // "ab" occurs twice, so the pool holds it once as its length 2 and two letters. 0xFC starts a
  // list and is followed by the count in four bytes. 0xFB refers to the pool and is followed by an
  // index, here 0. The body is 4 + 7 + 5 + 4 = 20 bytes, which is the 0x14 in the header.
  EXPECT_EQ(serializer.Serialize(std::vector<std::string>{"ab", "ab"}, Uncompressed),
            (Bytes{0x54, 0x42, 0x53, 0x44, 2, 0, 0x14, 0,    0,    0, 0x15, 0x97, 0x06, 0x9D, 0, 0,    0,
                   0,    1,    0,    0,    0, 2, 0x61, 0x62, 0xFC, 2, 0,    0,    0,    0xFB, 0, 0xFB, 0}));

  // Members are sorted by name, first fields, then properties. "one" occurs twice and is in the string pool.
  Commands::UI::PremiumChoice choice;
  choice.id = choice.text = "one";
  choice.startTime = 2;
  choice.purchaseID = "two";
  FileBuilder expected;
  // The names must be in the order in which the serializer writes the members. `purchaseID` and
  // `text` come after `startTime` because the sorting starts anew for the properties.
  expected.AddRawUint32(1).AddRecordType("Plotvane.Player.Commands.UI.PremiumChoice",
                                         {"condition", "id", "nextID", "startTime", "purchaseID", "text"});
  expected.AddRawUint32(1).AddRawText("one");
  // Type index 0, then the values in the order of the names above: an empty `condition`, `id` as
  // entry 0 of the pool and a null `nextID`.
  expected.AddByte(0).AddText("").AddByte(251).AddByte(0).AddNullValue();
  // "two" occurs once and is therefore written in place, while `text` refers to the same pool
  // entry as `id`.
  expected.AddFloat(2).AddText("two").AddByte(251).AddByte(0);
  const Bytes file = serializer.Serialize(choice, Uncompressed).value();
  // Skips the 14 bytes of the header, since `expected.body` holds just what follows it.
  EXPECT_EQ(Bytes(file.begin() + 14, file.end()), expected.body);
}

/// Changes a value from its default to one that depends on `seed`.
void ChangeValue(const ValueType& type, void* value, int seed) {
  using Kind = ValueType::Kind;
  switch (type.kind) {
    case Kind::Bool:
      *static_cast<bool*>(value) = !*static_cast<bool*>(value);
      break;
    case Kind::Int:
    // Writes the enumeration through an int pointer, so the enumerations among the command members
    // must have the size of an int.
    case Kind::Enum:
      *static_cast<int*>(value) = seed;
      break;
    case Kind::Float:
      *static_cast<float*>(value) = static_cast<float>(seed) + 0.25f;
      break;
    case Kind::Text:
      *static_cast<std::string*>(value) = "text " + std::to_string(seed);
      break;
    case Kind::List:
    // Both kinds gain one element through `append`, which returns the address of the new element.
    // The recursion then fills it with the same seed.
    case Kind::Optional:
      ChangeValue(*type.element, type.append(value), seed);
      break;
    case Kind::Map:
      // The callback receives the addresses of a key and an element to fill. They get different
      // seeds, so a mix-up of the two would show: seed 5 in a map of texts gives "text 5" and
      // "text 6".
      type.insert(value, [&](void* key, void* element) {
        ChangeValue(*type.key, key, seed);
        ChangeValue(*type.element, element, seed + 1);
        return true;
      });
      break;
    case Kind::Record:
      // Relies on Color being the one record type that occurs as a direct member of a command. A
      // command with another record as a member needs its own case here, because the cast does not
      // check the type.
      static_cast<Commands::QTE::Rythm::Color*>(value)->g = static_cast<float>(seed);
      break;
    case Kind::Pointer:
    case Kind::Any:
      // FAIL returns from this function alone. The calling test goes on, but is reported as
      // failed.
      FAIL() << "no command has members of this type";
  }
}

// Returns the first command of type T, or null if there is none. Null entries in the list are
// passed over, since a dynamic_cast of a null pointer gives null. The result is owned by the list
// and must not outlive it.
template <class T>
const T* FindCommand(const std::vector<CommandPtr>& commands) {
  for (const CommandPtr& command : commands) {
    if (const auto* const found = dynamic_cast<const T*>(command.get())) return found;
  }
  return nullptr;
}

// Puts two records of each listed type into a chapter, one with its defaults and one with changed
// members, and expects the chapter to survive writing and reading. The defaults matter as well as
// the changes, because empty lists and absent optional values take other paths than filled ones.
// The table also pins the names and the order of the members, so renaming a member of a command
// makes the test fail.
TEST_F(BinarySerializerTest, RoundTripsEveryCommand) {
  // Each command's stored name and its members in the order of the file.
  const std::pair<const char*, const char*> commandTypes[] = {
      {"Jump", "id nextID startTime"},
      {"Expression", "expression id startTime"},
      {"Condition", "condition elseID id nextID startTime"},
      {"Content", "id speaker startTime text"},
      {"UI.Text", "disableTyping id speaker startTime text"},
      {"UI.HideText", "id startTime"},
      {"UI.WaitInput", "id nextID startTime"},
      {"UI.Choice", "condition id nextID startTime purchaseID text"},
      {"UI.PremiumChoice", "condition id nextID startTime purchaseID text"},
      {"UI.Popup", "id startTime text title"},
      {"UI.PopupYesNo", "id nextNoID nextYesID startTime text title"},
      {"UI.ChapterEnd", "id startTime"},
      {"UI.JumpToChapter", "chapterId id startTime"},
      {"UI.EpisodeEnd", "id startTime"},
      {"SceneTransition.TransitionCommand", "easing id startTime time"},
      {"SceneTransition.Fade", "b easing g id r startTime time"},
      {"SceneTransition.Blend", "easing id startTime time"},
      {"SceneTransition.Mask", "easing id maskTexture soft startTime time"},
      {"SceneTransition.PageCurl", "easing id startTime time"},
      {"SceneTransition.WaterDrop", "easing id startTime time"},
      {"SceneTransition.Zoom", "easing id startTime time"},
      {"SceneTransition.Shader", "easing id name startTime time"},
      {"Scene2D.AddObject", "condition descriptionID id objectID startTime"},
      {"Scene2D.RemoveObject", "id objectID startTime"},
      {"Scene2D.MoveObjectXY", "easing id objectID scale startTime time x y"},
      {"Scene2D.MoveObjectID", "anchor easing id objectID startTime targetID time"},
      {"Scene2D.FollowObject", "anchor id objectID startTime targetID time"},
      {"Scene2D.AnimateObject", "animation id objectID startTime time"},
      {"Scene2D.SetObjectVars", "id objectID startTime variables"},
      {"Scene2D.SetObjectColor", "b g id objectID r saturation startTime time"},
      {"Scene2D.FlipObject", "id objectID startTime"},
      {"Scene2D.PushObjectFront", "id objectID startTime"},
      {"Scene2D.ObjectTransition", "id objectID outTransition startTime time type"},
      {"Scene2D.SetObjectClickable", "id nextID objectID startTime"},
      {"Scene2D.MoveCameraXY", "easing id scale startTime time x y"},
      {"Scene2D.MoveCameraID", "anchor easing id startTime targetID time"},
      {"Scene2D.MoveCameraIDS", "anchor easing id scale startTime targetID time"},
      {"Scene2D.CameraFollow", "anchor id startTime targetID time"},
      {"Scene2D.ShakeCamera", "amountX amountY id layers startTime time"},
      {"Scene2D.CameraColor", "b g id layers r saturation startTime time"},
      {"Scene2D.Particles", "atlasPath emitter id layer path rotation scale startTime x y"},
      {"Scene2D.Video", "id layer path startTime"},
      {"QTE.Count", "count failID id nextID startTime time"},
      {"QTE.Rythm",
       "bkgImg failID frameColor frameFailColor framePassColor frames height id markImg markX nextID speed "
       "startTime "
       "width"},
      {"Experimental.TextBoxLeftMargin", "id startTime value"},
      {"Audio.PlayAmbient", "fadeTime id name startTime"},
      {"Audio.StopAmbient", "fadeTime id startTime"},
      {"Audio.PlayBGM", "fadeTime id name startTime"},
      {"Audio.StopBGM", "fadeTime id startTime"},
      {"Audio.PlaySFX", "id name startTime"},
      {"Audio.StopAllSFX", "id name startTime"},
      {"Audio.PlayVoice", "id name startTime"},
      {"Audio.StopAllVoices", "id name startTime"},
  };

  Chapter chapter;
  // Has to come before the two references below, as a later resize could move the states and leave
  // the references dangling.
  chapter.states.resize(2);
  auto& unchanged = chapter.states[0].commands;
  auto& changed = chapter.states[1].commands;
  for (auto [name, expectedMembers] : commandTypes) {
    const RecordType* type = types.Find(std::string("Plotvane.Player.Commands.") + name);
    ASSERT_TRUE(type) << name;
    std::string members;
    // Joins the names with single spaces, so the strings in the table must be written in the same
    // way.
    for (const RecordType::Member* member : type->MembersInSerializationOrder())
      members += std::string(members.empty() ? "" : " ") + std::string(member->name);
    EXPECT_EQ(members, expectedMembers) << name;

    const auto addCommand = [type](std::vector<CommandPtr>& commands) {
      const std::shared_ptr<void> record = type->create();
      // The new pointer shares ownership with `record` but points to its Command part. If the type
      // were not a command, the cast would give null and the list would hold a null entry.
      commands.emplace_back(record, dynamic_cast<Command*>(type->asRecord(record.get())));
      // Returns the untyped pointer instead of the Command pointer, because the member offsets
      // below are added to the address that `create` returned.
      return record;
    };
    addCommand(unchanged);
    const std::shared_ptr<void> record = addCommand(changed);
    int seed = 2;
    // Goes through the members as they are listed in the type, not in the order of the file. The
    // first gets seed 3, the second 4 and so on, so that two swapped members would be noticed.
    for (const RecordType::Member& member : type->members)
      ChangeValue(*member.type, static_cast<char*>(record.get()) + member.offset, ++seed);
  }
  // A null entry has to come back as null, rather than being dropped or replaced by a command.
  changed.push_back(nullptr);

  for (Compression compression : {Compression::None, Compression::Zlib, Compression::Deflate}) {
    const Bytes file = serializer.Serialize(chapter, {.compression = compression}).value();
    const std::optional<Chapter> read = Read<Chapter>(file);
    ASSERT_TRUE(read);
    EXPECT_THAT(messages, IsEmpty());
    // Compares the serialized forms, which covers the members of the commands without an equality
    // operator for each type.
    EXPECT_TRUE(serializer.HaveSameSerializedForm(*read, chapter));
    EXPECT_EQ(read->states[1].commands.back(), nullptr);
    const auto* const shake = FindCommand<Commands::Scene2D::ShakeCamera>(read->states[1].commands);
    ASSERT_TRUE(shake);
    // Checks concrete values as well, since a member missing from both serialized forms would go
    // unnoticed in the comparison above. `layers` is the third listed member and got seed 5,
    // `amountY` is the fifth and got 7, which becomes 7.25.
    EXPECT_THAT(shake->layers, ElementsAre("text 5"));
    EXPECT_EQ(shake->amountY, 7.25f);
  }
  // Stores enumerations by name, so the reader has to turn the names back into the same values.
  const Bytes fileWithEnumNames =
      serializer.Serialize(chapter, {.compression = Compression::None, .enumsAsStrings = true}).value();
  const std::optional<Chapter> read = Read<Chapter>(fileWithEnumNames);
  EXPECT_TRUE(read && serializer.HaveSameSerializedForm(*read, chapter));
}

TEST_F(BinarySerializerTest, UsesSmallestIndexSizeForStringPool) {
  // The pairs lie on both sides of the limits. 255 texts need one byte per index, 256 need two,
  // 65535 still two and 65536 need four.
  for (auto [stringCount, indexSize] : {std::pair{255, 1}, {256, 2}, {65535, 2}, {65536, 4}}) {
    // Each text occurs twice and is therefore in the pool.
    std::vector<std::string> texts;
    // Starting at 100000 gives six digits to each number, up to 165535 in the largest case. A pool
    // entry thus takes exactly 7 bytes: one for the length and six for the digits.
    for (int i = 0; i < 2 * stringCount; ++i) texts.push_back(std::to_string(100'000 + i / 2));
    const Bytes file = serializer.Serialize(texts, Uncompressed).value();
    // The types consist of their count alone, which is zero. The pool is a count of four bytes
    // followed by its entries.
    const int headerSize = 14, typesSize = 4, poolSize = 4 + 7 * stringCount;
    // A list has a marker byte and a count of four bytes. Each element is a marker byte and an
    // index. For 255 texts that makes 5 + 510 * 2 = 1025 bytes, and 14 + 4 + 1789 + 1025 = 2832
    // for the file.
    const int listSize = 5 + 2 * stringCount * (1 + indexSize);
    EXPECT_EQ(std::ssize(file), headerSize + typesSize + poolSize + listSize);
    EXPECT_EQ(Read<std::vector<std::string>>(file), texts);
  }
}

/// A different record type for each number.
template <int>
struct Numbered : Record {
  static constexpr auto Fields = Members();
};

// The limit applies to the types that a file uses, not to those registered: 128 numbered types
// stay registered throughout, and writing succeeds as soon as one record is removed.
TEST_F(BinarySerializerTest, SupportsUpTo127RecordTypes) {
  std::vector<std::shared_ptr<Record>> records;
  [&]<int... I>(std::integer_sequence<int, I...>) {
    (types.Add<Numbered<I>>("Numbered" + std::to_string(I)), ...);
    (records.push_back(std::make_shared<Numbered<I>>()), ...);
  }
  (std::make_integer_sequence<int, 128>());
  // The records use 128 different types, one too many, and the result is empty instead of a file.
  EXPECT_EQ(serializer.Serialize(records), std::nullopt);
  // Removes the record of Numbered<127>, so that 127 types remain and the last record is a
  // Numbered<126>.
  records.pop_back();
  const auto read = Read<std::vector<std::shared_ptr<Record>>>(serializer.Serialize(records).value());
  ASSERT_TRUE(read);
  EXPECT_TRUE(dynamic_cast<Numbered<126>*>(read->back().get()));

  FileBuilder fileWith128Types;
  fileWith128Types.AddRawUint32(128);
  for (int i = 0; i < 128; ++i) fileWith128Types.AddRecordType("Numbered0", {});
  // The pool and the list are empty, so no value uses any of the types. The count alone has to
  // make the reader refuse the file.
  fileWith128Types.AddRawUint32(0).BeginList(0);
  EXPECT_FALSE(Read<std::vector<std::shared_ptr<Record>>>(fileWith128Types.Build()));
  EXPECT_THAT(messages, ElementsAre("unimplemented extended types 128 > 127\n"));
}

TEST_F(BinarySerializerTest, SkipsUnknownTypesAndMembersFromOtherVersions) {
  FileBuilder builder;
  // The indices of these types are 0, 1 and 2, and the values below refer to them. `lost` and
  // `lostList` are unknown to DramaData, and "Gone" is not registered.
  builder.AddRawUint32(3)
      .AddRecordType("Plotvane.Player.Drama.DramaData",
                     {"package", "lost", "lostList", "orientation", "episodes", "lang"})
      .AddRecordType("Plotvane.Player.Drama.DramaData+Episode", {"name", "thumbnail", "chapters"})
      .AddRecordType("Gone", {"a", "b"});
  builder.AddRawUint32(1).AddRawText("pooled");
  // The root is a record of type 0, and its `package` is entry 0 of the pool.
  builder.AddByte(0).AddByte(251).AddByte(0);
  // `lost` holds a record of type 2 and `lostList` a list. The reader has no place for either, but
  // must consume them completely, or the members after them would be read from the wrong position.
  builder.AddByte(2).AddInt(1).AddText("dropped").BeginList(2).AddInt(1).AddNullValue();
  // Enumeration names are matched without regard to case and surrounding spaces.
  builder.AddText(" landSCAPE ");
  // In place of four episodes: one with a number as its thumbnail, an unknown record, a number and null.
  builder.BeginList(4)
      .AddByte(1)
      .AddText("first")
      .AddInt(5)
      .AddNullValue()
      .AddByte(2)
      .AddInt(1)
      .BeginMap(1)
      .AddInt(1)
      .AddInt(2)
      .AddInt(3)
      .AddNullValue();
  // This byte is not valid UTF-8. The reader replaces it with U+FFFD instead of rejecting the
  // file.
  builder.AddText("\xFF");

  // The same body in the older format and in the current one with the compressions 0 to 2. The
  // container must make no difference to the values or the errors.
  const std::vector<Bytes> files = {builder.BuildInVersion1Format(), builder.Build(0), builder.Build(1),
                                    builder.Build(2)};
  for (const Bytes& file : files) {
    const auto drama = Read<Drama::DramaData>(file);
    ASSERT_TRUE(drama);
    EXPECT_EQ(drama->id.size(), 36u) << "a member that the file lacks keeps its default, a new GUID";
    EXPECT_EQ(drama->package, "pooled");
    EXPECT_EQ(drama->orientation, Drama::DramaData::Orientation::Landscape);
    EXPECT_EQ(drama->lang, "\uFFFD");
    // Elements that cannot be read keep their place in the list, so the count stays at four.
    ASSERT_EQ(drama->episodes.size(), 4u);
    EXPECT_EQ(drama->episodes[0].name, "first");
    // The errors follow the order of the file: `lost`, `lostList`, the thumbnail, the unknown
    // record in the list, the map inside it and the number 3. The null episode causes none.
    EXPECT_THAT(messages,
                ElementsAre("type not found: Gone", "Array deserialisation failed:  is not an array nor list",
                            "Invalid cast: Int32 to String in thumbnail", "type not found: Gone",
                            "Dictionary deserialisation failed:  is not a dictionary",
                            "Invalid cast: Int32 to Episode in list"));
  }

  // Resolves "Gone" to a known type. The record in the list is then recognized as a SaveNote,
  // which is still no Episode, so the error changes from a missing type to an invalid cast.
  typeFactory = [&](std::string_view name) { return name == "Gone" ? types.Find("Data.SaveNote") : nullptr; };
  Read<Drama::DramaData>(files[0]);
  EXPECT_THAT(messages, testing::Contains("Invalid cast: SaveNote to Episode in list"));
}

TEST_F(BinarySerializerTest, ReadsListsWithNegativeCountAsEmpty) {
  FileBuilder builder;
  builder.AddRawUint32(2)
      .AddRecordType("Plotvane.Player.Drama.DramaData", {"episodes", "lost", "lang"})
      .AddRecordType("Plotvane.Player.Drama.DramaData+Episode", {"chapters", "name"});
  // No pooled texts, then a record of type 0 whose `episodes` has two elements.
  builder.AddRawUint32(0).AddByte(0).BeginList(2);
  // 0xFFFFFFFF is -1 as a signed count. The name right behind it shows that the reader takes no
  // elements and goes on at the correct position.
  builder.AddByte(1).BeginList(0xFFFFFFFF).AddText("first");
  builder.AddByte(1).BeginMap(0xFFFFFFFF).AddText("second");
  // The same holds for a member that DramaData lacks, here with a count of -2.
  builder.BeginList(0xFFFFFFFE).AddText("en");
  const auto drama = Read<Drama::DramaData>(builder.Build());
  ASSERT_TRUE(drama);
  ASSERT_EQ(drama->episodes.size(), 2u);
  EXPECT_EQ(drama->episodes[0].name, "first");
  EXPECT_EQ(drama->episodes[1].name, "second");
  EXPECT_EQ(drama->lang, "en");
}

// A record with one member of each basic kind. The defaults differ from the results that the
// conversions should give, so a test can tell a converted value from an untouched one.
struct SimpleMembers {
  bool boolean = false;
  int integer = 42;
  float real = 0.5f;
  Easing easing = Easing::QuadIn;
  std::string text = "default";
  std::map<std::string, int> map;

  static constexpr auto Fields =
      Members(Field{"boolean", &SimpleMembers::boolean}, Field{"integer", &SimpleMembers::integer},
              Field{"real", &SimpleMembers::real}, Field{"easing", &SimpleMembers::easing},
              Field{"text", &SimpleMembers::text}, Field{"map", &SimpleMembers::map});
};

TEST_F(BinarySerializerTest, ConvertsValuesToMemberTypes) {
  types.Add<SimpleMembers>("SimpleMembers");
  // Reads a record with one stored member, whose value `addValue` writes. If that fails, `integer` is -1.
  const auto read = [&](const char* member, auto addValue) {
    // The file has one type with one member and no pooled texts. The root is a record of type 0,
    // so the bytes from `addValue` are directly the value of that member.
    FileBuilder builder;
    builder.AddRawUint32(1).AddRecordType("SimpleMembers", {member}).AddRawUint32(0).AddByte(0);
    addValue(builder);
    return Read<SimpleMembers>(builder.Build()).value_or(SimpleMembers{.integer = -1});
  };
  // Positive integers become true, whereas zero and negative ones become false.
  for (auto [stored, expected] : {std::pair{1, true}, {7, true}, {0, false}, {-1, false}}) {
    EXPECT_EQ(read("boolean", [&](auto& file) { file.AddInt(stored); }).boolean, expected);
  }
  // Fractions are cut off towards zero, so -2.9 gives -2. Values beyond the range of int end at
  // its nearest limit, and NaN gives 0.
  for (auto [stored, expected] :
       {std::pair{2.9f, 2}, {-2.9f, -2}, {1e20f, 2147483647}, {-1e20f, -2147483647 - 1}, {NAN, 0}}) {
    EXPECT_EQ(read("integer", [&](auto& file) { file.AddFloat(stored); }).integer, expected);
  }
  EXPECT_EQ(read("real", [](auto& file) { file.AddInt(7); }).real, 7.f);
  // Null leaves a number at its default but empties a text, as the next line shows.
  EXPECT_EQ(read("integer", [](auto& file) { file.AddNullValue(); }).integer, 42);
  EXPECT_EQ(read("text", [](auto& file) { file.AddNullValue(); }).text, "");
  // Numbers are taken over without checking that the enumeration has such a value.
  EXPECT_EQ(read("easing", [](auto& file) { file.AddInt(99); }).easing, static_cast<Easing>(99));
  // A text can list several parts separated by commas, both names and numbers, which are combined
  // into one value.
  EXPECT_EQ(read("easing", [](auto& file) { file.AddText("quadout, 4"); }).easing, Easing::CubicInOut);
  EXPECT_EQ(read("easing", [](auto& file) { file.AddText("sideways"); }).integer, -1)
      << "an unknown enumeration name makes the file unreadable";
  EXPECT_THAT(messages, ElementsAre("unknown enumeration value sideways"));

  // The second entry repeats a key, the third has none.
  const SimpleMembers withSkippedEntries = read("map", [](auto& file) {
    file.BeginMap(3).AddText("a").AddInt(1).AddText("a").AddInt(2).AddNullValue().AddInt(3);
  });
  // The first value of a repeated key wins. The two other entries are left out with an error each,
  // but the record remains readable.
  EXPECT_THAT(withSkippedEntries.map, ElementsAre(testing::Pair("a", 1)));
  EXPECT_THAT(messages, ElementsAre("Invalid cast: Int32 to Int32 in dictionary",
                                    "Invalid cast: Int32 to Int32 in dictionary"));
  // A list in place of a map leaves the member empty and reports an error, without making the file
  // unreadable.
  EXPECT_THAT(read("map", [](auto& file) { file.BeginList(1).AddInt(1); }).map, IsEmpty());
  EXPECT_THAT(messages, ElementsAre("Unable to instantiate array of type String"));
}

// With AnyValue as the target, an unknown type is no error. Its record becomes a map with the type
// name under "$type" and the stored members beside it.
TEST_F(BinarySerializerTest, ReadsRecordsOfUnknownTypeAsGenericValues) {
  FileBuilder builder;
  builder.AddRawUint32(1).AddRecordType("Unknown", {"b", "a"}).AddRawUint32(1).AddRawText("pooled");
  builder.BeginList(4)
      .AddByte(0)
      .AddInt(-1)
      .AddByte(251)
      .AddByte(0)
      .BeginMap(2)
      .AddText("k")
      .AddFloat(0.5f)
      .AddInt(2)
      .AddNullValue()
      .BeginList(0)
      .AddNullValue();
  const AnyValue expected{AnyValue::List{
      {AnyValue::Map{{{"$type"}, {"Unknown"}}, {{"b"}, {-1}}, {{"a"}, {"pooled"}}}},
      {AnyValue::Map{{{"k"}, {0.5f}}, {{2}, {}}}},
      {AnyValue::List{}},
      {},
  }};
  EXPECT_EQ(Read<AnyValue>(builder.Build()), expected);
  EXPECT_THAT(messages, IsEmpty());

  // Generic values are stricter than typed members: an entry without a key makes the whole read
  // fail, while a typed map just leaves it out.
  const auto expectFailure = [&](const FileBuilder& file, const char* message) {
    EXPECT_FALSE(Read<AnyValue>(file.Build()));
    EXPECT_THAT(messages, ElementsAre(message));
  };
  expectFailure(FileBuilder().AddRawUint32(0).AddRawUint32(0).BeginMap(1).AddNullValue().AddInt(1),
                "entry without a key");
  FileBuilder repeatedMember;
  // Both members would become the same key of the generic map, so the reader refuses the record.
  repeatedMember.AddRawUint32(1).AddRecordType("Twice", {"a", "a"}).AddRawUint32(0);
  repeatedMember.AddByte(0).AddInt(1).AddInt(2);
  expectFailure(repeatedMember, "repeated member a");
}

TEST_F(BinarySerializerTest, RejectsUnsupportedFormatsAndUnexpectedTypes) {
  // Seven bytes are too few to be recognized as a file, while eight pass that check and fail for
  // lack of data. The version is examined before the rest of the header, so eight bytes are enough
  // for those errors. The last file is well formed, but its root has the wrong type.
  const std::pair<Bytes, const char*> cases[] = {
      {{}, "unsupported format"},
      {{'T', 'B', 'S', 'D', 2, 0, 0}, "unsupported format"},
      {{'T', 'B', 'S', 'D', 2, 0, 0, 0}, "unexpected end of data"},
      {{'T', 'B', 'S', 'E', 2, 0, 0, 0, 0}, "unsupported format"},
      {{'T', 'B', 'S', 'D', 0, 0, 0, 0}, "unsupported version 0"},
      {{'T', 'B', 'S', 'D', 3, 0, 0, 0}, "unsupported version 3"},
      {{'T', 'B', 'S', 'D', 2, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0}, "unsupported compression 3"},
      {{'T', 'B', 'S', 'D', 2, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0}, "unable to decompress data"},
      {serializer.Serialize(Data::SaveNote{}).value(), "Invalid cast: SaveNote to Chapter"},
  };
  for (const auto& [file, message] : cases) {
    EXPECT_FALSE(Read<Chapter>(file));
    EXPECT_THAT(messages, ElementsAre(message));
  }
}

TEST_F(BinarySerializerTest, RejectsTruncatedFilesAndSurvivesBitFlips) {
  Chapter chapter;
  auto& commands = chapter.states.emplace_back().commands;
  auto text = std::make_shared<Commands::UI::Text>();
  // "Ann" occurs three times in the chapter and so goes into the pool. Together with the pairs,
  // the nested records and the null command, this lets cuts and flips hit many parts of the
  // format.
  text->speaker = text->text = "Ann";
  auto vars = std::make_shared<Commands::Scene2D::SetObjectVars>();
  vars->variables = {{"mood", "Ann"}, {"hair", "long"}};
  commands = {text, vars, std::make_shared<Commands::QTE::Rythm>(), nullptr};
  const Bytes complete = serializer.Serialize(chapter, Uncompressed).value();

  // Stops before the complete size, as the whole file would be readable. Each shorter file must
  // fail with at least one message.
  for (std::size_t length = 0; length < complete.size(); ++length) {
    EXPECT_FALSE(
        Read<Chapter>(Bytes(complete.begin(), complete.begin() + static_cast<std::ptrdiff_t>(length))))
        << "only the first " << length << " bytes";
    EXPECT_THAT(messages, testing::Not(IsEmpty()));
  }
  // Some of these files are still readable. Their chapter must then be valid.
  for (std::size_t bit = 0; bit < 8 * complete.size(); ++bit) {
    Bytes flipped = complete;
    flipped[bit / 8] ^= static_cast<std::uint8_t>(1 << bit % 8);
    const auto read = Read<Chapter>(flipped);
    // Writing the result again visits the values that were read, so a chapter in an invalid state
    // would show up here.
    EXPECT_TRUE(!read || serializer.Serialize(*read, Uncompressed));
  }
}

TEST_F(BinarySerializerTest, LimitsMemoryAndNestingOfMaliciousFiles) {
  const auto expectFailure = [&](const Bytes& file, const char* message) {
    EXPECT_FALSE(Read<std::vector<Drama::DramaData::Episode>>(file));
    EXPECT_THAT(messages, ElementsAre(message));
  };
  // Returns a builder by value that already holds zero types and zero pooled texts, so the next
  // bytes added are the root value.
  const auto withoutTypesAndPool = [] { return FileBuilder().AddRawUint32(0).AddRawUint32(0); };
  // The count promises two billion elements, but none follow. The reader must notice the missing
  // data instead of reserving memory for them.
  expectFailure(withoutTypesAndPool().BeginList(2'000'000'000).Build(), "unexpected end of data");
  // A negative count at the root makes the read fail, unlike one in a member, which gives an empty
  // list.
  expectFailure(withoutTypesAndPool().BeginList(0xFFFFFFFF).Build(),
                "Unable to instantiate array of type Episode");
  expectFailure(FileBuilder().AddRawUint32(0).AddRawUint32(0xFFFFFFFF).Build(),
                "negative number of pooled texts");
  expectFailure(FileBuilder().AddRawUint32(0).AddRawUint32(2'000'000'000).Build(), "unexpected end of data");
  FileBuilder hugeText = FileBuilder().AddRawUint32(0).AddRawUint32(1);
  // A length is stored in groups of seven bits, lowest first, and a set high bit means that
  // another byte follows. These five bytes give 35 set bits, more than a 32-bit length can hold.
  for (const int byte : {0xFF, 0xFF, 0xFF, 0xFF, 0x7F}) hugeText.AddByte(byte);
  expectFailure(hugeText.Build(), "impossible text length");

  FileBuilder nested = withoutTypesAndPool();
  // Each list is the single element of the one before. The reader has to stop at a depth of its
  // own, since recursing 100,000 levels could exhaust the stack.
  for (int i = 0; i < 100'000; ++i) nested.BeginList(1);
  Read<std::vector<Drama::DramaData::Episode>>(nested.Build());
  // Looks at the last message alone, so errors reported before it do not matter.
  EXPECT_EQ(messages.back(), "nested too deep");

  // Small compressed files that expand to a million records, to a hundred copies of a long text, and to
  // zeros.
  memoryLimit = 10'000'000;
  FileBuilder records = withoutTypesAndPool().BeginList(1'000'000);
  // Appends a million nulls, one byte each. The body stays far below the limit of 10 MB, but a
  // million Episode objects do not fit into it.
  records.body.resize(records.body.size() + 1'000'000, 255);
  expectFailure(records.Build(1), "too much data");
  // The three bytes encode the length 0x40 << 14 = 1048576, which equals the 1 << 20 letters
  // appended next. The length and the letters must be changed together.
  FileBuilder texts = FileBuilder().AddRawUint32(0).AddRawUint32(1).AddByte(0x80).AddByte(0x80).AddByte(0x40);
  texts.body.resize(texts.body.size() + (1 << 20), 'x');
  texts.BeginList(100);
  // A reference takes two bytes, yet yields a copy of 1 MiB. The text fits the limit once, but a
  // hundred copies need about 105 MB, so the reader has to count the copies too.
  for (int i = 0; i < 100; ++i) texts.AddByte(251).AddByte(0);
  EXPECT_FALSE(Read<std::vector<std::string>>(texts.Build(1)));
  EXPECT_THAT(messages, ElementsAre("too much data"));
  // One byte more than the limit. Here the decompression itself must stop, before any value is
  // read.
  expectFailure(FileBuilder{Bytes(10'000'001)}.Build(2), "unable to decompress data");
}

}  // namespace
}  // namespace Plotvane
