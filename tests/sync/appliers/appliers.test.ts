/*
 * Feeds changes of the server into a device's database and checks what its books hold afterwards.
 * Most tests open a fresh device, build changes with the feed helpers, hand them over as one or
 * more pages, and then read tables, stock on hand and the list of conflicts. The same change is
 * often received twice, or an old one after a newer one, because applying must give the same
 * result however often a page comes. Changes that cannot be taken yet are held and tried again
 * later, while invalid ones throw and undo their page. Quantities are stored in ten-thousandths
 * and money in whole minor units.
 */
import { expect, test, vi } from 'vitest';
import { offlineSalesKeys } from '../../../packages/accounting-core/offline-sales-context.ts';
import { offlineUpsertParty, offlineUpsertProduct } from '../../../packages/database/posting/master-records.ts';
import { offlineSale } from '../../../packages/database/posting/sale.ts';
import { applyHeldChanges, syncAppliers } from '../../../packages/sync/appliers/sync-appliers.ts';
import { scaleQty, toQtyScaled, toSafeSqlInteger } from '../../../packages/sync/appliers/values.ts';
import { idOf, NEXT_DOOR, SHOP } from '../../database/book.ts';
import { remember } from '../../database/posting/till.ts';
import { change, entry, openDevice, product, sale, saleLine } from './feed.ts';

test('quantities and amounts become whole numbers exactly, or are refused', () => {
  // The scale is 10,000, so '1.23450' becomes 12,345: the closing zero costs no precision, while
  // '1.23456' below has a fifth digit that counts. Null is taken as zero.
  const quantities = ['1.23450', '.5', '5.', '-0.25', 2, null].map(toQtyScaled);
  expect(quantities).toEqual([12_345, 5_000, 50_000, -2_500, 20_000, 0]);
  // The number 1e-7 turns into the text '1e-7', so it fails for its exponent just as '1e3' does.
  for (const wrong of ['abc', '-', '.', '+1', '1e3', 1e-7]) expect(() => toQtyScaled(wrong)).toThrow('not a number');
  expect(() => toQtyScaled('1.23456')).toThrow('carries more precision');
  // The figure itself would fit, but times 10,000 it is about 10 to the 19th, far above the
  // largest exact integer of about 9 times 10 to the 15th.
  expect(() => toQtyScaled('999999999999999')).toThrow('past what this device holds exactly');
  expect(scaleQty('2.5', 4)).toBe(25_000);
  expect(() => scaleQty('2.50001', 4)).toThrow('has 5 decimal places; this column records 4');

  // Empty text means no value and becomes null, whereas zero stays zero; mixing them up would turn
  // a missing amount into a real one.
  expect([String(Number.MAX_SAFE_INTEGER), '', 0].map((value) => toSafeSqlInteger(value, 'It'))).toEqual([
    Number.MAX_SAFE_INTEGER,
    null,
    0,
  ]);
  // This is one more than the largest safe integer, the first value at which neighbouring whole
  // numbers can no longer be told apart.
  expect(() => toSafeSqlInteger('9007199254740992', 'Sale total')).toThrow('Sale total is outside the device');
  for (const wrong of [12.5, '12.5', 'abc', true]) expect(() => toSafeSqlInteger(wrong, 'It')).toThrow('whole number');
});

test('what cannot be applied stops the download, unless nothing but a name hangs on it', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const device = openDevice();
  // The last of these differs from a known operation in its letter case alone, so names must match
  // exactly.
  for (const op of ['opening_stock:UPDATE', 'stock_adjustment:DELETE', 'sale:update']) {
    expect(() => device.receive(change(op, { id: 'x' }))).toThrow(`no applier for financial operation ${op}`);
  }
  // These two pass without an error and without a warning, unlike the pair after them, which is
  // skipped with a message.
  device.receive(change('invoice:CREATE', { id: 'x' }), change('attendance:UPDATE', { id: 'x' }));
  expect(warn).not.toHaveBeenCalled();
  device.receive(change('warehouse:DELETE', { id: 'x' }), change('weather:CREATE', { id: 'x' }));
  expect(warn.mock.calls.map(([message]) => message)).toEqual([
    '[sync-appliers] skipping unsupported operation type: warehouse:DELETE',
    '[sync-appliers] skipping unsupported operation type: weather:CREATE',
  ]);
  // The applier is called directly here, without the page handling around it, to show that it
  // refuses a blank tenant by itself.
  expect(() => syncAppliers['sale:CREATE']?.(device.db, change('sale:CREATE', sale(), { tenant_id: ' ' }))).toThrow(
    'missing its authenticated tenant envelope',
  );
  warn.mockRestore();
});

