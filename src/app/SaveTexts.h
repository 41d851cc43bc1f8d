#pragma once

#include <optional>
#include <string>

#include "story/SaveData.h"

/// Saves in the forms in which the server keeps them.
namespace Plotvane::SaveTexts {

std::string Write(const SaveData& save);
/// None when the text is no save, or doesn't tell where it stands.
std::optional<SaveData> Read(const std::string& text);
/// The same for the same save, also when the server has written the text anew.
std::string Digest(const std::string& text);

/// The older form holds variables alone. Sets them as the present ones and as those of the chapter's start;
/// nothing when the text can't be read.
void ReadLegacyVariables(const std::string& text, SaveData& save);

}  // namespace Plotvane::SaveTexts
