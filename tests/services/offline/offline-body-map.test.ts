/*
 * Checks how a request body becomes the engine's input, and which bodies are refused on the way.
 * The mapper turns amounts into whole minor units, finds accounts and tax rates in the local book,
 * and chooses between the plain and the reviewed calculation. Its input is mapped but not posted
 * here, so the tests compare the mapped fields or the refusal. Tax codes resolve through the
 * context remembered in the book, which is why some tests alter the book before they map.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { offlineSalesKeys } from '../../../packages/accounting-core/offline-sales-context.ts';
import { frozenBodyToOfflineInput, type OfflineKind } from '../../../public/services/offline/offline-body-map.ts';
import { majorToMinor } from '../../../public/services/offline/offline-body-map-values.ts';
import { idOf, SHOP } from '../../database/book.ts';
import { DAY, remember } from '../../database/posting/till.ts';
import { openCounter } from './offline-counter.ts';

afterEach(() => void vi.unstubAllGlobals());

/**
 * The default book is evaluated on each call, so a call that names none gets a newly opened
 * counter. Tests that change the book must pass it in, or their change would not be seen. The body
 * is spread after the currency and can therefore replace it.
 */
const map = (kind: OfflineKind, body: object, { path = '/', book = openCounter().book } = {}) =>
  frozenBodyToOfflineInput(kind, path, { currency: 'PKR', ...body }, book);

/** The refusal's code, else its sentence; or that there was none. */
function refusalOf(kind: OfflineKind, body: object): string {
  try {
    // The mapped value is dropped; only whether mapping throws counts here.
    map(kind, body);
    return 'taken';
  } catch (error) {
    const { code, message } = error as Error & { code?: string };
    return code ?? message;
  }
}

const rice = { product_id: idOf('rice'), qty: '2', rate: '2.50' };
const plain = { sale_date: DAY, tax_rate_ppm: '100000', items: [rice] };

test('amounts are never rounded, but for the noise that binary numbers carry', () => {
  // The returned book is not needed, only the globals that opening a counter sets.
  openCounter();
  // In binary, 1.1 * 3 gives 3.3000000000000003, which must still come out as 330. '1.500' loses
  // nothing by dropping its last zero, and an empty or null amount counts as 0.
  const cases = [
    ['1234.50', 123_450],
    ['1.500', 150],
    [1.1 * 3, 330],
    [3_703_701.3000000003, 370_370_130],
    ['', 0],
    [null, 0],
    ['-2.05', -205],
  ] as const;
  for (const [value, minor] of cases) expect(majorToMinor(value, 'PKR'), String(value)).toBe(minor);
  // 0.125 would be 12.5 minor units. That is a real half and not binary noise, so it is refused
  // both as text and as a number.
  for (const value of ['0.125', 0.125, '0.001']) {
    expect(() => majorToMinor(value, 'PKR'), String(value)).toThrow('Financial amount exceeds its currency precision');
  }
  expect(() => majorToMinor('12,50', 'PKR')).toThrow('Not a monetary value');
});

test('a plain sale keeps the plain calculation, and any finer term asks for the reviewed one', () => {
  // The document states its rate and also names STD, which stands for the same 100,000, so the
  // plain calculation is kept.
  const sale = map('offlineSale', { ...plain, discount_minor: '50', tax_code: 'STD' });
  expect(sale).toMatchObject({ paymentMethod: 'cash', discountMinor: 50, taxRatePpm: 100_000 });
  expect(sale).not.toHaveProperty('calculationVersion');
  // The undefined rate overrides the one in the plain body, which leaves the line's tax code as
  // the only source. STD is then looked up in the remembered rules and gives 100,000.
  const rated = { tax_rate_ppm: undefined, items: [{ ...rice, tax_code: 'STD' }] };
  expect(map('offlineSale', { ...plain, ...rated })).toMatchObject({ items: [{ taxRatePpm: 100_000 }] });

  const sewing = { service_id: idOf('sewing'), qty: 1, unit_price: 4 };
  // Each entry adds a term to a body that is otherwise plain. A line discount of 0 is enough, so
  // it is the presence of the field that counts and not its value.
  for (const finer of [
    { calculation_version: '2' },
    { items: [{ ...rice, discount: 0 }] },
    { service_items: [{ ...sewing, description: 'Hem' }] },
    { tax_code: 'ZERO' },
    { ...rated, discount: '0.50' },
  ]) {
    // Picking out the two fields keeps a failure message short, and the serialized term tells
    // which case failed.
    const { calculationVersion, items } = map('offlineSale', { ...plain, ...finer }) as Record<string, unknown>;
    expect({ calculationVersion, items }, JSON.stringify(finer)).toMatchObject({
      calculationVersion: 2,
      items: [{ priceMode: 'exclusive' }],
    });
  }
  // The rule of services has its tax in the price.
  expect(map('offlineSale', { ...plain, tax_rate_ppm: null, service_items: [{ ...sewing, tax_code: 'SVC' }] })).toEqual(
    expect.objectContaining({
      calculationVersion: 2,
      serviceLines: [expect.objectContaining({ taxRatePpm: 50_000, priceMode: 'inclusive' })],
    }),
  );
});

