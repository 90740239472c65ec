/*
 * Posts documents to two books and expects both to end with the same figures. A document goes
 * first to the device through an offline function, which returns an operation; the payload of that
 * operation is turned back into terms and written to the server through the posting from
 * serverPosting. Rows and journal entries are then compared, while numbers and states are expected
 * to differ. Random documents come from a seeded generator, so one that fails comes again in the
 * next run. The server gets the documents in the order in which the device wrote them, because
 * numbers and costs build up from one to the next.
 */
import { expect, test } from 'vitest';
import type { LocalDatabase } from '../../../packages/database/local-database.ts';
import { offlineExpense, writeExpense } from '../../../packages/database/posting/expense.ts';
import { expenseFromPayload } from '../../../packages/database/posting/expense-from-payload.ts';
import { offlineJournal, writeJournal } from '../../../packages/database/posting/journal.ts';
import { journalFromPayload } from '../../../packages/database/posting/journal-from-payload.ts';
import { offlinePayment, writeOfflinePayment } from '../../../packages/database/posting/payment.ts';
import { paymentFromPayload } from '../../../packages/database/posting/payment-from-payload.ts';
import { finalPosting, isReplay } from '../../../packages/database/posting/posting.ts';
import { offlinePurchase, writePurchase } from '../../../packages/database/posting/purchase.ts';
import { purchaseFromPayload } from '../../../packages/database/posting/purchase-from-payload.ts';
import { purchaseTaxRuleOn } from '../../../packages/database/posting/purchase-tax-rules.ts';
import type { PurchaseToPost } from '../../../packages/database/posting/purchase-terms.ts';
import { offlineSale, writeSale } from '../../../packages/database/posting/sale.ts';
import { saleFromPayload } from '../../../packages/database/posting/sale-from-payload.ts';
import type { SaleToPost } from '../../../packages/database/posting/sale-terms.ts';
import { cachePurchaseTaxRules } from '../../../packages/database/posting/tax-catalogue.ts';
import { idOf, SHOP } from '../book.ts';
import { DAY, entriesOf, openTill, payloadOf, rowCounts } from './till.ts';

/**
 * Parts per million: 100_000 is 10 percent and 50_000 is 5 percent.
 */
const RATES: Record<string, number> = { STD: 100_000, SVC: 50_000, ZERO: 0 };
const MODES = { STD: 'exclusive', SVC: 'inclusive', ZERO: 'exclusive' } as const;

/** The server's book: the same business, posted to for good. */
const serverPosting = ({ db, identity }: LocalDatabase) => {
  // One counter serves all prefixes of a book, so a number tells the place among everything
  // posted: a sale that takes 1 leaves RCP-2 to its receipt.
  let last = 0;
  return finalPosting({ db, identity, today: DAY, hlc: 'server', numberFor: (prefix) => `${prefix}-${++last}` });
};

