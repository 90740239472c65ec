/*
 * Turns one daily briefing into a list of HTML strings, in the order in which they stand on the
 * page: current position, unpaid bills, the day's trading and suggested steps. It keeps no state
 * and touches no element; the caller hands in the few shell functions it needs and writes the
 * strings itself. Small builders nest in one another, so a finished string goes through safeHtml
 * before it is placed in an outer template. What can be clicked carries the name of its page in
 * data-go.
 */
import { DEFAULT_CHART } from '../../../../packages/accounting-core/chart.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase } from '../../../core/phrases.ts';
import {
  DAY_FACTS,
  type DailyBriefing,
  type DayFact,
  type UnpaidDocument,
} from '../../../services/reports/daily-briefing.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { Shell } from '../context.ts';
import { amountMarkup } from '../daily/party-markup.ts';

/** Where the figures of the day are made of their documents, by the report that the server names. */
const PAGES: Readonly<Record<string, string>> = {
  sales: 'invoices',
  payments: 'payments',
  returns: 'invoices',
  collections: 'collections',
  payables: 'payables',
  lowstock: 'lowstock',
  inventory: 'stock',
};

/**
 * A narrow slice of the shell plus a formatter for moments, so that the markup depends on nothing
 * else of the page.
 */
type Needs = Pick<Shell, 'dailyDate' | 'pageOfLowStock' | 'findsPage' | 'merchantHasModule'> & {
  readonly time: (moment: string) => string;
};

