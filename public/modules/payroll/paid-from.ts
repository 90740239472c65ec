/*
 * Extends a choice of payment source with further money accounts, and turns the chosen value back
 * into request fields. Both halves share one format: the method, a space, then the account id.
 */
import { MONEY_HEADS, WAYS_TO_PAY } from '../../../packages/accounting-core/ways-to-pay.ts';
import { choicesOf, usualSource } from '../../components/choices.ts';
import type { Place } from '../../components/page.ts';
import { element } from '../../core/element.ts';
import { unlessWithheld } from '../../services/api/unless-off.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { accountChoice } from '../../services/ledger/account-name.ts';

/** Adds to a choice of "Cash" and "Bank" what further tills and bank accounts the business has. */
export async function offerFurther(place: Place, field: HTMLSelectElement): Promise<void> {
  // A failed read becomes an empty list, so the field simply keeps the options it had.
  const accounts = await unlessWithheld('/accounts', () => choicesOf(place, 'accounts')).catch(() => []);
  if (!accounts) return;
  for (const method of WAYS_TO_PAY) {
    const head = accounts.find(({ code }) => code === MONEY_HEADS[method]);
    const usual = usualSource(accounts, method);
    for (const account of accounts) {
      const { id, active, parent_id, currency } = account;
      // Further means the head account itself or a direct child of it, except the one already used
      // by default for this method.
      const isFurther = account !== usual && (account === head || (head && parent_id === head.id));
      if (!isFurther || active === false || currency !== summaryCurrency()) continue;
      const option = { value: `${method} ${id}`, dir: 'auto', 'data-no-i18n': '' };
      field.append(element('option', option, accountChoice(account, accounts)));
    }
  }
}

/** What is sent of the choice. */
export function paidFrom(chosen: unknown) {
  // "bank 7" gives from_account "bank" and cash_account_id "7". A plain "bank" has no second part,
  // so cash_account_id is left out altogether.
  const [from_account, cash_account_id] = String(chosen).split(' ');
  return { from_account, ...(cash_account_id && { cash_account_id }) };
}
