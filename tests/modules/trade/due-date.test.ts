// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { proposeDueDate } from '../../../public/modules/trade/due-date.ts';

/**
 * From the day 2027-01-01, 14 days give 2027-01-15 and 7 days give 2027-01-08.
 */
const SUPPLIERS = [
  { id: 'steel', name: 'Steel', payment_terms_days: 14 },
  { id: 'paint', name: 'Paint', payment_terms_days: 7 },
];

/** What stands in the field after the form has opened, and after the supplier was changed to the one for paint. */
test.each([
  ['a new purchase from a supplier', { party: 'steel', due: '', isBegun: false }, '2027-01-15', '2027-01-08'],
  [
    'a proposal that came back after a reload',
    { party: 'steel', due: '2027-01-15', isBegun: true },
    '2027-01-15',
    '2027-01-08',
  ],
  ['a chosen day that came back', { party: 'steel', due: '2027-01-20', isBegun: true }, '2027-01-20', '2027-01-20'],
  ['a day that was taken out before the reload', { party: 'steel', due: '', isBegun: true }, '', ''],
  ['a form that came back without a supplier', { party: '', due: '', isBegun: true }, '', '2027-01-08'],
])('%s', (_, { party, due, isBegun }, first, then) => {
  const form = document.createElement('form');
  form.innerHTML = `<input name="party" value="${party}"><input name="day" value="2027-01-01"><input name="due_date" value="${due}">`;
  const field = (name: string) => form.querySelector(`[name="${name}"]`) as HTMLInputElement;
  // isBegun separates two empty dates: on a new form the field is filled, on one that came back
  // with a supplier it was emptied on purpose and stays so. A returned 2027-01-15 equals the
  // proposal for steel and so still follows the supplier; 2027-01-20 does not.
  proposeDueDate(form, SUPPLIERS, { party: 'party', day: 'day', isBegun });
  expect(field('due_date').value).toBe(first);
  field('party').value = 'paint';
  // This event does not bubble, so a plain listener on the form would miss it.
  field('party').dispatchEvent(new Event('change'));
  expect(field('due_date').value).toBe(then);
});
