/*
 * Checks how employees, fixed assets and accounts are registered, both through operations pushed
 * by offline devices and through direct requests. Device tests look at the status of each pushed
 * operation or pull the result into a shell book. Devices send money in minor units, while the
 * direct requests use decimal strings.
 */
import { randomUUID } from 'node:crypto';
import { afterEach, expect, vi } from 'vitest';
import { pullBook } from '../../public/services/book/pull-book.ts';
import { openShellBook } from '../shared/pull-book/shell-book.ts';
import { type Answer, test } from './harness.ts';
import { device } from './ledger/device.ts';

afterEach(() => void vi.unstubAllGlobals());

/**
 * Each call makes a new id but the same employee number, so two of these clash by number and not
 * by identity.
 */
const ali = (name = 'Ali') => ({
  id: randomUUID(),
  employee_no: 'EMP-001',
  name,
  job_title: 'Cashier',
  hire_date: '2026-03-01',
  status: 'active',
  base_salary_minor: 3_000_000,
  allowance_minor: 250_000,
  deduction_minor: 0,
});

/**
 * Costs 1,200,000.50 in minor units; `more` overrides single fields to make another or an
 * impossible asset.
 */
const van = (more: object = {}) => ({
  id: randomUUID(),
  name: 'Van',
  category: 'Vehicles',
  acquisition_date: '2026-03-01',
  cost_minor: 120_000_050,
  residual_minor: 20_000_000,
  useful_life_months: 30,
  ...more,
});

test('people and assets of two devices keep apart, whatever numbers the devices gave them', async ({ server }) => {
  const owner = await server.signUp();
  const [till, office] = [device(owner), device(owner)];
  const [first, second] = [ali(), ali('Bilal')];
  await till.do(['employee', first], ['fixed_asset', van()]);
  await office.do(['employee', second], ['fixed_asset', van({ name: 'Scale', category: null })]);

  const book = openShellBook();
  pullBook.apply(await till.pull(), book);
  // Both devices sent EMP-001. The ids stay as sent, and the later record gets the next number.
  expect(book.employees).toMatchObject([
    { uid: first.id, c: 'EMP-001', n: 'Ali', d: 'Cashier', dt: '2026-03-01', bm: '3000000', alm: '250000', dem: '0' },
    { uid: second.id, c: 'EMP-002', n: 'Bilal' },
  ]);
  // 30 months become 2.5 years, and an asset sent without a category is filed under Equipment.
  expect(book.assets).toMatchObject([
    { c: 'FA-001', n: 'Van', k: 'Vehicles', costm: '120000050', accm: '0', life: 2.5 },
    { c: 'FA-002', n: 'Scale', k: 'Equipment' },
  ]);
  // Entering what one has and whom one employs posts nothing.
  expect(await owner.get('/journal')).toEqual([]);
});

test('what makes no sense is refused, and a record that is sent again is no second one', async ({ server }) => {
  const owner = await server.signUp();
  const till = device(owner);
  const good = van();
  // The second operation repeats the id of the first. The third has a residual value one minor
  // unit above the cost, 120000051 against 120000050.
  const operations = [
    till.operation('fixed_asset', good),
    till.operation('fixed_asset', good),
    till.operation('fixed_asset', van({ residual_minor: 120_000_051 })),
    till.operation('fixed_asset', van({ useful_life_months: 0 })),
    till.operation('employee', { ...ali(), base_salary_minor: -1 }),
  ];
  const { results } = await till.push(operations);
  expect(results.map(({ status }: Answer) => status)).toEqual([
    ...['applied', 'duplicate', 'rejected', 'rejected', 'rejected'],
  ]);
});

test('the registers of a business that uses these modules', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['advanced-accounting', 'payroll'] });
  const terms = { name: 'Oven', purchase_date: '2026-03-01', cost: '1000.00', salvage_value: '100' };
  // Depreciation spreads cost less salvage over the life: (1000 - 100) / 7 = 128.571, shown as
  // 128.57.
  const oven = await owner.post('/fixed-assets', { ...terms, useful_life_months: 7 });
  expect(await owner.get('/fixed-assets?status=active')).toEqual({
    rows: [
      expect.objectContaining({
        id: oven.id,
        asset_code: 'FA-001',
        status: 'active',
        book_value: '1000.00',
        monthly_depreciation: '128.57',
        currency: 'PKR',
      }),
    ],
  });
  // No hire date is sent, so the server fills in its own current day.
  const person = { employee_no: 'A7', name: 'Sana' };
  expect(await owner.post('/employees', person)).toMatchObject({
    ...person,
    hire_date: '2026-03-10',
    status: 'active',
  });
  // Without an id the same person sent again is a new one, and the number is already taken.
  await expect(owner.post('/employees', person)).rejects.toMatchObject({ code: 'EMPLOYEE_NO_TAKEN' });

  // With an id the second post is a repeat and gets the same answer, but another name under that
  // id is a conflict.
  const again = { id: randomUUID(), employee_no: 'A8', name: 'Bilal' };
  expect(await owner.post('/employees', again)).toEqual(await owner.post('/employees', again));
  await expect(owner.post('/employees', { ...again, name: 'Bashir' })).rejects.toMatchObject({
    status: 409,
    code: 'IDEMPOTENCY_CONFLICT',
  });
});

test('an account gets another code offline while nothing is posted to it', async ({ server }) => {
  const owner = await server.signUp();
  const till = device(owner);
  const [tea, snacks] = [randomUUID(), randomUUID()];
  const change = (id: string, code: string, type = 'Expense') =>
    till.operation('account', { id, code, name: code, type });
  const { id: cash } = (await owner.get('/accounts')).find(({ code }: Answer) => code === '1000');
  // Order matters: tea moves from 6050 to 6051 first, so snacks finds 6051 taken and stays at
  // 6060. The cash account, which came with the business, keeps 1000.
  const { results } = await till.push([
    change(tea, '6050'),
    change(snacks, '6060'),
    change(tea, '6051', 'Income'),
    change(snacks, '6051'),
    change(cash, '1001', 'Asset'),
  ]);
  expect(results.map(({ status }: Answer) => status)).toEqual([
    'applied',
    'applied',
    'applied',
    'rejected',
    'rejected',
  ]);
  // Picks the accounts by id, since their codes are what may have changed; the expected list
  // follows the order of the codes.
  const codes = (await owner.get('/accounts')).filter(({ id }: Answer) => [tea, snacks, cash].includes(id));
  expect(codes.map(({ code, type }: Answer) => `${code} ${type}`)).toEqual([
    '1000 Asset',
    '6051 Income',
    '6060 Expense',
  ]);
});
