/*
 * Turns one month's board figures into HTML strings and keeps nothing between calls. The page asks
 * for every title in BP_PAGES in turn; FIGURES supplies the drawer by position, and whatever lies
 * past its end is the notes page. Tables are built by row inside table, and partyPage makes one
 * drawer for customers and one for suppliers. No listener is attached here: the page acts on
 * data-bp-go and data-bp-pdf, and fills the bpNotes field itself.
 */
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase, say } from '../../../core/phrases.ts';
import { accountNameMarkup } from '../../../services/ledger/account-name.ts';
import {
  BALANCE_LINES,
  BALANCED,
  type BoardMonth,
  BP_PAGES,
  CASH_GAP,
  changeText,
  LATE,
  PARTY_PAGES,
  PROFIT_LINES,
  UNBALANCED,
} from '../../../services/papers/board-pack-paper.ts';
import type { BoardPackState } from './board-pack-page.ts';

/** How the page writes what isn't a phrase. */
export interface BoardPackWording {
  /**
   * A name ready to be shown, while BoardPackState keeps YYYY-MM under the same word.
   */
  readonly month: string;
  readonly monthBefore: string;
  /**
   * Handed to day as it stands, so it has to be in the form day takes, not already written out for
   * a reader.
   */
  readonly lastDay: string;
  /**
   * Takes minor units. Differences are worked out on the bigints before this call, so no rounding
   * gets into them.
   */
  money(minor: bigint): string;
  day(day: string): TrustedMarkup;
}

/**
 * Cuts both the expenses and the parties. Of eight expenses the first five are shown, and the
 * other three get no row or sum of their own.
 */
const LARGEST = 5;

/** One of the seven pages; only one is in sight. */
export function pageMarkup(at: number, isShown: boolean, state: BoardPackState, wording: BoardPackWording): string {
  // FIGURES has six entries, so 0 to 5 are figures and 6 is the notes page. Notes do not depend on
  // the pack: they are drawn while it is still being read and when it failed.
  const content = at < FIGURES.length ? figures(at, state, wording) : notes(state);
  return html`<section class="bp-page" data-bp-page="${at}" ${safeHtml(isShown ? '' : 'hidden')}>
    <div class="chart-h"><h2>${inMarkup(BP_PAGES[at] ?? '')}</h2><small dir="ltr" data-no-i18n>${at + 1} / ${BP_PAGES.length}</small></div>
    ${safeHtml(content)}</section>`;
}

/**
 * The order of the buttons matters: back, one dot for each page, next. After a redraw the page
 * finds the pressed button again by its place in this list, to give it the focus back.
 */
export function navigation(index: number): string {
  const dots = BP_PAGES.map(
    (title, at) =>
      html`<button type="button" data-bp-go="${at}" aria-label="${say(title)}" ${safeHtml(at === index ? 'aria-current="true"' : '')}></button>`,
  );
  // A step past either end finds no title and is disabled: on page 0 the step back looks up
  // BP_PAGES[-1], which is undefined.
  const step = (to: number, label: string) =>
    html`<button type="button" class="btn" data-bp-go="${to}" ${safeHtml(BP_PAGES[to] ? '' : 'disabled')}>${safeHtml(label)}</button>`;
  return html`<nav class="bp-nav" aria-label="${say('Pages')}">
    ${safeHtml(step(index - 1, html`<span class="chev" aria-hidden="true">‹</span> ${inMarkup('Back')}`))}
    <span class="bp-dots">${safeHtml(dots.join(''))}</span>
    ${safeHtml(step(index + 1, html`${inMarkup('Next')} <span class="chev" aria-hidden="true">›</span>`))}</nav>`;
}

const problem = (text: Phrase) => html`<p class="bp-bad" role="alert">${inMarkup(text)}</p>`;

// Figures of the book

type Page = (pack: BoardMonth, wording: BoardPackWording) => string;

function figures(at: number, { pack }: BoardPackState, wording: BoardPackWording): string {
  if (!pack) return html`<p class="muted">${inMarkup('Reading this device’s posted activity…')}</p>`;
  if (pack.ok) return FIGURES[at]?.(pack.value, wording) ?? '';
  return html`<p class="note" role="alert">${inMarkup(['Board pack unavailable: {reason}', { reason: say(pack.reason) }])}</p>`;
}