test('money that came with a sale names its sources', () => {
  const { book } = openCounter();
  const sale = { ...plain, customer_id: idOf('buyer'), payment_id: 'first', amount_received: '3' };
  // The capital letter is accepted here and the method comes out as 'bank'. No account is named,
  // so the account with code 1010 is used, and the single split takes the id of the receipt.
  const bank = { payment_method: 'Bank', amount_received: '3' };
  expect(map('offlineSale', { ...sale, ...bank })).toMatchObject({
    paymentMethod: 'bank',
    receipt: {
      id: 'first',
      amountMinor: 300,
      splits: [{ id: 'first', amountMinor: 300, method: 'bank', cashAccountId: idOf('1010') }],
    },
  });
  const part = (amount: string, more: object = {}) => ({
    amount,
    payment_method: 'cash',
    cash_account_id: idOf('1000'),
    ...more,
  });
  // Receipt ids belong to the splits by position: 'first' goes with 1.00 and 'second' with 2.00,
  // together the 3.00 received.
  const parts = { payment_splits: [part('1'), part('2')], offline_receipt_ids: ['first', 'second'] };
  expect(map('offlineSale', { ...sale, ...parts })).toMatchObject({
    receipt: { splits: [{ id: 'first' }, { id: 'second', amountMinor: 200 }] },
  });
  // A split is read more strictly than the sale around it: 'Cash' with a capital is refused, as is
  // a bank account beside the cash account, or no cash account.
  for (const wrong of [{ payment_method: 'Cash' }, { bank_account_id: 'b' }, { cash_account_id: null }]) {
    expect(refusalOf('offlineSale', { ...sale, payment_splits: [part('3', wrong)] })).toBe('BAD_SPLITS');
  }
  // The bank account is found by its code, so after this change it is missing, and the mapper
  // refuses instead of picking another account.
  book.db.run("UPDATE accounts SET code = '1011' WHERE code = '1010'");
  expect(() => map('offlineSale', { ...sale, ...bank }, { book })).toThrow(
    'This device doesn’t know your bank account yet',
  );
});

test('a sale, a purchase or an expense that says more than the device can record is refused', () => {
  // The method 'other' with a customer is taken while nothing has been received; 0.00 counts as
  // nothing, but 1 does not.
  const onCredit = { payment_method: 'other', customer_id: idOf('buyer') };
  // A rate of 0 is a stated rate, while null is a missing one, so only the latter is refused.
  const purchase = { tax_rate_ppm: 0, items: [{ product_id: idOf('rice'), qty: 1, cost: '1' }] };
  const expense = { expense_date: DAY, amount: '5' };
  // Terms worth nothing, such as a discount of '0.00', an empty list or a tax of '000', are taken,
  // since ignoring them loses nothing. A rate on the document together with a tax code on a line
  // conflicts even when both mean 100,000, as they do here.
  for (const [refusal, kind, body] of [
    ['BAD_SALE_VERSION', 'offlineSale', { ...plain, calculation_version: 1 }],
    ['CONFLICTING_TAX_RATES', 'offlineSale', { ...plain, items: [{ ...rice, tax_code: 'STD' }] }],
    ['MISSING_TAX_RATE', 'offlineSale', { ...plain, tax_rate_ppm: null }],
    ['OFFLINE_TENDER_UNSUPPORTED', 'offlineSale', { ...plain, payment_method: 'card' }],
    ['OFFLINE_TENDER_UNSUPPORTED', 'offlineSale', { ...plain, payment_method: 'credit' }],
    ['OFFLINE_TENDER_UNSUPPORTED', 'offlineSale', { ...plain, ...onCredit, amount_received: '1' }],
    ['taken', 'offlineSale', { ...plain, ...onCredit, amount_received: '0.00' }],
    ['OFFLINE_BANK_REVIEW_REQUIRED', 'offlineSale', { ...plain, bank_account_id: 'b' }],
    ['taken', 'offlinePurchase', { ...purchase, discount: '0.00', service_items: [], notes: '' }],
    ['MISSING_TAX_RATE', 'offlinePurchase', { ...purchase, tax_rate_ppm: null }],
    ['OFFLINE_PURCHASE_TERMS_UNSUPPORTED', 'offlinePurchase', { ...purchase, discount: 1 }],
    ['OFFLINE_PURCHASE_TERMS_UNSUPPORTED', 'offlinePurchase', { ...purchase, notes: 'Late' }],
    ['OFFLINE_PURCHASE_TERMS_UNSUPPORTED', 'offlinePurchase', { ...purchase, due_date: '2026-04-10' }],
    ['OFFLINE_PURCHASE_TERMS_UNSUPPORTED', 'offlinePurchase', { ...purchase, supplier_bill_no: 'RM-17' }],
    ['taken', 'offlineExpense', { ...expense, tax_amount: '0.00', tax_minor: '000' }],
    ['OFFLINE_EXPENSE_WORKFLOW_UNSUPPORTED', 'offlineExpense', { ...expense, tax_amount: '0.01' }],
    ['OFFLINE_EXPENSE_WORKFLOW_UNSUPPORTED', 'offlineExpense', { ...expense, tax_code: 'STD' }],
    ['OFFLINE_EXPENSE_WORKFLOW_UNSUPPORTED', 'offlineExpense', { ...expense, payment_method: 'card' }],
  ] as const) {
    expect(refusalOf(kind, body), JSON.stringify(body)).toBe(refusal);
  }
});

