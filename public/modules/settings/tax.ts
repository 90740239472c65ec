/*
 * Draws the tax rules of the business with the set-up cards around them, and a second card for
 * compliance. Changes to rates are announced as a window event, and the table reads codes and
 * rates anew when it hears one, so other listeners learn of the change in the same way. The set-up
 * cards are loaded on demand into hosts marked with data-mount and mounted again as time passes or
 * a session ends. Who may not change settings gets the same table without buttons.
 */
import { coversDay, type TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import { actionButton, rowAction, rowActions, serveActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { type Column, recordTable } from '../../components/record-table.ts';
import { withdraw } from '../../components/withdraw.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { element } from '../../core/element.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { ONWARD } from '../../core/onward.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, tell } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { readTaxCodes, readTaxRates, type TaxCodeRecord } from '../../services/answers/tax-settings-contract.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { loadSettingsCard } from '../../services/taxes/settings-cards.ts';
import { percentOf } from '../../services/taxes/shell-tax-state.ts';
import { closeTaxCard } from '../../services/taxes/tax-settings-card.ts';
import { atEnd } from '../../shared/at-end.ts';
import { listen, send } from '../../shared/events.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { onRelease } from '../../shared/release-events.ts';
import type { SettingsCard } from './card.ts';
import { openCodeDialog, openRateDialog, type SavedRate } from './tax/dialogs.ts';

/**
 * These names are keys of loadSettingsCard and become the data-mount of each host, in this order
 * on the page. A name without a loader gets no host.
 */
const SET_UP = ['location', 'country', 'ruleReviews', 'withholdingReviews'] as const;

const buttonsMarkup = () => html`<div class="toolbar">
  ${safeHtml(actionButton('code', 'Tax code', { icon: 'plus' }))}
  ${safeHtml(actionButton('rate', 'Tax rate', { icon: 'plus', isMain: true }))}
</div>`;

/** Where the business is taxed, under which codes and at which rates. */
export const taxCard: SettingsCard = {
  title: 'Sales Tax Rules & Automation',
  open: ({ page, mayChange }) => ({
    markup: html`${safeHtml(mayChange ? buttonsMarkup() : '')}
      <p class="muted">${inMarkup('A tax code is a tax that you charge, such as sales tax. Its rate can change from a day on; invoices from before keep theirs.')}</p>
      ${safeHtml(SET_UP.map((card) => (loadSettingsCard[card] ? html`<div class="card" data-mount="${card}"></div>` : '')).join(''))}
      <div data-rules>${inMarkup('Loading tax rules...')}</div>`,

    serve(card) {
      const rules = part(card, '[data-rules]');
      keepCards(page, card);
      // One loader serves the first drawing, the events and the code dialog, because its count of
      // readings has to be shared for the newest to win.
      const load = rulesLoader(page, rules, mayChange);
      for (const event of ['zarlen:tax-location-changed', 'zarlen:tax-rule-reviewed'] as const) {
        listen(window, event, load, { signal: page.signal });
      }
      serveActions(page, card, {
        // A new code reloads this table directly. Rates and withdrawals send the event instead,
        // which reaches the same loader through the listeners above.
        code: () => openCodeDialog(page, load),
        rate: () =>
          openRateDialog(page, async (rate) => {
            // Tells the other cards and the till, which use the rates, too.
            send(window, 'zarlen:tax-rule-reviewed');
            // Only a rate that still waits for its review opens the review form; others are done
            // once the event is sent.
            if (rate?.waits) await askForReview(page, part(card, '[data-mount="ruleReviews"]'), rate);
          }),
        withdraw: (id) =>
          withdraw(page, `/tax/rates/${encodeURIComponent(id)}`, () => send(window, 'zarlen:tax-rule-reviewed')),
      });
      // Needs no catch, since the loader shows its own failures.
      void load();
    },
  }),
};

/** Whoever saves a rate ahead of its day would learn only then, with a customer at the till, that it can't be used yet. */
async function askForReview(page: Page, host: HTMLElement, { id, code, from }: SavedRate): Promise<void> {
  // The message comes first, so it is seen even while the module for the form is still loading.
  page.toast([REVIEW_NEXT, { code, date: from }], 'warn');
  const { showRuleToReview } = await import('../../services/taxes/tax-rule-review.ts');
  await showRuleToReview(host, id, from);
}

/**
 * Read only when a rate is saved, so it may stand below the function that uses it.
 */
const REVIEW_NEXT =
  'From {date}, nothing taxed under {code} can be saved until you record the review of this rate. Its form is open now.';

/** What a business keeps for its authorities, for an owner or administrator. */
export const complianceCard: SettingsCard = {
  id: 'complianceWorkspaceHost',
  open: ({ page }) => ({
    markup: html`<div data-mount="compliance"></div>`,
    serve: (card) => keepCards(page, card),
  }),
};

/** One that was opened yesterday is drawn anew. */
const LOOK_AT_THE_DAY_MS = 60_000;

/** The cards end with what ends a session. The page stays when its person comes back, and gets them again. */
function keepCards(page: Page, card: HTMLElement): void {
  // Collected once; later mounts go to these same elements, so the hosts must stay in the card.
  const hosts = card.querySelectorAll<HTMLElement>('[data-mount]');
  const mount = () => {
    // A timer or a release may still fire while the page isn't active, and then nothing is
    // mounted.
    if (page.active()) for (const host of hosts) void mountCard(host);
  };
  const { timers } = browserPlatform();
  // Waits for the next turn, so that whatever else the release triggers at once has run before the
  // cards are mounted again.
  onRelease(window, 'document', () => timers.after(0, mount), { signal: page.signal });
  atEnd(page.signal, timers.every(LOOK_AT_THE_DAY_MS, mount));
  // Closes the card in each host when the page ends, after which the timer no longer mounts them
  // either.
  atEnd(page.signal, () => hosts.forEach(closeTaxCard));
  mount();
}

async function mountCard(host: HTMLElement): Promise<void> {
  try {
    // Looks the loader up among the object's own entries. A name that isn't there finds none, and
    // the host stays as it is.
    const load = Object.entries(loadSettingsCard).find(([name]) => name === host.dataset.mount)?.[1];
    const mount = await load?.();
    await mount?.(host);
  } catch (error) {
    // The failure is told in its own host, so the other cards go on undisturbed.
    tell(host, reasonOf(error));
  }
}

/** Gives what reads the rules and shows them. It never fails, and the newest reading wins. */
function rulesLoader(page: Page, host: HTMLElement, mayChange: boolean): () => Promise<void> {
  let last = 0;
  return async function loadTaxRules() {
    last += 1;
    // Each reading remembers its number. If reading 1 answers after reading 2 has started, 1 no
    // longer equals last, and neither its rules nor its error is drawn.
    const own = last;
    try {
      const [codes, rates] = await Promise.all([page.get('/tax/codes'), page.get('/tax/rates')]);
      if (own === last) drawRules(host, readTaxCodes(codes), readTaxRates(rates), mayChange);
    } catch (error) {
      // An outdated failure must not replace newer rules, and a page that was left needs no
      // message.
      if (own !== last || !page.active()) return;
      const problem = element('p', { class: 'report-error', role: 'alert' });
      tell(problem, ['Failed to load tax rules: {reason}', { reason: reasonOf(error) }]);
      host.replaceChildren(problem);
    }
  };
}

/**
 * One row of the table: a code with one of its rates, or a code alone when it has none.
 */
interface Rule {
  readonly id: string;
  readonly code: TaxCodeRecord;
  readonly rate?: TaxRateRow;
  /** The code's name and kind stand once. */
  readonly isFirst: boolean;
  /**
   * Whether the rate covers today by the fiscal calendar.
   */
  readonly isCurrent: boolean;
}

const COLUMNS: readonly Column<Rule>[] = [
  { title: 'Code', cell: ({ code }) => safeHtml(html`<b>${ownText(code.code)}</b>`), isCode: true },
  { title: 'Name', cell: ({ code, isFirst }) => (isFirst ? code.name : '') },
  { title: 'Type', cell: ({ code, isFirst }) => (isFirst ? inMarkup(TYPES[code.tax_type] ?? code.tax_type) : '') },
  { title: 'Tax rate', cell: ({ rate }) => (rate ? `${percentOf(rate.rate_ppm)}%` : '—'), isFigure: true },
  { title: 'In force', cell: periodOf },
];
const rulesTable = recordTable('Tax rules', COLUMNS);
/**
 * The same columns with one more for withdrawing. A row without a rate has nothing to withdraw, so
 * its cell stays empty.
 */
const changeableTable = recordTable('Tax rules', [
  ...COLUMNS,
  { title: 'Actions', cell: ({ rate }) => rowActions(rate ? rowAction('withdraw', 'Withdraw') : '') },
]);

/**
 * A kind that isn't listed here is shown as the server wrote it.
 */
const TYPES: Readonly<Record<string, string>> = {
  sales: 'Sales',
  purchase: 'Purchase',
  withholding: 'Withholding',
  other: 'Other',
};

/**
 * Without a last day the period reads as open. The badge marks the rate that applies today.
 */
function periodOf({ rate, isCurrent }: Rule): TrustedMarkup {
  if (!rate) return badge('No rate — not enforced');
  const end = rate.valid_to ? dateMarkup(rate.valid_to) : inMarkup('open');
  return safeHtml(html`${dateMarkup(rate.valid_from)}${ONWARD}${end} ${isCurrent ? badge('current', 'ok') : ''}`);
}

function drawRules(
  host: HTMLElement,
  codes: readonly TaxCodeRecord[],
  rates: readonly TaxRateRow[],
  mayChange: boolean,
): void {
  if (codes.length === 0) {
    host.innerHTML = html`<p>${inMarkup('No taxes yet. Add the tax that you charge, then its rate.')}</p>
      <p class="muted">${inMarkup('Add a tax and its rate, and no invoice goes out with a wrong one.')}</p>`;
    return;
  }
  // Taken once, so that all rows of one drawing are judged by the same day.
  const today = fiscalToday();
  const rows = codes.flatMap((code): Rule[] => {
    // filter returns a new array, so sorting it leaves the caller's rates in their order. The
    // newest first day comes first, and that row carries the name and kind.
    const dated = rates
      .filter(({ tax_code }) => tax_code === code.code)
      .sort((one, other) => other.valid_from.localeCompare(one.valid_from));
    // There is no rate to take an id from, so the code itself identifies the row.
    if (dated.length === 0) return [{ id: code.code, code, isFirst: true, isCurrent: false }];
    return dated.map((rate, at) => ({
      id: String(fieldsOf(rate).id),
      code,
      rate,
      isFirst: at === 0,
      isCurrent: coversDay(rate, today),
    }));
  });
  // Counts codes that have at least one rate, however many they have. Three codes, of which one
  // has two rates and one has a single rate, give '2 of 3 tax codes enforced'.
  const enforced = codes.filter(({ code }) => rates.some(({ tax_code }) => tax_code === code)).length;
  const count = { enforced, count: codes.length };
  // Replaces everything in the host, including the loading text, an earlier error or the previous
  // table. The table is drawn after it.
  host.innerHTML = html`<p>
      ${inMarkup([codes.length === 1 ? '{enforced} of {count} tax code enforced' : '{enforced} of {count} tax codes enforced', count])}
      <b>${inMarkup(enforced ? 'invoices are checked against these rates' : 'no rates yet — invoices are not checked')}</b>
    </p>`;
  (mayChange ? changeableTable : rulesTable).draw(host, { rows });
  // Adds to the end without parsing the host again. Setting innerHTML here would rebuild the table
  // and lose the listeners on its elements.
  host.insertAdjacentHTML(
    'beforeend',
    html`<p class="muted">${inMarkup('To change a rate, add the new one with its first day. The old one ends the day before.')}</p>`,
  );
}
