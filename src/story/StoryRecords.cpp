/*
 * Ties C++ record types to the type names that files use, with one `Add` call per type on the
 * registry that the caller passes in. The strings belong to the file format and the C++ names
 * don't: a type can be renamed or moved in C++ as long as its string stays the same. The calls are
 * grouped into story data, saves and the namespaces of the commands.
 */
#include "story/StoryRecords.h"

#include "story/AppData.h"
#include "story/Chapter.h"
#include "story/Commands.h"
#include "story/DramaData.h"
#include "story/DramaLoader.h"
#include "story/SaveData.h"
#include "story/Scene2DData.h"

namespace Plotvane {

void RegisterStoryRecordTypes(RecordTypes& types) {
  types.Add<Chapter>("Plotvane.Player.Chapter");
  // A `+` separates a nested type from the type that contains it, as in .NET type names, while a
  // dot follows a namespace. A nested type needs its own line, with the full name of the outer
  // type in front.
  types.Add<Chapter::CommandState>("Plotvane.Player.Chapter+CommandState");
  types.Add<DramaLoader::MissingCommand>("Plotvane.Player.DramaLoader+MissingCommand");

  // `Drama::DramaData` and `Data::DramaData` below are different types, and so are
  // `Drama::DramaData::Chapter` and the `Chapter` above. Check both the type and the string when
  // copying a line, because the compiler doesn't compare them.
  types.Add<Drama::DramaData>("Plotvane.Player.Drama.DramaData");
  types.Add<Drama::DramaData::Episode>("Plotvane.Player.Drama.DramaData+Episode");
  types.Add<Drama::DramaData::Chapter>("Plotvane.Player.Drama.DramaData+Chapter");
  types.Add<Drama::Scene2DData>("Plotvane.Player.Drama.Scene2DData");
  // The string doesn't have to mirror the C++ nesting: `LayerDescription` stands at namespace
  // level here, but its name is nested in a type `Scene2D`. In the command names below, `Scene2D`
  // is a namespace and is followed by a dot.
  types.Add<LayerDescription>("Plotvane.Player.Scene2D+LayerDescription");

  types.Add<SaveData>("Plotvane.Player.Storlume.SaveData");
  // The names of this group start with `Data.` and lack the prefix `Plotvane.Player.`, so the
  // pattern of the lines above doesn't apply to them.
  types.Add<Data::DramaData>("Data.DramaData");
  types.Add<Data::I18NData>("Data.I18NData");
  types.Add<Data::LegacyVarsData>("Data.LegacyVarsData");
  types.Add<Data::LocalSaveData>("Data.LocalSaveData");
  types.Add<Data::SaveNote>("Data.SaveNote");
  types.Add<Data::SaveNotes>("Data.SaveNotes");

  using namespace Commands;
  // The using directive makes the names of `Commands` visible as if they were declared in
  // `Plotvane` itself. If a header included here declared another `Plotvane::Jump`, the plain name
  // `Jump` would become ambiguous.
  types.Add<Jump>("Plotvane.Player.Commands.Jump");
  types.Add<Expression>("Plotvane.Player.Commands.Expression");
  types.Add<Condition>("Plotvane.Player.Commands.Condition");
  types.Add<Content>("Plotvane.Player.Commands.Content");

  types.Add<UI::Text>("Plotvane.Player.Commands.UI.Text");
  types.Add<UI::HideText>("Plotvane.Player.Commands.UI.HideText");
  types.Add<UI::WaitInput>("Plotvane.Player.Commands.UI.WaitInput");
  types.Add<UI::Choice>("Plotvane.Player.Commands.UI.Choice");
  // Adds no members to `Choice`, so the type name is what tells a premium option from a normal
  // one.
  types.Add<UI::PremiumChoice>("Plotvane.Player.Commands.UI.PremiumChoice");
  types.Add<UI::Popup>("Plotvane.Player.Commands.UI.Popup");
  types.Add<UI::PopupYesNo>("Plotvane.Player.Commands.UI.PopupYesNo");
  types.Add<UI::ChapterEnd>("Plotvane.Player.Commands.UI.ChapterEnd");
  types.Add<UI::JumpToChapter>("Plotvane.Player.Commands.UI.JumpToChapter");
  types.Add<UI::EpisodeEnd>("Plotvane.Player.Commands.UI.EpisodeEnd");

  // The common base of the transitions has a name of its own, unlike `Scene2D::MoveObject`,
  // `Scene2D::MoveCamera` and `Audio::PlayCommand`, which appear only through the commands derived
  // from them.
  types.Add<SceneTransition::TransitionCommand>("Plotvane.Player.Commands.SceneTransition.TransitionCommand");
  types.Add<SceneTransition::Fade>("Plotvane.Player.Commands.SceneTransition.Fade");
  types.Add<SceneTransition::Blend>("Plotvane.Player.Commands.SceneTransition.Blend");
  types.Add<SceneTransition::Mask>("Plotvane.Player.Commands.SceneTransition.Mask");
  types.Add<SceneTransition::PageCurl>("Plotvane.Player.Commands.SceneTransition.PageCurl");
  types.Add<SceneTransition::WaterDrop>("Plotvane.Player.Commands.SceneTransition.WaterDrop");
  types.Add<SceneTransition::Zoom>("Plotvane.Player.Commands.SceneTransition.Zoom");
  types.Add<SceneTransition::Shader>("Plotvane.Player.Commands.SceneTransition.Shader");

  types.Add<Scene2D::AddObject>("Plotvane.Player.Commands.Scene2D.AddObject");
  types.Add<Scene2D::RemoveObject>("Plotvane.Player.Commands.Scene2D.RemoveObject");
  types.Add<Scene2D::MoveObjectXY>("Plotvane.Player.Commands.Scene2D.MoveObjectXY");
  types.Add<Scene2D::MoveObjectID>("Plotvane.Player.Commands.Scene2D.MoveObjectID");
  types.Add<Scene2D::FollowObject>("Plotvane.Player.Commands.Scene2D.FollowObject");
  types.Add<Scene2D::AnimateObject>("Plotvane.Player.Commands.Scene2D.AnimateObject");
  types.Add<Scene2D::SetObjectVars>("Plotvane.Player.Commands.Scene2D.SetObjectVars");
  types.Add<Scene2D::SetObjectColor>("Plotvane.Player.Commands.Scene2D.SetObjectColor");
  types.Add<Scene2D::FlipObject>("Plotvane.Player.Commands.Scene2D.FlipObject");
  types.Add<Scene2D::PushObjectFront>("Plotvane.Player.Commands.Scene2D.PushObjectFront");
  types.Add<Scene2D::ObjectTransition>("Plotvane.Player.Commands.Scene2D.ObjectTransition");
  types.Add<Scene2D::SetObjectClickable>("Plotvane.Player.Commands.Scene2D.SetObjectClickable");
  types.Add<Scene2D::MoveCameraXY>("Plotvane.Player.Commands.Scene2D.MoveCameraXY");
  types.Add<Scene2D::MoveCameraID>("Plotvane.Player.Commands.Scene2D.MoveCameraID");
  types.Add<Scene2D::MoveCameraIDS>("Plotvane.Player.Commands.Scene2D.MoveCameraIDS");
  types.Add<Scene2D::CameraFollow>("Plotvane.Player.Commands.Scene2D.CameraFollow");
  types.Add<Scene2D::ShakeCamera>("Plotvane.Player.Commands.Scene2D.ShakeCamera");
  types.Add<Scene2D::CameraColor>("Plotvane.Player.Commands.Scene2D.CameraColor");
  types.Add<Scene2D::Particles>("Plotvane.Player.Commands.Scene2D.Particles");
  types.Add<Scene2D::Video>("Plotvane.Player.Commands.Scene2D.Video");

  types.Add<QTE::Count>("Plotvane.Player.Commands.QTE.Count");
  types.Add<QTE::Rythm>("Plotvane.Player.Commands.QTE.Rythm");
  types.Add<QTE::Rythm::Color>("Plotvane.Player.Commands.QTE.Rythm+Color");

  types.Add<Experimental::TextBoxLeftMargin>("Plotvane.Player.Commands.Experimental.TextBoxLeftMargin");

  types.Add<Audio::PlayAmbient>("Plotvane.Player.Commands.Audio.PlayAmbient");
  types.Add<Audio::StopAmbient>("Plotvane.Player.Commands.Audio.StopAmbient");
  types.Add<Audio::PlayBGM>("Plotvane.Player.Commands.Audio.PlayBGM");
  types.Add<Audio::StopBGM>("Plotvane.Player.Commands.Audio.StopBGM");
  types.Add<Audio::PlaySFX>("Plotvane.Player.Commands.Audio.PlaySFX");
  types.Add<Audio::StopAllSFX>("Plotvane.Player.Commands.Audio.StopAllSFX");
  types.Add<Audio::PlayVoice>("Plotvane.Player.Commands.Audio.PlayVoice");
  types.Add<Audio::StopAllVoices>("Plotvane.Player.Commands.Audio.StopAllVoices");
}

}  // namespace Plotvane