test('a page is taken over whole or not at all', () => {
  const device = openDevice();
  const lines = [entry().lines[0], { ...entry().lines[1], credit_minor: '2999' }];
  // The sale in front is sound and the entry behind it is refused, so a sale left in the table
  // would mean that the page had been applied in part.
  expect(() =>
    device.receive(change('sale:CREATE', sale()), change('journal_entry:CREATE', entry({ lines }))),
  ).toThrow();
  // One change of another tenant is enough to refuse the page, including the sale before it that
  // belongs to this shop.
  expect(() =>
    device.receive(change('sale:CREATE', sale()), change('party:CREATE', {}, { tenant_id: NEXT_DOOR })),
  ).toThrow('another tenant');
  expect(device.db.get('SELECT COUNT(*) AS n FROM sales')).toEqual({ n: 0 });
  expect(device.onHand()).toBe(0);
});

test("the server's version waits for an edit made here, and is not forgotten", () => {
  const device = openDevice();
  const buyer = (display_name: string) => ({
    id: idOf('buyer'),
    party_type: 'customer',
    display_name,
    opening_balance_minor: '0',
    currency: ' pkr ',
  });
  const nameOf = () =>
    device.db.get('SELECT display_name AS name, currency FROM parties WHERE id = ?', [idOf('buyer')]);
  // This edit stays in the outbox as pending, and that is what holds back the server's versions of
  // the same party.
  const edit = offlineUpsertParty(device, { id: idOf('buyer'), partyType: 'customer', name: 'Ours' });
  const theirs = [change('party:UPDATE', buyer('First')), change('party:UPDATE', buyer('Last'))];
  device.receive(...theirs);
  // Receiving the held pair again must not list it twice: the conflicts stay at one for each
  // operation.
  device.receive(...theirs);
  expect(nameOf()?.name).toBe('Ours');
  expect(device.conflicts()).toEqual(theirs.map(({ op_id }) => `${op_id} pending_outbox`));

  // Trying again while the edit is still pending changes nothing, so this call may be made at any
  // time.
  applyHeldChanges(device.db, SHOP);
  expect(nameOf()?.name).toBe('Ours');
  // Once the edit is refused it no longer protects the local name. The held versions then apply in
  // the order of the server, which leaves 'Last' and not 'First', and the currency ' pkr ' is
  // trimmed and put in capitals.
  device.recordFailure(edit.op_id, 'Refused by the server: no');
  applyHeldChanges(device.db, SHOP);
  expect(nameOf()).toEqual({ name: 'Last', currency: 'PKR' });
  expect(device.conflicts()).toEqual([]);
  // Nothing may stay behind after the held changes are applied, or they would be applied again
  // over later versions.
  expect(device.db.all('SELECT * FROM sync_metadata')).toEqual([]);
});

test('an edit of another record never holds one back', () => {
  const device = openDevice();
  const queue = (entity_id: string, payload: object) =>
    device.db.run(
      `INSERT INTO sync_outbox (op_id, tenant_id, op_type, payload, hlc, engine_version, schema_version, created_at, entity_id)
       VALUES (?, ?, 'party:UPDATE', ?, 'a', 'b', 1, 'c', ?)`,
      [String(entity_id + Object.values(payload)), SHOP, JSON.stringify(payload), entity_id],
    );
  const party = (id: string) =>
    change('party:CREATE', { id, party_type: 'supplier', display_name: id, opening_balance_minor: 0, currency: 'PKR' });
  // An outbox row without an entity id is matched by the id in its payload, here even a number. It
  // must hold back '123' but not '12', which is merely the beginning of it.
  queue('', { id: 123 });
  // The percent sign is a wildcard in a LIKE pattern. Taken as one, this id would also hold back
  // 'ab'.
  queue('a%', { id: 'a%' });
  device.receive(party('12'), party('ab'), party('123'));
  expect(device.conflicts()).toHaveLength(1);
  expect(device.db.get("SELECT COUNT(*) AS n FROM parties WHERE id IN ('12', 'ab')")).toEqual({ n: 2 });
});

