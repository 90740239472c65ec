/*
 * Checks the records that documents refer to, written offline: parties, products and attendance.
 * An edit names a few fields, but the operation it returns carries the whole record, with a stamp
 * for each field that was ever set, so the tests compare the payload with the stored row. Later
 * steps in a test build on earlier ones, as an edit is merged into what the book holds. Ids matter
 * throughout: they are written back into the input, kept on a second write, and refused when they
 * belong to another business.
 */
import { expect, test } from 'vitest';
import { insert } from '../../../packages/database/insert.ts';
import { type AttendanceToPost, offlineAttendance } from '../../../packages/database/posting/attendance.ts';
import {
  offlineArchiveProduct,
  offlineUpsertParty,
  offlineUpsertProduct,
} from '../../../packages/database/posting/master-records.ts';
import { encodeHlc } from '../../../packages/shared/hlc.ts';
import { idOf, NEXT_DOOR, openShop, SHOP } from '../book.ts';
import { DAY, openTill, payloadOf, rowCounts } from './till.ts';

/**
 * Tells the outcome by its code and does not look at the rows; a test that needs them unchanged
 * has to count them itself.
 */
const codeOf = (write: () => unknown) => {
  try {
    write();
    return 'written';
  } catch (error) {
    return (error as { code?: string }).code;
  }
};

test('an edit changes and stamps what it names, and sends the whole record', () => {
  const book = openTill();
  const id = idOf('buyer');
  // The buyer is already in the book, so this is an edit too. It sets the stamps of name and phone
  // that the next edit must leave alone.
  offlineUpsertParty(book, { id, partyType: 'customer', name: 'Ayesha & Sons', phone: '0300 1234567' });
  const before = JSON.parse(String(book.db.get('SELECT field_hlc FROM parties WHERE id = ?', [id])?.field_hlc));
  // The type differs from the stored one on purpose: the party stays a customer, and the type gets
  // no stamp.
  const edit = offlineUpsertParty(book, { id, partyType: 'supplier', email: 'ayesha@example.com' });

  const { field_hlc, ...record } = payloadOf(edit);
  expect(record).toEqual({
    id,
    party_type: 'customer',
    display_name: 'Ayesha & Sons',
    email: 'ayesha@example.com',
    phone: '0300 1234567',
    address: null,
    tax_number: null,
    currency: 'PKR',
  });
  // Only the email has a new stamp. Had the others been renewed, this edit would claim changes to
  // the name and phone that it did not make.
  expect(field_hlc).toEqual({ ...before, email: expect.any(String) });
  expect(Object.keys(field_hlc).sort()).toEqual(['display_name', 'email', 'phone']);
  expect(edit.operation_type).toBe('UPDATE');
  // The stamp of the row is that of its latest field, here the email.
  expect(book.db.get('SELECT * FROM parties WHERE id = ?', [id])).toMatchObject({
    ...record,
    field_hlc: JSON.stringify(field_hlc),
    hlc: field_hlc.email,
    sync_state: 'local',
  });
});

test('an edit is later than the one that it replaces, also on a device whose clock is slow', () => {
  const book = openTill();
  const id = idOf('buyer');
  // An hour ahead of this device, as if the phone had been changed by a node with a faster clock.
  const seen = encodeHlc({ physical: Date.now() + 3_600_000, logical: 7, node: 'server' });
  book.db.run('UPDATE parties SET field_hlc = ? WHERE id = ?', [JSON.stringify({ phone: seen }), id]);
  const edit = offlineUpsertParty(book, { id, partyType: 'customer', phone: '0300 1234567' });
  // Stamps are compared as text. One made from the local clock alone would sort an hour too early,
  // so the new stamp has to be built on the one it replaces.
  expect(payloadOf(edit).field_hlc.phone > seen).toBe(true);
});

