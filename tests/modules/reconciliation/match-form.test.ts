// @vitest-environment happy-dom
import { beforeAll, expect, test } from 'vitest';
import type { Place } from '../../../public/components/page.ts';
import { part } from '../../../public/core/part.ts';
import { type Matchable, matchForm, matchFormMarkup } from '../../../public/modules/reconciliation/match-form.ts';
import type { BankAccount } from '../../../public/services/bank-account-contract.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

beforeAll(() => void installPageMoney('PKR'));

test('an amount that was filled in follows what others match meanwhile; one that was typed stays', () => {
  // Amounts are bigint in hundredths, so -30000n appears in the field as 300.00, without its sign.
  const lineOf = (remaining: bigint) => ({
    id: 'line',
    line_date: '2026-01-05',
    text: 'Cheque',
    amount: -30000n,
    remaining,
    status: 'unmatched',
  });
  document.body.innerHTML = matchFormMarkup();
  const form = part(document.body, 'form');
  const matchable: Matchable = { lines: [], postings: [] };
  const { drawLines, drawPostings } = matchForm({} as Place, form, { currency: 'PKR' } as BankAccount, matchable);
  const amount = part<HTMLInputElement>(form, '[name="amount"]');
  // Replaces the array on the same matchable object, so matchForm has to read matchable.lines at
  // each draw and not hold on to the first array.
  const linesCome = (remaining: bigint) => {
    matchable.lines = [lineOf(remaining)];
    drawLines();
  };
  drawPostings();
  linesCome(-30000n);
  const line = part<HTMLSelectElement>(form, '[name="line"]');
  line.value = 'line';
  // Setting a value from script fires no event, so the choice has to be announced by hand.
  line.dispatchEvent(new Event('change', { bubbles: true }));
  expect(amount.value).toBe('300.00');
  linesCome(-20000n);
  expect(amount.value).toBe('200.00');
  // No event follows this either: the form can tell a typed amount just by its differing from the
  // 200.00 it filled in.
  amount.value = '50';
  linesCome(-10000n);
  expect(amount.value).toBe('50');
});
