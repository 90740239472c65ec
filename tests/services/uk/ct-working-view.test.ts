/*
 * Checks how a corporation tax working is put into lines of text. A real calculation from the
 * server's ledger code goes into a retained working, draw wraps that in a record, and drawnLines
 * gives back what the view said, so the tests compare plain strings. Later tests swap parts of the
 * working or of its calculation: a null has to come out as words, and a malformed value has to
 * throw a sentence instead of being drawn.
 */
import { expect, test } from 'vitest';
import { drawCTWorking } from '../../../public/services/uk/ct-working-view.ts';
import type { CTWorking } from '../../../public/shared/uk/ct-working.ts';
import { corporationTax } from '../../../server/ledger/uk/ct-tax.ts';
import { drawnLines } from './drawn-lines.ts';

/**
 * A calendar year crosses 1 April, so it falls into two financial years: 90 days (31 + 28 + 31) in
 * 2022 and 275 in 2023. The 7300000 pence divide by days into 1800000 and 5500000.
 */
const calculation = corporationTax({
  period: { start: '2023-01-01', end: '2023-12-31' },
  taxable: 73_000_00n,
  exemptDistributions: 0n,
  associates: 0n,
});

/**
 * The figures agree with one another: a profit of 7288000 plus depreciation of 12000 is 7300000,
 * the amount taxed above.
 */
const working: CTWorking = {
  accounting_net_profit_minor: '7288000',
  current_tax_expense_minor: '0',
  pbt_minor: '7288000',
  bridge: {
    taxable_total_profits_minor: '7300000',
    loss_minor: '0',
    steps: [
      {
        adjustment_code: 'accounting_depreciation',
        sign: 'add',
        amount_minor: '12000',
        applied: true,
        running_profit_minor: '7300000',
      },
    ],
  },
  calculation,
  posting_journal_ids: [],
  provided_minor: '0',
  paid_minor: '0',
  balance_minor: '0',
  relief_register_digest: 'ab'.repeat(32),
  relief_applications: [],
  accounts_allocation: null,
};

const now = { provided_minor: '0', paid_minor: '0', balance_minor: '0', payable_control: { balance_minor: '500' } };
/**
 * The payload is merged at its top level, so a test that changes bridge or calculation hands over
 * that whole object.
 */
const draw = (payload: object, stage = 'draft') =>
  drawnLines(drawCTWorking, {
    configured: true,
    revision: 1,
    stage,
    current: true,
    current_working: now,
    payload: { ...working, ...payload },
  });

test('a tax over two financial years is shown with its limits, and with the fraction from which it is rounded down', () => {
  // Financial year 2022 gives 19% of 1800000 = 342000. 2023 gives 25% of 5500000 = 1375000, less
  // 3/200 of (1375000000/73 - 5500000), about 200034.25. The sum is 110738500/73, about 1516965.75
  // pence, cut to 1516965.
  const lines = draw({});
  expect(lines).toEqual(
    expect.arrayContaining([
      'Adjusted lower limit: Not applicable — see the separate financial-year limits',
      '== Financial year 2022',
      'Applicable rate regime: 19% flat rate',
      'CT-period days / financial-year days: 90 / 365',
      '== Financial year 2023',
      'Applicable rate regime: 25% main rate less marginal relief',
      'Financial-year upper limit: 1375000000/73 GBP pence — retained exactly',
      'Exact tax result: GBP 15169.65 — rounded down from 110738500/73 pence',
      'accounting depreciation · add GBP 120.00 · included · running profit GBP 73000.00',
      'Applications: No applications retained — use the separate explicit relief assessment',
      'Allocation evidence: Unavailable — not established',
    ]),
  );
  // The check above would also pass if this limit were drawn twice, so it is counted: the
  // flat-rate year must not repeat it.
  expect(
    lines.filter((line) => line === 'Financial-year lower limit: 275000000/73 GBP pence — retained exactly'),
  ).toHaveLength(1);
  expect(lines).not.toContain('== Current canonical CT control readout');
  expect(draw({}, 'reviewed')).toContain('Dedicated payable account, all periods: GBP 5.00');
});

test('what is not worked out is said in words', () => {
  const lines = draw({ calculation: null, bridge: { taxable_total_profits_minor: null, steps: [] } });
  expect(lines.slice(0, 2)).toEqual([
    '== CT rate and marginal-relief working',
    'Calculation: Unavailable — resolve the retained scope and source exceptions',
  ]);
  expect(lines).toContain('Taxable total profits: Unavailable — review exceptions');
  expect(lines).toContain('Exact tax result: Unavailable — not assumed zero');
});

const [first] = calculation.financial_years;
// 'constructor' is a name that plain objects inherit, so a bare lookup by key would find
// something. '-0' can be read as a number, but is not an accepted way to write an amount.
test.each([
  [{ currency: 'EUR' }, 'The retained exact GBP calculation is unavailable.'],
  [{ financial_years: [] }, 'The retained exact GBP calculation is unavailable.'],
  [{ financial_years: [{ ...first, days: 366 }] }, 'The financial-year rate evidence is unavailable.'],
  [{ financial_years: [{ ...first, rate_regime: 'constructor' }] }, 'The financial-year rate evidence is unavailable.'],
  [{ augmented_profits_minor: '-0' }, 'Exact CT computation evidence is unavailable.'],
  [{ tax_rational_minor: '5' }, 'Exact rational CT evidence is unavailable.'],
  [{ tax_rational_minor: { numerator: '5', denominator: '0' } }, 'Exact rational CT denominator is unavailable.'],
])('a calculation with %j ends the drawing', (changes, sentence) => {
  expect(() => draw({ calculation: { ...calculation, ...changes } })).toThrow(sentence);
});

// Amounts are whole pence in digits, so a decimal point is refused although the text is a number.
test('an amount of a relief in another form ends the drawing', () => {
  expect(() => draw({ relief_applications: [{ kind: 'capital_allowance', applied_minor: '1.20' }] })).toThrow(
    'Exact CT evidence amount is unavailable.',
  );
});
