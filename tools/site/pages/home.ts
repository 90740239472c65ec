/*
 * Builds the home page in English and Urdu from one set of section functions and two sets of
 * texts. homePage makes the fields that both pages share, and its body hands language, texts and,
 * if there is one, the Android package to bodyOf, which joins the sections in page order. The demo
 * is written out with its opening balances, taken from the same module of accounts and events that
 * the browser script has at hand. Several parts start hidden or disabled, and element ids and data
 * attributes mark what can be changed in the browser.
 */
import {
  ACCOUNTS,
  type Account,
  amountOf,
  type DemoEvent,
  EVENTS,
  entryText,
  OPENING,
  openingLines,
  WORDS,
} from '../../../public/scripts/demo-books.ts';
import { readTable } from '../../texts/table.ts';
import type { Apk } from '../facts.ts';
import { guideCards } from '../guides.ts';
import { languageSample, SAMPLE } from '../language-sample.ts';
import { type Language, type Page, SIGN_UP } from '../page.ts';
import { button, type Card, callToAction, cards, priceLine, screen, section } from '../parts.ts';
import { english } from './home-english.ts';
import { urdu } from './home-urdu.ts';

/** The home page, in both languages. */

export interface HomeTexts {
  /**
   * Spread straight into the page object, so its keys must carry the names that Page uses.
   */
  readonly page: Pick<Page, 'title' | 'description'>;
  /**
   * till and home are the alt texts of the two hero screenshots, not visible words.
   */
  readonly hero: { title: string; lead: string; start: string; look: string; note: string; till: string; home: string };
  /** What a day with it is like, each with its picture. */
  readonly day: readonly { title: string; text: string; picture: string; alt: string }[];
  /**
   * all is matched with TRADES by position and needs one entry for each row there; a surplus entry
   * would not be shown.
   */
  readonly trades: { title: string; label: string; start: string; more: string; all: readonly Trade[] };
  readonly demo: DemoTexts;
  readonly local: { title: string; points: readonly string[] };
  readonly languages: { title: string; lead: string; label: string };
  readonly accountant: { title: string; lead: string; alt: string };
  /**
   * Cards of heading and text; in the English texts they have no address as a third item.
   */
  readonly safety: { title: string; points: readonly Card[] };
  /**
   * apk labels the download button both here and in the hero, and is used only when a package is
   * given.
   */
  readonly install: { title: string; lead: string; open: string; button: string; ways: readonly Card[]; apk: string };
  readonly missing: { title: string; lead: string; points: readonly string[] };
  readonly guides: string;
  readonly whatsapp: string;
}

interface Trade {
  /**
   * Short label on the tab button; title is the heading inside the panel.
   */
  readonly tab: string;
  readonly title: string;
  readonly points: readonly string[];
}

/** What its script doesn't write: the rest stands in `demo-books.ts`. */
interface DemoTexts {
  readonly title: string;
  readonly lead: string;
  readonly reset: string;
  /**
   * The first three are column heads, and the fourth names the total row in the table's foot.
   */
  readonly table: readonly [account: string, debit: string, credit: string, total: string];
  /**
   * Matched by position with the amounts in demoOf, so the order is part of the contract.
   */
  readonly figures: readonly [profit: string, khata: string, stock: string];
  readonly journal: string;
}

/**
 * id forms the element ids and the segment sent to the sign-up; solutions is the fragment on the
 * solutions page. They can differ: the third row gives seg-freelance here, but leads to
 * #freelancers there.
 */
const TRADES = [
  { id: 'retail', solutions: 'retail' },
  { id: 'manufacturing', solutions: 'manufacturing' },
  { id: 'freelance', solutions: 'freelancers' },
] as const;

const SCRIPTS = ['site-nav', 'site-config', 'site-segments', 'site-demo', 'site-privacy'];

/**
 * 'satisfies' checks the fields against Page but keeps their exact type. Declared as
 * Partial<Page>, title and body would count as optional, and the two pages below would no longer
 * be complete.
 */
