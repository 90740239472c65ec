import { say } from '../../core/phrases.ts';
import { balanceWord } from '../../shared/owed.ts';
import { closingOf, owedAfter } from '../papers/party-statement.ts';
import { amountsIn, columns, lateRow, NONE, type ReportMaker, referenceOf, row, total, warning } from './report.ts';

/** The account of the first party of the list; every other one's stands on its own page. */
const statement =
  (list: 'customers' | 'suppliers'): ReportMaker =>
  (needs) => {
    const [party] = needs.D[list];
    const name = party?.n ?? say('No parties yet');
    return {
      sub: say(['{name} · all dates · as at {day}', { name, day: needs.day }]),
      cols: columns('Date', 'Document', 'Debit*', 'Credit*', 'Balance*'),
      rows:
        party && !party.uid
          ? [warning(NONE, say('Pending sync: party not saved on the server yet'), NONE, NONE, NONE)]
          : statementRows(needs, party?.uid, list === 'suppliers'),
    };
  };

export const customerStatement = statement('customers');
export const supplierStatement = statement('suppliers');

function statementRows(
  { read, currency, day }: Parameters<ReportMaker>[0],
  partyId: string | undefined,
  isSupplier: boolean,
) {
  const { plain, orNone } = amountsIn(currency);
  const lines = partyId
    ? read()
        .partyStatement(partyId)
        .filter(({ date }) => date <= day)
    : [];
  const [debits, credits] = lines.reduce(
    ([debit, credit], { debitMinor, creditMinor }) => [debit + BigInt(debitMinor), credit + BigInt(creditMinor)],
    [0n, 0n],
  );
  const closing = closingOf(isSupplier, lines);
  const word = balanceWord(isSupplier ? 'supplier' : 'customer', BigInt(closing));
  return [
    ...lines.map((line) =>
      lateRow(() => [
        line.date,
        referenceOf(line),
        orNone(BigInt(line.debitMinor)),
        orNone(BigInt(line.creditMinor)),
        plain(owedAfter(isSupplier, line.balanceMinor)),
      ]),
    ),
    ...(lines.length === 0 ? [row(NONE, say('No postings yet'), NONE, NONE, NONE)] : []),
    total('', `${say('Closing')} · ${say(word)}`, plain(debits), plain(credits), plain(closing)),
  ];
}