test('a sale moves its stock once, whatever becomes of it', () => {
  const device = openDevice();
  // The time zone of the shop is remembered first because the reversal further down is dated by
  // the shop's calendar day.
  remember(device, offlineSalesKeys.context(SHOP), { settings: { timezone: 'Asia/Karachi' } });
  const created = change('sale:CREATE', sale());
  device.receive(created);
  device.receive(created);
  expect(device.onHand()).toBe(-2);
  // The same version brings what an older book had no column for.
  device.receive({ ...created, payload: sale({ notes: 'Gate 2', items: [saleLine('2', { tax_minor: '7' })] }) });
  expect(device.db.get('SELECT notes FROM sales')).toEqual({ notes: 'Gate 2' });
  expect(device.db.get('SELECT tax_minor FROM sale_items')).toEqual({ tax_minor: 7 });
  expect(device.onHand()).toBe(-2);

  // The new quantity replaces the old one: 5 go out in all, not 2 and then 5 more, which would
  // give -7.
  device.receive(change('sale:UPDATE', sale({ items: [saleLine('5')] })));
  expect(device.onHand()).toBe(-5);
  const gone = change('sale:UPDATE', sale({ items: [saleLine('5')], status: 'void' }));
  // The void arrives again under a higher sequence number, so a new number alone must not return
  // the goods twice. Stock ends at 0 and not at 5.
  device.receive(gone, { ...gone, server_seq: gone.server_seq + 1 });
  expect(device.onHand()).toBe(0);
  // In Karachi it was the next day already.
  expect(device.db.all("SELECT DISTINCT movement_date FROM stock_movements WHERE movement_type = 'reversal'")).toEqual([
    { movement_date: '2026-03-10' },
  ]);
  // The first version comes once before the deletion and once after it. Neither may bring the sale
  // back to life or move its stock again.
  device.receive(created, change('sale:DELETE', null, { entity_id: idOf('sale') }), created);
  expect(device.db.get('SELECT status, sync_state FROM sales')).toEqual({ status: 'void', sync_state: 'deleted' });
});

test('a sale made here takes the figures of the server and gives up what it had for the time being', () => {
  const device = openDevice();
  // The product has no stock yet, so the local sale needs leave to go below zero; the cost of 1000
  // gives that sale a cost entry, which is checked at the end.
  device.db.run("UPDATE products SET negative_stock = 'allow', cost_price_minor = 1000");
  const items = [{ id: idOf('line'), productId: idOf('rice'), qty: 2, unitPriceMinor: 1500 }];
  const own = offlineSale(device, { id: idOf('sale'), customerId: idOf('buyer'), saleDate: '2026-03-09', items });
  const theirs = change('sale:CREATE', sale({ cogs_minor: '0' }));
  // The answer to the upload told which change it had become.
  device.acknowledge(own.op_id, theirs.server_seq);
  // Meanwhile the goods had been entered as free.
  device.receive(theirs, change('journal_entry:CREATE', entry()));
  // The local sale has already taken out 2 pieces; adding the server's copy on top would give -4.
  expect(device.onHand()).toBe(-2);
  expect(device.db.get('SELECT invoice_no, invoice_no_provisional FROM sales')).toEqual({
    invoice_no: 'INV-000001',
    invoice_no_provisional: 0,
  });
  // The local sale entry points to the server's entry that replaced it. The cost entry has no
  // successor, since the server put the cost at 0 and sent no entry for it, yet it must be
  // superseded too or the cost would still count.
  expect(device.db.all('SELECT source_type, state, superseded_by FROM journal_entries ORDER BY rowid')).toEqual([
    { source_type: 'sale', state: 'superseded', superseded_by: idOf('entry') },
    { source_type: 'sale_cogs', state: 'superseded', superseded_by: null },
    { source_type: 'sale', state: 'final', superseded_by: null },
  ]);
});