/** The briefing as the server told it, part by part. Its sentences stand word for word. */
export function briefingMarkup(
  { dailyDate, pageOfLowStock, findsPage, merchantHasModule, time }: Needs,
  briefing: DailyBriefing,
): string[] {
  // The snapshot's own date is the "today" of this markup. Due dates are measured against it, not
  // against the clock of the device.
  const { currency, snapshot, snapshot_date: today, facts, period } = briefing;
  const { receivables, payables } = snapshot;
  /** A button to the page, where there is one for this person. */
  function leading(page: string, className: string, content: TrustedMarkup): string {
    // The name lowstock stands for whichever page pageOfLowStock answers at this moment; other
    // names are taken as they are. Where findsPage says no, the same content becomes a plain div
    // without data-go, so the figure stays readable but leads nowhere.
    const way = page === 'lowstock' ? pageOfLowStock() : page;
    return findsPage(way)
      ? html`<button type="button" class="${className}" data-go="${way}">${content}</button>`
      : html`<div class="${className}">${content}</div>`;
  }

  const money = (amount: string) =>
    safeHtml(html`<bdi class="num" data-no-i18n>${currency} ${documentMoney.amount(amount)}</bdi>`);
  // A label given as text is a phrase and goes through inMarkup; one that is markup already, as
  // nameOf returns it, is placed unchanged.
  const figure = (label: string | TrustedMarkup, value: string | TrustedMarkup, page: string) =>
    leading(
      page,
      '',
      safeHtml(html`<span>${typeof label === 'string' ? inMarkup(label) : label}</span><b class="num">${value}</b>`),
    );
  const grid = (figures: readonly string[]) => html`<div class="brief-grid">${safeHtml(figures.join(''))}</div>`;
  const heading = (text: string) => html`<h3>${inMarkup(text)}</h3>`;
  const note = (phrase: Phrase) => html`<p class="daily-note">${inMarkup(phrase)}</p>`;
  // Shares the fallback of leading: without a page to go to, the row is drawn but is no button.
  const step = (content: TrustedMarkup, page: string) =>
    leading(page, 'daily-row', safeHtml(html`<span class="daily-grow">${content}</span>`));

  /** What every book starts with has its name in every language. */
  const nameOf = (account: string) =>
    DEFAULT_CHART.some(({ name }) => name === account) ? inMarkup(account) : ownText(account);

  // Both dates are compared as text, which gives calendar order only while they are written as
  // year, month, day with leading zeros. Against 2024-05-10, a bill due 2024-05-09 is Overdue,
  // 2024-05-10 is Due today and 2024-05-11 is Upcoming.
  function stateOf({ dueDate }: UnpaidDocument): TrustedMarkup {
    if (!dueDate) return inMarkup('No due date');
    const state = dueDate < today ? 'Overdue' : dueDate === today ? 'Due today' : 'Upcoming';
    return safeHtml(html`${inMarkup(state)} · ${dailyDate(dueDate)}`);
  }

  // Takes the page first and returns the function for map, so one builder serves suppliers and
  // customers. A document without a number shows its kind instead.
  const unpaidRow = (page: string) => (document: UnpaidDocument) =>
    html`
    <button type="button" class="daily-row" data-go="${page}">
      <span class="daily-grow"><b>${document.party ? ownText(document.party) : inMarkup('Unnamed party')}</b>
        <small>${ownText(document.number || document.kind)} · ${stateOf(document)}</small></span>
      ${amountMarkup(`${currency} ${documentMoney.amount(document.remaining)}`)}
    </button>`;
  const unpaid = (title: string, documents: readonly UnpaidDocument[], page: string) =>
    documents.length === 0
      ? [heading(title), note('No unpaid documents recorded.')]
      : [
          heading(title),
          html`<div>${safeHtml(documents.map(unpaidRow(page)).join(''))}</div>`,
          note('Earliest 10 unpaid documents. Open the list to see all.'),
        ];

  // The report decides and the screen steps in when the report is empty or missing. A fact linked
  // to returns leads to invoices; one without a link, or with a name that PAGES lacks, leads to
  // the dashboard.
  function pageOf(fact: DayFact): string {
    const { report, screen } = facts.get(fact)?.link ?? {};
    return PAGES[String(report || screen)] ?? 'dashboard';
  }

  function activity(): string[] {
    // A quiet day ends here with one note, so no grid of zeros is shown.
    if (briefing.period_status === 'no_activity') return [note('No trading activity recorded for this day.')];
    const [best] = period.top_items;
    const sentences = briefing.narration?.sentences ?? [];
    // Called only where there is a best item. The empty fallbacks satisfy the types and don't
    // reach the page.
    const bestMarkup = () =>
      safeHtml(
        html`<span>${inMarkup('Best-selling item')}: <b>${ownText(best?.name ?? '')}</b> · ${money(best?.net_value ?? '')}</span>`,
      );
    // DAY_FACTS sets the order and the labels, the briefing gives the values. The best item and
    // the story follow only if the server sent them.
    return [
      grid(
        Object.entries(DAY_FACTS).map(([id, label]) =>
          figure(label, money(facts.get(id)?.value ?? ''), pageOf(id as DayFact)),
        ),
      ),
      ...(best ? [step(bestMarkup(), 'stock')] : []),
      ...(sentences.length > 0
        ? [
            html`<div class="brief-story" lang="${briefing.language === 'ur' ? 'ur' : 'en'}" dir="${briefing.language === 'ur' ? 'rtl' : 'ltr'}" data-no-i18n>${safeHtml(sentences.map(({ text }) => html`<p>${text}</p>`).join(''))}</div>`,
            note('Standard summary of the figures above'),
          ]
        : []),
    ];
  }

  // One flag governs both the reorder figure and the steps that lead to lowstock, so a merchant
  // without the inventory module sees neither.
  const hasGoods = merchantHasModule('inventory');
  const steps = briefing.actions.filter(({ go }) => hasGoods || go !== 'lowstock');
  // Two dates meet here: the position is headed by the snapshot's date, the trading below by the
  // reporting date. They can differ, for instance a position of 10 May above the sales of 9 May.
  return [
    html`<h3>${inMarkup('Current position')} · ${dailyDate(today)}</h3>`,
    grid([
      ...snapshot.cash_accounts.map(({ name, balance }) => figure(nameOf(name), money(balance), 'cashbook')),
      figure('Total cash and bank', money(snapshot.liquid_total), 'cashbook'),
    ]),
    grid([
      figure('Customers owe you', money(receivables.total), 'collections'),
      figure('Overdue from customers', money(receivables.overdue), 'collections'),
      figure('Customers owe without a due date', money(receivables.undated), 'collections'),
      figure('Due to suppliers today', money(payables.due_today), 'payables'),
      figure('Overdue to suppliers', money(payables.overdue), 'payables'),
      figure('Due to suppliers later', money(payables.upcoming), 'payables'),
      figure('Owed to suppliers without a due date', money(payables.undated), 'payables'),
      ...(hasGoods ? [figure('Items below reorder level', String(snapshot.low_stock_count), 'lowstock')] : []),
    ]),
    ...unpaid('Pending supplier bills', snapshot.pending_payments, 'payables'),
    ...unpaid('Pending customer bills', snapshot.pending_receipts, 'collections'),
    heading('What happened that day'),
    html`<p class="daily-note">${inMarkup('Reporting day')} <b>${dailyDate(briefing.reporting_date)}</b> ·
      ${inMarkup('Last updated')} <b data-no-i18n>${time(briefing.generated_at)}</b></p>`,
    ...activity(),
    ...(steps.length > 0
      ? [
          heading('Suggested next steps'),
          html`<div>${safeHtml(steps.map(({ go, text }) => step(ownText(text), go)).join(''))}</div>`,
        ]
      : []),
  ];
}
