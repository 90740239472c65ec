import { sum } from '../../../packages/shared/decimal.ts';
import { say } from '../../core/phrases.ts';
import type { AccountMovement } from '../../local/canonical-reads.ts';
import { accountName } from '../ledger/account-name.ts';
import { whole } from './book-accounts.ts';
import { amountsIn, columns, indented, NONE, type ReportMaker, row, total } from './report.ts';

/** What isn't charged or paid on a document: the tax that was paid to the state, and corrections by hand. */
const SETTLEMENTS = ['manual', 'payment', 'recurring_journal', 'cashbook', 'cashbook_transfer'];

/** The sales tax of this month so far. */
export const taxSummary: ReportMaker = ({ read, heads, day, month, taxRates, lateTax = [], currency }) => {
  const { plain, orNone } = amountsIn(currency);
  const reader = read();
  const range = { from: `${day.slice(0, 7)}-01`, to: day };
  const owed = reader.taxAccounts('output');
  const claimed = reader.taxAccounts('input');
  const charged = owed.map((code) => reader.accountMovements(code, range));
  const payable = charged.flat();
  const receivable = claimed.flatMap((code) => reader.accountMovements(code, range));
  const late = (codes: readonly string[]) =>
    sum(
      lateTax
        .filter(({ counts_on, code }) => counts_on >= range.from && counts_on <= range.to && codes.includes(code))
        .map(({ net_minor }) => BigInt(net_minor)),
    );
  const output = -debited(payable, false) - late(owed);
  const input = debited(receivable, false) + late(claimed);
  // With a payment to the tax office, the tax that suppliers charged is settled, too.
  const settled = debited(payable, true) + debited(receivable, true);
  const balances = [...owed, ...claimed].map((code) => whole(reader.accountBalanceByCode(code, { to: day })));
  const rate = taxRates.map((percent) => `${percent}%`).join(' / ');
  // The tax on services has an account, a rate and a return of its own.
  const isDivided = owed.length > 1;
  const nameOf = (code: string) => {
    const head = heads.find(({ c }) => c === code);
    return head ? accountName(head) : code;
  };
  const each = charged.map((movements, at) =>
    indented(nameOf(owed[at] ?? ''), NONE, NONE, orNone(-debited(movements, false) - late(owed.slice(at, at + 1)))),
  );
  return {
    sub: say(['{month} return working', { month }]),
    cols: columns('Line', 'Taxable*', 'Rate*', 'Tax*'),
    rows: [
      row(say('Output tax on sales'), NONE, isDivided ? NONE : rate, orNone(output)),
      ...(isDivided ? each : []),
      // Suppliers charge by rates of their own, such as that on freight.
      row(say('Input tax on purchases'), NONE, NONE, orNone(input)),
      total(say('Net tax for the month'), '', '', plain(output - input)),
      row(say('Tax paid and manual adjustments this month'), '', '', orNone(settled)),
      total(
        say([
          'Balance payable per ledger ({owed} less {claimed})',
          { owed: owed.join(' + '), claimed: claimed.join(' + ') },
        ]),
        '',
        '',
        plain(-sum(balances)),
      ),
    ],
  };
};

/** Debit less credit of the settlements, or of all others. */
const debited = (movements: readonly AccountMovement[], areSettlements: boolean): bigint =>
  movements
    .filter(({ sourceType }) => SETTLEMENTS.includes(sourceType ?? 'manual') === areSettlements)
    .reduce((sum, { netMinor }) => sum + whole(netMinor), 0n);
