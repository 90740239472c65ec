import { WAY_CHOICES } from '../../../../packages/accounting-core/ways-to-pay.ts';
import { divRound } from '../../../../packages/shared/decimal.ts';
import { lateList } from '../../../../packages/shared/late-list.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, type Phrase } from '../../../core/phrases.ts';
import { write, writeList, writeText } from '../../../core/write-list.ts';
import { isBookOpening } from '../../../shared/device-book.ts';
import { pageMoney } from '../../../shared/money.ts';
import { isEmptyList } from '../../../shared/put-off.ts';
import { withoutOverrides } from '../../../shared/reading-order.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { phoneText } from '../../../shared/search-text.ts';
import type { Party } from '../../../shared/shell-records.ts';
import { LONG_LIST, offerChoices, type SearchedChoice } from '../../dialogs/narrow-choices.ts';
import { type Credit, posMoney as money } from '../shell-pos-money.ts';
import { cashChip, payTile, tellSale } from '../till-parts.ts';
import { attempt, type CounterValues, NO_FIGURE } from './values.ts';

export const TOO_LITTLE_CASH = 'Cash tendered is less than the total.';

/** How the counter takes money. */
export const PAYS = [
  ...WAY_CHOICES.flatMap(([key, name]) => (key === 'bank' ? [] : { key, name })),
  { key: 'account', name: 'On A/c' } as const,
];

export function posPay(values: CounterValues): string[] {
  const { $, COUNTER_STATE, D, S, calc, posMoney, posTenderMinor, isCounterRole } = values;
  const { pay, cmode, cart, tender } = COUNTER_STATE;
  const offered = PAYS.filter(({ key }) => key !== 'account' || cmode === 'credit');
  writeList(
    $('#posPay'),
    offered.map(({ key, name }) => payTile(name, key === pay, safeHtml(html`data-pay="${key}"`))),
  );

  const warnings: string[] = [];
  let way = '';
  let total: bigint | undefined;
  try {
    total = calc().totalMinor;
  } catch (error) {
    // While the books open, the total comes by itself, and so would this line go: Complete Sale would move under the finger.
    if (!isBookOpening()) {
      warnings.push(reasonOf(error, 'The total can’t be worked out. Check the prices and the discount.'));
    }
  }
  const handed = posTenderMinor();

  $('#posCash')?.classList.toggle('hide', pay !== 'cash');
  const chips = total === undefined ? [] : (attempt(() => money.tenders(total, pageMoney(), S.cur)) ?? []);
  writeList($('#posQuickCash'), chips.map(cashChip));
  showChange(values, total);
  const field = $<HTMLInputElement>('#posTender');
  if (field && field.value.trim() !== String(tender || '')) field.value = String(tender || '');
  field?.setAttribute('aria-invalid', String(handed === null));

  const complete = $('#posComplete');
  const label: Phrase = total === undefined ? 'Complete Sale' : ['Complete Sale · {total}', { total: posMoney(total) }];
  const customer = cmode === 'credit' && values.cust(COUNTER_STATE.cust);
  const buyer = customer ? withoutOverrides(values.partyLabel(D.customers, customer)) : '';
  tellSale(complete, label, buyer);
  if (pay === 'account' && total !== undefined && !values.isCustomerComing()) {
    const credit = creditOf(values, total);
    const refusal = credit instanceof Error ? credit.message : money.refusal(credit, isCounterRole());
    if (refusal) warnings.push(refusal);
    if (refusal && !(credit instanceof Error)) way = limitWay(values, credit);
  }
  if (pay === 'cash' && total !== undefined && cart.length > 0 && (handed === null || handed < total)) {
    warnings.push(TOO_LITTLE_CASH);
  }
  posCredit(values);
  return [...warnings.map((warning) => inMarkup(warning).markup), ...(way ? [way] : [])];
}

/** Markup of the way to the customer's credit limit, for whoever may change it. */
function limitWay({ COUNTER_STATE, isCounterRole }: CounterValues, { limit, over }: Credit): string {
  if (isCounterRole() || !over) return '';
  const label = limit === 0n ? 'Set a credit limit' : 'Change the credit limit';
  return html`<button type="button" class="link" data-edit="customer" data-code="${COUNTER_STATE.cust}">${inMarkup(label)}</button>`;
}

/** What goes back over the counter. */
function showChange({ $, posMoney, posTenderMinor }: CounterValues, total: bigint | undefined): void {
  writeText($('#posChange'), total === undefined ? NO_FIGURE : money.change(total, posTenderMinor(), posMoney));
}

