#pragma once

#include "records/UserStatus.h"

namespace Plotvane::Records {

struct LanguageListCommand {
  static constexpr std::string_view code = "070001";
  OptionalText app_type_id;
  static constexpr auto Fields = Members(Field{"app_type_id", &LanguageListCommand::app_type_id});
};

struct LanguageListRequest {
  std::optional<LanguageListCommand> languageListCommand = LanguageListCommand{};
  static constexpr auto PositionalFields = Members(&LanguageListRequest::languageListCommand);
};

/// `title` is the language's own name, such as "Русский". `version` is the version of the application's texts
/// in this language.
struct LanguageEntry {
  std::int32_t id = 0;
  OptionalText title, version, iso;
  static constexpr auto Fields =
      Members(Field{"id", &LanguageEntry::id}, Field{"title", &LanguageEntry::title},
              Field{"version", &LanguageEntry::version}, Field{"iso", &LanguageEntry::iso});
};

struct LanguageListResponse {
  List<LanguageEntry> languageEntries;
  static constexpr auto Fields = Members(Field{"070001", &LanguageListResponse::languageEntries});
};

struct I18nCommand {
  static constexpr std::string_view code = "070002";
  OptionalText language_id;
  static constexpr auto Fields = Members(Field{"language_id", &I18nCommand::language_id});
};

struct I18nRequest {
  std::optional<I18nCommand> i18nCommand = I18nCommand{};
  static constexpr auto PositionalFields = Members(&I18nRequest::i18nCommand);
};

struct I18nEntry {
  OptionalText key, text;
  static constexpr auto PositionalFields = Members(&I18nEntry::key, &I18nEntry::text);
};

/// The application's texts in one language.
struct I18nTable {
  std::int32_t language_id = 0;
  OptionalText version;
  List<I18nEntry> i18n;
  static constexpr auto Fields =
      Members(Field{"language_id", &I18nTable::language_id}, Field{"version", &I18nTable::version},
              Field{"i18n", &I18nTable::i18n});
};

struct I18nResponse {
  std::optional<I18nTable> i18nTable;
  static constexpr auto Fields = Members(Field{"070002", &I18nResponse::i18nTable});
};

struct SetLanguageCommand {
  static constexpr std::string_view code = "050007";
  OptionalText language_id;
  static constexpr auto Fields = Members(Field{"language_id", &SetLanguageCommand::language_id});
};

struct SetLanguageRequest {
  std::optional<SetLanguageCommand> setLanguageCommand = SetLanguageCommand{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  static constexpr auto PositionalFields =
      Members(&SetLanguageRequest::setLanguageCommand, &SetLanguageRequest::userStatusCommand);
};

using SetLanguageResponse = UserStatusResponse;

}  // namespace Plotvane::Records
