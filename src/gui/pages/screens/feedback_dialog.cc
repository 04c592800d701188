/*
 * Shows the feedback form in a modal and reports in toasts what became of a submission. What the
 * user types goes into the logic's draft at each change, and the logic's state comes back to set
 * the buttons, the tick and the loading marks, so a form opened later starts from the same draft.
 * Submitting checks the fields, saves them once more and hands over to the logic; the result
 * arrives through the submissions, which the form and the toasts follow separately. The toasts
 * belong to the context, so they do not depend on the form being open.
 */
#include "screens/feedback_dialog.h"

#include <algorithm>
#include <array>

#include "components/flow.h"
#include "components/input.h"
#include "components/layout.h"
#include "components/link.h"
#include "components/modal.h"
#include "components/toast.h"
#include "components/toggles.h"
#include "texts/localizations.h"

namespace screens {

using namespace components;
using feedback::FeedbackLogic;
using feedback::FeedbackState;
using feedback::Submission;

namespace {

constexpr double share_of_window = 0.85;
constexpr int margin = 24;
constexpr int least_wide = 500;

class FeedbackForm : public QWidget {
 public:
  explicit FeedbackForm(FeedbackLogic& logic);

  // The choice to send logs and the buttons. They stay in sight below the form, so that nobody
  // submits without having seen the choice, which is ticked beforehand.
  QWidget* footer() const { return footer_; }

 private:
  void show_state(const FeedbackState& state);
  void read_fields();
  void submit();