/**
 * The direction is fixed, so that a sign keeps its place beside the digits on a page that runs
 * right to left.
 */
const amount = (text: string) => html`<td class="num" dir="ltr" data-no-i18n>${text}</td>`;

/**
 * A phrase is a string or an array and still has to go through inMarkup; anything else is taken as
 * finished markup, such as accountNameMarkup gives.
 */
const row = (label: Phrase | TrustedMarkup, figures: readonly string[], isTotal = false) => {
  const name = typeof label === 'string' || Array.isArray(label) ? inMarkup(label as Phrase) : (label as TrustedMarkup);
  return html`<tr class="${isTotal ? 'total' : ''}"><td>${name}</td>${safeHtml(figures.map(amount).join(''))}</tr>`;
};

/**
 * Title and heads go in through safeHtml, so they have to be markup already: callers run them
 * through phrase or html first. An empty title leaves out the heading, and an empty list of heads
 * the whole thead.
 */
const table = (title: string, heads: readonly string[], rows: readonly string[]) => {
  const cells = heads.map((head) => html`<th scope="col" class="num">${safeHtml(head)}</th>`).join('');
  const head = heads.length > 0 ? html`<thead><tr><td></td>${safeHtml(cells)}</tr></thead>` : '';
  return html`<div class="card">${safeHtml(title && html`<h3>${safeHtml(title)}</h3>`)}
    <table class="table bp-table">${safeHtml(head)}<tbody>${safeHtml(rows.join(''))}</tbody></table></div>`;
};

const phrase = (text: Phrase) => html`${inMarkup(text)}`;

/**
 * The position is the page number: an entry added, removed or moved here needs the same change in
 * BP_PAGES, or a title stands over the wrong figures. partyPage can be called above its
 * declaration because function declarations are hoisted.
 */
const FIGURES: readonly Page[] = [
  ({ summary }, { money, month }) => {
    // Zero takes the plus, too. A negative sum gets no sign here and shows what money writes for
    // it.
    const movement = `${summary.cashMovement >= 0n ? '+' : ''}${money(summary.cashMovement)}`;
    const card = (label: string, minor: bigint, change = '') =>
      html`<div class="kpi"><div class="kpi-l">${inMarkup(label)}</div><div class="kpi-v" data-no-i18n>${money(minor)}</div>
        <div class="kpi-d"><bdi dir="ltr">${change.trim()}</bdi></div></div>`;
    const bold = (text: string) => safeHtml(html`<b dir="ltr" data-no-i18n>${text}</b>`);
    // Empty text leaves out the space as well as the element, so the full stop follows the sum
    // directly.
    const beside = (text: string) => safeHtml(text && html` <bdi dir="ltr">${text.trim()}</bdi>`);
    return html`<div class="card"><h3>${month}</h3>
        <p>${inMarkup('Net profit')} ${bold(money(summary.net))}${beside(changeText(summary.netChange))}.
          ${inMarkup('Cash and bank')} ${bold(money(summary.cash))}${beside(` (${movement})`)}.</p></div>
      <div class="bp-figs">${safeHtml(
        [
          card('Sales', summary.sales, changeText(summary.salesChange)),
          card('Net profit', summary.net, changeText(summary.netChange)),
          card('Owed to us', summary.owedToUs),
          card('We owe', summary.weOwe),
        ].join(''),
      )}</div>`;
  },

  ({ cash, checks }, { money }) =>
    table(
      '',
      [],
      [
        row('Opening cash and bank', [money(cash.opening)]),
        row('Money in', [money(cash.inflow)]),
        row('Money out', [money(cash.outflow)]),
        row('Closing cash and bank', [money(cash.closing)], true),
      ],
    ) +
    table(
      phrase('By activity'),
      [phrase('Money in'), phrase('Money out')],
      cash.bands.map(({ name, inflow, outflow }) => row(name, [money(inflow), money(outflow)])),
    ) +
    (checks.cashAgrees ? '' : problem(CASH_GAP)),

  ({ pl, previous }, { money, month, monthBefore }) =>
    table(
      '',
      [html`${month}`, html`${monthBefore}`],
      PROFIT_LINES.map(([label, name]) =>
        row(label, [money(pl[name]), money(previous[name])], name === 'gross' || name === 'net'),
      ),
    ) +
    (pl.expenses.length === 0
      ? ''
      : table(
          phrase('Largest expenses'),
          [],
          pl.expenses
            .slice(0, LARGEST)
            .map(({ code, name, amount }) => row(accountNameMarkup(code, name), [money(amount)])),
        )),

  ({ bs }, { money, day, lastDay }) =>
    table(
      html`${inMarkup('At')} ${day(lastDay)}`,
      [],
      [
        ...BALANCE_LINES.assets.map(([label, name]) => row(label, [money(bs[name])])),
        row('Total assets', [money(bs.totalAssets)], true),
        ...BALANCE_LINES.claims.map(([label, name]) => row(label, [money(bs[name])])),
        row('Liabilities and equity', [money(bs.totalLiabilities + bs.equity)], true),
      ],
    ) + (bs.balanced ? html`<p class="bp-ok">${inMarkup(BALANCED)}</p>` : problem(UNBALANCED)),

  partyPage('customers'),
  partyPage('suppliers'),
];