test('a sale without a warehouse has services alone', () => {
  const device = openDevice();
  const service = {
    id: idOf('sewing'),
    line_no: 1,
    service_id: idOf('sewing'),
    revenue_account_id: idOf('4900'),
    qty: '1',
    unit_price_minor: '3000',
    line_total_minor: '3000',
  };
  const without = { warehouse_id: null, service_items: [service] };
  // The first case keeps the product line that a sale has by default, and the second has no line
  // of any kind. Without a warehouse both are refused; the sale below passes because it has a
  // service and no products.
  for (const wrong of [without, { warehouse_id: null, items: [] }]) {
    expect(() => device.receive(change('sale:CREATE', sale(wrong)))).toThrow('A product sale needs its synchronized');
  }
  device.receive(change('sale:CREATE', sale({ ...without, items: [] })));
  expect(device.db.get('SELECT line_total_minor FROM sale_service_items')).toEqual({ line_total_minor: 3000 });
  expect(device.onHand()).toBe(0);
});

const line = (qty: string) => ({ product_id: idOf('rice'), qty });
/**
 * The ghost product is not known to the device. It carries both quantity fields so that it would
 * be noticed whichever one is read.
 */
const unknown = { product_id: idOf('ghost'), qty: '9', qty_delta: '9' };

test.each([
  ['return', { direction: 'purchase_return', return_date: '2026-03-09', items: [unknown, line('2')] }, -2],
  ['return', { direction: 'sales_return', return_date: '2026-03-09', items: [line('2')] }, 2],
  ['delivery_challan', { dispatch_date: '2026-03-09', items: [line('3')] }, -3],
  [
    'stock_adjustment',
    { adjustment_date: '2026-03-09', items: [{ ...line(''), qty_delta: '-1.5', unit_cost_minor: '333' }] },
    -1.5,
  ],
])('a %s moves stock, once, and gives it back when it is void', (kind, terms, moved) => {
  const device = openDevice();
  const document = { id: idOf('doc'), currency: 'PKR', status: 'posted', ...terms };
  const created = change(`${kind}:CREATE`, document);
  // The document comes three times, twice as created and once as an update with the same lines,
  // and the stock may move for one of them.
  device.receive(created, created, change(`${kind}:UPDATE`, document));
  expect(device.onHand()).toBe(moved);
  const before = device.db.get('SELECT id, total_cost_minor AS value FROM stock_movements');
  const gone = change(`${kind}:UPDATE`, { ...document, status: 'void' });
  // After the void, neither its repetition nor the older created version may move anything: what
  // went out is back and stays back.
  device.receive(gone, gone, created);
  expect(device.onHand()).toBe(0);
  // A movement takes its id from the place of the line in the document, counting skipped lines
  // too. In the purchase return the ghost stands at 0, so the rice gets ':1'. The reversal keeps
  // the same place, which pairs the two.
  const place = terms.items.length - 1;
  // The adjustment is worth -1.5 times 333, that is -499.5, rounded away from zero to -500. The
  // other documents state no unit cost, so their value stays null and not 0.
  expect(before).toEqual({ id: `${idOf('doc')}:${place}`, value: kind === 'stock_adjustment' ? -500 : null });
  expect(device.db.get("SELECT id FROM stock_movements WHERE movement_type = 'reversal'")).toEqual({
    id: `${idOf('doc')}:void:${place}`,
  });

  // A device that first hears of the document when it is already void has nothing to give back, so
  // a reversal here would invent stock.
  const late = openDevice();
  late.receive(change(`${kind}:CREATE`, { ...document, status: 'void' }));
  expect(late.onHand()).toBe(0);
});

test('goods of an invoiced challan leave with the invoice', () => {
  const device = openDevice();
  const items = [line('3')];
  // The sale id marks the challan as invoiced. Moving its 3 pieces here as well would take them
  // out a second time when the sale is applied.
  device.receive(change('delivery_challan:CREATE', { id: 'a', dispatch_date: '2026-03-09', sale_id: 's', items }));
  expect(device.onHand()).toBe(0);
});

