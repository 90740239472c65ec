/*
 * Fills three cards with figures from the server: purchases, inventory and recent entries. DETAILS
 * holds what differs between them, namely label, page, request and drawing, while one shared
 * read() takes a card through permission, connection, loading, and then answer or failure. The
 * latest question of a card is remembered, so an older answer can't draw over it. One abort signal
 * ends the listeners and the drawing together.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { sayNote } from '../../core/entry-note.ts';
import { fmt } from '../../core/fmt.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, ownText, type Phrase } from '../../core/phrases.ts';
import { write } from '../../core/write-list.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { pageMoney } from '../../shared/money.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf, refuse } from '../answers/answer-reading.ts';
import { amountMinor } from '../financial-summary.ts';
import { readJournalList } from '../journal-values.ts';
import { documentMoney } from '../values/shell-document-money.ts';

/**
 * What the month's purchases come to, what the stock is worth and what was posted last, as the server has it. Each is shown or
 * says why not, whatever became of the others; what this device has yet to send is in none of them.
 */
export interface OperationNeeds {
  readonly platform: Platform;
  get(path: string): Promise<unknown>;
  /** The panel is open, on the screen, and still that of this person and business. */
  current(): boolean;
  online(): boolean;
  /**
   * Must be YYYY-MM-DD: read() cuts off the first seven characters to get the month.
   */
  today(): string;
  readonly currency: string;
  mayOpen(page: string): boolean;
}

export interface DashboardOperations {
  end(): void;
}

/**
 * From the first of the month through today, both as YYYY-MM-DD.
 */
interface Days {
  readonly from: string;
  readonly to: string;
}

/**
 * Call `draw` on the detail itself, as read() does: some of them use `this.label` and `this.page`,
 * which a detached function would lose.
 */
interface Detail {
  readonly name: string;
  label(days: Days): Phrase;
  /** The page that holds more of it, and that the role must be able to open. */
  readonly page: string;
  path(days: Days): string;
  /** The markup of the answer. Refuses one that isn't whole. */
  draw(answer: unknown, days: Days, currency: string): string;
}

/**
 * Whole minor units in their one plain spelling: '0', '1200' and '-250' pass, while '', '-0',
 * '007' and '12.5' don't.
 */
const MINOR = /^(0|-?[1-9]\d*)$/;
const LATEST = 8;

const figure = (label: Phrase, page: string, amount: string, currency: string) =>
  html`<button type="button" class="daily-row" data-go="${page}"><span class="daily-grow">${inMarkup(label)}</span>
    <b class="num" dir="ltr" data-no-i18n>${currency} ${documentMoney.amount(amount)}</b></button>`;

const DETAILS: readonly Detail[] = [
  {
    name: 'purchases',
    label: ({ from, to }) => ['Purchase documents · {from} → {to}', { from, to }],
    page: 'purchases',
    // For 17 May 2024 this asks for from=2024-05-01&to=2024-05-17.
    path: (days) => `/dashboard?${new URLSearchParams({ ...days })}`,
    draw(answer, days, currency) {
      const { document_evidence: evidence } = fieldsOf(answer);
      const minor = isRecord(evidence) ? evidence.purchases_minor : undefined;
      // The answer has to name the very days that were asked for, as the label drawn beside the
      // figure does.
      const isOf = isOwn(answer, currency) && answer.from === days.from && answer.to === days.to;
      if (!isOf || typeof minor !== 'string' || !MINOR.test(minor)) {
        return refuse('Purchase document total is incomplete.');
      }
      const money = pageMoney('Exact money formatter is unavailable');
      return figure(this.label(days), this.page, money.format(minor, currency, days.to), currency);
    },
  },
  {
    name: 'inventory',
    label: () => 'Current inventory valuation',
    page: 'inventoryregister',
    path: () => '/reports/inventory?items=none',
    draw(answer, { to }, currency) {
      const { items, totals, reconciliation } = fieldsOf(answer);
      const value = isRecord(totals) ? totals.cost_value : undefined;
      const difference = isRecord(reconciliation) ? reconciliation.difference : undefined;
      // Of `items` only its being a list is looked at; the figures come from `totals` and
      // `reconciliation`.
      const isWhole = isOwn(answer, currency) && Array.isArray(items);
      if (!isWhole || typeof value !== 'string' || typeof difference !== 'string') {
        return refuse('Inventory valuation is incomplete.');
      }
      // The result isn't kept, so the call matters only if it throws: the card then shows a reason
      // instead of the figure.
      amountMinor(value, currency, to);
      const differs: Phrase = [
        'Stock and books differ by {amount}. Ask your accountant to look at it.',
        { amount: `${currency} ${documentMoney.amount(difference)}` },
      ];
      // Built in any case but added below only where the difference, in minor units, isn't exactly
      // zero. Being too high or too low both count.
      const alert = html`<p class="note" role="alert">${inMarkup(differs)}</p>`;
      return (
        figure('Current stock value', this.page, value, currency) +
        (amountMinor(difference, currency, to) === 0n ? '' : alert)
      );
    },
  },
  {
    name: 'recent',
    label: () => 'Recent posted transactions',
    page: 'journal',
    path: () => `/journal?limit=${LATEST}`,
    draw(answer, _days, currency) {
      const entries = readJournalList(answer);
      // One entry in another currency refuses the whole list, because the rows print the currency
      // of the business and not that of the entry.
      if (entries.some((entry) => entry.currency !== currency)) {
        return refuse('Recent transaction currency or date is unavailable.');
      }
      // A row is called by its reference, failing that by its memo and at last by its id, so it is
      // never without a name.
      const rows = entries.map(
        ({ id, date, reference, memo, total }) =>
          html`<button type="button" class="daily-row" data-entry="${id}"><span class="daily-grow"><span><time data-i18n-date="${date}">${fmt.date(date)}</time> · ${ownText(reference || sayNote(memo) || id)}</span></span>
            <b class="num" dir="ltr" data-no-i18n>${currency} ${documentMoney.amount(total)}</b></button>`,
      );
      // An empty list is a proper answer and has words of its own, apart from a failure.
      const head = rows.length > 0 ? 'Latest posted entries by accounting date.' : 'No posted transactions.';
      return html`<p class="daily-note">${inMarkup(head)}</p>${safeHtml(rows.join(''))}`;
    },
  },
];

