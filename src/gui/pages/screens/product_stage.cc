/*
 * Builds the stage on which the user chooses between two products, each on a card with its
 * features, a link and a button. make_product_stage() fills in two Choice values, make_card()
 * turns each into widgets, and CardPair sets the cards side by side or one over the other by the
 * width of the window. A press tells the keeper which product was chosen; the keeper's next state
 * then brings another stage. The first card ends in the terms, and the second in an empty widget
 * of the same height, so that their buttons are level.
 */
#include <QGridLayout>

#include "components/surface.h"
#include "screens/stage_parts.h"

namespace screens {

using namespace components;
using repositories::ProductType;

namespace {

// What differs between the two cards. The widgets in it are given to the layout of the card, so a
// Choice can fill one card and no more.
struct Choice {
  QWidget* leading;
  texts::Text title, subtitle, description, features_heading;
  std::vector<texts::Text> features;
  // A path that help_link() turns into the whole address when the user follows the link.
  std::string link;
  texts::Text button;
  std::function<void()> press;
  QWidget* footnote;
};

QWidget* make_card(host::Host& host, const Choice& choice) {
  const QString more = texts::current().learnMore();
  auto* body = column(
      {row({Stretch{}, choice.leading, Stretch{}}), Gap{12},
       (new Text(choice.title, theme::heading24))->align(Qt::AlignCenter), Gap{4},
       (new Text(choice.subtitle, theme::bold14.in(theme::secondary_text)))->align(Qt::AlignCenter),
       Gap{20},
       new Paragraph(QString(choice.description) + more,
                     {{more, [&host, link = choice.link] { open_link(host, help_link(link)); }}}),
       Gap{20}, new Text(choice.features_heading, theme::bold14), Gap{4}});
  for (const auto& feature : choice.features) {
    auto* bullet = new Text(QStringLiteral("•"), theme::body14.in(strong_text));
    auto* line =
        row({Gap{8}, bullet, Gap{8}, Piece(new Text(feature, theme::body14.in(strong_text)), 1)});
    // A feature may wrap to several lines, and its bullet then belongs beside the first of them
    // and not in the middle.
    line->setAlignment(bullet, Qt::AlignTop);
    body->addLayout(line);
  }
  auto* button = new Button(choice.button, ButtonVariant::Secondary, ButtonSize::Lg);
  // Qt takes an ampersand in a label for the mark of a shortcut, and leaves it out of the name.
  button->setAccessibleName(choice.button);
  // Must come after the label is set, because a Qt button makes its shortcut anew from each text
  // it gets.
  button->setShortcut({});
  on_click(button, choice.press);
  // Takes the spare height of the card with the shorter text, which pushes its button down to the
  // level of the other one.
  body->addStretch();
  body->addSpacing(16);
  body->addWidget(button);
  body->addSpacing(8);
  body->addWidget(choice.footnote);
  body->setContentsMargins(4, 4, 4, 0);
  auto* content = new QWidget;
  content->setLayout(body);
  auto* card = new Surface(nullptr, content);
  card->stretch();
  return card;
}

// "By continuing ..., you agree to our {terms}...{end} and {privacy}...{end}."
QWidget* make_terms(host::Host& host) {
  // A control character that no translation contains, put in place of the three marks of the
  // sentence. Splitting there gives five parts, such as "you agree to our ", "terms", " and ",
  // "privacy policy" and "."; parts 1 and 3 are the links. The text is then joined without the
  // marks. value() gives an empty string for a part that is not there, where an index would be out
  // of range.
  const QString mark(QChar(0x1F));
  const QStringList parts = QString(texts::current().termsSentence(
                                        mark.toStdString(), mark.toStdString(), mark.toStdString()))
                                .split(mark);
  auto* paragraph = new Paragraph(
      parts.join(QString()),
      {{parts.value(1), [&host] { open_link(host, help_link("/application-terms")); }},
       {parts.value(3), [&host] { open_link(host, help_link("/application-privacy-policy")); }}},
      theme::body12.in(theme::secondary_text));
  return paragraph->center();
}

// As high as the other at the same width, so that what stands above the two is in line.
class EmptyLike : public QWidget {
 public:
  // Takes over the size policy too, as layouts look there to see whether the height depends on the
  // width. The other widget is not owned and has to live as long as this one is laid out.
  explicit EmptyLike(const QWidget* other) : other_(other) { setSizePolicy(other->sizePolicy()); }
  bool hasHeightForWidth() const override { return true; }
  int heightForWidth(int width) const override { return other_->heightForWidth(width); }