test('stock that comes before its warehouse waits for it', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const device = openDevice();
  // Opening stock names no warehouse and goes to the default one, so without a default it has
  // nowhere to go.
  device.db.run('UPDATE warehouses SET is_default = 0');
  const items = [{ ...line('4'), unit_cost_minor: '250' }];
  device.receive(change('opening_stock:CREATE', { id: 'a', opening_date: '2026-03-01', items }));
  expect(warn).toHaveBeenCalledWith('[sync-appliers] opening_stock:CREATE skipped: no default warehouse yet');
  device.receive(change('product:CREATE', product('salt', { qty_on_hand: '10' })));
  // Waiting for a warehouse is not a conflict: the stock is missing for now, but nothing is listed
  // as disputed.
  expect([device.onHand(), device.conflicts()]).toEqual([0, []]);
  const main = change('warehouse:CREATE', { id: idOf('main'), code: 'M', name: 'Main', is_default: true });
  // An edit of the product is the first that finds the warehouse.
  device.receive(main, change('product:UPDATE', product('salt', { qty_on_hand: '0' })));
  // The 10 pieces come from the product's creation, although the edit that set them free says 0:
  // an edit does not rewrite the opening quantity.
  expect(device.onHand('salt')).toBe(10);
  // The opening stock that was skipped has now arrived too, under the id of its document and line,
  // worth 4 times 250, or 1000.
  expect(device.db.get('SELECT id, warehouse_id, total_cost_minor FROM stock_movements')).toEqual({
    id: 'a:0',
    warehouse_id: idOf('main'),
    total_cost_minor: 1000,
  });
  warn.mockRestore();
});

test('a movement of the server is never replaced by another version', () => {
  const device = openDevice();
  const movement = {
    id: 'm',
    product_id: idOf('rice'),
    warehouse_id: idOf('store'),
    movement_date: '2026-03-09',
    movement_type: 'production',
    currency: 'PKR',
    source_type: 'production',
    qty_delta: '2.5',
  };
  const first = change('stock_movement:CREATE', movement);
  // The scaled figure means 1 piece and the plain one beside it still says 2.5, so this counts as
  // another version of the movement. It is listed as a conflict and the stock stays at 2.5.
  const other = change('stock_movement:UPDATE', { ...movement, qty_delta_scaled: 10_000 });
  device.receive(first, first, other);
  expect(device.onHand()).toBe(2.5);
  expect(device.conflicts()).toEqual([`${other.op_id} version_mismatch`]);
  // Deleting the movement on the server settles the dispute, so the held version is dropped from
  // the conflicts.
  device.receive(change('stock_movement:DELETE', null, { entity_id: 'm' }));
  expect(device.conflicts()).toEqual([]);
});

test('a payment keeps what each of its versions settled', () => {
  const device = openDevice();
  const payment = (allocations: object[]) => ({
    id: idOf('paid'),
    payment_no: 'RCP-000001',
    direction: 'receipt',
    party_id: idOf('buyer'),
    payment_date: '2026-03-09',
    amount_minor: '1000',
    currency: 'PKR',
    allocations,
  });
  const toSale = [{ sale_id: idOf('sale'), amount_minor: '1000' }];
  const first = change('payment:CREATE', payment(toSale));
  // The payment comes first in the page and is applied last.
  device.receive(first, change('sale:CREATE', sale()));
  // The same version brings what an older book had no column for.
  device.receive({ ...first, payload: { ...payment(toSale), reference: 'Cheque 7' } });
  expect(device.db.get('SELECT reference FROM payments')).toEqual({ reference: 'Cheque 7' });
  // The newer version settles 400 on an invoice in place of 1000 on the sale, so the allocation to
  // the sale has to disappear.
  device.receive(change('payment:UPDATE', payment([{ invoice_id: 'i', amount_minor: '400' }])));
  // The older version arrives once more and must not put the sale's allocation back.
  device.receive(first);
  expect(device.db.all('SELECT * FROM payment_allocations')).toEqual([]);
  expect(device.db.get('SELECT document_kind, amount_minor FROM payment_document_allocations')).toEqual({
    document_kind: 'invoice',
    amount_minor: 400,
  });
  // There is one row for each distinct version, two in all, however often the first one came.
  expect(device.db.all('SELECT allocations FROM payment_allocation_history')).toHaveLength(2);
  // A version already on record may gain a missing reference, but its allocations are fixed; the
  // same version with an empty list is refused.
  expect(() => device.receive({ ...first, payload: payment([]) })).toThrow('Immutable allocation history changed');
  // An allocation naming no document and one naming two are equally unclear, since the amount
  // could not be placed.
  for (const target of [{}, { sale_id: idOf('sale'), invoice_id: 'i' }]) {
    const unclear = payment([{ ...target, amount_minor: '1' }]);
    expect(() => device.receive(change('payment:UPDATE', unclear))).toThrow('must identify exactly one document');
  }
});

