// @vitest-environment happy-dom
import { afterEach, expect, test } from 'vitest';
import { installAccountForms } from '../../../public/modules/offline-app/forms/account-forms.ts';
import { installAccountHeads } from '../../../public/modules/offline-app/forms/account-heads.ts';
import { installAssetForms } from '../../../public/modules/offline-app/forms/asset-forms.ts';
import { installItemForm } from '../../../public/modules/offline-app/forms/item-forms.ts';
import { installItemValuation } from '../../../public/modules/offline-app/forms/item-valuation.ts';
import { installPartyForms } from '../../../public/modules/offline-app/forms/party-forms.ts';
import type { AccountClass, AccountHead } from '../../../public/shared/shell-records.ts';
import { closeForms, openForms, uid } from './forms.ts';

afterEach(closeForms);

/**
 * Every test gets its own shell with all the form sections, because an account, party or item form
 * may be opened in any of them. All modules count as switched on.
 */
const open = () =>
  openForms(
    [
      installAccountHeads,
      installAccountForms,
      installPartyForms,
      installItemForm,
      installItemValuation,
      installAssetForms,
    ],
    { moduleIsEnabled: () => true },
  );

/**
 * An asset with no group and a zero balance unless told otherwise; more comes last and can
 * override each field.
 */
const head = (c: string, k: AccountClass = 'asset', more: Partial<AccountHead> = {}) => ({
  c,
  n: `Account ${c}`,
  k,
  s: '',
  b: 0,
  ...more,
});

// Accounts

test('a new account takes the first code that no account has, of whatever class', async () => {
  const { shell, write, save, said, go } = open();
  // 1030 is the first gap in steps of ten. 1020 is skipped although it belongs to an expense,
  // since a code is unique over all classes. The second account then finds 1040 taken and gets
  // 1050.
  shell.D.accounts = [head('1010'), head('1020', 'expense'), head('1040')];
  for (const [name, opening] of [
    ['Petty cash', '-250'],
    ['Float', ''],
  ] as const) {
    shell.openForm('account');
    write({ name, opening });
    await save();
    // A van would count as money in the drawer.
    expect(said()).toBe('Choose what kind of account it is');
    // The refused save has kept the form with its name and opening, so just the group is added
    // before the next try.
    write({ sub: 'Bank & Cash' });
    await save();
  }
  // A negative opening is allowed and gets two decimals; an empty one becomes '0.00'.
  expect(shell.D.accounts.slice(3)).toEqual([
    { c: '1030', n: 'Petty cash', k: 'asset', s: 'Bank & Cash', b: '-250.00', fresh: true },
    { c: '1050', n: 'Float', k: 'asset', s: 'Bank & Cash', b: '0.00', fresh: true },
  ]);
  expect([said(), go.mock.lastCall]).toEqual(['Asset account 1050 created', ['coa']]);

  // Fills 1010, 1020 and so on up to 1990, which leaves no step of ten free for an asset.
  shell.D.accounts = Array.from({ length: 99 }, (_, at) => head(String(1010 + at * 10)));
  shell.openForm('account');
  write({ name: 'One too many', sub: 'Fixed Asset' });
  await save();
  expect(said()).toMatch(/^All codes of this classification are taken/);
});

