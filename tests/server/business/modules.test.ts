/*
 * Checks how a business comes by its modules and how it loses them. Until a choice is stored, the
 * set follows the business type; after that, only enabling, disabling or onboarding change it.
 * Modules bring along what they depend on and can't go while another one needs them. The first two
 * tests use the manifest and a bare book, the others a server.
 */
import { expect } from 'vitest';
import { BY_ID, CORE, MODULES } from '../../../packages/accounting-core/modules.ts';
import { enabledModules, modulesMigration } from '../../../server/business/modules.ts';
import { openSql } from '../../database/book.ts';
import { type Answer, test } from '../harness.ts';
import { actAs } from './act-as.ts';

test('the manifest is whole', () => {
  expect(BY_ID.size).toBe(14);
  expect(BY_ID.get('core')).toBe(CORE);
  // A dependency on an id that isn't in the manifest could never be switched on, so every one must
  // lead to a known module.
  for (const { dependencies } of MODULES) for (const id of dependencies) expect(BY_ID.has(id)).toBe(true);
});

test('a business that chose a module before it rested on others has those, too', () => {
  const book = openSql();
  book.run(String(modulesMigration.sql));
  // Only appointments is stored. Core and services are added when the set is read, and a module
  // comes after the ones it rests on.
  book.run("INSERT INTO server_modules VALUES ('appointments')");
  expect(enabledModules(book)).toEqual(['core', 'services', 'appointments']);
});

const enabled = (rows: Answer) => rows.filter((row: Answer) => row.enabled).map((row: Answer) => row.id);

test('a new business has the modules of its kind until somebody chooses', async ({ server }) => {
  const owner = await server.signUp();
  expect((await owner.get('/auth/me')).modules).toEqual(['core', 'inventory', 'pos', 'purchasing']);
  await owner.put('/settings', { business_type: 'service' });
  expect(enabled(await owner.get('/modules'))).toEqual(['core', 'services']);
  // What is made is sold.
  await owner.put('/settings', { business_type: 'manufacturing' });
  expect(enabled(await owner.get('/modules'))).toContain('pos');

  await owner.put('/settings', { business_type: 'service' });
  // The first explicit choice stores the set as it stands, services included, plus payroll. The
  // change to retail afterwards must therefore bring neither inventory nor the till.
  await owner.post('/modules/enable', { modules: ['payroll'] });
  await owner.put('/settings', { business_type: 'retail' });
  expect(enabled(await owner.get('/modules'))).toEqual(['core', 'services', 'payroll']);
});

test('modules come with what they rest on, and stay while another one needs them', async ({ server }) => {
  const owner = await server.signUp();
  // Starts from core alone, so that everything switched on later is due to the request for the
  // restaurant.
  await owner.post('/onboarding', { business_type: 'other', modules: [] });
  expect(await owner.post('/modules/enable', { modules: ['restaurant'] })).toMatchObject({
    also_enabled: ['inventory', 'pos'],
  });

  const rows = await owner.get('/modules');
  const row = (id: string) => rows.find((one: Answer) => one.id === id);
  expect(row('core')).toMatchObject({ core: true, can_disable: false, disable_reason: 'Every business needs it.' });
  expect(row('inventory')).toMatchObject({
    can_disable: false,
    disable_reason: 'Needed by Point of Sale. Turn that off first.',
  });
  expect(row('payroll')).toMatchObject({ enabled: false, can_enable: true, enable_reason: '' });
  await expect(owner.post('/modules/inventory/disable')).rejects.toMatchObject({ code: 'MODULE_NEEDED' });
  // The order is forced: restaurant needs pos, and pos needs inventory. Turning off inventory
  // first is the refusal just above.
  await owner.post('/modules/restaurant/disable');
  await owner.post('/modules/pos/disable');
  await owner.post('/modules/inventory/disable');
  expect(enabled(await owner.get('/modules'))).toEqual(['core']);
});

test('a starting set replaces the optional modules; regulated stock follows the pharmacy', async ({ server }) => {
  const owner = await server.signUp();
  const { business_types } = await owner.get('/modules/available');
  const pharmacy = business_types.find(({ id }: Answer) => id === 'pharmacy');
  // Asked before and after, to show that the answer changes with the pharmacy module and isn't
  // fixed at sign-up.
  expect(await owner.get('/regulated-stock-access')).toEqual({ regulated_stock_requires_connection: false });
  expect(await owner.post('/onboarding', { business_type: 'pharmacy', modules: pharmacy.recommends })).toEqual({
    business_type: 'pharmacy',
    enabled: ['core', 'inventory', 'pos', 'pharmacy', 'purchasing'],
  });
  expect(await owner.get('/regulated-stock-access')).toEqual({ regulated_stock_requires_connection: true });
  expect(await owner.get('/settings')).toMatchObject({ business_type: 'pharmacy' });

  // A form without a choice would switch everything off.
  await expect(owner.post('/onboarding', { business_type: '', modules: [] })).rejects.toMatchObject({ status: 422 });
  await expect(owner.post('/modules/enable', { modules: ['time-machine'] })).rejects.toMatchObject({ status: 422 });

  // The same session goes on as a manager, who may still read the list but is told there why
  // nothing can be switched on.
  actAs(server, 'manager');
  await expect(owner.post('/modules/enable', { modules: ['payroll'] })).rejects.toMatchObject({ code: 'FORBIDDEN' });
  await expect(owner.post('/onboarding', { business_type: 'retail', modules: [] })).rejects.toMatchObject({
    status: 403,
  });
  expect((await owner.get('/modules')).find(({ id }: Answer) => id === 'payroll')).toMatchObject({
    can_enable: false,
    enable_reason: 'Ask the owner or an administrator to turn it on.',
  });
});