/** The same numbers in every run. */
function dice(seed: number) {
  // The seed must not be 0, or the state would stay 0 and each draw would be the same.
  let state = seed;
  const below = (limit: number) => {
    // The state stays below 2^31, so the product is at most about 1.04e14, well under 2^53, and
    // the remainder is exact. From seed 7 the first state is 337,897, and below(2) gives 1.
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
  // The arguments are worked out before the choice is made, so a draw inside a choice that is not
  // taken still moves the state on. Adding or reordering draws therefore changes all documents
  // that follow.
  return { below, pick: <T>(...choices: T[]) => choices[below(choices.length)] as T };
}

/** Any sale that a till could ring up: one tax for all, a tax on each line, or none; plain or with line discounts. */
function randomSale({ below, pick }: ReturnType<typeof dice>, at: number): SaleToPost {
  // Decides the shape of the whole sale: price modes, line discounts and calculation version 2
  // come together or not at all.
  const isDocument = pick(true, false);
  const taxes = pick('document', 'lines');
  // Spreading false adds no key, so without isDocument the terms have no priceMode at all, rather
  // than one that is undefined.
  const rule = (code: keyof typeof MODES) => ({
    taxCode: code,
    taxRatePpm: RATES[code],
    ...(isDocument && { priceMode: MODES[code] }),
  });
  const line = () => {
    // The limit is drawn first, so that small prices, where rounding weighs most, come as often as
    // those of up to 90,000,000.
    const unitPriceMinor = 1 + below(pick(90, 90_000, 90_000_000));
    // Quantities have at most four decimals and are at least 0.1, as a draw of 5 gives 0.5. The
    // discount is at most an eightieth of the unit price, so it stays below the amount of the
    // line: a price of 80 gives 16 >> 4 = 1, and 0.1 of 80 is still 8.
    return {
      qty: pick('1', '2', `0.${1 + below(9_999)}`, `${1 + below(3)}.25`),
      unitPriceMinor,
      ...(isDocument && { discountMinor: Math.floor(unitPriceMinor / pick(5, 50)) >> 4 }),
      ...(taxes === 'lines' && rule(pick('STD', 'SVC', 'ZERO'))),
    };
  };
  const items = Array.from({ length: below(5) }, () => ({ ...line(), productId: idOf(pick('rice', 'tea', 'salt')) }));
  // A sale without items gets one service line, so that no sale is empty; one with items gets
  // none, one or two.
  const serviceLines = Array.from({ length: items.length ? below(3) : 1 }, () => ({
    ...line(),
    serviceId: idOf('sewing'),
  }));
  return {
    id: idOf(`s${at}`),
    saleDate: DAY,
    discountMinor: below(2),
    items,
    serviceLines,
    ...(isDocument && { calculationVersion: 2 }),
    ...(taxes === 'document' && rule(pick('STD', 'SVC', 'ZERO'))),
    ...pick({}, { customerId: idOf('buyer') }, { paymentMethod: 'bank' as const }),
  };
}

/**
 * Reads what must be equal in both books. The lines are taken with all their columns, ids
 * included, so those must come out the same on either side too. The number of the sale is left
 * out, since each book gives its own.
 */
const figures = ({ db }: LocalDatabase, id: string) => ({
  sale: db.get('SELECT subtotal_minor, discount_minor, tax_minor, total_minor, cogs_minor FROM sales WHERE id = ?', [
    id,
  ]),
  lines: db.all('SELECT * FROM sale_items WHERE sale_id = ? ORDER BY line_no', [id]),
  services: db.all('SELECT * FROM sale_service_items WHERE sale_id = ? ORDER BY line_no', [id]),
  stock: db.all('SELECT product_id, qty_delta_scaled, total_cost_minor FROM stock_movements WHERE source_id = ?', [id]),
});

// The three currencies have two, three and no decimals, and their first letters seed three
// different runs.
test.each(['PKR', 'KWD', 'JPY'])('any sale in %s comes to the same on the device and on the server', (currency) => {
  const device = openTill(currency);
  const server = openTill(currency);
  // Nothing is bought during the run, so sixty sales can take the stock below zero, and both books
  // have to allow it.
  for (const book of [device, server]) book.db.run("UPDATE products SET negative_stock = 'allow'");
  const posting = serverPosting(server);
  const random = dice(currency.charCodeAt(0));

  for (let at = 0; at < 60; at += 1) {
    const sale = randomSale(random, at);
    const id = String(sale.id);
    const operation = offlineSale(device, sale);
    const posted = figures(device, id);

    // If the sale had no row, both sides of the first check would be NaN, which toBe takes as
    // equal. The tax check below would still fail then, because a sum is not undefined.
    const { subtotal_minor, discount_minor, tax_minor, total_minor } = posted.sale ?? {};
    expect(Number(total_minor)).toBe(Number(subtotal_minor) - Number(discount_minor) + Number(tax_minor));
    // Tax is rounded to whole minor units, so the shares on the lines must add up to the tax of
    // the sale exactly, with no unit lost between them.
    const lineTax = [...posted.lines, ...posted.services].reduce((sum, line) => sum + Number(line.tax_minor), 0);
    expect(lineTax).toBe(tax_minor);
    // Tea moves no stock, so its lines have no movement to match. The others have one each, in
    // line order and with the sign turned.
    const counted = posted.lines.filter(({ product_id }) => product_id !== idOf('tea'));
    expect(posted.stock.map(({ qty_delta_scaled }) => qty_delta_scaled)).toEqual(
      counted.map(({ qty_scaled }) => -Number(qty_scaled)),
    );

    // The same sale again must give back the first operation and add no row to any counted table.
    const before = rowCounts(device);
    expect(offlineSale(device, sale)).toMatchObject({ op_id: operation.op_id });
    expect(rowCounts(device)).toEqual(before);

    // The server looks up rates by code for itself. The first write must be new and the second a
    // replay; the comparison stands between them, so it sees the result of one write.
    const pushed = saleFromPayload(payloadOf(operation), (code) => RATES[code]);
    expect(isReplay(writeSale(posting, pushed))).toBe(false);
    expect(figures(server, id)).toEqual(posted);
    expect(entriesOf(server, id)).toEqual(entriesOf(device, id));
    expect(isReplay(writeSale(posting, pushed))).toBe(true);
  }

  // Finds entries whose debits and credits differ. It runs once at the end, over the entries of
  // all sixty sales in each book.
  const unbalanced =
    'SELECT journal_entry_id FROM journal_lines GROUP BY 1 HAVING SUM(debit_minor) <> SUM(credit_minor)';
  expect([...device.db.all(unbalanced), ...server.db.all(unbalanced)]).toEqual([]);
  // DISTINCT with a single row proves that all entries share that state, not just the first.
  expect(device.db.all('SELECT DISTINCT state FROM journal_entries')).toEqual([{ state: 'provisional' }]);
  expect(server.db.all('SELECT DISTINCT state, sync_state FROM journal_entries')).toEqual([
    { state: 'final', sync_state: 'synced' },
  ]);
  // What is posted for good must leave nothing waiting to be sent.
  expect(server.pendingCount()).toBe(0);
});

test('a sale with its money, and a payment after it, settle the same on the server', () => {
  const [device, server] = [openTill(), openTill()];
  const posting = serverPosting(server);
  // The receipt and its one split share the id first, under which the entries of the receipt are
  // looked up below.
  const [id, first] = [idOf('sale'), idOf('rcpt-1')];
  // Two at 250 make 500, of which 300 is paid at once. The payment after it brings the remaining
  // 200.
  const sale = offlineSale(device, {
    id,
    saleDate: DAY,
    customerId: idOf('buyer'),
    items: [{ productId: idOf('rice'), qty: 2, unitPriceMinor: 250 }],
    receipt: {
      id: first,
      amountMinor: 300,
      splits: [{ id: first, amountMinor: 300, method: 'cash', cashAccountId: idOf('1000') }],
    },
  });
  const payment = offlinePayment(device, { id: idOf('rest'), saleId: id, amountMinor: 200, paymentDate: DAY });

  // The sale names no tax, so the lookup has no rate to give. It has to be written before the
  // payment, which refers to it by id.
  writeSale(
    posting,
    saleFromPayload(payloadOf(sale), () => undefined),
  );
  writeOfflinePayment(posting, paymentFromPayload(payloadOf(payment)), posting.write);
  const settled = 'SELECT payment_id, sale_id, amount_minor FROM payment_allocations ORDER BY rowid';
  // The sale took number 1 from the shared counter, so its receipt is RCP-2 and the later payment
  // RCP-3.
  expect(server.db.all(settled)).toEqual(device.db.all(settled));
  expect(server.db.all('SELECT payment_no, payment_no_provisional FROM payments ORDER BY rowid')).toEqual([
    { payment_no: 'RCP-2', payment_no_provisional: 0 },
    { payment_no: 'RCP-3', payment_no_provisional: 0 },
  ]);
  expect(entriesOf(server, first)).toEqual(entriesOf(device, first));
  expect(server.db.get('SELECT tenant_id FROM journal_cash_flow_evidence')).toEqual({ tenant_id: SHOP });
});

/** Any bill that a supplier could write: one tax for all or one for each line, named by its rate, its code or not at all. */
function randomPurchase({ below, pick }: ReturnType<typeof dice>, at: number): PurchaseToPost {
  // GST leaves its rate to the cached rules, LOW brings its own, LUX is a code that the test does
  // not cache but comes with a rate of 0, and the last names no tax.
  const rules = [{ taxCode: 'GST' }, { taxCode: 'LOW', taxRatePpm: 50_000 }, { taxCode: 'LUX', taxRatePpm: 0 }, {}];
  // With line taxes, the bill may still name GST for the whole, so both levels can be set at once.
  // Without them, the bill alone may also carry a bare rate of 17 percent with no code.
  const hasLineTax = pick(true, false);
  return {
    id: idOf(`p${at}`),
    purchaseDate: DAY,
    supplierId: pick(idOf('mill'), null),
    ...(hasLineTax
      ? pick({}, { taxCode: 'GST' })
      : pick<Partial<PurchaseToPost>>(...rules, { taxRatePpm: 170_000, priceMode: 'inclusive' })),
    items: Array.from({ length: 1 + below(4) }, () => ({
      productId: idOf(pick('rice', 'tea', 'salt')),
      qty: pick<string | number>(1, 3, `0.${1 + below(9_999)}`, '12.25'),
      unitCostMinor: 100 + below(pick(90, 90_000, 90_000_000)),
      ...(hasLineTax && pick(...rules)),
    })),
  };
}

test('any purchase comes to the same on the device and on the server', () => {
  const [device, server] = [openTill(), openTill()];
  // Both books get the same rules: GST at 18 percent, inclusive and recoverable, and LOW at 5
  // percent, exclusive and not recoverable.
  for (const book of [device, server]) {
    const code = { id: 'gst', code: 'GST', tax_type: 'purchase', recoverable: true };
    const rate = { id: 'r1', tax_code_id: 'gst', rate_ppm: 180_000, mode: 'inclusive', valid_from: '2026-01-01' };
    cachePurchaseTaxRules(
      book,
      [code, { ...code, id: 'low', code: 'LOW', recoverable: false }],
      [rate, { ...rate, id: 'r2', tax_code_id: 'low', rate_ppm: 50_000, mode: 'exclusive' }],
    );
  }
  const posting = serverPosting(server);
  const random = dice(7);
  // The cost cache is read for all products, not just those of this purchase. Costs build up over
  // the run, so a difference in one purchase would show at once and could carry into later ones.
  const rowsOf = ({ db }: LocalDatabase, id: string) => [
    db.get('SELECT subtotal_minor, tax_minor, total_minor, supplier_id FROM purchases WHERE id = ?', [id]),
    db.all('SELECT * FROM purchase_items WHERE purchase_id = ? ORDER BY line_no', [id]),
    db.all(
      'SELECT product_id, qty_delta_scaled, unit_cost_minor, total_cost_minor FROM stock_movements WHERE source_id = ?',
      [id],
    ),
    db.all('SELECT product_id, cached_unit_cost FROM product_cost_cache ORDER BY product_id'),
  ];

  for (let at = 0; at < 80; at += 1) {
    const purchase = randomPurchase(random, at);
    const id = String(purchase.id);
    const operation = offlinePurchase(device, purchase);
    // Repeated before the server sees it, so a second posting on the device would show up as a
    // difference in the rows.
    expect(offlinePurchase(device, purchase)).toMatchObject({ op_id: operation.op_id });
    const pushed = purchaseFromPayload(payloadOf(operation));
    // The rule is looked up in the server's own book by code and date, not taken from the device.
    writePurchase(posting, pushed, (code, date) => purchaseTaxRuleOn(posting, code, date));
    expect(rowsOf(server, id)).toEqual(rowsOf(device, id));
    expect(entriesOf(server, id)).toEqual(entriesOf(device, id));
  }
  expect(server.db.all('SELECT DISTINCT state FROM journal_entries')).toEqual([{ state: 'final' }]);
  // A number given on the device must not survive on the server, nor the flag that marks it as
  // provisional.
  expect(server.db.get("SELECT 1 FROM purchases WHERE bill_no LIKE '%LOCAL%' OR bill_no_provisional")).toBeUndefined();
});

test('an expense and a journal are posted again under numbers of the server', () => {
  const [device, server] = [openTill(), openTill()];
  const posting = serverPosting(server);
  const expense = offlineExpense(device, { amountMinor: 700, paymentMethod: 'bank', notes: 'Tea for the staff' });
  const journal = offlineJournal(device, {
    lines: [
      { accountCode: '1010', debitMinor: 90 },
      { accountCode: '1100', creditMinor: 90, partyId: idOf('buyer') },
    ],
  });
  writeExpense(posting, expenseFromPayload(payloadOf(expense)));
  writeJournal(posting, journalFromPayload(payloadOf(journal)));

  expect(entriesOf(server, expense.entity_id)).toEqual(entriesOf(device, expense.entity_id));
  const lines = 'SELECT account_id, party_id, debit_minor, credit_minor FROM journal_lines WHERE journal_entry_id = ?';
  // The journal keeps its id on the server, so its lines can be read by the same entry id in both
  // books.
  expect(server.db.all(lines, [journal.entity_id])).toEqual(device.db.all(lines, [journal.entity_id]));
  // The shared counter gives 1 to the expense and 2 to the journal, in the order of the writes
  // above.
  expect(server.db.all('SELECT reference, state FROM journal_entries ORDER BY rowid')).toEqual([
    { reference: 'EXP-1', state: 'final' },
    { reference: 'JV-2', state: 'final' },
  ]);
  expect(server.db.get('SELECT notes FROM expenses')).toEqual({ notes: 'Tea for the staff' });
});