const homePage = (language: Language, texts: HomeTexts) =>
  ({
    language,
    scripts: SCRIPTS,
    tells: ['organization', 'application'],
    modified: '2026-12-31',
    ...texts.page,
    // bodyOf stands further down as a const. That works because this arrow runs only when a page
    // is built, after the module has loaded.
    body: (_, apk) => bodyOf(language, texts, apk),
  }) satisfies Partial<Page>;

/**
 * homePage is called at load, so it and SCRIPTS must stand above. The twins name each other's
 * path; change both together.
 */
export const homeEnglish: Page = { path: '/', twin: '/ur.html', name: 'Home', priority: 1, ...homePage('en', english) };
export const homeUrdu: Page = { path: '/ur.html', twin: '/', name: 'ہوم', priority: 0.9, ...homePage('ur', urdu) };

/**
 * The order here is the order on the page. The WhatsApp link at the end starts hidden and points
 * to the help page, so it has a working target even before anything in the browser changes it.
 */
const bodyOf = (language: Language, texts: HomeTexts, apk?: Apk) =>
  [
    heroOf(language, texts, apk),
    dayOf(language, texts),
    tradesOf(texts),
    demoOf(language, texts),
    localOf(texts),
    languagesOf(language, texts),
    accountantOf(language, texts),
    section({ title: texts.safety.title }, cards(texts.safety.points)),
    installOf(texts, apk),
    missingOf(texts),
    guidesOf(language, texts),
    callToAction(language),
    `
      <a id="whatsappSupport" class="whatsapp" href="/help.html" target="_blank" rel="noopener" hidden>
        <svg viewBox="0 0 24 24" aria-hidden="true"><path d="M7.9 20A9 9 0 1 0 4 16.1L2 22Z" /></svg>
        <span>${texts.whatsapp}</span>
      </a>`,
  ].join('');

/**
 * The second button jumps to #try, the id of the demo section. The third appears only with a
 * package; its data attribute differs from that of the download in the install section, so the two
 * can be told apart.
 */
const heroOf = (language: Language, { hero, install }: HomeTexts, apk?: Apk) => `
      <section class="hero">
        <div class="wrap">
          <div class="hero-words">
            <h1>${hero.title}</h1>
            <p class="lead">${hero.lead}</p>
            <div class="actions">
              ${button(SIGN_UP, hero.start)}
              ${button('#try', hero.look, 'secondary')}
              ${apk ? button('/downloads/zarlen.apk', install.apk, 'secondary', 'download data-apk-hero') : ''}
            </div>
            <p class="note">${hero.note} ${priceLine(language)}</p>
          </div>
          <div class="hero-screens">
            ${screen('dashboard-phone', hero.home, { language, isFirst: true })}
            ${screen('pos-phone', hero.till, { language, isFirst: true, onPhones: 'dashboard-phone' })}
          </div>
        </div>
      </section>`;

/**
 * The section has no heading of its own; each day entry brings an h2 instead.
 */
const dayOf = (language: Language, { day }: HomeTexts) => `
      <section class="band">
        <ul class="wrap day">
          ${day
            .map(
              ({ title, text, picture, alt }) => `<li>
            <h2>${title}</h2>
            <p>${text}</p>
            ${screen(picture, alt, { language })}
          </li>`,
            )
            .join('\n          ')}
        </ul>
      </section>`;

/**
 * The tab row starts hidden while the panels don't, so all the trades can be read one below the
 * other as long as nothing turns them into tabs.
 */
const tradesOf = ({ trades }: HomeTexts) =>
  section(
    { id: 'business', title: trades.title, look: 'tinted' },
    `<div class="segment-tabs" role="tablist" aria-label="${trades.label}" hidden>
            ${TRADES.map(({ id }, at) => tabOf(id, trades.all[at]?.tab ?? '')).join('\n            ')}
          </div>
          <div class="segments">
            ${TRADES.map(({ id, solutions }, at) => panelOf(id, solutions, trades, trades.all[at])).join('\n            ')}
          </div>`,
  );

