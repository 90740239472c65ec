/*
 * Checks which warnings come out when the figures on the device differ from those of the ledger.
 * Each case lays a few changed fields over one balanced summary and passes it to ledgerWarnings
 * with the device's own figures. The answers carry a group and a text; they are flattened to plain
 * lines and compared in order, so a warning in the wrong place fails as well.
 */
import { expect, test } from 'vitest';
import { ledgerWarnings } from '../../../../public/modules/offline-app/dashboard/ledger-warnings.ts';
import type { LedgerSummary } from '../../../../public/services/ledger-summary-contract.ts';
import { installPageMoney } from '../../../shared/money/fixture.ts';

installPageMoney('PKR');

const device = { revenue: '1000.00', cogs: '100.00', gross: '900.00', expenses: '150.00' };
const ledger: LedgerSummary = {
  source: 'ledger',
  currency: 'PKR',
  balanced: true,
  drift: '0.00',
  entry_count: 4,
  period: { from: '0001-01-01', to: '2026-03-31' },
  net_profit: '750.00',
  revenue: '1000.00',
  cogs: '100.00',
  gross_profit: '900.00',
  expenses: '150.00',
  reconciliation: { available: true, agrees: true, differences: [] },
};
const difference = { figure: 'Revenue', ledger: '1000.00', documents: '900.00', difference: '100.00' };

test.each<[string, Partial<LedgerSummary>, typeof device | undefined, string[]]>([
  ['two books that agree', {}, device, []],
  ['a ledger that knows more', { revenue: '1200.00' }, device, ['todownload revenue 1,000.00 1,200.00 200.00']],
  ['a device with unsent work', { expenses: '149.99' }, device, ['toupload expenses 150.00 149.99 0.01']],
  ['a device without a book, which has no zeros to compare', { revenue: '1200.00' }, undefined, []],
  ['a figure that can’t be read', { gross_profit: '900.001' }, device, ['todownload gross profit 900.00 900.001']],
  [
    'a ledger out of balance, which comes first',
    { balanced: false, drift: '0.50', revenue: '999.00', reconciliation: { agrees: false, differences: [difference] } },
    device,
    ['balance 0.50', 'documents Revenue 1,000.00 900.00 100.00', 'toupload revenue 1,000.00 999.00 1.00'],
  ],
])('%s', (_name, summary, own, expected) => {
  // A text is either a plain string or a pair whose second part holds the values. These are joined
  // in the order of their keys: with revenue 1000.00 on the device and 1200.00 in the ledger, the
  // line ends in 1,000.00 1,200.00 200.00.
  const told = ledgerWarnings({ ...ledger, ...summary }, own).map(({ group, text }) =>
    [group, ...(typeof text === 'string' ? [text] : Object.values(text[1]))].join(' '),
  );
  expect(told).toEqual(expected);
});
