/*
 * Runs purchaseTerms on small forms and checks either the fields it returns or the message it
 * throws. The tests go through one helper, which lays a case's typed fields over a complete, valid
 * form, so a case names just what differs from it. The page currency is installed while the module
 * loads, ahead of the tests.
 */
import { expect, test, vi } from 'vitest';
import type { PurchaseLine } from '../../../public/modules/purchases/purchase-line.ts';
import { purchaseTerms } from '../../../public/modules/purchases/purchase-terms.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

installPageMoney('PKR');

const rice: PurchaseLine = {
  line_type: 'product',
  product_id: 'rice',
  name: 'Rice',
  qty: '2.50',
  unit_price: '65.5',
  unit_cost: '60.00',
  expense_account_id: '',
};
/**
 * The spread leaves product_id 'rice' on this line too, so the first test also shows that
 * line_type, not a present product id, sorts a line into items or service_items.
 */
const freight: PurchaseLine = { ...rice, line_type: 'service', service_id: 'freight', expense_account_id: '6300' };

interface Form {
  readonly isDirect?: boolean;
  readonly lines?: readonly PurchaseLine[];
  readonly typed?: Readonly<Record<string, string>>;
}

const terms = ({ isDirect = true, lines = [rice], typed = {} }: Form = {}) => {
  const fields: Readonly<Record<string, string>> = {
    day: '2026-03-10',
    supplier_id: 'mill',
    tax_code: 'STD',
    tax_rate: '18',
    price_mode: 'exclusive',
    ...typed,
  };
  // Rates are in parts per million: 170_000 is 17 percent, just as a typed 17.125 becomes 171_250.
  const ruled = { tax_code: 'NEW', rate_ppm: 170_000, mode: 'exclusive', valid_from: '2026-01-01' } as const;
  // STD gets neither a rule nor a problem, so the typed rate stands. NEW has a rule that the typed
  // rate must agree with, and OLD is refused with its problem as the message.
  const taxes = {
    ruleOn: (code: string) => ({
      rate: code === 'NEW' ? ruled : null,
      problem: code === 'OLD' ? 'No such rule.' : null,
    }),
  };
  return purchaseTerms({ isDirect, currency: 'PKR', lines, taxes, typed: (name) => fields[name] ?? '' });
};

test('a purchase says what is stock and what is an expense, an order what each line costs', () => {
  // Texts are normalised on the way: qty '2.50' loses its trailing zero, while price '65.5' is
  // filled up to '65.50'.
  expect(terms({ lines: [rice, freight], typed: { tax_rate: '17.125', due_date: '2026-03-10' } })).toMatchObject({
    purchase_date: '2026-03-10',
    due_date: '2026-03-10',
    tax_rate_ppm: 171_250,
    discount: '0.00',
    items: [{ product_id: 'rice', qty: '2.5', unit_cost: '65.50' }],
    service_items: [{ service_id: 'freight', qty: '2.5', unit_cost: '65.50', expense_account_id: '6300' }],
  });
  const ordered = terms({ isDirect: false, typed: { tax_rate: '17.5' } });
  expect(ordered).toMatchObject({ items: [{ unit_price: '65.50', unit_cost: '60.00', tax_percent: '17.5' }] });
  expect(ordered).not.toHaveProperty('discount');
});

test('a supplier states prices with or without tax, whatever the rule says, as long as the server posts them', () => {
  const typed = { tax_code: 'NEW', tax_rate: '17', price_mode: 'inclusive' };
  expect(() => terms({ typed })).toThrow('Choose "No · add tax"');
  // The same form is refused before this stub and accepted after it, so the online state is all
  // that differs.
  vi.stubGlobal('networkManager', { isOnline: true });
  expect(terms({ typed })).toMatchObject({ price_mode: 'inclusive' });
  vi.unstubAllGlobals();
});

// Each row breaks one thing in an otherwise valid form. The first text need only be part of the
// thrown message.
test.for<[string, Form]>([
  ['Please add at least one product or service line', { lines: [] }],
  ['Choose an expense account for every service line', { lines: [{ ...freight, expense_account_id: '' }] }],
  ['Enter a quantity above zero', { lines: [{ ...rice, qty: '0' }] }],
  ['Use an exact quantity with at most four decimal places', { lines: [{ ...rice, qty: '1.23456' }] }],
  ['Purchase price cannot be negative', { lines: [{ ...rice, unit_price: '-1' }] }],
  ['Enter an amount such as 1250.00', { lines: [{ ...freight, unit_price: '' }] }],
  ['Due date cannot precede the purchase date', { typed: { due_date: '2026-03-09' } }],
  ['No such rule.', { typed: { tax_code: 'OLD' } }],
  ['The tax rule in force on that day says 17%. Enter 17.', { typed: { tax_code: 'NEW' } }],
  ['Tax cannot exceed 100 percent', { typed: { tax_rate: '100.0001' } }],
  ['Enter a tax rate from 0 to 100 percent', { typed: { tax_rate: '5%' } }],
  ['Write the tax with at most two decimals', { isDirect: false, typed: { tax_rate: '17.125' } }],
])('refused: %s', ([refusal, form]) => {
  expect(() => terms(form)).toThrow(refusal);
});