/**
 * Tab and panel point to each other through their ids: seg-tab-retail controls seg-retail, which
 * is labelled by seg-tab-retail.
 */
const tabOf = (id: string, text: string) =>
  `<button type="button" role="tab" id="seg-tab-${id}" aria-controls="seg-${id}">${text}</button>`;

/**
 * The segment is joined with an ampersand, so SIGN_UP must already carry a query. The ampersand is
 * an entity because it stands inside an attribute.
 */
const panelOf = (id: string, solutions: string, { start, more }: HomeTexts['trades'], trade?: Trade) =>
  `<div class="segment" role="tabpanel" id="seg-${id}" aria-labelledby="seg-tab-${id}">
              <h3>${trade?.title}</h3>
              <ul class="checks">${trade?.points.map((point) => `<li>${point}</li>`).join('')}</ul>
              <div class="actions">
                ${button(`${SIGN_UP}&amp;segment=${id}`, start)}
                ${button(`/solutions.html#${solutions}`, more, 'secondary')}
              </div>
            </div>`;

function demoOf(language: Language, { demo }: HomeTexts) {
  const words = WORDS[language];
  // Object.entries gives its keys as plain strings; the cast brings the event names back, so that
  // they can look up the words.
  const events = Object.entries(EVENTS) as [DemoEvent, (typeof EVENTS)[DemoEvent]][];
  // Each account adds its opening amount to its own side: one listed as debit with 500 raises
  // totals.debit by 500 and leaves credit alone. The foot of the table shows both sums.
  const totals = { debit: 0, credit: 0 };
  for (const [account, side] of ACCOUNTS) totals[side] += OPENING[account];
  // The keys become element ids, and their order picks the label: demoKhata is second and gets
  // demo.figures[1].
  const figures = { demoGp: 0, demoKhata: OPENING.khata, demoStock: OPENING.stock };
  // Called twice for each account, once per column. The side that isn't the account's own stays
  // blank, and so does a zero balance, but the cell is still written to keep the columns in line.
  const cell = (account: Account, isHere: boolean) =>
    `<td>${isHere && OPENING[account] ? amountOf(OPENING[account]) : ''}</td>`;
  // The buttons are written disabled, since a tap has no effect until a script is ready. Each
  // shows the amount from the first line of its event, or 0 if the event has no lines.
  return `
      <section class="band demo" id="try">
        <div class="wrap">
          <h2>${demo.title}</h2>
          <p class="lead">${demo.lead}</p>
          <div class="demo-buttons">
            ${events
              .map(
                ([event, { lines }]) =>
                  `<button type="button" data-demo="${event}" disabled>${words.events[event]} <b>${amountOf(lines[0]?.[2] ?? 0)}</b></button>`,
              )
              .join('\n            ')}
            <button type="button" class="demo-reset" data-demo="reset" disabled>${demo.reset}</button>
          </div>
          <div class="demo-line">
            <button type="button" id="demoNet" aria-pressed="true" disabled>${words.online}</button>
            <span id="demoQueue">${words.synced}</span>
          </div>
          <p id="demoStatus" role="status">${words.openingStatus}</p>
          <div class="demo-books">
            <dl class="demo-figures">
              ${Object.entries(figures)
                .map(
                  ([id, amount], at) =>
                    `<div><dt>${demo.figures[at]}</dt><dd id="${id}">Rs ${amountOf(amount)}</dd></div>`,
                )
                .join('\n              ')}
            </dl>
            <div class="demo-tb">
              <table>
                <thead><tr>${demo.table
                  .slice(0, 3)
                  .map((head) => `<th scope="col">${head}</th>`)
                  .join('')}</tr></thead>
                <tbody id="demoTb">${ACCOUNTS.map(
                  ([account, side]) =>
                    `<tr><th scope="row">${words.accounts[account]}</th>${cell(account, side === 'debit')}${cell(account, side === 'credit')}</tr>`,
                ).join('')}</tbody>
                <tfoot><tr><th scope="row">${demo.table[3]}</th><td id="demoDr">${amountOf(totals.debit)}</td><td id="demoCr">${amountOf(totals.credit)}</td></tr></tfoot>
              </table>
              <p id="demoBalanced">${words.balanced}</p>
            </div>
            <div class="demo-entries">
              <h3>${demo.journal}</h3>
              <ol id="demoJournal"><li><strong>${words.opening}</strong><span>${entryText(openingLines, words)}</span></li></ol>
            </div>
          </div>
        </div>
      </section>`;
}

/**
 * The title isn't visible here; it only names the section for screen readers.
 */
const localOf = ({ local }: HomeTexts) => `
      <section class="local" aria-label="${local.title}">
        <ul class="wrap">${local.points.map((point) => `<li>${point}</li>`).join('')}</ul>
      </section>`;

/**
 * Each name is written in its own language, and the code also sets the button's lang attribute, so
 * that it is pronounced and shaped correctly.
 */
const LANGUAGES = [
  ['en', 'English'],
  ['ur', 'اردو'],
  ['sd', 'سنڌي'],
  ['pa', 'پنجابی'],
  ['ps', 'پښتو'],
  ['ar', 'العربية'],
] as const;

function languagesOf(language: Language, { languages }: HomeTexts) {
  // Labels for the page's own language only, read when the body is built.
  const labels = languageSample(readTable())[language];
  // The card starts in the page's language, with that button pressed. A key without a label is
  // shown as it is, so the keys must be readable words.
  return section(
    { id: 'languages', title: languages.title, lead: languages.lead },
    `<div class="language-buttons" role="group" aria-label="${languages.label}">
            ${LANGUAGES.map(
              ([code, name]) =>
                `<button type="button" data-lang="${code}" lang="${code}" aria-pressed="${code === language}">${name}</button>`,
            ).join('\n            ')}
          </div>
          <ul class="language-card" id="langCard" lang="${language}" dir="${language === 'ur' ? 'rtl' : 'ltr'}">
            ${SAMPLE.map((key) => `<li data-key="${key.replace('&', '&amp;')}">${(labels?.[key] ?? key).replace('&', '&amp;')}</li>`).join('\n            ')}
          </ul>`,
  );
}

const accountantOf = (language: Language, { accountant }: HomeTexts) => `
      <section class="band band-tinted wide-picture">
        <div class="wrap">
          <h2>${accountant.title}</h2>
          <p class="lead">${accountant.lead}</p>
          ${screen('trial-balance-desktop', accountant.alt, { language })}
        </div>
      </section>`;

/**
 * The install button starts hidden, while the link to the app is there from the start. The line
 * with version, size and checksum is set from left to right, or the Urdu page could reorder its
 * parts.
 */
const installOf = ({ install }: HomeTexts, apk?: Apk) =>
  section(
    { id: 'install', title: install.title, lead: install.lead },
    `<div class="actions">
            <button type="button" class="btn btn-primary" id="installApp" hidden>${install.button}</button>
            ${button('/app.html', install.open, 'secondary')}
            ${apk ? button('/downloads/zarlen.apk', install.apk, 'secondary', 'download data-apk-download') : ''}
          </div>
          ${cards(install.ways)}
          ${apk ? `<p class="note" data-apk-card dir="ltr">APK ${apk.version} · ${apk.size} · SHA-256 <code>${apk.digest}</code></p>` : ''}`,
  );

/**
 * The id is independent of the heading and the same in both languages.
 */
const missingOf = ({ missing }: HomeTexts) =>
  section(
    { id: 'roadmap', title: missing.title, lead: missing.lead, look: 'text' },
    `<ul>${missing.points.map((point) => `<li>${point}</li>`).join('')}</ul>`,
  );

/**
 * Passes 6 as a second argument; the features page and the guides index give the language alone.
 */
const guidesOf = (language: Language, { guides }: HomeTexts) =>
  section({ id: 'guides', title: guides }, guideCards(language, 6));
