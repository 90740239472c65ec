/*
 * Turns the texts of the guides into article pages and into cards that lead to them, in English
 * and Urdu. For the pages, guidePages goes through GUIDES and hands each guide that has a text in
 * the language to pageOf; the body of that page is written by articleOf when it is called with the
 * page. For the cards, guideCards goes through READING_ORDER instead. A new guide therefore has to
 * stand in both lists: the first gives it a page, the second a card. Both take the address from
 * guideAddress, so card and page agree.
 */
import { ORIGIN } from './facts.ts';
import { cashbookOrSoftware } from './guides/cashbook-or-software.ts';
import { customerUdhar } from './guides/customer-udhar.ts';
import { expenses } from './guides/expenses.ts';
import { firstMonth } from './guides/first-month.ts';
import { khataOnPhone } from './guides/khata-on-phone.ts';
import { reminders } from './guides/reminders.ts';
import { stock } from './guides/stock.ts';
import { withoutInternet } from './guides/without-internet.ts';
import { withNames } from './names.ts';
import type { Language, Page } from './page.ts';
import { type Card, callToAction, cards, opening } from './parts.ts';
import { NAME, ORGANIZATION } from './template.ts';

/** An everyday task of a small shop, and how it is done here. */
export interface Guide {
  /** Its address for good: other pages and search engines know it. */
  readonly slug: string;
  /**
   * Year, month and day with hyphens. It goes unchanged into the markup for machines, and `shown`
   * parses it for the reader. Both languages share it.
   */
  readonly published: string;
  /**
   * Written in the same form as `published`. Nothing works it out from the text: the page and its
   * dateModified say what stands here until somebody changes it by hand.
   */
  readonly modified: string;
  /**
   * English is required, so an Urdu page has an English one to link to.
   */
  readonly en: GuideText;
  /**
   * Without it the guide has no Urdu page and no Urdu card, and its English page has no link to
   * the other language. The guide on expenses is such a case.
   */
  readonly ur?: GuideText;
}

/**
 * What differs between the languages; slug and days belong to the guide as a whole. Title and
 * description are put into the HTML as they are, also within quoted attributes, so a straight
 * double quote in them would end the attribute, and a tag can't stand there. Only the body goes
 * through withNames, so a button in square brackets belongs in the body.
 */
export interface GuideText {
  /** A word or two above the title. */
  readonly topic: string;
  /**
   * Serves as the name of the page, its title, the headline for machines and the heading of the
   * article, so the body doesn't repeat it.
   */
  readonly title: string;
  /** One sentence. It stands below the title, too. */
  readonly description: string;
  /** Sections of headings, paragraphs, steps and links. `names.ts` says how buttons are named. */
  readonly body: string;
}

/** In the order of the sitemap. */
const GUIDES: readonly Guide[] = [
  cashbookOrSoftware,
  withoutInternet,
  customerUdhar,
  firstMonth,
  khataOnPhone,
  stock,
  expenses,
  reminders,
];

/** As a new owner comes to need them. */
const READING_ORDER: readonly Guide[] = [
  firstMonth,
  khataOnPhone,
  customerUdhar,
  reminders,
  withoutInternet,
  expenses,
  stock,
  cashbookOrSoftware,
];

/**
 * English has no folder of its own, Urdu lies in `ur/`: the slug `stock` would give
 * `/guides/stock.html` and `/guides/ur/stock.html`. The texts of the guides write such addresses
 * out by hand, so a change of this form, or of a slug, has to be made in their links too.
 */
export const guideAddress = (slug: string, language: Language) =>
  `/guides/${language === 'ur' ? 'ur/' : ''}${slug}.html`;

/**
 * Keeps the order of GUIDES and leaves out a guide that has no text in this language, so the Urdu
 * list can be shorter than the English one.
 */
export const guidePages = (language: Language): Page[] =>
  GUIDES.flatMap((guide) => {
    // Undefined only for Urdu, since the type demands an English text. The empty array then
    // vanishes in flatMap, and no empty page is left behind.
    const text = guide[language];
    return text ? [pageOf(language, guide, text)] : [];
  });

/** Leads to the guides, the first ones if there is no room for all. */
export const guideCards = (language: Language, most?: number) =>
  cards(
    READING_ORDER.flatMap(({ slug, [language]: guide }): Card[] =>
      guide ? [[guide.title, guide.description, guideAddress(slug, language)]] : [],
    ).slice(0, most),
  );