export function posCredit(values: CounterValues): void {
  const { $, COUNTER_STATE, D, calc, cust } = values;
  const isCredit = COUNTER_STATE.cmode === 'credit';
  const picker = $<HTMLSelectElement>('#posCust');
  $('#posCustPick')?.classList.toggle('hide', !isCredit);
  if (!isCredit) {
    // No customer of a business that goes stays where nobody looks.
    if (picker && isEmptyList(D, 'customers')) offerChoices(picker, []);
    return;
  }
  const choices = values.customerChoices();
  $('#posCustSearch')?.classList.toggle('hide', choices.length <= LONG_LIST);
  // Who is being pressed is told once the button is up: until then the customer before would take their place again.
  if (picker && !picker.matches(':active')) {
    offerChoices(picker, choices);
    picker.value = cust(COUNTER_STATE.cust)?.c ?? '';
  }

  const host = $('#posCredit');
  try {
    write(host, creditPanel(values, calc().totalMinor));
  } catch (error) {
    write(host, html`<p class="note">${inMarkup(reasonOf(error, 'It isn’t known what this customer owes.'))}</p>`);
  }
}

function creditPanel(values: CounterValues, total: bigint): string {
  const { COUNTER_STATE, posCreditState, posMoney } = values;
  // The customer would be told a debt that was paid since.
  if (values.bookExtent() !== 'whole') return html`<p class="note">${inMarkup(NOT_KNOWN_YET)}</p>`;
  const credit = posCreditState(total);
  const { limit, balance, available, after, over, meter } = credit;
  const isOver = over && COUNTER_STATE.pay === 'account';
  // Then the way stands beside the refusal.
  const isRefused = isOver && money.refusal(credit, values.isCounterRole()) !== null;
  const row = (name: string, figure: unknown, mark = '') =>
    html`<div class="totals__row"><span>${inMarkup(name)}</span><span class="num${mark}">${figure}</span></div>`;
  const owed = row('Outstanding now', posMoney(balance));
  const way = safeHtml(isRefused ? '' : limitWay(values, credit));
  // There is nothing to reckon with: what to do stands beside the refusal.
  if (limit === 0n) {
    return html`<div class="credit${isOver ? ' over' : ''}">${safeHtml(row('Credit limit', inMarkup('Not set')))} ${safeHtml(owed)} ${way}</div>`;
  }
  // The bar is full at the limit, the figure goes on.
  const percent = over ? String(divRound(after * 100n, limit)) : meter;
  const usedUp: Phrase = [
    '{after} of {limit} ({percent}%)',
    { after: posMoney(after), limit: posMoney(limit), percent },
  ];
  // Whoever decides asks nobody.
  const advice = values.isCounterRole() ? 'Take payment now, or ask a manager before billing on account.' : '';
  return html`<div class="credit${isOver ? ' over' : ''}">
    ${safeHtml(row('Credit limit', posMoney(limit)))}
    ${safeHtml(owed)}
    ${safeHtml(row('Available', posMoney(available), available > 0n ? ' pos' : ' neg'))}
    <span class="meter"><i style="width: ${meter}%"></i></span>
    ${safeHtml(row('After this bill', inMarkup(usedUp)))}
    ${safeHtml(isOver ? html`<p>${inMarkup(exceeded(credit, posMoney))} ${advice && inMarkup(advice)}</p>` : '')}
    ${way}
  </div>`;
}

export const exceeded = ({ after, limit }: Credit, posMoney: CounterValues['posMoney']): Phrase => [
  'Credit limit exceeded by {amount}.',
  { amount: posMoney(after - limit) },
];

const NOT_KNOWN_YET =
  'This device doesn’t have all your books yet: what this customer owes is known once they are here.';

/** What the customer owes and may owe, or why nobody knows. */
function creditOf({ posCreditState }: CounterValues, total: bigint): Credit | Error {
  try {
    return posCreditState(total);
  } catch (error) {
    return new Error(reasonOf(error, 'It isn’t known what this customer owes. Take payment, or try again online'));
  }
}

/** Everybody who can be the bill's customer. */
export function customerChoices({
  D,
  COUNTER_STATE,
  partyLabel,
}: Pick<CounterValues, 'D' | 'COUNTER_STATE' | 'partyLabel'>): readonly SearchedChoice[] {
  const offered = D.customers.filter(({ arch, c }) => !arch || c === COUNTER_STATE.cust);
  return lateList(offered.length, (at) => {
    const party = offered[at] as Party;
    // A customer from another device may have no code but its id, which says nothing to anybody.
    const code = party.c === party.uid ? '' : ` (${party.c})`;
    return [party.c, partyLabel(D.customers, party) + code, phoneText(party.p)];
  });
}
