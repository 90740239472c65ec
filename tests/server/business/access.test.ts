/*
 * Checks which role may send which request, at two levels. The first group calls checkAccess
 * directly on a Tenant over a book in memory; the later tests send requests to a running server,
 * where signUp, hire and actAs settle who is asking. In both, a policy has two parts: `disabled`
 * shuts a feature for the business, and `role_denied` takes single rights from a role. A save
 * names the revision it was based on, so the policies in one test have to be saved in order.
 */
import { randomUUID } from 'node:crypto';
import { beforeEach, describe, expect, test as plain } from 'vitest';
import { allowedKeys, checkAccess, policyMigration, readPolicy, savePolicy } from '../../../server/business/access.ts';
import { modulesMigration } from '../../../server/business/modules.ts';
import { settingsMigration } from '../../../server/business/settings.ts';
import { openSqlite } from '../../../server/sqlite.ts';
import type { Tenant } from '../../../server/store/businesses.ts';
import { migrate } from '../../../server/store/migrations.ts';
import { test } from '../harness.ts';
import { openWorkshop } from '../workshop.ts';
import { actAs } from './act-as.ts';

describe('what a role may ask of the server', () => {
  let shop: Tenant;
  // Each test gets a new book. Rows put into server_modules or a policy saved by one test would
  // otherwise change the answers of the next, and savePolicy could not start from revision 0 each
  // time.
  beforeEach(() => {
    const book = openSqlite(':memory:');
    migrate(book, [settingsMigration, modulesMigration, policyMigration]);
    const place = { countryCode: 'PK', subdivision: null, registrationStatus: null };
    shop = { id: 'shop', book, name: 'Shop', currency: 'PKR', timezone: 'Asia/Karachi', ...place };
  });

  // Turns a refusal into its code, so that one comparison covers both the answer and its reason.
  // FORBIDDEN speaks of the role, MODULE_NOT_ENABLED of what is switched off for the business; the
  // tests below depend on telling these apart.
  const outcome = (role: string, method: string, path: string, body?: object) => {
    try {
      checkAccess(shop, role, method, path, body);
      return 'allowed';
    } catch (error) {
      return (error as { code: string }).code;
    }
  };

  // The order counts: the table compares whole lists, and its result comes in the order of this
  // one. An expected list with the same roles in another order would fail.
  const everybody = ['owner', 'admin', 'manager', 'accountant', 'cashier', 'clerk', 'employee', 'viewer'];
  const sellers = ['owner', 'admin', 'manager', 'accountant', 'cashier', 'clerk'];
  const bookkeepers = ['owner', 'admin', 'manager', 'accountant'];

  // `plain` is Vitest's own test, as no server is needed here. Neighbouring rows show what
  // decides: a receipt opens /payments to sellers but not /payments/5/apply-advance, and the
  // accountant may post a sale but not check out at the till. An address without a rule, such as
  // /something-new, is left to the owner alone.
  plain.each<[method: string, path: string, body: object | undefined, allowed: string[]]>([
    // What a device reads before it works offline: a refusal here would end that.
    ['GET', '/settings', undefined, everybody],
    ['GET', '/tax/rates', undefined, everybody],
    ['GET', '/products', undefined, everybody],
    ['GET', '/locations', undefined, everybody],
    ['GET', '/customers', undefined, everybody],
    ['GET', '/accounts', undefined, [...bookkeepers, 'viewer']],
    // The dashboard names the bank accounts; their registers are for whoever handles money.
    ['GET', '/bank-accounts', undefined, [...sellers, 'viewer']],
    ['GET', '/bank-accounts/5/register', undefined, sellers],
    // A return is taken from either party list; what is behind a supplier is bookkeeping.
    ['GET', '/suppliers', undefined, sellers],
    ['GET', '/suppliers/5/history', undefined, bookkeepers],
    ['GET', '/bills', undefined, bookkeepers],
    [
      'POST',
      '/pos/checkout',
      { amount_received: '10', discount: '1' },
      sellers.filter((role) => role !== 'accountant'),
    ],
    ['POST', '/sales', { amount_received: '10' }, sellers],
    ['POST', '/returns', {}, sellers],
    ['POST', '/sales/5/reverse', {}, sellers],
    ['POST', '/payments', { direction: 'receipt' }, sellers],
    ['POST', '/payments', {}, bookkeepers],
    ['POST', '/payments/5/apply-advance', { direction: 'receipt' }, bookkeepers],
    ['POST', '/expenses', {}, bookkeepers],
    ['POST', '/journal', {}, bookkeepers],
    ['GET', '/ledger/pl', undefined, [...bookkeepers, 'viewer']],
    ['PUT', '/products/5', {}, ['owner', 'admin', 'manager']],
    ['POST', '/cashier-sessions', {}, sellers],
    ['POST', '/ai-entry/commands', {}, [...sellers, 'employee']],
    ['POST', '/cashbook/move', {}, bookkeepers],
    ['POST', '/tax/rates', {}, ['owner', 'admin']],
    ['GET', '/compliance/forms', undefined, ['owner', 'admin']],
    ['PUT', '/settings/costing-method', {}, ['owner', 'admin']],
    ['GET', '/roles', undefined, everybody],
    ['GET', '/staff', undefined, everybody],
    ['GET', '/users', undefined, ['owner', 'admin']],
    ['POST', '/fiscal-periods/5/close', {}, ['owner', 'admin']],
    ['POST', '/users', {}, ['owner', 'admin']],
    ['POST', '/backup/restore', {}, ['owner', 'admin', 'accountant']],
    ['POST', '/tenant/reset', {}, ['owner']],
    ['GET', '/something-new', undefined, ['owner']],
  ])('%s %s %j', (method, path, body, allowed) => {
    // Two names that are no roles run through every row. `constructor` is there because plain
    // JavaScript objects inherit a property of that name, so a careless lookup by role would find
    // something instead of nothing.
    const roles = [...everybody, 'guest', 'constructor'];
    expect(roles.filter((role) => outcome(role, method, path, body) === 'allowed')).toEqual(allowed);
  });

  plain('employees log time on a project and manage none; the till sells from the menu and changes none', () => {
    // The modules have to be on first, or a refusal could come from the module instead of the
    // role. The rows are written straight into the table, without the checks of the modules' own
    // requests.
    shop.book.run("INSERT INTO server_modules VALUES ('core'), ('projects'), ('restaurant')");
    expect(outcome('employee', 'POST', '/projects/5/time')).toBe('allowed');
    // The address begins like the allowed one above, so a rule for logging time must not cover
    // whatever follows it.
    expect(outcome('employee', 'POST', '/projects/5/time/7/review')).toBe('FORBIDDEN');
    expect(outcome('employee', 'POST', '/projects')).toBe('FORBIDDEN');
    expect(outcome('cashier', 'POST', '/orders')).toBe('allowed');
    expect(outcome('cashier', 'POST', '/menu')).toBe('FORBIDDEN');
  });

  plain('a module that is off shuts its requests without taking a right away', () => {
    // Only the owner asks in this test, so no refusal can be due to a role. Without inventory and
    // purchasing, new products and purchases are refused, while the products and bills already
    // there can still be read.
    shop.book.run("INSERT INTO server_modules VALUES ('core'), ('services')");
    for (const [method, path] of [
      ['GET', '/payroll/settings'],
      ['GET', '/calendar'],
      ['POST', '/purchases'],
      ['POST', '/products'],
    ] as const) {
      // The path stands in both lists so that a failure inside the loop names the address it
      // happened at.
      expect([path, outcome('owner', method, path)]).toEqual([path, 'MODULE_NOT_ENABLED']);
    }
    for (const path of ['/products', '/locations', '/bills', '/jobs', '/services']) {
      expect([path, outcome('owner', 'GET', path)]).toEqual([path, 'allowed']);
    }
    expect(outcome('owner', 'POST', '/suppliers/5/refund')).toBe('allowed');
    // The budgets' screen knows its reason by these words.
    expect(() => checkAccess(shop, 'owner', 'GET', '/budgets', undefined)).toThrow(
      'The Advanced Accounting module is not enabled for this business.',
    );
  });

  // The policy holds names that exist nowhere, `gone.feature` and `gone.view`, and an empty list
  // for the cashier. Saving must accept them, and the empty list must not be read as permission
  // for what the role never had.
  plain('a policy narrows roles and never widens one', () => {
    savePolicy(
      shop,
      readPolicy({
        revision: 0,
        disabled: ['sales.invoices', 'gone.feature'],
        role_denied: { owner: ['sales.quotations.view'], cashier: [], clerk: ['sales.quotations.view', 'gone.view'] },
      }),
    );
    expect(outcome('cashier', 'POST', '/journal')).toBe('FORBIDDEN');
    // Only the right to view quotations was taken from the clerk, yet creating one is refused as
    // well: acting on a feature needs the right to see it.
    expect(outcome('clerk', 'POST', '/quotations')).toBe('FORBIDDEN');
    // The owner has the same entry in role_denied as the clerk and isn't bound by it. A disabled
    // feature, as the next expectation shows, does stop the owner.
    expect(outcome('owner', 'POST', '/quotations')).toBe('allowed');
    expect(outcome('owner', 'POST', '/pos/checkout'), 'the till rests on invoices').toBe('MODULE_NOT_ENABLED');
  });

  plain(
    'the places, accounts, tax rules and days that documents rest on are told whatever pages the policy shuts',
    () => {
      const disabled = [
        'inventory.visibility',
        'accounting.chart',
        'administration.taxes',
        'catalog.services',
        'accounting.periods',
      ];
      savePolicy(shop, readPolicy({ revision: 0, disabled, role_denied: { cashier: ['inventory.visibility.view'] } }));
      const tax = ['/tax/rates', '/tax/codes', '/tax/location'];
      // These lists stay readable although the features they belong to are disabled, since
      // documents can't be written without them. The exception is for exact addresses: /accounts
      // is told, /accounts/5 further down is not.
      for (const path of ['/locations', '/warehouses', '/accounts', '/fiscal-periods/reversal-day', ...tax]) {
        expect([path, outcome('owner', 'GET', path)]).toEqual([path, 'allowed']);
      }
      expect(outcome('cashier', 'GET', '/locations')).toBe('allowed');
      // Being spared by the policy adds no right. The cashier reads places in spite of the denial,
      // but the chart of accounts was never open to that role.
      expect(outcome('cashier', 'GET', '/accounts')).toBe('FORBIDDEN');
      for (const path of ['/stock/by-location', '/accounts/5', '/tax/rate-reviews', '/services']) {
        expect([path, outcome('owner', 'GET', path)]).toEqual([path, 'MODULE_NOT_ENABLED']);
      }
      // The exception covers reading only; adding a place is still part of the disabled feature.
      expect(outcome('owner', 'POST', '/locations')).toBe('MODULE_NOT_ENABLED');
    },
  );

  plain('what has another name in the list of features than in its address is kept from a role as well', () => {
    // Keys from the list of features, each of which has to reach an address that is worded
    // otherwise: accounting.budgets.edit, for example, must stop PATCH /budget-plans/5.
    const manager = [
      ...['accounting.budgets.edit', 'accounting.recurring.create', 'accounting.statementNotes.create'],
      'sales.returns.create',
    ];
    savePolicy(shop, readPolicy({ revision: 0, disabled: [], role_denied: { manager } }));
    for (const [method, path] of [
      ['PATCH', '/budget-plans/5'],
      ['POST', '/recurring-bills'],
      ['POST', '/credit-notes'],
      ['POST', '/reports/statement-notes'],
    ] as const) {
      expect([path, outcome('manager', method, path)]).toEqual([path, 'FORBIDDEN']);
      // An admin may still be refused because a module is off, so this rules out FORBIDDEN alone
      // instead of asking for 'allowed'. It proves that the denial stays with the manager.
      expect([path, outcome('admin', method, path)]).not.toEqual([path, 'FORBIDDEN']);
    }
    // The same denials must show in the keys that the pages go by. Viewing credit notes remains,
    // creating them goes, hence true and then false.
    const told = ['tools.credit-notes.view', 'tools.credit-notes.create'].map((key) =>
      allowedKeys(shop, 'manager').includes(key),
    );
    expect(told, 'nor do the pages offer it').toEqual([true, false]);
  });
});

