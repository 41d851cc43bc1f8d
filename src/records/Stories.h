#pragma once

#include "records/Wire.h"

namespace Plotvane::Records {

// Records that describe stories and their files

/// An episode as the server describes it. The application uses only `episode_id`. `DramaInfo::episode_list`
/// lists the episodes in the same order as the story's own file.
struct EpisodeInfo {
  std::int32_t episode_id = 0;
  OptionalText key, title, desc;
  std::int32_t story_id = 0, episode_type = 0, chapter_num = 0, drama_id = 0;
  static constexpr auto Fields =
      Members(Field{"episode_id", &EpisodeInfo::episode_id}, Field{"key", &EpisodeInfo::key},
              Field{"title", &EpisodeInfo::title}, Field{"desc", &EpisodeInfo::desc},
              Field{"story_id", &EpisodeInfo::story_id}, Field{"episode_type", &EpisodeInfo::episode_type},
              Field{"chapter_num", &EpisodeInfo::chapter_num}, Field{"drama_id", &EpisodeInfo::drama_id});
};

/// The URL of a story package's manifest. `hash` identifies the version of the package. `key` is the
/// manifest's encryption key if it is encrypted.
struct DramaPackageInfo {
  std::int32_t drama_id = 0;
  OptionalText url, hash, key, version;
  std::int32_t serial = 0;
  static constexpr auto Fields =
      Members(Field{"drama_id", &DramaPackageInfo::drama_id}, Field{"url", &DramaPackageInfo::url},
              Field{"hash", &DramaPackageInfo::hash}, Field{"key", &DramaPackageInfo::key},
              Field{"version", &DramaPackageInfo::version}, Field{"serial", &DramaPackageInfo::serial});
};

/// The target audience of a story. The server may send other values.
enum class DramaInfoKind : std::int32_t { Female = 1, Male = 2, Other = 3 };

struct DramaInfo {
  std::int32_t drama_id = 0;
  OptionalText version;
  std::int32_t serial = 0;
  OptionalText title, package_name, comment, desc;
  std::int32_t drama_type_id = 0;
  DramaInfoKind sex{};
  List<EpisodeInfo> episode_list;
  List<DramaPackageInfo> manifest_list;
  static constexpr auto Fields =
      Members(Field{"drama_id", &DramaInfo::drama_id}, Field{"version", &DramaInfo::version},
              Field{"serial", &DramaInfo::serial}, Field{"title", &DramaInfo::title},
              Field{"package_name", &DramaInfo::package_name}, Field{"comment", &DramaInfo::comment},
              Field{"desc", &DramaInfo::desc}, Field{"drama_type_id", &DramaInfo::drama_type_id},
              Field{"sex", &DramaInfo::sex}, Field{"episode_list", &DramaInfo::episode_list},
              Field{"manifest_list", &DramaInfo::manifest_list});
};

struct DramaDataCommand {
  static constexpr std::string_view code = "020001";
  OptionalText drama_id;
  static constexpr auto Fields = Members(Field{"drama_id", &DramaDataCommand::drama_id});
};

struct DramaDataRequest {
  std::optional<DramaDataCommand> dramaDataCommand = DramaDataCommand{};
  static constexpr auto PositionalFields = Members(&DramaDataRequest::dramaDataCommand);
};

struct DramaDataResponse {
  std::optional<DramaInfo> dramaInfo;
  static constexpr auto Fields = Members(Field{"020001", &DramaDataResponse::dramaInfo});
};

struct DramaManifestCommand {
  static constexpr std::string_view code = "020007";
  OptionalText drama_id, serial;
  static constexpr auto Fields = Members(Field{"drama_id", &DramaManifestCommand::drama_id},
                                         Field{"serial", &DramaManifestCommand::serial});
};

struct DramaManifestRequest {
  std::optional<DramaManifestCommand> dramaManifestCommand = DramaManifestCommand{};
  static constexpr auto PositionalFields = Members(&DramaManifestRequest::dramaManifestCommand);
};

struct DramaManifestResponse {
  List<DramaPackageInfo> dramaPackageInfos;
  static constexpr auto Fields = Members(Field{"020007", &DramaManifestResponse::dramaPackageInfos});
};

/// Requests the URLs of the files with the hashes in `hash_list`. Unlike in all other commands, `drama_id` is
/// a number.
struct ResourcesListCommand {
  static constexpr std::string_view code = "020002";
  std::int32_t drama_id = 0;
  OptionalText package_name;
  List<std::string> hash_list;
  static constexpr auto Fields = Members(Field{"drama_id", &ResourcesListCommand::drama_id},
                                         Field{"package_name", &ResourcesListCommand::package_name},
                                         Field{"hash_list", &ResourcesListCommand::hash_list});
};

struct ResourcesListRequest {
  std::optional<ResourcesListCommand> resourcesListCommand = ResourcesListCommand{};
  static constexpr auto PositionalFields = Members(&ResourcesListRequest::resourcesListCommand);
};

struct ResourceFileEntry {
  OptionalText url, extra, hash, key;
  std::int32_t sizeKb = 0;
  static constexpr auto PositionalFields =
      Members(&ResourceFileEntry::url, &ResourceFileEntry::extra, &ResourceFileEntry::hash,
              &ResourceFileEntry::key, &ResourceFileEntry::sizeKb);
};

struct ResourcesListResponse {
  List<ResourceFileEntry> resourceFileEntries;
  static constexpr auto Fields = Members(Field{"020002", &ResourcesListResponse::resourceFileEntries});
};

struct DramaSearchCommand {
  static constexpr std::string_view code = "020005";
  OptionalText keyword;
  static constexpr auto Fields = Members(Field{"keyword", &DramaSearchCommand::keyword});
};

struct DramaSearchRequest {
  std::optional<DramaSearchCommand> dramaSearchCommand = DramaSearchCommand{};
  static constexpr auto PositionalFields = Members(&DramaSearchRequest::dramaSearchCommand);
};

struct DramaListEntry {
  std::int32_t drama_id = 0;
  OptionalText title, comment;
  std::int32_t new_flg = 0;
  OptionalText package_name;
  static constexpr auto Fields =
      Members(Field{"drama_id", &DramaListEntry::drama_id}, Field{"title", &DramaListEntry::title},
              Field{"comment", &DramaListEntry::comment}, Field{"new_flg", &DramaListEntry::new_flg},
              Field{"package_name", &DramaListEntry::package_name});
};

/// The server always responds with an empty array: it never returns search results.
struct DramaSearchResponse {
  static constexpr auto PositionalFields = Members();
};

/// A record without members, which is encoded as an empty array.
struct DramaEpisodeRef {
  static constexpr auto PositionalFields = Members();
};

struct AppUrlCommand {
  static constexpr std::string_view code = "010003";
  OptionalText package_name;
  static constexpr auto Fields = Members(Field{"package_name", &AppUrlCommand::package_name});
};

struct AppUrlRequest {
  std::optional<AppUrlCommand> appUrlCommand = AppUrlCommand{};
  static constexpr auto PositionalFields = Members(&AppUrlRequest::appUrlCommand);
};

struct AppUrl {
  OptionalText url;
  static constexpr auto Fields = Members(Field{"url", &AppUrl::url});
};

struct AppUrlResponse {
  std::optional<AppUrl> appUrl;
  static constexpr auto Fields = Members(Field{"010003", &AppUrlResponse::appUrl});
};

}  // namespace Plotvane::Records
