// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { createBillFields } from '../../../public/modules/pos/bill-fields.ts';
import { TILL_FORM } from '../../../public/modules/pos/bill-form.ts';
import { offerCustomers } from '../../../public/modules/pos/customers.ts';
import { field, type TillPage } from '../../../public/modules/pos/page.ts';
import type { OpenTicket } from '../../../public/modules/pos/ticket.ts';

const DAY = '2027-01-05';
/**
 * From 5 January, 7 days lead to 12 January. Terms of null fall back to 30 days, which gives 4
 * February.
 */
const CUSTOMERS = [
  { id: 'week', name: 'Ayesha', payment_terms_days: 7 },
  { id: 'month', name: 'Bilal', payment_terms_days: null },
];

/** When a bill is due that is taken up on this day, and then sold to somebody else; and whether a reload would find that day. */
test.each<[told: string, dueDate: string | undefined, first: string, then: string, kept: string | undefined]>([
  ['one that was due as agreed, on whatever day it was begun', undefined, '2027-01-12', '2027-02-04', undefined],
  ['a day that somebody chose', '2027-01-20', '2027-01-20', '2027-01-20', '2027-01-20'],
  ['a chosen day that has passed', '2027-01-02', '2027-01-12', '2027-02-04', undefined],
  ['a saved sale that was due as agreed', '2027-01-12', '2027-01-12', '2027-02-04', undefined],
  ['a saved sale without such a day', '', '', '', ''],
])('%s', (_, dueDate, first, then, kept) => {
  document.body.innerHTML = `<input name="date" value="${DAY}"><input name="due"><input name="discount"><input name="tender">
    <select name="customer"><option></option></select><div data-customer-search></div><div data-paid></div>`;
  const page = { root: document.body } as unknown as TillPage;
  const fields = createBillFields(page, TILL_FORM);
  const terms = { cart: [], discount: '0', method: 'Credit', tender: '0', notes: '', tax: null } as const;
  // The ticket names its customer before the list has any, so the choice cannot show yet.
  // `restore` makes it once `offerCustomers` has filled the list.
  fields.write({ ...terms, date: DAY, dueDate, customerId: 'week' } satisfies OpenTicket);
  // The list comes later.
  offerCustomers(document.body, CUSTOMERS);
  fields.buyer.restore();
  // A chosen day before the sale date is dropped for the agreed one: 2 January becomes 12 January.
  // An empty string is not the same as undefined and stays empty.
  expect(fields.read()).toMatchObject({ customerId: 'week', dueDate: first });

  const customer = field(page, 'customer');
  customer.value = 'month';
  // Setting the value from code fires no event, so the change has to be announced by hand.
  customer.dispatchEvent(new Event('change'));
  expect(fields.read().dueDate).toBe(then);
  // A day that merely follows from the terms is not kept, since a reload can work it out again.
  // Kept, it would pass for a chosen day and no longer follow the customer.
  expect(fields.daysToKeep().dueDate).toBe(kept);
});
