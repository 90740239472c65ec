/*
 * Checks how a saved delivery challan becomes the data of a dispatch note, and which challans are
 * turned down. The tests share one valid challan and spread changes over it, so a result can be
 * traced to the changed field.
 */
import { expect, test } from 'vitest';
import { readGoodsDispatchedNote } from '../../../public/services/papers/goods-dispatched-note.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

installPageMoney('PKR');

const item = { product_id: 'sugar', product_name: 'Sugar', qty_dispatched: '2.5000' };
const challan = {
  id: 'c1',
  challan_no: 'DC/7',
  dispatch_date: '2026-03-10T09:00:00Z',
  status: 'posted',
  items: [item],
};

test('a challan says what left, and for what', () => {
  expect(readGoodsDispatchedNote({ ...challan, sale_id: 's1' }, 'c1')).toMatchObject({
    day: '2026-03-10',
    kind: 'sale',
    lines: [{ quantity: '2.5' }],
  });
  expect(readGoodsDispatchedNote({ ...challan, customer_order_id: 'o1' }, 'c1').kind).toBe('order');
  expect(readGoodsDispatchedNote(challan, 'c1').kind).toBe('standalone');
});

const UNKNOWN = 'Delivery challan identity, date or status is unavailable';

// The reader is asked for c1, so a challan with id c2 fails on its identity. 2026-02-30 has the
// form of a date but is no calendar day, hence its own message. The number 2 is refused where the
// text '2.5000' passes, because quantities must arrive as text.
test.each([
  [{ id: 'c2' }, UNKNOWN],
  [{ dispatch_date: null }, UNKNOWN],
  [{ dispatch_date: '2026-02-30' }, 'Accounting date is invalid'],
  [{ vehicle_no: 7 }, 'Delivery challan metadata is unavailable'],
  [{ sale_id: 's1', customer_order_id: 'o1' }, 'Delivery challan source is inconsistent'],
  [{ items: [{ ...item, qty_dispatched: 2 }] }, 'Dispatched goods are incomplete'],
  [{ items: [{ ...item, qty_dispatched: '0' }] }, 'Enter a quantity above zero'],
])('a challan with %j is refused', (change, refusal) => {
  expect(() => readGoodsDispatchedNote({ ...challan, ...change }, 'c1')).toThrow(refusal);
});