/**
 * The fixed words around an article. `other` describes the link to the twin, so it holds the
 * opposite language: the code `ur` and an Urdu label under `en`, and the reverse under `ur`. The
 * reader who needs the link can read it that way. `as const` keeps the pair a tuple, so that
 * articleOf can take it apart into code and label.
 */
const WORDS = {
  en: { guide: 'GUIDE', published: 'Published', by: `${NAME} guides`, other: ['ur', 'اردو میں پڑھیں'] },
  ur: {
    guide: 'رہنما',
    published: 'شائع ہوا',
    by: `<span lang="en">${NAME}</span> کی طرف سے`,
    other: ['en', 'Read in English'],
  },
} as const;

/**
 * Joins what the guide shares between languages with the text of one. The twin is set only if
 * there is an Urdu text: then the English page points to the Urdu one and the Urdu page back to
 * the English one. Without it the spread of undefined adds nothing, and the page has no `twin` at
 * all.
 */
const pageOf = (language: Language, { slug, published, modified, ur }: Guide, text: GuideText): Page => ({
  path: guideAddress(slug, language),
  language,
  ...(ur && { twin: guideAddress(slug, language === 'ur' ? 'en' : 'ur') }),
  name: text.title,
  title: text.title,
  description: text.description,
  modified,
  priority: language === 'ur' ? 0.6 : 0.7,
  tells: ['organization', 'application'],
  isArticle: true,
  // The finished page comes back as an argument, so articleOf takes path, twin and title from the
  // same object as the rest of the site. `published` isn't among the fields set here and is handed
  // over separately.
  body: (page) => articleOf(page, text, published),
});

/**
 * Writes the article with schema.org properties among the visible elements. The page gives title,
 * description, address and twin, the text gives topic and body. The line under the lead, `more`,
 * shows the day of publication and, if there is a twin, the link to it, marked with the language
 * that it leads to.
 */
function articleOf(page: Page, { topic, body }: GuideText, published: string) {
  const { language, title, description, modified, path, twin } = page;
  const words = WORDS[language];
  const [code, other] = words.other;
  const more = `<p class="note">${words.published} <time datetime="${published}" itemprop="datePublished" content="${published}">${shown(published, language)}</time> · ${words.by}${
    twin ? ` · <a href="${twin}" lang="${code}" hreflang="${code}">${other}</a>` : ''
  }</p>`;
  // The day of publication is marked up in `more` alone, so an article without that line would
  // lose its datePublished. Author and publisher are the same organization, hidden because they
  // are meant for machines; the publisher also carries the logo. The call to action comes after
  // the closing tag and so isn't counted as part of the article.
  return `
      <article itemscope itemtype="https://schema.org/Article">
        <meta itemprop="headline" content="${title}" />
        <meta itemprop="description" content="${description}" />
        <meta itemprop="dateModified" content="${modified}" />
        <meta itemprop="inLanguage" content="${language}" />
        <link itemprop="mainEntityOfPage" href="${ORIGIN}${path}" />
        <link itemprop="image" href="${ORIGIN}/assets/og-image.png" />
        <div hidden itemprop="author" itemscope itemtype="https://schema.org/Organization">${ORGANIZATION}
        </div>
        <div hidden itemprop="publisher" itemscope itemtype="https://schema.org/Organization">${ORGANIZATION}
          <div itemprop="logo" itemscope itemtype="https://schema.org/ImageObject"><link itemprop="url" href="${ORIGIN}/assets/korvel-icon-512.png" /></div>
        </div>
        ${opening(page, { eyebrow: `${words.guide} · ${topic.toUpperCase()}`, title, lead: description, more })}
        <div class="prose wrap" itemprop="articleBody">
          ${withNames(body, language)}
        </div>
      </article>
      ${callToAction(language)}`;
}

/**
 * A day without a time is read as midnight UTC. It has to be formatted in UTC too: in a time zone
 * west of it, the 30th would be shown as the 29th. English gets a short month, Urdu the full name,
 * and `nu-latn` asks for Latin digits in the Urdu date.
 */
const shown = (day: string, language: Language) =>
  new Date(day).toLocaleDateString(language === 'ur' ? 'ur-PK-u-nu-latn' : 'en-GB', {
    day: 'numeric',
    month: language === 'ur' ? 'long' : 'short',
    year: 'numeric',
    timeZone: 'UTC',
  });