 private:
  const QWidget* other_;
};

// Two cards beside each other, or one over the other where the window is narrow.
class CardPair : public QWidget {
 public:
  CardPair(QWidget* first, QWidget* second) : second_(second) {
    grid_ = new QGridLayout(this);
    grid_->setContentsMargins(0, 0, 0, 0);
    grid_->setSpacing(16);
    for (int column : {0, 1}) grid_->setColumnStretch(column, 1);
    grid_->addWidget(first, 0, 0);
    grid_->addWidget(second, 0, 1);
  }

 protected:
  void resizeEvent(QResizeEvent*) override {
    constexpr int least_width_for_two = 560;
    // Goes by the window and not by the pair itself, whose width also depends on what surrounds
    // it. The limit is 560 + 100: at 659 the cards are stacked, at 660 they are side by side.
    const bool is_narrow = window()->width() < least_width_for_two + 100;
    // Most resizes change nothing, and moving a card causes another layout, so the grid is left
    // alone until the limit is crossed.
    if (is_narrow == is_narrow_) return;
    is_narrow_ = is_narrow;
    grid_->removeWidget(second_);
    grid_->addWidget(second_, is_narrow ? 1 : 0, is_narrow ? 0 : 1);
    // A column with a stretch takes its share even when it is empty, which would leave half of a
    // narrow window blank.
    grid_->setColumnStretch(1, is_narrow ? 0 : 1);
  }

 private:
  QGridLayout* grid_;
  QWidget* second_;
  bool is_narrow_ = false;
};

}  // namespace

QWidget* make_product_stage(const StageContext& context) {
  const auto& t = texts::current();
  // The context is gone by the time a button is pressed, so the lambdas hold references to the
  // keeper and the host themselves.
  auto& keeper = context.keeper;
  auto& host = context.host;
  // Made before the cards, since the first one takes it as its footnote and the second one
  // measures its own footnote by it.
  auto* terms = make_terms(host);
  auto* private_browsing = make_card(
      host, {.leading = artwork::picture_view(artwork::Picture::InstallVpn, {72, 72},
                                              [](auto& colors) { return colors.bg.brand; }),
             .title = t.privateBrowsing(),
             .subtitle = t.noSetUpLoginRequired(),
             .description = t.bestAlwaysPrivacyPerformanceBoost(),
             .features_heading = t.choosePrivateBrowsing(),
             .features = {t.encryptDnsHideBrowsingInternetService(), t.optimizeBrowsingSpeed(),
                          t.keepWebsitesVisitPrivate()},
             .link = "/vayl-for-desktop",
             .button = t.agreeTermsContinue(),
             .press = [&keeper] { keeper.choose_product(ProductType::consumer); },
             .footnote = terms});
  auto* organization = make_card(
      host, {.leading = artwork::picture_view(artwork::Picture::Enroll, {72, 72},
                                              [](auto& colors) { return colors.bg.brand; }),
             .title = t.clientProductName(),
             .subtitle = t.requiresQuorvaneOviraLogin(),
             .description = t.bestGranularControlVisibilityFiltering(),
             .features_heading = t.enrollDevice(),
             .features = {t.accessProtectedResources(),
                          t.filterInspectInternetTrafficCustomSecurity(), t.monitorSystemHealth()},
             .link = "/ovira-client",
             .button = t.continue_(),
             .press = [&keeper] { keeper.choose_product(ProductType::gatefold); },
             .footnote = new EmptyLike(terms)});
  auto* stage = new QWidget;
  stage->setLayout(
      column({(new Text(t.whatWouldLikeUseClient(), theme::heading24))->align(Qt::AlignCenter),
              Gap{24}, new CardPair(private_browsing, organization)}));
  return make_centred_page(stage, 760);
}

}  // namespace screens