  FeedbackLogic& logic_;
  Paragraph* help_center_;
  Input *email_, *subject_;
  InputArea* description_;
  Checkbox* share_;
  Button *view_logs_, *cancel_, *submit_;
  QWidget* footer_;
  state::Following states_, submissions_;
};

FeedbackForm::FeedbackForm(FeedbackLogic& logic) : logic_(logic) {
  const auto& t = texts::current();
  const QString help = t.visitHelpCenter();
  help_center_ = new Paragraph(QString(t.helpCenterRegularlyUpdatedAnswersCommon()) + " " + help,
                               {{help, [&logic] { logic.open_help_center(); }}}, theme::body13);
  help_center_->setContentsMargins(0, 0, 0, 16);
  email_ = new Input(t.feedbackForm_email_label(), t.feedbackForm_email_placeholder());
  email_->field().setInputMethodHints(Qt::ImhEmailCharactersOnly);
  email_->set_validator(validators::compose(
      {validators::required(t.validEmailRequired()), validators::email(t.validEmailRequired())}));
  subject_ = new Input(t.feedbackForm_subject_label(), t.brieflyDescribeIssue());
  subject_->set_validator(validators::required(t.subjectRequired()));
  description_ = new InputArea(t.description(), t.describeIssueImprovementMuchDetailCan());
  description_->set_validator(validators::required(t.descriptionRequired()));
  share_ = new Checkbox(t.shareDebugInformation(), t.sharingDebugInfoLikeExtensionApp());
  const QString documentation = t.diagnosticsDocumentation();
  auto* documentation_link = new Paragraph(
      documentation, {{documentation, [&logic] { logic.view_diagnostics_documentation(); }}});
  view_logs_ = new Button(t.viewLogs(), ButtonVariant::Ghost);
  cancel_ = new Button(t.cancel(), ButtonVariant::Secondary);
  submit_ = new Button(t.submitFeedback());
  auto* logs = new QWidget;  // keeps the others at the end when there are no logs to view
  logs->setLayout(row({view_logs_}));
  // Cancel and submit share a widget of their own, so that the outer row moves them as a pair when
  // it wraps.
  auto* decisions = new QWidget;
  auto* decision = new WrapRow(12, 8);
  decision->addWidget(cancel_);
  decision->addWidget(submit_);
  decisions->setLayout(decision);
  auto* buttons = new WrapRow(12, 8, WrapRow::Lines::spread);
  constexpr int beside_box = 24;
  auto* below_choice = row({Gap{beside_box}});
  auto* frame = column({share_, Gap{4}, below_choice, Gap{16}, buttons});
  footer_ = new QWidget;
  footer_->setLayout(frame);
  auto* end = column({});
  setLayout(column({help_center_, email_, Gap{16}, subject_, Gap{16}, description_, Gap{16}, end}));
  // Puts the same widgets in different places: with room, the documentation link goes under the
  // checkbox and the logs beside the decisions; in a narrow window both move to the end of the
  // form above the footer. Adding a widget to a layout takes it out of the one that held it, so
  // this can run any number of times.
  const auto arrange = [=, this](bool is_wide) {
    if (is_wide) {
      below_choice->addWidget(documentation_link, 1);
      buttons->addWidget(logs);
    } else {
      end->addWidget(documentation_link);
      end->addWidget(logs, 0, Qt::AlignLeft);
    }
    end->setContentsMargins(0, 0, 0, is_wide ? 0 : 8);
    frame->setContentsMargins(margin, is_wide ? 16 : 12, margin, is_wide ? margin : 16);
    // Added again each time, even if it is in the row already, because that moves it to the end.
    buttons->addWidget(decisions);  // after the logs
    // The keyboard has to follow the places on screen: the link comes after the checkbox when wide
    // and after the description when narrow, and the logs come after the link.
    setTabOrder(is_wide ? static_cast<QWidget*>(share_) : &description_->field(),
                documentation_link);
    setTabOrder(documentation_link, view_logs_);
  };
  arrange(true);
  // Narrow windows are low, too: there the fields need the room of what only leads elsewhere.
  arrange_by_width(footer_, least_wide, arrange);

  // A copy, and filled in before the signals are connected. Otherwise setting the email would run
  // `read_fields` while the subject and description are still blank, and the draft would lose
  // both.
  const feedback::FeedbackDraft draft = logic.state()->draft;
  email_->set_text(QString::fromStdString(draft.email));
  subject_->set_text(QString::fromStdString(draft.subject));
  description_->field().setPlainText(QString::fromStdString(draft.description));

  for (Input* input : {email_, subject_})
    connect(&input->field(), &QLineEdit::textChanged, this, [this] { read_fields(); });
  connect(&description_->field(), &QPlainTextEdit::textChanged, this, [this] { read_fields(); });
  // The choice goes straight to the draft, leaving its other fields as they are; the tick itself
  // is set from the draft in `show_state`.
  on_toggle(share_, [&logic](bool wanted) {
    auto changed = logic.state()->draft;
    changed.share_debug_info = wanted;
    logic.update_draft(std::move(changed));
  });
  on_click(view_logs_, [&logic] { logic.view_logs(); });
  // The modal is looked up at the time of closing, since the form is not in one yet while it is
  // being constructed.
  const auto close = [this] { Modal::containing(this).close(); };
  on_click(cancel_, close);
  on_click(submit_, [this] { submit(); });
  states_ = logic.state().follow([this](const FeedbackState& state) { show_state(state); });
  // After any other result the form stays open with what was typed, ready for another attempt.
  submissions_ = logic.submissions().follow([close](Submission submission) {
    if (is_safe(submission)) close();
  });
}

void FeedbackForm::show_state(const FeedbackState& state) {
  help_center_->setVisible(state.is_consumer);
  view_logs_->setVisible(state.is_consumer);
  view_logs_->set_loading(state.view_logs_in_progress, texts::current().viewLogs());
  // The fields are locked while sending, so that the text on screen remains the one that was
  // submitted.
  for (QWidget* control :
       std::initializer_list<QWidget*>{email_, subject_, description_, share_, cancel_})
    control->setEnabled(!state.in_progress);
  share_->setChecked(state.draft.share_debug_info);
  submit_->set_loading(state.in_progress, texts::current().submitFeedback());
  // Asks only that nothing is empty: "abc" as an email enables the button, and `submit` then turns
  // it down. While sending, the button is left to `set_loading`.
  if (!state.in_progress)
    submit_->setEnabled(!state.draft.email.empty() && !state.draft.subject.empty() &&
                        !state.draft.description.empty());
}

void FeedbackForm::read_fields() {
  // The three texts come from the fields, but the choice about logs comes from the draft, where
  // the toggle has put it.
  logic_.update_draft({email_->text().toStdString(), subject_->text().toStdString(),
                       description_->text().toStdString(), logic_.state()->draft.share_debug_info});
}

void FeedbackForm::submit() {
  // All of them, so that each shows what it lacks. The first wrong one may have to be scrolled to.
  const std::array<InputBase*, 3> fields = {email_, subject_, description_};
  for (InputBase* field : fields) field->validate();
  const auto wrong = std::ranges::find_if(fields, &InputBase::has_error);
  // With a bad email and an empty description, both show their errors and the email, first in the
  // list, gets the keyboard.
  if (wrong != fields.end()) return (*wrong)->setFocus();
  read_fields();  // another form may have changed the draft
  const std::string_view locale = texts::current().locale_name();
  // Sends the language alone: "de_DE" becomes "de". Without an underscore `find` gives `npos`, and
  // the whole name is kept.
  logic_.submit(std::string(locale.substr(0, locale.find('_'))));
}

}  // namespace

void show_feedback_dialog(QWidget* context, FeedbackLogic& logic) {
  constexpr auto name = "feedback form";
  // One form per window: a second request does nothing while a form with this name exists, so the
  // name has to be set on each new form below.
  if (context->window()->findChild<QWidget*>(name)) return;
  auto* form = new FeedbackForm(logic);
  form->setObjectName(name);
  // In a window 1000 pixels wide the dialog gets 850.
  const int width = static_cast<int>(context->window()->width() * share_of_window);
  // The footer is passed on its own to stay outside the scrolled form. It brings its own margins,
  // hence no padding at the bottom.
  Modal::show(context, texts::current().feedbackDialog_title(), form, {},
              {.width = width,
               .padding = {margin, margin, margin, 0},
               .title = theme::heading24,
               .footer = form->footer()});
}

// Gives the caller the followings to keep. Both `context` and `logic` are captured without a copy,
// so they have to outlive them.
std::vector<state::Following> follow_feedback(QWidget* context, FeedbackLogic& logic) {
  std::vector<state::Following> followings;
  followings.push_back(logic.submissions().follow([context](Submission submission) {
    const auto& t = texts::current();
    switch (submission) {
      case Submission::sent:
        Toast::show(context, {t.feedbackSubmittedSuccessfully(), ToastVariant::Success});
        break;
      case Submission::sent_without_logs:
        // The feedback has gone out, so the title is that of a success; the variant and the second
        // line tell that the logs are missing.
        Toast::show(context, {t.feedbackSubmittedSuccessfully(), ToastVariant::Alert,
                              t.couldntCollectDiagnostics()});
        break;
      case Submission::queued:
        Toast::show(context, {t.feedbackSubmissionEnqueued(), ToastVariant::Success});
        break;
      case Submission::failed:
        Toast::show(context, {t.errorSubmittingFeedback(), ToastVariant::Error});
        break;
      case Submission::forbidden:
        Toast::show(context, {t.feedbackForbiddenByCompliance(), ToastVariant::Error});
        break;
    }
  }));
  followings.push_back(logic.missing_logs().follow([context] {
    Toast::show(context, {texts::current().couldntCollectDiagnostics(), ToastVariant::Error});
  }));
  // Requests may come while a form is open; `show_feedback_dialog` ignores those.
  followings.push_back(
      logic.requests().follow([context, &logic] { show_feedback_dialog(context, logic); }));
  return followings;
}

}  // namespace screens