// 6050 has no activity, so its code and class may change. 6060 carries a balance of 5 and may
// change neither. 1100 has a zero balance and still keeps its code, but its name is free.
test.for([
  ['6050', { code: '6051', name: 'Tea', kind: 'revenue', sub: 'Sales' }, '6051 updated'],
  ['6050', { name: '' }, 'Enter an account name'],
  ['6050', { code: '6060' }, 'That account code is already in use'],
  ['6060', { code: '6061' }, 'Cannot change the code of an account with activity'],
  ['6060', { kind: 'revenue' }, 'Cannot change the type of an account with journal lines'],
  ['1100', { code: '1101' }, 'Cannot change the code of an account with activity'],
  ['1100', { name: 'Customers' }, '1100 updated'],
] as const)('account %s becomes %j: %s', async ([code, edit, message]) => {
  const { shell, write, save, said, isOpen } = open();
  shell.D.accounts = [
    head('6050', 'expense', { sy: 'then', uid: 'a', oid: 'sent' }),
    head('6060', 'expense', { b: '5' }),
    head('1100'),
  ];
  shell.openAccountHead(code);
  write(edit);
  await save();
  // A refusal leaves the form open and a success closes it, so one flag decides both expectations.
  const isSaved = message.endsWith('updated');
  expect([said(), isOpen()]).toEqual([message, !isSaved]);
  // It goes up again, as an edit of the head that the server knows.
  if (code === '6050' && isSaved) {
    // The server's stamp moves from sy to srv and fresh is set, while the uid stays. Losing the
    // uid would make the edit look like a new account.
    expect(shell.D.accounts[0]).toMatchObject({
      c: '6051',
      n: 'Tea',
      k: 'revenue',
      s: 'Sales',
      b: 0,
      srv: 'then',
      uid: 'a',
      fresh: true,
    });
  }
});

test('an account that the server knows is deleted there too, also with an edit under way', () => {
  const { shell, field } = open();
  // It carries srv and no sy, as an account does that the server knows and that has an edit not
  // yet sent.
  const edited = head('5010', 'expense', { srv: 'then', uid: 'a' });
  shell.D.accounts = [edited, head('6060', 'expense'), head('1000')];
  // Goes over a copy, because each deletion shortens the list. 1000 refuses to go, and 6060 leaves
  // without a trace as the server has not heard of it.
  for (const { c } of [...shell.D.accounts]) {
    shell.openAccountHead(c);
    field('delete')?.click();
  }
  expect(shell.D.accounts.map(({ c }) => c)).toEqual(['1000']);
  // The tombstone keeps the uid for the server and the entire former record under was.
  expect(shell.D.acctTombs).toEqual([{ c: '5010', uid: 'a', n: 'Account 5010', was: edited }]);
  // The server has the code until the deletion has gone up.
  expect(shell.nextAccountCode('expense')).toBe('5020');
  // With 5020 in use as well, choosing 5010 by hand must fail too, just as the automatic choice
  // passed it over.
  shell.D.accounts.push(head('5020', 'expense'));
  expect(shell.saveAccountHead('5020', { code: '5010', name: 'Tea', kind: 'expense', sub: '' })).toBe(false);
});

// Customers and suppliers

test.for([
  ['the form stays until that is done', false, ['debtors']],
  ['whoever has closed the form meanwhile stays on the page', true, undefined],
] as const)('a new customer is stored: %s', async ([, leaves, page]) => {
  const { shell, write, save, isOpen, go } = open();
  let store = () => {};
  // Saving now hangs until the test calls store, which opens a gap in which the user can close the
  // form.
  shell.saySaved = () =>
    new Promise<void>((stored) => {
      store = stored;
    });
  shell.openForm('customer');
  write({ name: 'Bilal', opening: '1250' });
  await save();
  // Until the storing is done the form stays open and no page change has been asked for.
  expect([isOpen(), go.mock.lastCall]).toEqual([true, undefined]);
  if (leaves) shell.closeSheets();
  store();
  await new Promise((settled) => setTimeout(settled));
  // The form is closed in both cases, but only a form that was still open leads on to the debtors.
  expect([isOpen(), go.mock.lastCall]).toEqual([false, page]);
});