test('the page reads its access and an administrator narrows a role', async ({ server }) => {
  const owner = await server.signUp();
  const access = await owner.get('/capabilities/access');
  expect(access).toEqual({
    allowed: expect.arrayContaining([
      ...['sales.invoices.create', 'sales.pos.post', 'reports.lowstock.view', 'tools.search.view'],
      'tools.regulated-stock-access.view',
    ]),
    policy: { version: 1, revision: 0, disabled: [], role_denied: {} },
    permissions: expect.arrayContaining(['invoice.view', 'pos.use']),
    role: 'owner',
  });
  expect(access.allowed, 'payroll is switched on from its own page').toContain('payroll.employees.view');

  const { catalogue, policy, role_compatibility, modules } = await owner.get('/capabilities');
  // An exact count: adding or removing a feature means changing this number, too.
  expect(catalogue).toHaveLength(65);
  expect(catalogue[0]).toMatchObject({ id: 'catalog.products', module: 'inventory', mandatory: false, requires: [] });
  expect(modules).toContain('pos');
  expect(role_compatibility.cashier).toContain('sales.pos.create');
  expect(role_compatibility.cashier).not.toContain('accounting.journals.create');

  const narrowed = { ...policy, role_denied: { cashier: ['sales.discounts.create'] } };
  // `narrowed` carries revision 0 from the policy just read, and the save answers with revision 1.
  // Sending the very same policy again gets the same answer instead of a conflict or a revision 2,
  // so a client may repeat a save whose answer it never saw.
  expect(await owner.put('/capabilities', narrowed)).toEqual({ policy: { ...narrowed, revision: 1 } });
  // Its answer got lost.
  expect(await owner.put('/capabilities', narrowed)).toEqual({ policy: { ...narrowed, revision: 1 } });
  // This one also names revision 0 but has other content than what was saved, so it would silently
  // undo the change. That is the conflict.
  await expect(owner.put('/capabilities', policy)).rejects.toMatchObject({ code: 'POLICY_REVISION_CONFLICT' });
  await expect(
    owner.put('/capabilities', { ...narrowed, revision: 1, disabled: ['data.backup'] }),
  ).rejects.toMatchObject({ status: 422, message: "Backups and recovery can't be turned off." });

  // The session stays the same and only the stored role changes, so from here on `owner` asks as a
  // cashier.
  actAs(server, 'cashier');
  expect((await owner.get('/capabilities/access')).allowed).not.toContain('sales.discounts.create');
  await expect(owner.post('/sales', { discount: '5' })).rejects.toThrow('Take the discount off');
  // With a feature and an action the address answers a single question: it resolves when the right
  // is there and rejects when it isn't, so the bare await is the check.
  await owner.get('/capabilities/access?feature=sales.printing&action=print');
  await expect(owner.get('/capabilities/access?feature=reports.pl&action=export')).rejects.toMatchObject({
    status: 403,
    code: 'FORBIDDEN',
  });
  // An action that doesn't exist is a malformed question, 422, and not a refused right, 403. The
  // name is again one that objects inherit.
  await expect(owner.get('/capabilities/access?feature=sales.invoices&action=constructor')).rejects.toMatchObject({
    status: 422,
  });
  // The revision is the current one, so the refusal can only come from the role.
  await expect(owner.put('/capabilities', { ...narrowed, revision: 1 })).rejects.toMatchObject({ code: 'FORBIDDEN' });
});

