import { choicesOf } from '../../components/choices.ts';
import type { Place } from '../../components/page.ts';
import { element } from '../../core/element.ts';
import { unlessWithheld } from '../../services/api/unless-off.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { accountChoice } from '../../services/ledger/account-name.ts';

const HEADS = { cash: '1000', bank: '1010' } as const;

/** Adds to a choice of "Cash" and "Bank" what further tills and bank accounts the business has. */
export async function offerFurther(place: Place, field: HTMLSelectElement): Promise<void> {
  const accounts = await unlessWithheld('/accounts', () => choicesOf(place, 'accounts')).catch(() => []);
  for (const [method, code] of Object.entries(HEADS)) {
    const head = accounts?.find((account) => account.code === code);
    for (const account of accounts ?? []) {
      const { id, active, parent_id, currency } = account;
      if (!head || parent_id !== head.id || active === false || currency !== summaryCurrency()) continue;
      const option = { value: `${method} ${id}`, dir: 'auto', 'data-no-i18n': '' };
      field.append(element('option', option, accountChoice(account, accounts)));
    }
  }
}

/** What is sent of the choice. */
export function paidFrom(chosen: unknown) {
  const [from_account, cash_account_id] = String(chosen).split(' ');
  return { from_account, ...(cash_account_id && { cash_account_id }) };
}