test('a customer is entered with what they owe, which is put right in the same place while the books can tell what is owed', async () => {
  const { shell, write, save, said, field, isOpen } = open();
  shell.openForm('customer');
  write({ name: ' Bilal ', opening: '1,250.5' });
  await save();
  const [bilal] = shell.D.customers;
  // The typed '1,250.5' is kept as text with two decimals and in hundredths as obm: 125050. No
  // limit was typed, so it becomes twice the opening, 2501.00. The blanks around the name are
  // dropped.
  expect(bilal).toEqual({
    ...{
      c: 'CUST-001',
      n: 'Bilal',
      p: '—',
      a: ['1250.50', 0, 0, 0],
      obm: '125050',
      lim: '2501.00',
      clm: '250100',
      fresh: true,
    },
  });
  expect(said()).toBe('Bilal added — now in Debtors');

  // What the form shows holds after it: the limit was in it, too.
  shell.openEditor('customer', 'CUST-001');
  // An opening of zero would double to a limit of zero, yet the limit stays at 250100, because it
  // is derived only when the customer is entered.
  write({ opening: '0' });
  await save();
  expect(bilal).toMatchObject({ obm: '0', clm: '250100' });
  shell.openEditor('customer', 'CUST-001');
  write({ opening: '1250.50' });
  await save();

  shell.openEditor('customer', 'CUST-001');
  expect([field('phone')?.value, field('opening')?.value]).toEqual(['', '1250.50']);
  write({ opening: '-20', limit: '5000' });
  // Plays the server's confirmation arriving while the form is open. The opening field was enabled
  // when the form was drawn, so the check has to be made again on saving.
  Object.assign(bilal ?? {}, { sy: 'now', uid: 'b' });
  await save();
  expect([said(), isOpen()]).toEqual(['This can be put right once all your books are on this device.', true]);

  // Drawn anew, the form knows of the confirmation and locks the opening, while telephone and
  // limit can still be edited.
  shell.openEditor('customer', 'CUST-001');
  expect(field('opening')?.disabled).toBe(true);
  write({ phone: '0300 1234567', limit: '5000' });
  await save();
  expect(bilal).toMatchObject({ p: '0300 1234567', obm: '125050', clm: '500000', srv: 'now', fresh: true });
  expect(bilal).not.toHaveProperty('sy');

  // He has paid 250.50 of it.
  const reader = { partyBalance: () => 100_000 };
  // Now the whole book is on the device and can say what is owed: 1250.50 less the 250.50 paid is
  // 1000.00, or 100000 in hundredths.
  Object.assign(shell, { bookExtent: () => 'whole', canonicalRead: () => reader, isInBooks: () => true });
  const mend = async (opening: string) => {
    shell.openEditor('customer', 'CUST-001');
    write({ opening });
    await save();
    return bilal?.obm;
  };
  // An opening of 250 would be less than the 250.50 already paid, so it is refused and the old
  // value stays. 12505 is above it and is taken as 1250500.
  expect(await mend('250')).toBe('125050');
  expect(await mend('12505')).toBe('1250500');
  // Nothing is owed any more, so the opening is settled and its field is locked.
  reader.partyBalance = () => 0;
  shell.openEditor('customer', 'CUST-001');
  expect(field('opening')?.disabled).toBe(true);
  // The server has it, and this device hasn't heard of its entry yet: nothing is settled.
  Object.assign(shell, { isInBooks: () => false });
  shell.openEditor('customer', 'CUST-001');
  expect(field('opening')?.disabled).toBe(false);
});