/**
 * A context the device accepts. Tests change one field at a time, so that each refusal has a
 * single cause.
 */
const ageing = (more: object = {}) => ({
  version: 1,
  due_date: '2026-04-09',
  targets: [{ kind: 'sale', id: 's', amount: '12' }],
  ar_accounts: [],
  ap_accounts: [],
  cash_flow_sources: ['kept as they come'],
  ...more,
});
const functional = (...lines: [number, string, string][]) =>
  ageing({
    functional_currency: 'PKR',
    functional_lines: lines.map(([line_no, debit, credit]) => ({ line_no, debit, credit })),
  });

test('a posted entry gets how it is aged, and nothing else, when it comes again', () => {
  const device = openDevice();
  const first = change('journal_entry:CREATE', entry());
  const gone = change('journal_entry:DELETE', null, { entity_id: idOf('entry') });
  // The same version comes again with its ageing context, which is added to the posted entry. The
  // deletion is not carried out: the entry stays final, and both copies of the deletion leave one
  // conflict.
  device.receive(first, { ...first, payload: entry({ aging_context: ageing() }) }, gone, gone);
  expect(JSON.parse(String(device.db.get('SELECT context FROM journal_aging_context')?.context))).toEqual(ageing());
  expect(device.db.get('SELECT state, sync_state FROM journal_entries')).toEqual({
    state: 'final',
    sync_state: 'synced',
  });
  expect(device.conflicts()).toEqual([`${gone.op_id} version_mismatch`]);
  // The server has it as it was.
  device.receive(change('journal_entry:UPDATE', entry()));
  // An update equal to what the device holds shows that both sides agree again, which clears the
  // refused deletion.
  expect(device.conflicts()).toEqual([]);

  // The functional cases build on an entry with two lines: one line is too few, the same line
  // number twice is invalid, and a debit of 5 against a credit of 4 does not balance. The earlier
  // ones fail on the version, an unpadded date, an amount with decimals, and lines without a
  // currency.
  const refusals = [
    [ageing({ version: 2 }), 'Invalid canonical ageing context'],
    [ageing({ due_date: '2024-1-5' }), 'Invalid canonical ageing context'],
    [ageing({ targets: [{ kind: 'sale', id: 's', amount: '12.50' }] }), 'Invalid canonical ageing context'],
    [ageing({ functional_lines: [] }), 'Functional ageing is missing a valid accounting currency'],
    [functional([1, '5', '0']), 'Incomplete functional ageing lines'],
    [functional([1, '5', '0'], [1, '0', '5']), 'Invalid functional ageing line'],
    [functional([1, '5', '0'], [2, '0', '4']), 'Unbalanced functional ageing lines'],
  ] as const;
  for (const [aging_context, message] of refusals) {
    expect(() => device.receive(change('journal_entry:CREATE', entry({ aging_context })))).toThrow(message);
  }
});

test('a journal written here becomes the one of the server, under the same id', () => {
  const device = openDevice();
  // The provisional entry holds just the first line, so it is visibly incomplete until the
  // server's version arrives.
  const waiting = change('journal_entry:CREATE', entry({ state: 'provisional', lines: entry().lines.slice(0, 1) }));
  device.receive(waiting, change('journal_entry:CREATE', entry({ source_type: null, source_id: null })));
  expect(device.db.get('SELECT state FROM journal_entries')).toEqual({ state: 'final' });
  // The lines are replaced along with the entry. Adding the server's two to the one already there
  // would give three.
  expect(device.db.get('SELECT COUNT(*) AS n FROM journal_lines')).toEqual({ n: 2 });
});

