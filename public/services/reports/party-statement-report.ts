import { say } from '../../core/phrases.ts';
import type { Party } from '../../shared/shell-records.ts';
import { amountsIn, columns, lateRow, NONE, type ReportMaker, referenceOf, row, total, warning } from './report.ts';

/** The account of the first party of the list; every other one's stands on its own page. */
const statement =
  (partyOf: (needs: Parameters<ReportMaker>[0]) => Party | undefined): ReportMaker =>
  (needs) => {
    const party = partyOf(needs);
    const name = party?.n ?? say('No parties yet');
    return {
      sub: say(['{name} · all dates · as at {day}', { name, day: needs.day }]),
      cols: columns('Date', 'Document', 'Debit*', 'Credit*', 'Balance*'),
      rows:
        party && !party.uid
          ? [warning(NONE, say('Pending sync: party not saved on the server yet'), NONE, NONE, NONE)]
          : statementRows(needs, party?.uid),
    };
  };

export const customerStatement = statement(({ D }) => D.customers[0]);
export const supplierStatement = statement(({ D }) => D.suppliers[0]);

function statementRows({ read, currency, day }: Parameters<ReportMaker>[0], partyId: string | undefined) {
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