/**
 * The textarea is written without the note. The page sets its value afterwards, and only where it
 * differs.
 */
const notes = ({ remarks }: BoardPackState): string => {
  const button = (language: string, label: string) =>
    html`<button type="button" class="btn" data-bp-pdf="${language}" data-report-source="board" data-report-actions="export" data-no-i18n>${label}</button>`;
  const said = html`<div class="card"><h3>${inMarkup('For the board')}</h3>
        ${safeHtml(remarks.map((remark) => html`<p>• ${inMarkup(remark)}</p>`).join(''))}</div>`;
  return html`${safeHtml(remarks.length > 0 ? said : '')}
      <div class="fld"><label for="bpNotes">${inMarkup('Notes for the board')}</label><textarea id="bpNotes" rows="3"></textarea></div>
      <p class="muted">${inMarkup('Figures from this phone’s book; sync pending work before sharing.')}</p>
      <div class="row-actions">${safeHtml(button('en', say('Share PDF')) + button('ur', 'اردو PDF'))}</div>`;
};

function partyPage(side: keyof typeof PARTY_PAGES): Page {
  return (pack, { day, lastDay, money }) => {
    // Each side is settled by itself inside a pack that was read, so customers can be unavailable
    // while suppliers and the balance sheet are still drawn.
    const parties = pack[side];
    if (!parties.ok) {
      return html`<p class="note" role="alert">${inMarkup(['Unavailable: {reason}', { reason: say(parties.reason) }])}</p>`;
    }
    const { rows, late, total } = parties.value;
    const { total: label, balance, line } = PARTY_PAGES[side];
    // What the balance sheet has beyond the open items. With 900 open and 700 on the sheet this is
    // -200, and the rows read 900, -200, 700. At zero both figures agree, and the two extra rows
    // are left out.
    const ahead = pack.bs[line] - total;
    const sums = [
      row(LATE, [money(late)]),
      row(label, [money(total)], true),
      ...(ahead === 0n ? [] : [row('Paid ahead', [money(ahead)]), row(balance, [money(pack.bs[line])], true)]),
    ];
    // Takes the first five in the order they came: nothing is sorted here, so the ranking has to
    // be done before.
    const largest = rows
      .slice(0, LARGEST)
      .map((party) => row(safeHtml(html`${ownText(party.name)}`), [money(party.late), money(party.total)]));
    return (
      table(html`${inMarkup('As of')} ${day(lastDay)}`, [], sums) +
      (rows.length === 0
        ? html`<div class="card"><h3>${inMarkup('Largest balances')}</h3><p>${inMarkup('No open balances')}</p></div>`
        : table(phrase('Largest balances'), [phrase(LATE), phrase('Balance')], largest))
    );
  };
}