test('a code that is free again goes to its next owner', () => {
  const device = openDevice();
  offlineUpsertProduct(device, { id: idOf('mine'), sku: 'TEA', name: 'Tea of this device' });
  // The order within the page matters: salt gives up its code before salt2 asks for it, and
  // account 6900 is deleted before its successor comes. The code TEA is still held by a product of
  // this device, which has to give way to the server's.
  device.receive(
    change('product:CREATE', product('salt')),
    change('product:DELETE', { id: idOf('salt') }),
    change('product:CREATE', product('salt2', { sku: 'SALT' })),
    change('product:CREATE', product('tea')),
    change('account:DELETE', { id: idOf('6900') }),
    change('account:CREATE', { id: 'new', code: '6900', name: 'Sundries', type: 'Expense' }),
  );
  // The condition on the sync state leaves out a deleted product and one made here, so each code
  // must lead to one product of the server.
  const live = "SELECT id FROM products WHERE sku IN ('SALT', 'TEA') AND sync_state = 'synced' ORDER BY sku";
  expect(device.db.all(live)).toEqual([{ id: idOf('salt2') }, { id: idOf('tea') }]);
  expect(device.db.get("SELECT id, active FROM accounts WHERE code = '6900'")).toEqual({ id: 'new', active: 1 });

  // Code 1000 belongs to an account still in use, so unlike the freed codes above it is not handed
  // over and the newcomer is held as a conflict.
  const clash = change('account:CREATE', { id: 'twin', code: '1000', name: 'Cash', type: 'Asset' });
  device.receive(clash);
  expect(device.conflicts()).toEqual([`${clash.op_id} version_mismatch`]);
  // With a code of its own the account can be stored, and the conflict over its earlier version
  // goes away.
  device.receive(change('account:UPDATE', { id: 'twin', code: '1001', name: 'Cash', type: 'Asset', active: false }));
  expect(device.conflicts()).toEqual([]);
  expect(device.db.get("SELECT code, active FROM accounts WHERE id = 'twin'")).toEqual({ code: '1001', active: 0 });
});

test('an account gets the currency that an older book had no column for', () => {
  const device = openDevice();
  const account = (currency: string) => ({ id: 'a', code: '9', name: 'A', type: 'Asset', currency });
  const currencyNow = () => device.db.get("SELECT currency FROM accounts WHERE id = 'a'")?.currency;
  const first = change('account:CREATE', account('pkr'));
  device.receive(first);
  // A currency in small letters is not accepted for an account and leaves the column empty; it is
  // not put in capitals as it is for a party.
  expect(currencyNow()).toBeNull();
  // The same version may fill an empty currency but not change one that is set, so PKR goes in and
  // the USD behind it has no effect.
  device.receive({ ...first, payload: account('PKR') }, { ...first, payload: account('USD') });
  expect(currencyNow()).toBe('PKR');
});

test('a product brings its tax class, its version and the stock that came with it', () => {
  const device = openDevice();
  const first = change('product:CREATE', product('salt', { qty_on_hand: '10', tax_class: 'zero', version: 3 }));
  // The quantity on hand counts once, at the creation. Neither the repetition nor the edit to 12
  // moves stock, so 10 remains.
  device.receive(first, first, change('product:UPDATE', product('salt', { qty_on_hand: '12' })));
  expect(device.onHand('salt')).toBe(10);
  // The id of the seed is made from the product's id, so a second arrival meets the same movement.
  // Its value of 2500 is 10 pieces at 250.
  expect(device.db.get('SELECT id, total_cost_minor FROM stock_movements')).toEqual({
    id: `seed:${idOf('salt')}`,
    total_cost_minor: 2500,
  });
  expect(device.db.get('SELECT base_version FROM products WHERE id = ?', [idOf('salt')])).toEqual({ base_version: 3 });
  expect(device.db.get('SELECT value FROM settings')).toEqual({ value: '{"tax_class":"zero","unit":""}' });
  // A tax class that is present but null is refused, and so is version 0.
  const wrong = { tax_class: null, version: 0 };
  expect(() => device.receive(change('product:UPDATE', product('salt', { tax_class: wrong.tax_class })))).toThrow(
    'Invalid product tax classification',
  );
  expect(() => device.receive(change('product:UPDATE', product('salt', { version: wrong.version })))).toThrow(
    'Invalid synchronized product version',
  );
});
