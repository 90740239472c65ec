/*
 * Shows what customers owe and what is owed to suppliers, split by age, and a shorter list of
 * customers who are long overdue. All of them go through ageingOf, which brings the parties on the
 * device together with the ageing read from the books for the report's day. A party without
 * buckets has no known figures and gets a warning row instead of zeros.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { AGEING_BANDS } from '../../../packages/shared/ageing-bands.ts';
import { say } from '../../core/phrases.ts';
import { accountName } from '../ledger/account-name.ts';
import { type Ageing, isListed, readAgeing } from '../parties/ageing.ts';
import { partyNames, withAhead } from './device-documents.ts';
import {
  amountsIn,
  columns,
  lateRow,
  NONE,
  type ReportMaker,
  type ReportNeeds,
  row,
  total,
  warning,
} from './report.ts';

/** Who owes what, and since when. Somebody whom the server doesn't know yet has no figures, and then there are no totals. */

const SIDES = {
  customers: {
    type: 'customer',
    prefix: 'cu:',
    control: { c: AccountCode.AccountsReceivable, n: 'Accounts Receivable' },
  },
  suppliers: { type: 'supplier', prefix: 'su:', control: { c: AccountCode.AccountsPayable, n: 'Accounts Payable' } },
} as const;

/**
 * Gives code and name of the control account that the subtitle refers to.
 */
function controlOf(list: keyof typeof SIDES): string {
  const { control } = SIDES[list];
  return `${control.c} ${accountName(control)}`;
}

const ageingOf = ({ read, D, day }: ReportNeeds, list: keyof typeof SIDES): Ageing =>
  readAgeing(D[list], read().agingOfParties(SIDES[list].type === 'customer', day));

const ageing =
  (list: keyof typeof SIDES): ReportMaker =>
  (needs) => {
    const { plain } = amountsIn(needs.currency);
    // As soon as one party is unavailable, the bottom row shows no figures, because a sum without
    // that party would pass for the whole debt.
    const { rows, totals, total: all, unavailable } = ageingOf(needs, list);
    const nameOf = partyNames(needs.D[list]);
    // Parties marked as new are left out here, unlike in lateDebtors. The fixed rows further down
    // have six cells: party, four bands and total, so another band would need another cell there.
    const owing = rows.filter((listed) => isListed(listed) && !listed.isNew);
    return {
      sub: say(['What is owed, less what was paid ahead · as at {day}', { account: controlOf(list), day: needs.day }]),
      cols: columns('Party', ...AGEING_BANDS.map(({ short }) => `${short}*`), 'Total*'),
      rows: [
        ...owing.map(({ party, buckets, total: owed = 0n }) =>
          buckets
            ? lateRow(
                () => [withAhead(nameOf(party), SIDES[list].type, owed), ...[...buckets, owed].map(plain)],
                SIDES[list].prefix + party.c,
              )
            : warning(nameOf(party), say('Just added: counted once it is uploaded'), NONE, NONE, NONE, NONE),
        ),
        ...(owing.length === 0 ? [row(say('No balances'), NONE, NONE, NONE, NONE, NONE)] : []),
        total(say('Total'), ...[...totals, all].map((minor) => (unavailable > 0 ? NONE : plain(minor)))),
      ],
    };
  };

export const debtorsAgeing = ageing('customers');
export const creditorsAgeing = ageing('suppliers');

export const lateDebtors: ReportMaker = (needs) => {
  const { plain } = amountsIn(needs.currency);
  const nameOf = partyNames(needs.D.customers);
  return {
    sub: say('Custom · runs on the debtors ledger'),
    cols: columns('Customer', '61–90*', '90+*', 'Total*'),
    rows: ageingOf(needs, 'customers').rows.flatMap(({ party, buckets }) => {
      // Without figures nobody can tell whether this customer is late, so the row stays in as
      // pending.
      if (!buckets) return [warning(nameOf(party), say('Pending sync'), NONE, NONE)];
      // Skips the two youngest bands by position, so the order of the buckets matters.
      const [, , late = 0n, later = 0n] = buckets;
      // With 2000 in the third band and 500 in the fourth, the total shows 2500: the late part
      // alone, not all that the customer owes. A sum of zero or less drops the customer from the
      // list.
      return late + later > 0n
        ? [{ ...row(nameOf(party), plain(late), plain(later), plain(late + later)), led: `cu:${party.c}` }]
        : [];
    }),
  };
};
