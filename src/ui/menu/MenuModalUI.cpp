#include "ui/menu/MenuModalUI.h"

#include <algorithm>

#include <hb.h>

#include "platform/ui/ImageView.h"
#include "platform/ui/InputField.h"
#include "platform/ui/Toggle.h"
#include "ui/common/ScreenLayout.h"

namespace Plotvane {
namespace {

bool IsLetterOrDigit(char16_t unit) {
  const auto category = hb_unicode_general_category(hb_unicode_funcs_get_default(), unit);
  return category == HB_UNICODE_GENERAL_CATEGORY_DECIMAL_NUMBER ||
         (category >= HB_UNICODE_GENERAL_CATEGORY_LOWERCASE_LETTER &&
          category <= HB_UNICODE_GENERAL_CATEGORY_UPPERCASE_LETTER);
}

/// Makes a row for each option; a tap on one writes its number.
void ShowOptions(Ui::Element& view, const std::vector<std::string>& options,
                 const std::shared_ptr<int>& selected) {
  Ui::Element& rows = *view.Find("options");
  const Ui::Element& row = *view.FindChild("option");  // its copies bear the same name
  rows.RemoveChildren();
  for (int i = 0; i < static_cast<int>(options.size()); ++i) {
    auto& added = static_cast<Ui::Toggle&>(rows.Add(row.Copy()));
    added.SetActive(true);
    added.FindByType<Ui::Text>()->SetText(options[static_cast<std::size_t>(i)]);
    added.SetOn(i == *selected);
    added.onClick = [selected, i] { *selected = i; };
  }
}

/// A tap on a star lights it and all before it. Without one there is nothing to send.
void ShowStars(Ui::Element& view, const std::shared_ptr<int>& count) {
  view.Find("ok")->SetEnabled(*count > 0);
  const auto& stars = view.Find("stars")->Children();
  for (std::size_t i = 0; i < stars.size(); ++i) {
    auto& star = static_cast<Ui::Toggle&>(*stars[i]);
    star.SetOn(static_cast<int>(i) < *count);
    star.onClick = [&view, count, i] {
      *count = static_cast<int>(i) + 1;
      ShowStars(view, count);
    };
  }
}

}  // namespace

std::unique_ptr<MenuModalUI> MenuModalUI::Create(Ui::Canvas& canvas, Ui::Element& parent,
                                                 LocalizedText& texts, Scheduler& scheduler,
                                                 std::string& error) {
  const auto read = LoadScreenLayout(canvas, texts, "dialogs", error);
  if (!read) return nullptr;
  Ui::Element& layer = parent.Add(read);
  std::unique_ptr<MenuModalUI> modal(new MenuModalUI(layer, texts, scheduler));
  canvas.AddBackHandler(layer, [modal = modal.get()] {
    modal->TryCloseTopmost();
    return true;
  });
  return modal;
}

Task<bool> MenuModalUI::AskForOk(Dialog dialog) {
  const std::string answer = co_await Ask(scheduler, std::move(dialog));
  co_return answer == "ok";
}

Task<> MenuModalUI::ShowMessage(std::string caption, std::string message) {
  Dialog dialog = Message(std::move(caption), std::move(message));
  co_await Ask(scheduler, std::move(dialog));
}

Task<bool> MenuModalUI::ShowConfirm(std::string caption, std::string message) {
  Dialog dialog = Confirm(std::move(caption), std::move(message));
  const std::string answer = co_await Ask(scheduler, std::move(dialog));
  co_return answer == "confirm";
}

Task<bool> MenuModalUI::ShowWarning(std::string caption, std::string message) {
  Dialog dialog = Confirm(std::move(caption), std::move(message));
  dialog.view = "ModalWarning";
  const std::string answer = co_await Ask(scheduler, std::move(dialog));
  co_return answer == "confirm";
}

Task<std::optional<std::string>> MenuModalUI::ShowList(std::string message, std::vector<std::string> options,
                                                       std::string chosen, bool closable) {
  const auto found = std::ranges::find(options, chosen);
  const auto selected =
      std::make_shared<int>(found == options.end() ? 0 : static_cast<int>(found - options.begin()));
  Dialog dialog{.view = "ModalList", .texts = {{"message", std::move(message)}}, .buttons = {"ok"}};
  (closable ? dialog.buttons : dialog.hiddenButtons).push_back("close");
  if (closable) dialog.backButton = "close";
  dialog.prepareView = [options, selected](Ui::Element& view) { ShowOptions(view, options, selected); };
  const bool isChosen = co_await AskForOk(std::move(dialog));
  if (!isChosen || options.empty()) co_return std::nullopt;
  co_return options[static_cast<std::size_t>(*selected)];
}

Task<std::optional<std::string>> MenuModalUI::ShowNameInput(std::string message, std::string text, int limit,
                                                            bool closable) {
  const auto typed = std::make_shared<std::string>();
  Dialog dialog{.view = "ModalInput",
                .texts = {{"message", std::move(message)}, {"limit", texts.Get("menu.nameLimit", {limit})}},
                .buttons = {"ok"}};
  (closable ? dialog.buttons : dialog.hiddenButtons).push_back("close");
  if (closable) dialog.backButton = "close";
  dialog.prepareView = [text, limit](Ui::Element& view) {
    auto& input = *view.Find<Ui::InputField>("input");
    input.validate = [](const std::u16string&, std::size_t, char16_t unit) {
      return IsLetterOrDigit(unit) ? unit : u'\0';
    };
    input.SetCharacterLimit(static_cast<std::size_t>(std::max(0, limit)));
    input.SetText(text);
    input.FocusWhenShown();
    input.onSubmit = view.Find<Ui::Button>("ok")->onClick;
  };
  dialog.onButtonPressed = [typed](Ui::Element& view) {
    *typed = view.Find<Ui::InputField>("input")->GetText();
  };
  const bool isEntered = co_await AskForOk(std::move(dialog));
  if (!isEntered) co_return std::nullopt;
  co_return *typed;
}

Task<> MenuModalUI::ShowPrize(std::string caption, std::string message) {
  Dialog dialog{.view = "ModalPrize",
                .texts = {{"caption", std::move(caption)}, {"message", std::move(message)}},
                .buttons = {"ok"},
                .backButton = "ok"};
  co_await AskForOk(std::move(dialog));
}

Task<> MenuModalUI::ShowLoginBonus(int rubies) {
  return ShowPrize(texts.Get("LOGIN_BONUS_TITLE"), rubies == 1
                                                       ? texts.Get("LOGIN_BONUS_RUBY_MESSAGE")
                                                       : texts.Get("LOGIN_BONUS_RUBIES_MESSAGE", {rubies}));
}

Task<> MenuModalUI::ShowEpisodeBonus(int rubies) {
  return ShowPrize(texts.Get("CHAPTER_COMPLETE_BONUS_TITLE"),
                   rubies == 1 ? texts.Get("CHAPTER_COMPLETE_BONUS_RUBY_MESSAGE")
                               : texts.Get("CHAPTER_COMPLETE_BONUS_RUBIES_MESSAGE", {rubies}));
}

Task<bool> MenuModalUI::ShowNotEnoughRuby(std::string message) {
  if (message.empty()) message = texts.Get("MS_NOT_ENOUGH_RUBY");
  return AskForOk({.view = "ModalNotEnoughRuby",
                   .texts = {{"message", std::move(message)}},
                   .buttons = {"ok", "close"},
                   .backButton = "close"});
}

Task<bool> MenuModalUI::ShowNotEnoughTicket(std::string message) {
  if (message.empty()) message = texts.Get("GET_TICKET_NOW");
  return AskForOk({.view = "ModalNotEnoughTicket",
                   .texts = {{"message", std::move(message)}},
                   .buttons = {"ok", "close"},
                   .backButton = "close"});
}

Task<int> MenuModalUI::ShowReview() {
  const auto stars = std::make_shared<int>(0);
  Dialog dialog{.view = "ModalReview", .buttons = {"ok", "close"}, .backButton = "close"};
  dialog.prepareView = [stars](Ui::Element& view) {
    *stars = 0;
    ShowStars(view, stars);
  };
  const bool isGiven = co_await AskForOk(std::move(dialog));
  co_return isGiven ? *stars : 0;
}

Task<bool> MenuModalUI::ShowAd(TexturePtr picture) {
  if (!picture) co_return false;
  Dialog dialog{.view = "ModalAd", .buttons = {"ok", "close"}, .backButton = "close"};
  dialog.prepareView = [picture](Ui::Element& view) {
    auto& shown = *view.Find<Ui::ImageView>("picture");
    shown.SetTexture(picture);
    shown.ChangeBox([&](Ui::Box& box) {
      box.aspect = static_cast<float>(picture->Width()) / static_cast<float>(picture->Height());
    });
  };
  // The view lets go of the picture, which nobody else keeps.
  dialog.onButtonPressed = [](Ui::Element& view) {
    view.Find<Ui::ImageView>("picture")->SetTexture(nullptr);
  };
  co_return co_await AskForOk(std::move(dialog));
}

}  // namespace Plotvane