test('nobody is entered twice without a question', async () => {
  const { shell, write, save, said, field } = open();
  shell.D.customers = [{ c: 'CUST-001', n: 'Bilal Khan', p: '0300-1234567', obm: '50000' }];
  const enter = async (terms: Record<string, string>) => {
    shell.openForm('customer');
    write(terms);
    await save();
    return shell.D.customers.length;
  };
  // The first has the same telephone in its international form, the second the same name in small
  // letters and no telephone.
  const twins = [{ name: 'B. Khan', phone: '+92 300 1234567' }, { name: 'bilal khan' }];
  // The last one has another telephone but shares the name and the opening, 500 being the 50000
  // hundredths of the customer in the list. That is still enough for the question.
  for (const terms of [...twins, { name: 'Bilal Khan', phone: '0321-1234567', opening: '500' }]) {
    expect(await enter(terms)).toBe(1);
    expect(said()).toContain('Bilal Khan is in your list already.');
  }
  // The form of the last refusal is still open, so ticking the box and saving again enters that
  // customer as the second.
  field('isOther')?.click();
  await save();
  expect(shell.D.customers).toHaveLength(2);
  // The same name with a number of its own and no matching opening goes in without a question.
  expect(await enter({ name: 'Bilal Khan', phone: '0333-1234567' })).toBe(3);

  // Nor does an edit give somebody the telephone of another one.
  shell.openEditor('customer', 'CUST-003');
  // This is the telephone of CUST-001 in its international form. The refused edit leaves the old
  // number in place until the box is ticked.
  write({ phone: '+92 300 1234567' });
  await save();
  expect([said(), shell.D.customers[2]?.p]).toEqual([expect.stringContaining('already'), '0333-1234567']);
  field('isOther')?.click();
  await save();
  expect(shell.D.customers[2]?.p).toBe('+92 300 1234567');
});

test('a new name follows into the own documents of a party, and into nobody else’s', async () => {
  const { shell, write, save, said } = open();
  const { D } = shell;
  D.customers = [
    { c: 'CUST-001', n: 'Ali', uid: 'ali', sy: '1' },
    { c: 'CUST-002', n: 'Sana', arch: 1 },
  ];
  D.suppliers = [{ c: 'SUPP-001', n: 'Ali' }];
  // Invoices may name the customer by uid or by code, and the code or uid outweighs the name: the
  // second belongs to CUST-002 although its party reads 'Ali'.
  D.invoices = [
    { no: '1', cust: 'ali', party: 'Ali' },
    { no: '2', cust: 'CUST-002', party: 'Ali' },
  ];
  const payment = (no: string, more: object) => ({ no, dir: 1, party: 'Ali', ...more });
  // One payment by the customer's code, one that belongs to the supplier of the same name, and one
  // with nothing but a name.
  D.payments = [payment('3', { cust: 'CUST-001' }), payment('4', { dir: -1, sup: 'SUPP-001' }), payment('5', {})];
  // Returns the party names of invoices 1 and 2 followed by the payments in order, so a document
  // that was changed by mistake shows by its place.
  const rename = async (name: string) => {
    shell.openEditor('customer', 'CUST-001');
    write({ name });
    await save();
    return [...D.invoices, ...D.payments].map(({ party }) => party);
  };
  // The comparison ignores blanks and capitals and includes archived customers, as Sana is one.
  await rename(' SANA');
  expect(said()).toBe('Another customer is already called "SANA"');
  // The payment without a code may be the supplier's.
  expect(await rename('Ali Raza')).toEqual(['Ali Raza', 'Ali', 'Ali Raza', 'Ali', 'Ali']);
  // No supplier is called 'Ali Raza', so a payment with just this name can only be the customer's
  // and follows the next renaming. A change in capitals alone leaves it as it was.
  D.payments.push(payment('6', { party: 'Ali Raza' }));
  expect((await rename('Ali R.')).at(-1)).toBe('Ali R.');
  expect((await rename('ALI R.')).at(-1)).toBe('Ali R.');
});

test('one of two parties of the same name can still be edited', async () => {
  const { shell, write, save } = open();
  shell.D.suppliers = [
    { c: 'SUPP-001', n: 'Ali' },
    { c: 'SUPP-002', n: 'Ali' },
  ];
  // The check for a name already in use must not stop an edit that leaves the name as it is.
  shell.openEditor('supplier', 'SUPP-002');
  write({ phone: '042' });
  await save();
  expect(shell.D.suppliers[1]?.p).toBe('042');
});

// Items