/**
 * Only an answer from the ledger and in this currency counts. Stands below DETAILS, which is fine
 * because it is first called when something is drawn.
 */
const isOwn = (answer: unknown, currency: string): answer is Fields =>
  isRecord(answer) && answer.source === 'ledger' && answer.currency === currency;

function failureOf(error: unknown): Phrase {
  const status = error instanceof Object && 'status' in error ? error.status : undefined;
  if (status === 401) return 'Sign in to check this source';
  if (status === 403) return 'Not available for your role.';
  return reasonOf(error) || 'This can’t be shown now. Connect, then refresh.';
}

const hasInventory = () => globalThis.__ZARLEN_MODULES__?.includes('inventory') === true;

export function mountDashboardOperations(host: HTMLElement, needs: OperationNeeds): DashboardOperations {
  const { platform, currency, mayOpen } = needs;
  host.innerHTML = html`<div class="dash-operations">
    <p class="daily-note">${inMarkup('Purchases of this month, and your stock now. What isn’t uploaded yet isn’t in it.')}
      <button type="button" class="btn" data-refresh>${inMarkup('Refresh details')}</button></p>
    ${safeHtml(DETAILS.map(({ name }) => html`<section class="card" data-detail="${name}" aria-live="polite"></section>`).join(''))}
  </div>`;
  const end = new AbortController();
  const { signal } = end;
  /** The latest question of each part: only that one may draw. */
  const asked = new Map<string, object>();
  // What the inventory card was last read with, so that the listener for changed modules can tell
  // whether this one switched.
  let hadInventory = hasInventory();

  // Takes one card from question to figure. Refusals by role or connection come before the
  // request, so nothing is asked in vain.
  async function read(detail: Detail): Promise<void> {
    const { name, page } = detail;
    const own = {};
    asked.set(name, own);
    // Taken once, so that request, label and the check in draw() speak of the same days even if
    // midnight passes while the answer is awaited.
    const to = needs.today();
    const days = { from: `${to.slice(0, 7)}-01`, to };
    const show = (markup: string) => {
      // The token drops an answer overtaken by a newer question, the signal one that comes after
      // the end, and current() one for a panel that was closed or changed hands.
      const isLatest = asked.get(name) === own && !signal.aborted && needs.current();
      if (isLatest) write(host.querySelector(`[data-detail="${name}"]`), html`<div>${safeHtml(markup)}</div>`);
    };
    const say = (phrase: Phrase) => show(html`<p>${inMarkup(phrase)}</p>`);
    const sayOf = (phrase: Phrase) => show(html`<p>${inMarkup(detail.label(days))}: ${inMarkup(phrase)}</p>`);

    // Needs both the module and the right to its page. It comes before the general test of the
    // page, so either lack gives the same sentence.
    if (name === 'inventory' && !(hasInventory() && mayOpen(page))) {
      return say('Inventory is unavailable for this business or role.');
    }
    if (!mayOpen(page)) return sayOf('Not available for your role.');
    if (!needs.online()) return sayOf('offline. Reconnect and refresh; no current total is shown.');
    // Replaces the earlier figure at once; should the request fail, no old amount is left
    // standing.
    sayOf('loading…');
    try {
      // draw() runs inside the `try`, so an answer it refuses ends as a message in this card, just
      // like a failed request.
      show(detail.draw(await needs.get(detail.path(days)), days, currency));
    } catch (error) {
      sayOf(failureOf(error));
    }
  }

  function refresh(): void {
    // Brought up to date here as well, or a later event could read the inventory card again
    // without a change.
    hadInventory = hasInventory();
    for (const detail of DETAILS) void read(detail);
  }

  host.querySelector('[data-refresh]')?.addEventListener('click', refresh, { signal });
  host.addEventListener(
    'click',
    ({ target }) => {
      const id = target instanceof Element && target.closest<HTMLElement>('[data-entry]')?.dataset.entry;
      if (id) void globalThis.DodevaVearchNavigation?.open({ kind: 'journals', id });
    },
    { signal },
  );
  // No figure passes for that of now.
  listen(platform.page, 'offline', () => needs.current() && platform.timers.after(0, refresh), { signal });
  listen(
    platform.page,
    'zarlen:modules-changed',
    () => {
      // The event may concern another module. Only when inventory came or went is its card read
      // again, and the other two stay as they are.
      if (hasInventory() === hadInventory) return;
      hadInventory = hasInventory();
      const inventory = DETAILS.find(({ name }) => name === 'inventory');
      if (inventory && needs.current()) void read(inventory);
    },
    { signal },
  );
  // Cards draw only while needs.current() holds, so the panel must already count as open when it
  // is mounted.
  refresh();

  // Removes the listeners and silences answers still on their way, though the requests aren't
  // cancelled. The markup stays in the host.
  return { end: () => end.abort() };
}