test('a product is added with all its fields, edited from its last version, archived and taken back', () => {
  const book = openTill();
  // Money and level come as text, as from a form, and are stored as numbers.
  const product = { sku: 'OIL', name: 'Oil', sellingPriceMinor: '900', reorderLevel: '2.5', trackStock: false };
  const added = offlineUpsertProduct(book, product);
  const { id } = payloadOf(added);
  // The new id is written into the object that was passed in, so the caller can use the same
  // object again for the same product.
  expect(product).toMatchObject({ id });
  expect(added.operation_type).toBe('CREATE');
  // The cost was not given: it is sent as 0 and still gets a stamp. No base version is sent, as
  // there is no earlier version to build on.
  expect(payloadOf(added)).toEqual({
    id,
    sku: 'OIL',
    name: 'Oil',
    barcode: null,
    selling_price_minor: 900,
    cost_price_minor: 0,
    reorder_level: '2.5',
    currency: 'PKR',
    field_hlc: expect.objectContaining({ name: expect.any(String), cost_price_minor: expect.any(String) }),
  });
  const stored = () => book.db.get('SELECT * FROM products WHERE id = ?', [id]);
  // The level is kept in ten-thousandths, so 2.5 becomes 25,000.
  expect(stored()).toMatchObject({ reorder_level_scaled: 25_000, track_stock: 0, costing_method: 'FIFO', active: 1 });

  // Stands for a version received earlier, on which the next edits are based.
  book.db.run('UPDATE products SET base_version = 7');
  const edited = offlineUpsertProduct(book, { id, sku: 'OIL-1', costPriceMinor: 700 });
  // The level was not named in this edit, so it is written out from the stored 25,000 with all
  // four decimals, not as it was typed.
  expect(payloadOf(edited)).toMatchObject({ base_version: 7, name: 'Oil', reorder_level: '2.5000' });
  expect(stored()).toMatchObject({ sku: 'OIL-1', selling_price_minor: 900, cost_price_minor: 700, track_stock: 0 });

  // The base version is still 7: edits made here do not raise it.
  expect(payloadOf(offlineArchiveProduct(book, { id }))).toMatchObject({
    sku: 'OIL-1',
    active: false,
    base_version: 7,
  });
  expect(stored()?.active).toBe(0);
  offlineArchiveProduct(book, { id, active: true });
  expect(stored()?.active).toBe(1);
});

test('a day is recorded once for each employee, and keeps its id', () => {
  const book = openTill();
  // Attendance refers to an employee, so there has to be one first.
  insert(book.db, 'employees', { id: idOf('ali'), tenant_id: SHOP, employee_no: '1', name: 'Ali', hire_date: DAY });
  const day: AttendanceToPost = { employeeId: idOf('ali'), workDate: DAY, regularMinutes: 480 };
  const first = offlineAttendance(book, day);
  // Another id for the same employee and day does not make a second row. The first id stays and
  // the new minutes and status replace the old.
  const again = offlineAttendance(book, { ...day, id: idOf('other'), regularMinutes: 300, status: 'half_day' });
  expect(again.entity_id).toBe(first.entity_id);
  // The id was written into day by the first call, as the test gave none.
  expect(book.db.all('SELECT id, regular_minutes, overtime_minutes, status FROM attendance')).toEqual([
    { id: day.id, regular_minutes: 300, overtime_minutes: 0, status: 'half_day' },
  ]);
  // NaN is tried as well because NaN < 0 is false, so a test for negative minutes alone would let
  // it through.
  for (const overtimeMinutes of [-5, Number.NaN]) {
    expect(codeOf(() => offlineAttendance(book, { ...day, overtimeMinutes }))).toBe('BAD_MINUTES');
  }
  expect(codeOf(() => offlineAttendance(book, { ...day, employeeId: '' }))).toBe('NO_EMPLOYEE');
});

test('records of the business next door, and those that are not there, are not touched', () => {
  const book = openTill();
  // Both businesses live in one database, so an id from next door does exist, and the tenant has
  // to be checked.
  openShop(book.db, NEXT_DOOR);
  const [party, product] = [idOf('buyer', NEXT_DOOR), idOf('rice', NEXT_DOOR)];
  const before = rowCounts(book);
  // Kept as functions so that codeOf can run each one and catch its error; called here, the first
  // would end the test.
  const outcomes = [
    () => offlineUpsertParty(book, { id: party, partyType: 'customer', name: 'Mine' }),
    () => offlineUpsertProduct(book, { id: product, sku: 'MINE', name: 'Mine' }),
    () => offlineArchiveProduct(book, { id: product }),
    () => offlineArchiveProduct(book, { id: '' }),
    () => offlineUpsertProduct(book, { sku: ' ', name: 'Oil' }),
    () => offlineUpsertProduct(book, { sku: 'OIL', name: 'Oil', sellingPriceMinor: '12.5' }),
    () => offlineUpsertProduct(book, { sku: 'RICE-5', name: 'Rice again' }),
  ].map(codeOf);
  // An edit tells a record of another business by its own code, while archiving reports it as not
  // found. A blank SKU counts as missing, 12.5 is no whole number of minor units, and RICE-5 is
  // already taken, which the database itself refuses.
  expect(outcomes).toEqual([
    'TENANT_MISMATCH',
    'TENANT_MISMATCH',
    'PRODUCT_NOT_FOUND',
    'MISSING_ID',
    'MISSING_SKU',
    'MONEY_NOT_INTEGER',
    expect.stringContaining('SQLITE_CONSTRAINT'),
  ]);
  expect(rowCounts(book)).toEqual(before);
});
