/*
 * Feeds hand-made journal rows to `ledgerStatement` and checks its running balances, sums and
 * refusals. Amounts go in as plain numbers of minor units and come out as bigint.
 */
import { expect, test } from 'vitest';
import type { StatementRow } from '../../../packages/database/reads/ledger.ts';
import { ledgerStatement } from '../../../public/services/ledger/ledger-statement.ts';

const line = (debitMinor: number, creditMinor: number, sourceType = 'sale'): StatementRow => ({
  entryId: 'e',
  date: '2026-03-01',
  reference: null,
  memo: null,
  balanceMinor: 0,
  sourceType,
  debitMinor,
  creditMinor,
});

test('what was brought into the book is in the balance, and no movement', () => {
  const lines = [line(0, 90_000, 'opening_balance'), line(0, 500), line(200, 0)];
  // With `false` credits raise the balance: 90,000 + 500 - 200 = 90,300. The opening row is left
  // out of `credits` and of both counts.
  const { rows, ...sums } = ledgerStatement(lines, false);
  expect(rows.map(({ balance }) => balance)).toEqual([90_000n, 90_500n, 90_300n]);
  expect(sums).toEqual({
    opening: 90_000n,
    debits: 200n,
    credits: 500n,
    closing: 90_300n,
    debitEntries: 1,
    creditEntries: 1,
    lastDay: '2026-03-01',
  });
  // With `true` debits raise it, so the same rows close at 200 - 500 - 90,000.
  expect(ledgerStatement(lines, true).closing).toBe(-90_300n);
});

test('one line that no ledger can have leaves no figure to be shown', () => {
  const side = 'The canonical statement has an invalid journal side';
  for (const [wrong, refusal] of [
    [line(5, 5), side],
    [line(-5, 0), side],
    [line(0.5, 0), 'unavailable or inexact'],
  ] as const) {
    // The sound first row shows that one bad row refuses the whole statement.
    expect(() => ledgerStatement([line(1, 0), wrong], true)).toThrow(refusal);
  }
});