test('an administrator narrows every role, and gives back nothing that the owner took from theirs', async ({
  server,
}) => {
  const owner = await server.signUp();
  const admin = await server.hire(owner, 'admin');
  // Reads the policy before each save to have the current revision, then replaces role_denied as a
  // whole. Whatever the caller leaves out of it is thereby given back, which is how the admin's
  // empty object below reaches for the owner's decision.
  const save = async (who: typeof owner, role_denied: object) => {
    const { policy } = await who.get('/capabilities');
    return who.put('/capabilities', { ...policy, role_denied });
  };
  const taken = { admin: ['sales.returns.create'] };
  await save(owner, taken);
  await expect(save(admin, {})).rejects.toMatchObject({ code: 'OWNER_REQUIRED' });
  // Accepted because the admin repeats what the owner took and only adds to it. The owner may then
  // clear everything.
  await save(admin, { ...taken, cashier: ['sales.discounts.create'] });
  await save(owner, {});
});

test('what goods are made of, and taking finished ones back, can be kept from managers', async ({ server }) => {
  const owner = await server.signUp();
  const { bom } = await openWorkshop(owner);
  const manager = await server.hire(owner, 'manager');
  const { policy } = await owner.get('/capabilities');
  await manager.post('/boms', { ...bom, code: 'FIRST' });
  const role_denied = { manager: ['manufacturing.bom.create', 'operations.manufacturing.reverse'] };
  await owner.put('/capabilities', { ...policy, role_denied });
  await expect(manager.post('/boms', { ...bom, code: 'SECOND' })).rejects.toMatchObject({ code: 'FORBIDDEN' });
  // No completion has this random id. FORBIDDEN instead of an answer that it wasn't found shows
  // that the right is checked before the record is looked up.
  const undo = manager.post(`/production-completions/${randomUUID()}/reverse`, { reason: 'Counted wrongly' });
  await expect(undo).rejects.toMatchObject({ code: 'FORBIDDEN' });
  // The one that openWorkshop made and FIRST; SECOND left nothing behind. Reading is still open,
  // as only creating was denied.
  expect(await manager.get('/boms')).toHaveLength(2);
  await manager.post('/work-centers', { code: 'SAW', name: 'Saw' });
});

