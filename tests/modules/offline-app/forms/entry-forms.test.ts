// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installEntryForms } from '../../../../public/modules/offline-app/forms/entry-forms.ts';
import { installCreateSheet } from '../../../../public/modules/offline-app/frame/create-sheet.ts';
import { installCashWarning } from '../../../../public/modules/offline-app/money/cash-warning.ts';
import { installCreateRights } from '../../../../public/modules/offline-app/session/create-rights.ts';
import {
  dateField,
  fieldForm,
  moneyField,
  partyField,
  quantityField,
  type SaveForm,
  textField,
} from '../../../../public/services/forms/shell-form-runtime.ts';
import { installBuildActions } from '../../../../public/services/frame/shell-build-actions.ts';
import { closePages, openPages } from '../pages.ts';

afterEach(() => {
  closePages();
  Reflect.deleteProperty(globalThis, 'DodevaVhellBuildActions');
});

function openForms() {
  installBuildActions();
  // Balances by account code, in the smallest unit; a code that isn't set counts as zero. Tests
  // fill the map after the shell is open.
  const balances = new Map<string, bigint>();
  const pages = openPages({
    more: [installEntryForms, installCashWarning, installCreateRights, installCreateSheet],
  });
  const { shell, click } = pages;
  vi.stubGlobal('__ZarlenCanonicalRead', {
    available: () => true,
    accountBalanceByCode: (code: string) => balances.get(code) ?? 0n,
  });
  shell.S.cur = 'PKR';
  const form = (save: SaveForm) => ({
    t: 'Add Fixed Asset',
    s: '',
    // The code field is disabled from the start, so a test can see that the end of a save unlocks
    // the name but leaves this field as it was.
    body: () => '<input id="form-name"><input id="form-code" disabled>',
    init: () => save,
  });
  return {
    ...pages,
    balances,
    form,
    isOpen: () => shell.$('#formSheet')?.classList.contains('on'),
    disabled: () => ['#form-name', '#form-code', '#formSave'].map((id) => shell.$<HTMLInputElement>(id)?.disabled),
    /** Ends when the save has. */
    async press() {
      click('#formSave');
      await new Promise((settled) => setTimeout(settled));
    },
    write(fields: Readonly<Record<string, string>>) {
      // Sets the values without any events, and passes over a name that has no field.
      for (const [name, value] of Object.entries(fields)) {
        const field = shell.$<HTMLInputElement>(`#form-${name}`);
        if (field) field.value = value;
      }
    },
  };
}

// The last value tells whether the sheet stays open. A false answer and a rejection both keep it,
// together with the draft, and an Error without a message gets a general text.
test.for<[string, SaveForm, string | undefined, boolean]>([
  ['refuses', () => false, undefined, true],
  ['fails', () => Promise.reject(new Error('The period is closed')), 'The period is closed', true],
  ['fails without a word', () => Promise.reject(new Error()), 'Entry was not saved. Your draft is kept.', true],
  ['saves', () => true, undefined, false],
])('a form that %s', async ([, save, message, staysOpen]) => {
  const { shell, form, isOpen, disabled, press, said, write } = openForms();
  shell.FORMS_STATE.asset = form(save);
  shell.openForm('asset');
  write({ name: 'Van' });
  await press();
  expect(isOpen()).toBe(staysOpen);
  expect(said() || undefined).toBe(message);
  expect(disabled()).toEqual([false, true, false]);
  expect(shell.$<HTMLInputElement>('#form-name')?.value).toBe('Van');
});

test('a late answer leaves the form that was opened since alone, and a second press sends nothing twice', async () => {
  const { shell, form, isOpen, press, disabled } = openForms();
  // The test holds back the answer of each save, so it can let one arrive after another form has
  // been opened.
  const answers: ((saved: boolean) => void)[] = [];
  const save = vi.fn(() => new Promise<boolean>((answer) => answers.push(answer)));
  shell.FORMS_STATE.asset = form(save);
  shell.FORMS_STATE.employee = form(() => true);
  shell.openForm('asset');
  await press();
  // The first save is still pending and the controls are locked, so this press must not send the
  // asset a second time.
  await press();
  expect(save).toHaveBeenCalledOnce();
  expect(disabled()).toEqual([true, true, true]);

  shell.openForm('employee');
  // A true answer closes the sheet of its own form. This one belongs to the asset, so the employee
  // form must stay open with its fields unlocked.
  answers[0]?.(true);
  await Promise.resolve();
  expect([isOpen(), disabled()]).toEqual([true, [false, true, false]]);
});

test('only a form that edits gets the record, so that no edit can become a second record', () => {
  const { shell, form } = openForms();
  const bodies = { customer: vi.fn(() => ''), asset: vi.fn(() => '') };
  // This form declares edits, so it gets the record and its title turns from Add to Edit. The
  // asset form is opened with the same record but receives undefined; if it showed the record,
  // saving could create a copy.
  shell.FORMS_STATE.customer = { ...form(() => true), t: 'Add Customer', edits: true, body: bodies.customer };
  shell.FORMS_STATE.asset = { ...form(() => true), body: bodies.asset };
  const record = { c: 'CUST-001' };
  shell.openForm('customer', record);
  expect([shell.$('#formT')?.textContent, bodies.customer.mock.calls]).toEqual(['Edit Customer', [[record]]]);
  shell.openForm('asset', record);
  expect([shell.$('#formT')?.textContent, bodies.asset.mock.calls]).toEqual(['Add Fixed Asset', [[undefined]]]);
});

