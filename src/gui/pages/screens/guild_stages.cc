// An organisation's stages before the sign-in: its name, or one of the configurations that the
// managed policy offers.

#include "components/combobox.h"
#include "components/input.h"
#include "screens/stage_parts.h"

namespace screens {

using namespace components;

namespace {

constexpr int field_width = 320;
constexpr int most_without_search = 3;
constexpr int widest_stage = 620;

QWidget* make_form(std::initializer_list<Piece> pieces) {
  auto* form = new QWidget;
  form->setMaximumWidth(field_width);
  form->setLayout(column(pieces));
  return form;
}

QWidget* make_stage(QWidget* header, QWidget* form, QWidget* help, QWidget* main_control) {
  auto* stage = new QWidget;
  stage->setLayout(
      column({header, Gap{40}, row({Stretch{}, Piece(form, 100), Stretch{}}), Gap{32}, help}));
  auto* page = make_centred_page(stage, widest_stage);
  set_main_control(page, main_control);
  return page;
}

}  // namespace

QWidget* make_team_stage(const StageContext& context, const onboarding::TeamStage& stage) {
  const auto& t = texts::current();
  auto* name = new Input(t.whatTeamName(), t.exampleTeamName(), InputSize::Sm);
  name->set_text(QString::fromStdString(stage.team_name));
  name->field().selectAll();  // another name replaces the one that led nowhere
  name->set_validator([](const QString& text) -> std::optional<QString> {
    auto objection = onboarding::objection_to_team(text.toStdString(), texts::current());
    return objection ? std::optional(QString(*objection)) : std::nullopt;
  });
  name->field().setInputMethodHints(Qt::ImhNoPredictiveText | Qt::ImhNoAutoUppercase);
  name->setFocusProxy(&name->field());

  auto submit = [name, &keeper = context.keeper] {
    if (!name->text().trimmed().isEmpty() && name->validate())
      keeper.submit_team_name(name->text().toStdString());
  };
  auto* next = make_stage_button(t.continue_(), ButtonVariant::Primary, submit);
  const auto update_button = [next](const QString& text) {
    next->setEnabled(!text.trimmed().isEmpty());
  };
  update_button(name->text());
  name->on_change(update_button);
  name->on_submit([submit](const QString&) { submit(); });

  auto* buttons = row({});
  if (context.can_go_back) {
    buttons->addWidget(make_stage_button(t.backLabel(), ButtonVariant::Secondary,
                                         [&keeper = context.keeper] { keeper.go_back(); }));
    buttons->addSpacing(8);
  }
  buttons->addWidget(next);
  buttons->addStretch();
  return make_stage(
      make_stage_header(artwork::Picture::TeamName, t.enrollDeviceQuorvaneOviraClient(),
                        t.enterTeamNameToAccessResources()),
      make_form({name, Gap{24}, buttons}),
      make_learn_more(context.host, t.findTeamNameQuorvaneOviraDashboard()), name);
}

QWidget* make_configuration_stage(const StageContext& context,
                                  const onboarding::ConfigurationStage& stage) {
  const auto& t = texts::current();
  auto& keeper = context.keeper;
  QStringList names;
  std::optional<int> selected;
  for (const std::string& name : stage.configurations) {
    if (name == stage.selected) selected = static_cast<int>(names.size());
    names.append(QString::fromStdString(name));
  }
  auto* picker = new Combobox(t.chooseAccountConfiguration(), t.select());
  picker->expand();
  picker->set_options(names);
  picker->set_value(selected);
  picker->setEnabled(!stage.is_busy);
  if (names.size() > most_without_search)
    picker->make_searchable(t.searchLabel(), t.noConfigurationsFound());
  picker->on_pick([&keeper, configurations = stage.configurations](int option) {
    keeper.select_configuration(configurations[static_cast<std::size_t>(option)]);
  });

  const QString label = stage.has_failed ? t.retry() : t.continue_();
  auto* next = make_stage_button(label, ButtonVariant::Primary,
                                 [&keeper] { keeper.submit_configuration(); });
  next->setEnabled(stage.selected.has_value());
  if (stage.is_busy) next->set_loading(true, label);
  return make_stage(
      make_stage_header(artwork::Picture::Enroll, t.enrollDeviceQuorvaneOviraClient(),
                        t.selectAdminConfiguration()),
      make_form({picker, Gap{24}, row({next, Stretch{}})}),
      make_learn_more(context.host, t.questionsRegardingConfigurationsAccountReachOut()),
      // After a choice the keyboard is where it is wanted next.
      stage.selected ? static_cast<QWidget*>(next) : picker);
}

}  // namespace screens
