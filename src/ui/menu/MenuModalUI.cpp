#include "ui/menu/MenuModalUI.h"

#include <algorithm>

#include "platform/text/CharacterCategory.h"
#include "platform/ui/ImageView.h"
#include "platform/ui/InputField.h"
#include "platform/ui/Toggle.h"
#include "ui/common/ScreenLayout.h"

namespace Plotvane {
namespace {

/// Sets whether the player can close the dialog with its "close" button and the back key.
void SetClosable(ModalUI::Dialog& dialog, bool closable) {
  if (closable) {
    dialog.buttons.push_back("close");
    dialog.backButton = "close";
  } else {
    dialog.hiddenButtons.push_back("close");
  }
}

/// Returns the index of an option, or 0 if it isn't in the list.
std::size_t IndexOf(const std::vector<std::string>& options, const std::string& option) {
  const auto found = std::ranges::find(options, option);
  return found == options.end() ? 0 : static_cast<std::size_t>(found - options.begin());
}

/// Fills the list with one row per option. Tapping a row writes its index to `selectedIndex`.
void ShowOptions(Ui::Element& view, const std::vector<std::string>& options,
                 const std::shared_ptr<std::size_t>& selectedIndex) {
  Ui::Element& list = *view.Find("options");
  // Search only the direct children of the view: the rows of the list are copies with the same name.
  const Ui::Element& rowTemplate = *view.FindChild("option");
  list.RemoveChildren();
  for (std::size_t i = 0; i < options.size(); ++i) {
    auto& row = static_cast<Ui::Toggle&>(list.Add(rowTemplate.Copy()));
    row.SetActive(true);
    row.FindByType<Ui::Text>()->SetText(options[i]);
    row.SetOn(i == *selectedIndex);
    row.onClick = [selectedIndex, i] { *selectedIndex = i; };
  }
}

/// Highlights the first `rating` stars. A rating of 0 can't be sent.
void ShowRating(Ui::Element& view, int rating) {
  const bool canSend = rating > 0;
  view.Find("ok")->SetActive(canSend);
  view.Find("unavailableOk")->SetActive(!canSend);
  int starNumber = 1;
  for (const auto& star : view.Find("stars")->Children()) {
    static_cast<Ui::Toggle&>(*star).SetOn(starNumber <= rating);
    ++starNumber;
  }
}

/// Lets the player give a rating by tapping a star: 1 for the first star, 2 for the second.
void SetUpStars(Ui::Element& view, const std::shared_ptr<int>& rating) {
  int starNumber = 1;
  for (const auto& star : view.Find("stars")->Children()) {
    static_cast<Ui::Toggle&>(*star).onClick = [&view, rating, starNumber] {
      *rating = starNumber;
      ShowRating(view, starNumber);
    };
    ++starNumber;
  }
}

/// Prepares the text field for a name of at most `limit` letters and digits. The Enter key has the same
/// effect as the "ok" button.
void SetUpNameInput(Ui::Element& view, const std::string& currentName, int limit) {
  auto& input = *view.Find<Ui::InputField>("input");
  input.validate = [](const std::u16string&, std::size_t, char16_t character) {
    constexpr char16_t Rejected = u'\0';
    return IsLetterOrDigit(character) ? character : Rejected;
  };
  input.SetCharacterLimit(static_cast<std::size_t>(std::max(0, limit)));
  input.SetText(currentName);
  input.RequestFocus();
  input.onSubmit = view.Find<Ui::Button>("ok")->onClick;
}

/// Shows a picture and keeps its aspect ratio.
void ShowPicture(Ui::Element& view, const TexturePtr& picture) {
  auto& image = *view.Find<Ui::ImageView>("picture");
  image.SetTexture(picture);
  image.ChangeLayoutSettings([&](Ui::LayoutSettings& settings) {
    settings.aspect = static_cast<float>(picture->Width()) / static_cast<float>(picture->Height());
  });
}

}  // namespace

// Creates the dialogs: loads their layout and adds it above the other children of `parent`. Returns null and
// sets `error` if the layout can't be read.
std::unique_ptr<MenuModalUI> MenuModalUI::Create(Ui::Canvas& canvas, Ui::Element& parent,
                                                 LocalizedText& texts, Scheduler& scheduler,
                                                 std::string& error) {
  const auto layout = LoadScreenLayout(canvas, texts, "dialogs", error);
  if (!layout) return nullptr;
  Ui::Element& layer = parent.Add(layout);
  std::unique_ptr<MenuModalUI> modal(new MenuModalUI(layer, texts, scheduler));
  // This handler is only called while a dialog is open, because the layer is hidden otherwise. Always consume
  // the key, even if the dialog can't be closed with it.
  canvas.AddBackKeyHandler(layer, [modal = modal.get()] {
    modal->TryCloseTopmost();
    return true;
  });
  return modal;
}

Task<bool> MenuModalUI::AskForConfirmation(Dialog dialog) {
  const std::string answer = co_await ShowAndWaitForAnswer(scheduler, std::move(dialog));
  co_return answer == "ok";
}

Task<> MenuModalUI::ShowMessage(std::string caption, std::string message) {
  Dialog dialog = MakeMessage(std::move(caption), std::move(message));
  co_await ShowAndWaitForAnswer(scheduler, std::move(dialog));
}

Task<bool> MenuModalUI::ShowConfirm(std::string caption, std::string message) {
  Dialog dialog = MakeConfirmation(std::move(caption), std::move(message));
  const std::string answer = co_await ShowAndWaitForAnswer(scheduler, std::move(dialog));
  co_return answer == "confirm";
}

Task<bool> MenuModalUI::ShowConfirmWithWarning(std::string caption, std::string warning) {
  Dialog dialog = MakeConfirmation(std::move(caption), std::move(warning));
  dialog.view = "ModalWarning";
  const std::string answer = co_await ShowAndWaitForAnswer(scheduler, std::move(dialog));
  co_return answer == "confirm";
}

// Lets the player select one of the options. Returns nothing if the dialog was closed.
Task<std::optional<std::string>> MenuModalUI::ShowList(std::string message, std::vector<std::string> options,
                                                       std::string preselected, bool closable) {
  // `ShowOptions` updates this index when the player taps an option.
  const auto selectedIndex = std::make_shared<std::size_t>(IndexOf(options, preselected));
  Dialog dialog{.view = "ModalList", .texts = {{"message", std::move(message)}}, .buttons = {"ok"}};
  SetClosable(dialog, closable);
  dialog.prepareView = [options, selectedIndex](Ui::Element& view) {
    ShowOptions(view, options, selectedIndex);
  };
  const bool isConfirmed = co_await AskForConfirmation(std::move(dialog));
  if (!isConfirmed || options.empty()) co_return std::nullopt;
  co_return options[*selectedIndex];
}

// Asks the player for a name. Returns nothing if the dialog was closed.
Task<std::optional<std::string>> MenuModalUI::ShowNameInput(std::string message, std::string text, int limit,
                                                            bool closable) {
  const auto enteredName = std::make_shared<std::string>();
  Dialog dialog{.view = "ModalInput",
                .texts = {{"message", std::move(message)}, {"limit", texts.Get("menu.nameLimit", {limit})}},
                .buttons = {"ok"}};
  SetClosable(dialog, closable);
  dialog.prepareView = [text, limit](Ui::Element& view) { SetUpNameInput(view, text, limit); };
  dialog.onButtonPressed = [enteredName](Ui::Element& view) {
    *enteredName = view.Find<Ui::InputField>("input")->GetText();
  };
  const bool isConfirmed = co_await AskForConfirmation(std::move(dialog));
  if (!isConfirmed) co_return std::nullopt;
  co_return *enteredName;
}

Task<> MenuModalUI::ShowPrize(std::string caption, std::string message) {
  Dialog dialog{.view = "ModalPrize",
                .texts = {{"caption", std::move(caption)}, {"message", std::move(message)}},
                .buttons = {"ok"},
                .backButton = "ok"};
  co_await ShowAndWaitForAnswer(scheduler, std::move(dialog));
}

Task<> MenuModalUI::ShowLoginBonus(int rubies) {
  const std::string message =
      rubies == 1 ? texts.Get("LOGIN_BONUS_RUBY_MESSAGE") : texts.Get("LOGIN_BONUS_RUBIES_MESSAGE", {rubies});
  return ShowPrize(texts.Get("LOGIN_BONUS_TITLE"), message);
}

Task<> MenuModalUI::ShowEpisodeBonus(int rubies) {
  const std::string message = rubies == 1 ? texts.Get("CHAPTER_COMPLETE_BONUS_RUBY_MESSAGE")
                                          : texts.Get("CHAPTER_COMPLETE_BONUS_RUBIES_MESSAGE", {rubies});
  return ShowPrize(texts.Get("CHAPTER_COMPLETE_BONUS_TITLE"), message);
}

Task<bool> MenuModalUI::ShowNotEnoughRuby(std::string message) {
  if (message.empty()) message = texts.Get("MS_NOT_ENOUGH_RUBY");
  return AskForConfirmation({.view = "ModalNotEnoughRuby",
                             .texts = {{"message", std::move(message)}},
                             .buttons = {"ok", "close"},
                             .backButton = "close"});
}

Task<bool> MenuModalUI::ShowNotEnoughTicket(std::string message) {
  if (message.empty()) message = texts.Get("GET_TICKET_NOW");
  return AskForConfirmation({.view = "ModalNotEnoughTicket",
                             .texts = {{"message", std::move(message)}},
                             .buttons = {"ok", "close"},
                             .backButton = "close"});
}

Task<int> MenuModalUI::ShowReview() {
  const auto rating = std::make_shared<int>(0);
  Dialog dialog{.view = "ModalReview", .buttons = {"ok", "close"}, .backButton = "close"};
  dialog.prepareView = [rating](Ui::Element& view) {
    *rating = 0;
    ShowRating(view, *rating);
    SetUpStars(view, rating);
  };
  const bool isConfirmed = co_await AskForConfirmation(std::move(dialog));
  co_return isConfirmed ? *rating : 0;
}

Task<bool> MenuModalUI::ShowAd(TexturePtr picture) {
  if (!picture) co_return false;
  Dialog dialog{.view = "ModalAd", .buttons = {"ok", "close"}, .backButton = "close"};
  dialog.prepareView = [picture](Ui::Element& view) { ShowPicture(view, picture); };
  // Release the ad's texture: otherwise the hidden view would keep it in memory.
  dialog.onHidden = [](Ui::Element& view) { view.Find<Ui::ImageView>("picture")->SetTexture(nullptr); };
  co_return co_await AskForConfirmation(std::move(dialog));
}

}  // namespace Plotvane