test.for([
  [{ name: '' }, 'Enter an item name'],
  [{ quantity: '5' }, 'Write what one of them cost you'],
  [{ quantity: '2.50000', cost: '1' }, 'Opening quantity: use a number with up to four decimal places'],
  [{ sku: 'abc-9' }, 'Another item has the code abc-9 already'],
  [{ quantity: '2.5000', cost: '390' }, 'Rice added with 2.5 in stock'],
  [{ tax: 'zero' }, 'Rice added'],
] as const)('a new item with %j: %s', async ([typed, message]) => {
  const { shell, write, save, said } = open();
  // The new code follows the highest number at the end of any code: the 9 of ABC-9 and not the 4
  // of ITM-004, hence ITM-010. The same ABC-9 also blocks the typed abc-9, as capitals make no
  // difference.
  shell.D.items = [
    { c: 'ITM-004', n: 'Salt' },
    { c: 'ABC-9', n: 'Oil' },
  ];
  // With a connection the server's own editor opens.
  shell.S.online = false;
  shell.openForm('item');
  write({ name: 'Rice', price: '450', ...typed });
  await save();
  expect(said()).toBe(message);
  const isAdded = message.startsWith('Rice');
  expect(shell.D.items).toHaveLength(isAdded ? 3 : 2);
  if (isAdded) {
    // The quantity loses its trailing zeros, and the cost gets two decimals. Goods entered without
    // a quantity start at zero for stock and cost.
    const stock =
      'quantity' in typed ? { k: '390.00', s: '2.5', oq: '2.5', t: 1 } : { k: '0.00', s: '0', oq: '0', t: 0 };
    expect(shell.D.items[2]).toEqual({ c: 'ITM-010', n: 'Rice', g: 'General', p: '450.00', ...stock, fresh: true });
  }
});

test('an edit leaves alone what another device changed while the form was open', async () => {
  const { shell, write, save } = open();
  const tea = { c: 'TEA', n: 'Tea', g: 'Drinks', p: '120.00', k: '100', s: '5', t: 1 as const };
  shell.D.items = [tea];
  shell.openForm('item', tea);
  // Changes the very object in the list while the form still shows the old price and tax. Only the
  // name was typed, so saving may write nothing else; writing all fields back would undo the
  // 130.00.
  Object.assign(tea, { p: '130.00', t: 0 });
  write({ name: 'Green tea' });
  await save();
  expect(shell.D.items).toMatchObject([{ n: 'Green tea', g: 'Drinks', p: '130.00', t: 0 }]);

  // Whoever sees the new price after a refused save may still type the old one.
  shell.openForm('item', tea);
  // The form was opened at 130.00. Compared with that, a typed 130.00 would look untouched and
  // 140.00 would remain, so after the refused save the comparison has to start from the newer
  // price.
  Object.assign(tea, { p: '140.00' });
  write({ name: '' });
  await save();
  write({ name: 'Green tea', price: '130.00' });
  await save();
  expect(shell.D.items).toMatchObject([{ p: '130.00' }]);
});

