/*
 * Checks how payroll, tax and bank answers are turned into what needs attention, and that an
 * answer at odds with itself or with the question throws instead of passing as settled. A
 * consistent answer of each kind serves as the base, and a case overrides one field of it, so the
 * refusal can be traced to that field. Nothing is fetched; the readers get plain objects and the
 * day or month asked for.
 */
import { randomUUID } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import {
  readBankAttention,
  readPayrollAttention,
  readTaxAttention,
} from '../../../public/services/reports/business-checks.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

installPageMoney('PKR');

/**
 * The defaults agree with each other: 20000 paid and 30000 remaining make 50000 net pay. Terms are
 * spread last so that they win, and each call draws a new id.
 */
const run = (terms: object) => ({
  id: randomUUID(),
  period_start: '2024-02-01',
  period_end: '2024-02-29',
  payment_date: '2024-02-10',
  status: 'posted',
  net_pay_minor: '50000',
  net_paid_minor: '20000',
  net_remaining_minor: '30000',
  ...terms,
});

test('wages that wait are counted by the day on which they are to be paid', () => {
  const runs = [
    run({}),
    run({ payment_date: '2024-02-11' }),
    run({ status: 'calculated' }),
    run({ status: 'reversed' }),
  ];
  // A payment on the asked day is already due, one a day later is upcoming. The calculated run is
  // unposted, and the reversed one counts only as examined.
  expect(readPayrollAttention(runs, '2024-02-10')).toEqual({ due: 1, upcoming: 1, unposted: 1, examined: 4 });
});

const twice = run({});
const tax = {
  currency: 'PKR',
  from: '2024-02-01',
  to: '2024-02-29',
  reconciled: true,
  output_difference: '0.00',
  input_difference: '0.00',
  net_tax: '12.50',
};
const bank = { id: randomUUID() };
const summary = {
  bank_account_id: bank.id,
  as_of: '2024-02-10',
  ledger_balance_minor: '-100',
  statement_balance_minor: '-100',
  difference_minor: '0',
};

describe('an answer that contradicts itself is never an all-clear', () => {
  // The 101 runs have different ids, so a refusal can't come from the check for duplicates; the
  // pair built from one object shares its id.
  test.each([
    ['more runs than it may hold', Array.from({ length: 101 }, () => run({}))],
    ['a run twice', [twice, twice]],
    ['a paid run with a rest', [run({ status: 'paid' })]],
    ['amounts that don’t add up', [run({ net_paid_minor: '20001' })]],
    ['an amount below zero', [run({ net_paid_minor: '-1' })]],
    ['a period that ends before it starts', [run({ period_end: '2024-01-31' })]],
  ])('wages: %s', (_, runs) => {
    expect(() => readPayrollAttention(runs, '2024-02-10')).toThrow(/Payroll/);
  });

  test.each([
    ['another month', { to: '2024-02-28' }],
    ['another currency', { currency: 'USD' }],
    ['a difference that it denies', { output_difference: '0.01' }],
    ['a difference that it makes up', { reconciled: false }],
  ])('tax: %s', (_, terms) => {
    expect(() => readTaxAttention({ ...tax, ...terms }, 'PKR', '2024-02')).toThrow(/^Tax/);
  });

  // Bank amounts are whole minor units in a string, so even a zero written as 0.00 is refused,
  // while the tax answer uses that form.
  test.each([
    ['another bank', { bank_account_id: randomUUID() }],
    ['another day', { as_of: '2024-02-09' }],
    ['an amount with a point', { difference_minor: '0.00' }],
  ])('bank: %s', (_, terms) => {
    expect(() => readBankAttention({ ...summary, ...terms }, bank, '2024-02-10')).toThrow(/^Bank/);
  });
});

test('what agrees needs no review', () => {
  expect(readTaxAttention(tax, 'PKR', '2024-02').needsReview).toBe(false);
  expect(readBankAttention(summary, bank, '2024-02-10').needsReview).toBe(false);
  expect(readBankAttention({ ...summary, difference_minor: '-1' }, bank, '2024-02-10').needsReview).toBe(true);
});
