// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { returnForm } from '../../../public/services/uk/vat-return.ts';
import { saleForm } from '../../../public/services/uk/vat-sale.ts';
import { openView } from './open-vat-view.ts';

const REVIEW = { id: 'rule-1', revision: 1 };
/**
 * The rule carries the id that the sale line must later send as rate_review_id.
 */
const RATES = [{ review_state: 'recorded', review: REVIEW, tax_code: 'STD', account_labels: { payable: 'VAT' } }];
const SHOP = {
  '/customers': [{ id: 'ann', name: 'Ann' }],
  '/products': { rows: [{ id: 'tea', name: 'Tea' }] },
  '/services': [{ id: 'way', name: 'Delivery' }],
  '/tax/rate-reviews': { rows: RATES },
};

const groups = () => [...document.querySelectorAll('fieldset')];
const titles = () => groups().map((group) => group.querySelector('legend')?.textContent);

/** Sets a field of the line that stands at this place. */
function fill(at: number, label: string, value: string): void {
  // The place is counted from 0 among the groups now on the page, so it shifts when an earlier
  // line is removed and is not the number in the title.
  const group = groups()[at];
  const { htmlFor = '' } = [...(group?.querySelectorAll('label') ?? [])].find((one) => one.textContent === label) ?? {};
  const control = document.getElementById(htmlFor) as HTMLInputElement;
  control.value = value;
  control.dispatchEvent(new Event('change', { bubbles: true }));
}

test('a sale names its goods before its services, and its evidence goes by their numbers', async () => {
  const { view, said, press, enter, sends, posts } = openView(SHOP);
  await saleForm(view);
  for (let more = 0; more < 2; more++) press('Add original sale line');
  // The first button of the second group removes that line.
  groups()[1]?.querySelector('button')?.click();
  press('Add original sale line');
  // The form starts with one line; two more make 1, 2 and 3. With 2 removed, the next is 4: a
  // number once given is not used again.
  expect(titles()).toEqual([1, 3, 4].map((number) => `Original sale line ${number}`));

  fill(0, 'Sale line type', 'service');
  // The other two lines have no type yet, and one undecided line is enough to stop the reading.
  expect(() => sends()).toThrow('Choose each original line type.');
  for (const at of [1, 2]) {
    fill(at, 'Sale line type', 'product');
    fill(at, 'Sale line product', 'tea');
    fill(at, 'Sale line exact quantity', String(at));
  }
  // The services are fetched after the type is chosen, so Delivery has to be there before it can
  // be selected.
  await vi.waitFor(() => expect(groups()[0]?.textContent).toContain('Delivery'));
  fill(0, 'Sale line service', 'way');
  fill(0, 'Sale line VAT treatment', 'standard_20');
  enter('Reviewed VAT tax point', '2026-03-10');
  // The tax point is entered first, since the rules are loaded for that day.
  press('Load reviewed sale rules');
  await vi.waitFor(() => expect(said.at(-1)).toMatch(/^Choose the applicable original output rule/));
  fill(0, 'Sale line reviewed rule', REVIEW.id);

  // On the page the service stands first, but the goods are posted before it, in the order of
  // their places.
  expect(posts().lines).toMatchObject([
    { kind: 'product', product_id: 'tea', quantity: '1' },
    { kind: 'product', product_id: 'tea', quantity: '2' },
    { kind: 'service', service_id: 'way' },
  ]);
  expect(sends().lines).toMatchObject([
    { line_no: 1, rate_review_id: null },
    { line_no: 2 },
    { line_no: 3, treatment: 'standard_20', rate_review_id: REVIEW.id },
  ]);
  // A rule of another day may not be in force.
  enter('Reviewed VAT tax point', '2026-03-11');
  // An empty object matches whatever the line holds, so just the dropped rule of the service is
  // checked.
  expect(sends().lines).toMatchObject([{}, {}, { rate_review_id: null }]);
});

test('what the server refused stands in the form again', async () => {
  const first = openView(SHOP);
  await saleForm(first.view);
  fill(0, 'Sale line type', 'product');
  fill(0, 'Sale line product', 'tea');
  first.enter('Sale customer', 'ann');
  first.enter('Amount received now (GBP pence;0 for credit)', '500');
  first.enter('VAT treatment and tax-point reason', 'Sold at the till');
  // Both parts are read before the second view clears the page.
  const refused = { document: first.posts(), data: first.sends() };
  // What was refused is handed in under the path to which the sale is posted, where the form looks
  // for unsaved work.
  const again = openView(SHOP, { '/compliance/uk-vat/sales': refused });
  await saleForm(again.view);
  expect(again.sends()).toEqual(refused.data);
  // The two ids are left out of the comparison; the rest of the document has to come back.
  const { id: _, payment_id: __, ...document } = refused.document;
  expect(again.posts()).toMatchObject(document);
});

test('only what came back is credited', async () => {
  const sale = { id: '00000000-0000-4000-8000-000000000001', status: 'posted', currency: 'GBP', total_exact: '36.00' };
  const sold = { treatment: 'standard_20', net_minor: '3000', tax_minor: '600', quantity: '3' };
  const lines = ['Tea', 'Salt'].map((name) => ({
    ...sold,
    name,
    original_line_id: name,
    already_returned_quantity: '0',
  }));
  const accounts = ['till', 'bank'].map((id) => ({ id, name: id }));
  const money = { refund_from: accounts, paid_into: 'bank' };
  // The void sale and the one in euros each differ from the first in one property besides the id,
  // so each gives a single reason for not being offered.
  const { view, control, enter, posts, text } = openView({
    '/sales': [sale, { ...sale, id: 'void', status: 'void' }, { ...sale, id: 'euros', currency: 'EUR' }],
    [`/compliance/uk-vat/sales/${sale.id}/return-context`]: { sale_id: sale.id, lines, ...money },
  });
  await returnForm(view);
  expect(control('Original UK goods sale').children).toHaveLength(2);
  enter('Original UK goods sale', sale.id);
  document.querySelector('form')?.dispatchEvent(new Event('submit', { cancelable: true }));
  // The lines come with a second request, after the sale is submitted. 3000 and 600 pence are
  // shown as GBP 30.00 and 6.00.
  await vi.waitFor(() => expect(text()).toContain('Original net GBP 30.00 · original VAT GBP 6.00'));
  enter('Quantity to return: Tea', '0.0');
  // '0.0' is a valid number but returns nothing, so it does not count as a quantity.
  expect(() => posts()).toThrow('Enter a quantity for at least one original line.');
  enter('Quantity to return: Salt', '1.25');
  enter('Can it be sold again?', 'no');
  const goods = { sale_id: sale.id, items: [{ original_line_id: 'Salt', quantity: '1.25' }] };
  // Tea at 0.0 is left out of the items. The bank is taken from paid_into without being chosen,
  // although the till is listed first, and the answer 'no' to selling again becomes is_spoilt.
  expect(posts()).toMatchObject({ ...goods, cash_account_id: 'bank', is_spoilt: true });
});
