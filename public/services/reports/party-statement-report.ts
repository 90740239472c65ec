/*
 * Builds the customer and the supplier statement from one maker, which differs only in the list it
 * takes the party from and in how the closing balance is worded. Ledger lines up to the report's
 * day become rows, followed by a closing row with the sums of both sides.
 */
import type { StatementRow } from '../../../packages/database/reads/ledger.ts';
import { say } from '../../core/phrases.ts';
import { balanceWord } from '../../shared/owed.ts';
import { closingOf } from '../papers/party-statement.ts';
import { amountsIn, columns, lateRow, NONE, type ReportMaker, referenceOf, row, total, warning } from './report.ts';

/**
 * The account of the first party of the list; every other one's stands on its own page. The balances are debits less credits, as
 * in the book, so the heading says who owes whom.
 */
const statement =
  (list: 'customers' | 'suppliers'): ReportMaker =>
  ({ read, D, currency, day }) => {
    const [party] = D[list];
    const name = party?.n ?? say('No parties yet');
    // A party without a `uid` can't be looked up in the ledger, so the book isn't read for it and
    // a pending row is shown instead. Lines after `day` are dropped here, before the closing
    // balance is taken.
    const lines = party?.uid
      ? read()
          .partyStatement(party.uid)
          .filter(({ date }) => date <= day)
      : [];
    const isSupplier = list === 'suppliers';
    const word = balanceWord(isSupplier ? 'supplier' : 'customer', BigInt(closingOf(isSupplier, lines)));
    return {
      sub: [say(['{name} · all dates · as at {day}', { name, day }]), ...(lines.length > 0 ? [say(word)] : [])].join(
        ' · ',
      ),
      cols: columns('Date', 'Document', 'Debit*', 'Credit*', 'Balance*'),
      rows:
        party && !party.uid
          ? [warning(NONE, say('Pending sync: party not saved on the server yet'), NONE, NONE, NONE)]
          : statementRows(lines, currency),
    };
  };

export const customerStatement = statement('customers');
export const supplierStatement = statement('suppliers');

function statementRows(lines: readonly StatementRow[], currency: string) {
  const { plain, orNone } = amountsIn(currency);
  const [debits, credits] = lines.reduce(
    ([debit, credit], { debitMinor, creditMinor }) => [debit + BigInt(debitMinor), credit + BigInt(creditMinor)],
    [0n, 0n],
  );
  // The closing balance is the running balance of the last line, not debits less credits worked
  // out again, so the lines must stay in ledger order. With no lines it is 0.
  return [
    ...lines.map((line) =>
      lateRow(() => [
        line.date,
        referenceOf(line),
        orNone(BigInt(line.debitMinor)),
        orNone(BigInt(line.creditMinor)),
        plain(line.balanceMinor),
      ]),
    ),
    ...(lines.length === 0 ? [row(NONE, say('No postings yet'), NONE, NONE, NONE)] : []),
    total('', say('Closing'), plain(debits), plain(credits), plain(lines.at(-1)?.balanceMinor ?? 0)),
  ];
}