test('a form of fields reads them exactly, and names the first one that is wrong', async () => {
  const { shell, press, said, write, isOpen } = openForms();
  // The arch mark keeps the second customer out of the list, which begins with an empty choice.
  shell.D.customers.push({ c: 'CUST-001', n: 'Bilal <b>' }, { c: 'CUST-002', n: 'Gone', arch: 1 });
  const save = vi.fn(() => true);
  shell.FORMS_STATE.asset = fieldForm(shell, {
    t: 'Add Fixed Asset',
    s: '',
    fields: () => ({
      name: textField('Name', { needs: 'Enter a name' }),
      cost: moneyField('Cost', { required: true, positive: true }),
      qty: quantityField('Quantity', { positive: false }),
      customer: partyField('Customer', 'customers'),
      date: dateField(),
    }),
    save,
  });
  shell.openForm('asset');
  expect([...(shell.$('#form-customer')?.children ?? [])].map((option) => option.getAttribute('value'))).toEqual([
    '',
    'CUST-001',
  ]);

  // Each step keeps what the earlier ones typed, so the first wrong field moves further down. The
  // quantity is never typed: since it needn't be positive, empty reads as 0. The date starts at
  // today.
  const steps = [
    [{}, 'name', 'Enter a name'],
    [{ name: ' Van ' }, 'cost', 'Cost: enter an amount'],
    [{ cost: '10.005' }, 'cost', 'Cost: PKR has 2 decimal places'],
    [{ cost: '1,250.5' }, 'customer', 'Pick a customer'],
  ] as const;
  for (const [typed, field, message] of steps) {
    write(typed);
    await press();
    const invalid = shell.$$('#formBody [aria-invalid="true"]').map(({ id }) => id);
    expect([said(), invalid, document.activeElement?.id]).toEqual([message, [`form-${field}`], `form-${field}`]);
  }
  write({ customer: 'CUST-001' });
  await press();
  expect(isOpen()).toBe(false);
  // The save gets values that are already read: the cost as 125,050 and as 1250.50, the customer
  // as a record and not as a code. The second argument is undefined because no record is being
  // edited.
  expect(save.mock.calls).toEqual([
    [
      {
        name: 'Van',
        cost: { minor: 125_050n, major: '1250.50' },
        qty: { scaled: 0n, n: 0, text: '0' },
        customer: shell.D.customers[0],
        date: shell.isoToday(),
      },
      undefined,
    ],
  ]);
});

test('cash that falls below zero is told once, until it has recovered', async () => {
  const { shell, balances, platform, said } = openForms();
  shell.D.accounts = [
    { c: '1000', n: 'Cash', k: 'asset', s: 'Bank & Cash', b: 0 },
    { c: '1015', n: 'HBL', k: 'asset', s: 'Bank & Cash', b: 0 },
  ];
  // A register has an id of its own; the account stands beside it.
  shell.D.banks = [{ c: 'BNK-HBL', n: 'HBL', x: '1015', t: 'Bank', b: 0 }];
  // Amounts are in the smallest unit. The Saved message comes first and the warning is read 2.4
  // seconds later; ten more seconds let it disappear before the next round.
  const saved = async (cash: bigint, bank: bigint) => {
    balances.set('1000', cash).set('1015', bank);
    shell.toast('Saved');
    shell.warnIfCashBelowZero();
    await platform.advance(2_400);
    const told = said();
    await platform.advance(10_000);
    return told;
  };
  expect(await saved(100n, -123_456n)).toMatch(/^⚠ Below zero: HBL \u2066-1,234\.56\u2069 — /);
  // The bank is still below zero and has sunk further, yet Cash alone is new and gets named. In
  // the round after this one both are known, and nothing is said.
  expect(await saved(-1n, -200_000n)).toMatch(/^⚠ Below zero: Cash \u2066-0\.01\u2069 — /);
  expect(await saved(-2n, -200_000n)).toBe('');
  // Zero counts as recovered, so the -1 that follows is told again.
  await saved(0n, 0n);
  expect(await saved(-1n, 0n)).toMatch(/Cash/);
});

test.for([
  ['owner', 'retail', ['payout', 'rcpt', 'customer', 'jv', 'asset', 'grn', 'itemcost']],
  ['accountant', 'retail', ['payout', 'rcpt', 'jv', 'account']],
  ['cashier', 'retail', ['rcpt']],
  ['auditor', 'retail', []],
  ['owner', 'service', ['payout', 'rcpt', 'customer', 'jv', 'asset', 'itemcost']],
] as const)('what the %s of a %s business may begin', ([role, biz, offered]) => {
  const { shell, business, click } = openForms();
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => true, session: () => null });
  business.role = role;
  shell.S.biz = biz;
  click('#zarlenFab');
  const forms = shell.$$('#createSheet [data-sheet]').map(({ dataset }) => dataset.sheet);
  const asked = ['payout', 'rcpt', 'customer', 'jv', 'account', 'asset', 'grn', 'itemcost'];
  // The order comes from the list of asked forms and not from the sheet, and forms outside that
  // list are ignored. The account form is compared for the accountant alone.
  expect(asked.filter((form) => forms.includes(form) && (form !== 'account' || role === 'accountant'))).toEqual(
    offered,
  );
  expect(shell.$('#qgrid')?.textContent === 'Your role can’t enter anything here.').toBe(role === 'auditor');
});