test('a payment has one source, which agrees with it', () => {
  // The split says '5.00' and the payment '5'. They are compared by value, and the method and the
  // cash account are then taken from the split.
  const cash = { payment_method: 'cash', cash_account_id: 'till', amount: '5.00' };
  const payment = { amount: '5', payment_date: DAY };
  expect(map('offlinePayment', { ...payment, splits: [cash] }, { path: '/sales/abc%2F1/pay' })).toMatchObject({
    saleId: 'abc/1',
    amountMinor: 500,
    method: 'cash',
    cashAccountId: 'till',
    direction: 'receipt',
  });
  // Each body is laid over a payment that is valid by itself, so the refusal comes from the added
  // fields. Null splits are refused too, unlike a payment without the field. A split amount must
  // be text: the number 5 is treated as unavailable even though its value agrees.
  for (const [refusal, body] of [
    ['OFFLINE_BANK_REVIEW_REQUIRED', { bank_account_id: 'b' }],
    ['OFFLINE_SPLIT_UNSUPPORTED', { splits: [cash, cash] }],
    ['OFFLINE_SPLIT_UNSUPPORTED', { splits: null }],
    ['OFFLINE_ALLOCATION_UNSUPPORTED', { allocations: [{ kind: 'sale', document_id: 's', amount: '5' }] }],
    ['OFFLINE_ALLOCATION_UNSUPPORTED', { accounting_treatment: 'advance' }],
    ['OFFLINE_ALLOCATION_UNSUPPORTED', { allocation_policy: 'on_account' }],
    ['Payment source selections disagree', { cash_account_id: 'bank', splits: [cash] }],
    ['The payment source must equal the payment amount', { splits: [{ ...cash, amount: '4' }] }],
    ['Required financial amount is unavailable', { splits: [{ ...cash, amount: 5 }] }],
    ['Payment method disagrees with its source', { method: 'bank', splits: [cash] }],
  ] as const) {
    expect(refusalOf('offlinePayment', { ...payment, ...body }), refusal).toBe(refusal);
  }
});

test('accounts are found by id or by code', () => {
  const { book } = openCounter();
  const expense = (body: object) => Reflect.get(map('offlineExpense', body, { book }), 'expenseAccountCode');
  // The category is matched without regard to case, and rent has an account of its own, 6000.
  expect(expense({ category: 'RENT' })).toBe('6000');
  // An empty code counts as absent, so the id decides.
  expect(expense({ account_code: '', account_id: idOf('6100') })).toBe('6100');
  // A named account wins over the category, which alone would have given 6000.
  expect(expense({ category: 'rent', account_id: idOf('6900') })).toBe('6900');
  // With the rent account gone, the category falls back to 6900.
  book.db.run("DELETE FROM accounts WHERE code = '6000'");
  expect(expense({ category: 'Rent' })).toBe('6900');
  // The number 4000 is no account id and is read as a code. An unknown value such as 'gone' passes
  // through unchanged, as mapping does not refuse it, and a line without amounts gets 0.
  const lines = [{ account_id: idOf('1000'), debit: '1' }, { account_id: 4000 }, { account_id: 'gone' }];
  expect(map('offlineJournal', { lines }, { book })).toMatchObject({
    lines: [{ accountCode: '1000', debitMinor: 100 }, { accountCode: '4000', creditMinor: 0 }, { accountCode: 'gone' }],
  });
});

test('a device without reviewed rules makes none up', () => {
  const { book } = openCounter();
  // This replaces the context that held the rates, so STD no longer resolves and the sale is
  // refused instead of being taxed at a guessed rate.
  remember(book, offlineSalesKeys.context(SHOP), {});
  const lines = { ...plain, items: [{ ...rice, tax_code: 'STD' }], tax_rate_ppm: null };
  expect(() => map('offlineSale', lines, { book })).toThrow('canonical tax rate');
});