test('stock without a cost is valued by what waits to be sent, whatever was sold since', async () => {
  const { shell, write, save, said, field } = open();
  // Atta counts with its opening quantity of 3 although none is left, and Oil with 2 although 9
  // are in stock. A cost of '0.00' counts as none. The item that came from the server and the one
  // with a cost are not asked about.
  shell.D.items = [
    { c: 'A', n: 'Atta', oq: '3', s: '0', sy: 'known' },
    { c: 'B', n: 'Oil', oq: '2', s: '9', k: '0.00' },
    { c: 'C', n: 'Sent', s: '5', so: 'server' },
    { c: 'D', n: 'Costed', s: '5', k: '1' },
  ];
  shell.openForm('itemcost');
  expect(field('cost-2')).toBeNull();
  // 100 over 3 pieces is 33.33 each. Typing that cost in turn sets the value to 3 times 33.33, so
  // 99.99.
  write({ 'value-0': '100' });
  expect(field('cost-0')?.value).toBe('33.33');
  write({ 'cost-0': '33.33' });
  expect([field('value-0')?.value, field('total')?.textContent]).toEqual(['99.99', '99.99']);
  // 0.05 over 2 pieces is 0.025, rounded to 0.03. The total adds the value as typed, 99.99 and
  // 0.05, and not twice the rounded cost.
  write({ 'value-1': '0.05' });
  expect([field('cost-1')?.value, field('total')?.textContent]).toEqual(['0.03', '100.04']);
  // A value with three decimals is no exact amount in PKR, so the cost is emptied and the total
  // shows a dash instead of a partial sum.
  write({ 'value-1': '0.055' });
  expect([field('cost-1')?.value, field('total')?.textContent]).toEqual(['', '—']);

  // A zero is refused, and the refusal holds back the good cost of the other item too.
  write({ 'cost-1': '0' });
  await save();
  expect([said(), shell.D.items[0]?.k]).toEqual(['A cost must be an exact amount greater than zero in PKR', undefined]);
  // An empty cost is no error: Oil is left for later and Atta gets its 33.33.
  write({ 'cost-1': '' });
  await save();
  expect(shell.D.items.slice(0, 2)).toEqual([
    { c: 'A', n: 'Atta', oq: '3', s: '0', sy: 'known', k: '33.33' },
    { c: 'B', n: 'Oil', oq: '2', s: '9', k: '0.00' },
  ]);
});

// Assets and employees

test.for([
  [{ cost: '' }, 'Cost: enter an amount'],
  [{ cost: '0' }, 'Cost: must be more than zero'],
  [{ life: '' }, 'Enter a useful life in years'],
  [{ salvage: '1000.01' }, 'Salvage value cannot exceed cost'],
  [{ salvage: '-1' }, 'Salvage value: cannot be negative'],
  [{ salvage: '1000' }, 'Van added to the register'],
] as const)('an asset with %j: %s', async ([typed, message]) => {
  const { shell, write, save, said } = open();
  shell.openForm('asset');
  // The typed fields come last and spoil one part of a valid asset. A salvage value equal to the
  // cost is still accepted, and one paisa more is not; the useful life may be a fraction of years.
  write({ name: 'Van', cost: '1000', life: '2.5', ...typed });
  await save();
  expect(said()).toBe(message);
  expect(shell.D.assets).toHaveLength(message.startsWith('Van') ? 1 : 0);
});

test('people join the register under numbers and ids of their own', async () => {
  const { shell, write, save } = open();
  for (const name of ['Sana', 'Ali']) {
    shell.openForm('employee');
    write({ name, basic: '40000' });
    await save();
  }
  // Basic pay is kept in hundredths, so 40000 becomes '4000000', and an allowance left out becomes
  // '0'. The first two ids in turn show that no id is used twice.
  expect(shell.D.employees).toMatchObject([
    { c: 'EMP-001', n: 'Sana', d: 'Staff', bm: '4000000', alm: '0', uid: uid(1), dt: shell.isoToday(), cur: 'PKR' },
    { c: 'EMP-002', n: 'Ali', uid: uid(2) },
  ]);
});

test('an account that moves to another code while its form is open stays the one that is edited', async () => {
  const { shell, write, save, said } = open();
  const loan = head('1020', 'asset', { fresh: true });
  shell.D.accounts = [loan];
  shell.openAccountHead('1020');
  write({ name: 'Loan to driver' });
  // A download brings what another device opened under that code.
  Object.assign(loan, { c: '1030' });
  shell.D.accounts.push(head('1020', 'asset', { uid: 'safe', sy: 'now', n: 'Safe' }));
  await save();
  expect(said()).toBe('1030 updated');
  expect(shell.D.accounts.map(({ c, n }) => `${c} ${n}`)).toEqual(['1030 Loan to driver', '1020 Safe']);
});
