#pragma once

#include <optional>
#include <string>

#include "story/SaveData.h"

/// Converts saves to and from the JSON text that the server stores.
namespace Plotvane::SaveDataJson {

std::string Write(const SaveData& save);
/// Returns nothing if the text isn't a save, or if it lacks the episode or the chapter.
std::optional<SaveData> Read(const std::string& text);
/// MD5 of the save's content. Doesn't depend on the formatting of the text, which the server may change.
std::string Digest(const std::string& text);

/// Reads the format of older versions, which holds only variables: the server stored the position separately.
/// Sets both `variables` and `variablesInit`. Leaves the save unchanged if the text can't be read.
void ReadLegacyVariables(const std::string& text, SaveData& save);

}  // namespace Plotvane::SaveDataJson