test('opening stock, prices, lists and payments that are kept from managers have no back door', async ({ server }) => {
  const owner = await server.signUp();
  const item = { name: 'Ghee', sku: 'GHEE', purchase_price: '500', selling_price: '550' };
  const { id } = await owner.post('/products', item);
  const manager = await server.hire(owner, 'manager');
  const { policy } = await owner.get('/capabilities');
  // The revision is counted by hand, 0, 1, 2, and each call replaces the manager's whole list. The
  // second call therefore gives the import back by not naming it.
  const keep = async (revision: number, ...manager_denied: string[]) =>
    owner.put('/capabilities', { ...policy, revision, role_denied: { manager: manager_denied } });
  await keep(0, 'inventory.opening.create', 'catalog.prices.edit', 'data.import.import');

  const forbidden = { status: 403, code: 'FORBIDDEN' };
  const stocked = { ...item, sku: 'OIL', opening_qty: '5' };
  // One row lowers the price of a product that exists, the other brings opening stock: the two
  // denied acts, packed into an import.
  const products = [{ ...item, selling_price: '1' }, stocked];
  await expect(manager.post('/products', stocked)).rejects.toMatchObject(forbidden);
  await expect(manager.put(`/products/${id}`, { ...item, selling_price: '1' })).rejects.toMatchObject(forbidden);
  await expect(manager.post('/products/bulk-import', { products })).rejects.toMatchObject(forbidden);
  // An opening quantity of 0 is no opening stock, and below, a price sent back unchanged is no
  // price change. Forms send such fields along, so only a real difference may be refused.
  await manager.post('/products', { ...stocked, opening_qty: '0' });
  expect(await manager.put(`/products/${id}`, { ...item, name: 'Pure ghee' })).toMatchObject({ name: 'Pure ghee' });

  await keep(1, 'inventory.opening.create', 'catalog.prices.edit', 'money.payments.create');
  // The import as such is allowed now, so the request succeeds and each row is refused for itself.
  expect(await manager.post('/products/bulk-import', { products })).toMatchObject({
    errors: [{ code: 'FORBIDDEN' }, { code: 'FORBIDDEN' }],
  });

  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mill' });
  const bought = { supplier_id, items: [{ product_id: id, qty: '1', unit_cost: '500' }] };
  await expect(manager.post('/purchases', { ...bought, initial_payment: { amount: '5' } })).rejects.toMatchObject(
    forbidden,
  );
  await manager.post('/purchases', bought);

  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha', opening_balance: '900' });
  const sale = await owner.post('/sales', { customer_id, items: [{ product_id: id, qty: '1', unit_price: '550' }] });
  // The opening 900 and the unpaid sale of 550 make 1450.00. Once customers may not be viewed, the
  // sale is still told, but without this field.
  const owed = async () => (await manager.get(`/sales/${sale.id}`)).customer_balance_exact;
  expect(await owed()).toBe('1450.00');
  await keep(2, 'parties.customers.view');
  expect(await owed()).toBeUndefined();
});
