// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import type { Section } from '../../../public/modules/offline-app/context.ts';
import { installEntryForms } from '../../../public/modules/offline-app/forms/entry-forms.ts';
import { installSheets } from '../../../public/modules/offline-app/frame/sheets.ts';
import { installJournalVoucher } from '../../../public/modules/offline-app/money/journal-voucher.ts';
import { installMoneyForms } from '../../../public/modules/offline-app/money/money-forms.ts';
import { installSpokenEntry } from '../../../public/modules/offline-app/money/spoken-entry.ts';
import type { AccountClass, Party } from '../../../public/shared/shell-records.ts';
import type { SpokenEntry } from '../../../public/shared/voice-entry.ts';
import { openShell } from './shell.ts';

/**
 * Runs the manual voucher and the payout, payin and transfer forms inside a small shell, from
 * typed fields to the journal entry they would post. openForms installs the form sections over a
 * fixed chart and parties, and hands back spies that record each posting and each jump to a party
 * payment. The tests fill controls through write, press save, and compare the recorded entry, the
 * toast or the text on the form. The refusal cases skip the screen and give their lines straight
 * to jvBuildLines.
 */
const money = vi.hoisted(() => [
  { id: 'a1', code: '1000', name: 'Cash in Hand', moneyKind: 'cash' },
  { id: 'a2', code: '1010', name: 'Bank Account', moneyKind: 'bank' },
]);
// Vitest lifts vi.mock above the imports, and vi.hoisted lifts the list along with it, so the two
// money accounts exist whenever a form asks for its cash sources.
vi.mock('../../../public/services/ledger/cash-sources.ts', () => ({ cashSources: () => money }));

const FORM = `<div class="sheetwrap" id="formSheet"><h4 id="formT"></h4><p id="formS"></p>
  <div id="formBody"></div><button id="formSave"></button></div>`;

// DodevaVhellDismissal isn't set through vi.stubGlobal here, so unstubAllGlobals would not remove
// it. It has to be deleted by name, or it would carry over into the next test's shell.
afterEach(() => {
  vi.unstubAllGlobals();
  Reflect.deleteProperty(globalThis, 'DodevaVhellDismissal');
});

function openForms() {
  const post = vi.fn(async (_spec: object) => true);
  const openEntryPartyPayment = vi.fn();
  const ground: Section = () => ({
    persist: () => {},
    isOnItsWay: () => false,
    sendFirst: async () => {},
    // The function handed out for posting is the spy itself, so its first argument is exactly the
    // entry that a form would send.
    reviewedShellJournal: () => post,
    openEntryPartyPayment,
    partyByCode: (list: readonly Party[], code) => list.find(({ c }) => c === code) ?? null,
  });
  vi.stubGlobal('__ZARLEN_MODULES__', ['payroll']);
  const forms = [installSheets, installEntryForms, installSpokenEntry, installJournalVoucher, installMoneyForms];
  const shell = openShell(FORM, [...forms, ground]);
  // PKR has two decimals, which is what turns a typed 1500 into the 150_000 minor units expected
  // below.
  shell.S.cur = 'PKR';
  const head = (c: string, n: string, k: AccountClass, s = '') => ({ c, n, k, s, b: 0 });
  // The chart is replaced as a whole, so the lists of offered accounts below can be compared in
  // full. The last field of a head is the group, and the two advance accounts have none.
  shell.D.accounts = [
    head('1000', 'Cash in Hand', 'asset', 'Bank & Cash'),
    head('1010', 'Bank Account', 'asset', 'Bank & Cash'),
    head('1100', 'Accounts Receivable', 'asset', 'Accounts Receivable'),
    head('1150', 'Employee Advances', 'asset'),
    head('1160', 'Supplier Advances', 'asset'),
    head('1200', 'Inventory', 'asset', 'Inventory'),
    head('1500', 'Fixed Assets', 'asset', 'Fixed Asset'),
    // The group that a new liability has unless another is chosen.
    head('2010', 'Deposits of tenants', 'liability', 'Accounts Payable'),
    head('4200', 'Repairs', 'revenue', 'Service Income'),
    head('6000', 'Rent', 'expense', 'Operating Expense'),
  ];
  // Three states matter here: uploaded, never uploaded (no uid), and uploaded but archived. A
  // voucher line is posted with the uid, so CUST-002 cannot be named on one until it has synced.
  shell.D.customers = [
    { c: 'CUST-001', n: 'Bilal Traders', uid: 'bilal', sy: '1' },
    { c: 'CUST-002', n: 'Not uploaded' },
    { c: 'CUST-003', n: 'Long gone', uid: 'gone', sy: '1', arch: 1 },
  ];
  shell.D.suppliers = [{ c: 'SUPP-001', n: 'Lahore Packaging', uid: 'lahore', sy: '1' }];

  const field = (id: string) => shell.$<HTMLInputElement>(`#${id}`);
  return {
    shell,
    post,
    openEntryPartyPayment,
    field,
    said: () => shell.$('#toast')?.textContent,
    // Each control is looked up just before it is written, because an earlier change may have
    // redrawn the form. Keys are therefore written in the order given: the account of a line comes
    // before its party. An unknown id throws, so a renamed field cannot pass unnoticed.
    write(values: Readonly<Record<string, string>>) {
      for (const [id, value] of Object.entries(values)) {
        const control = field(id);
        if (!control) throw new Error(`There is no #${id}`);
        control.value = value;
        for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }));
      }
    },
    async save() {
      shell.$('#formSave')?.click();
      // Saving is asynchronous and the click returns at once. A timer of zero runs after the
      // promise callbacks already queued, so the spies have been called by the time the test looks
      // at them.
      await new Promise((settled) => setTimeout(settled));
    },
  };
}

/** Account, debit, credit, party. */
type Line = readonly [ac: string, dr?: string, cr?: string, pt?: string];

// The problem expected in each case is the one the person reads. A credit of 0.00 doesn't count as
// a line, so 6000 with 5 stands alone and two lines are missing. Two credits of 5 without a debit
// ask for amounts instead of reporting a difference. 100 against 99.99 is 10000 less 9999 minor
// units, hence 0.01.
test.for<[Line[], string]>([
  [
    [
      ['6000', '12,50'],
      ['1000', '', '12.50'],
    ],
    'A line has an amount that is not a figure',
  ],
  [
    [
      ['6000', '10.005'],
      ['1000', '', '10.005'],
    ],
    'A line has an amount that is not a figure',
  ],
  [
    [
      ['6000', '007'],
      ['1000', '', '7'],
    ],
    'A line has an amount that is not a figure',
  ],
  [
    [
      ['6000', '-5'],
      ['1000', '', '-5'],
    ],
    'A line has an amount that is not a figure',
  ],
  [
    [
      ['', '5'],
      ['1000', '', '5'],
    ],
    'Every line with an amount needs an account',
  ],
  [
    [
      ['6000', '5', '5'],
      ['1000', '', '5'],
    ],
    'A line is either a debit or a credit, not both',
  ],
  [[['6000', '5'], ['1000', '', '0.00'], ['']], 'A journal entry needs at least two lines'],
  [
    [
      ['6000', '', '5'],
      ['1000', '', '5'],
    ],
    'Enter the amounts for this entry',
  ],
  [
    [
      ['6000', '100'],
      ['1000', '', '99.99'],
    ],
    'Out of balance by 0.01 — debits must equal credits',
  ],
  [
    [
      ['1200', '5'],
      ['1000', '', '5'],
    ],
    'Inventory cannot be posted by hand — record a purchase, opening stock or a stock adjustment instead',
  ],
  [
    [
      ['1100', '5'],
      ['1000', '', '5'],
    ],
    'The Accounts Receivable line must name the customer it belongs to',
  ],
  [
    [
      ['1100', '5', '', 'CUST-002'],
      ['1000', '', '5'],
    ],
    'That customer has not uploaded yet — sync first, then post this entry',
  ],
])('the voucher refuses %j', ([lines, problem]) => {
  const { shell } = openForms();
  const typed = lines.map(([ac, dr = '', cr = '', pt = '']) => ({ ac, dr, cr, pt }));
  const built = shell.jvBuildLines(typed);
  // A voucher that is accepted has no error and gives an empty text, which matches none of the
  // problems, so a rule that stops refusing makes its case fail.
  const error = 'error' in built ? built.error : '';
  shell.toast('');
  // An error is either a finished sentence or a pair of a pattern and its values. For the pair,
  // each name in braces is replaced by the value of that name, so both shapes compare as plain
  // text.
  const text = typeof error === 'string' ? error : error[0].replace(/\{(\w+)\}/g, (_, name) => String(error[1][name]));
  expect(text).toBe(problem);
});

test('a voucher keeps what is typed while lines come and go, and posts them exactly', async () => {
  const { shell, field, write, save, post, said } = openForms();
  shell.openForm('jv');
  const meter = () => shell.$('#jvMeter')?.textContent?.replace(/\s+/g, ' ').trim();
  // A new voucher has two lines, the least an entry can have, so neither of them can be removed.
  expect([shell.$('[data-remove]'), meter()]).toEqual([null, 'Debits 0.00Credits 0.00Difference 0.00']);

  write({ 'jv-account-0': '1100', 'jv-debit-0': '70.5' });
  // Accounts Receivable asks for a customer. The one that never uploaded is left out, while the
  // archived one can still be named.
  expect([...(field('jv-party-0')?.children ?? [])].map((option) => option.getAttribute('value'))).toEqual([
    ...['', 'CUST-001', 'CUST-003'],
  ]);
  write({ 'jv-party-0': 'CUST-001' });
  shell.$('#jvAdd')?.click();
  // The added line has index 2. Text such as 1e3 is no figure even though JavaScript would read it
  // as 1000, and the meter then says so instead of showing totals that leave it out.
  write({ 'jv-account-2': '4200', 'jv-credit-2': '70.50', 'jv-credit-1': '1e3' });
  expect(meter()).toBe('Check the amountsnot a figure');
  // Removing the middle line takes the bad figure with it and keeps what was typed in the others.
  // With two lines left the remove buttons go away again.
  shell.$('[data-remove="1"]')?.click();
  expect([meter(), shell.$('[data-remove]')]).toEqual(['Debits 70.50Credits 70.50Balanced', null]);

  await save();
  // 70.5 and 70.50 both become 7050 minor units. The party is sent by its uid, bilal, and not by
  // the code CUST-001, and an empty memo becomes "Manual entry".
  expect(post.mock.calls).toEqual([
    [
      {
        lines: [
          { accountCode: '1100', debitMinor: 7_050, creditMinor: 0, partyId: 'bilal' },
          { accountCode: '4200', debitMinor: 0, creditMinor: 7_050 },
        ],
        memo: 'Manual entry',
        entryDate: shell.isoToday(),
      },
    ],
  ]);
  expect(said()).toBe('');

  // Another account is another party's.
  shell.openForm('jv');
  write({ 'jv-account-0': '1100' });
  write({ 'jv-party-0': 'CUST-001' });
  // The code is the same as before, yet the change event alone empties the party.
  write({ 'jv-account-0': '1100' });
  expect(field('jv-party-0')?.value).toBe('');
});

// Money that leaves credits the first account and money that arrives debits it. A transfer goes
// from the first to the second, so the second is debited. Without a memo the text is built from
// the party and the account name in small letters; with one, the party is added after it.
test.for([
  ['payout', { first: '1000', second: '6000', party: 'Ahmed' }, ['6000', '1000'], 'Cash paid to Ahmed as rent'],
  ['payin', { first: '1010', second: '4200' }, ['1010', '4200'], 'Received as repairs'],
  ['payin', { first: '1010', second: '2010' }, ['1010', '2010'], 'Received as deposits of tenants'],
  ['xfer', { first: '1000', second: '1010' }, ['1010', '1000'], 'Transfer from Cash in Hand to Bank Account'],
  // Whoever isn't in the khata stands nowhere else.
  ['payout', { first: '1000', second: '6000', party: 'Ahmed', memo: 'June' }, ['6000', '1000'], 'June · Ahmed'],
] as const)('%s debits and credits the right accounts', async ([kind, fields, [debit, credit], memo]) => {
  const { shell, write, save, post } = openForms();
  shell.openForm(kind);
  write(Object.fromEntries(Object.entries(fields).map(([name, value]) => [`form-${name}`, value])));
  write({ 'form-amount': '1500' });
  await save();
  const lines = [
    { accountCode: debit, debitMinor: 150_000, creditMinor: 0 },
    { accountCode: credit, debitMinor: 0, creditMinor: 150_000 },
  ];
  expect(post.mock.calls).toMatchObject([[{ lines, memo, entryDate: shell.isoToday() }]]);
});

// Of the ten accounts in the chart only three are offered, after an empty option. Cash,
// receivables, advances and inventory are missing from both lists, and a payout doesn't offer
// revenue nor a payin an expense.
test.for([
  ['payout', ['', '6000', '2010', '1500']],
  // Money that was held back or lent comes home.
  ['payin', ['', '4200', '2010', '1500']],
] as const)('%s offers no accounts that documents move, and the usual ones first', ([kind, accounts]) => {
  const { shell, field } = openForms();
  shell.openForm(kind);
  const offered = [...(field('form-second')?.children ?? [])].map((option) => option.getAttribute('value'));
  expect(offered).toEqual(accounts);
});

// Names match whatever their case and spacing. A supplier paid or a customer paying gets a button
// that opens the right payment with party and amount filled in. Money from a supplier only gets
// advice, and an archived party gets no notice, so that entry is posted.
test.for([
  ['payout', '  lahore   PACKAGING ', /Record this as a supplier payment/, ['pay', 'SUPP-001', '250']],
  ['payin', 'Bilal Traders', /Record this as a customer payment/, ['rcpt', 'CUST-001', '250']],
  ['payin', 'Lahore Packaging', /supplier refund from their khata \(Returns \/ refunds\), not as income\./, null],
  ['payout', 'Long gone', null, null],
] as const)('%s money of “%s” belongs to the khata', async ([kind, name, notice, payment]) => {
  const { shell, write, save, post, said, openEntryPartyPayment } = openForms();
  shell.openForm(kind);
  write({ 'form-amount': '250', 'form-first': '1000', 'form-second': kind === 'payin' ? '4200' : '6000' });
  write({ 'form-party': name });
  const text = shell.$('#form-heard')?.textContent ?? '';
  expect(notice ? notice.test(text) : text === '').toBe(true);
  shell.$('[data-record-party]')?.click();
  expect(openEntryPartyPayment.mock.calls).toEqual(payment ? [payment] : []);
  await save();
  // The notice is more than a hint: while it stands, saving posts nothing and the toast explains
  // why.
  expect(post).toHaveBeenCalledTimes(notice ? 0 : 1);
  if (notice) expect(said()).toMatch(/^This person is in your khata/);
});

test('words fill the form, say what is doubtful, and follow into another kind of form', () => {
  const { shell, write, field } = openForms();
  // The credit side has no code but describes an account the chart lacks, which the form can offer
  // to add. The angle brackets in its name show whether it is escaped: as raw markup they would
  // vanish from the text.
  const entry: SpokenEntry = {
    kind: 'transfer',
    amount: '5000',
    debit: { code: '1010' },
    credit: { code: '', missing: { name: 'Petty <cash>', kind: 'asset', sub: 'Bank & Cash' } },
    payee: null,
    problems: ['Which account?'],
  };
  vi.stubGlobal('ZarlenVoiceEntry', { parse: () => entry });
  shell.openForm('payin');
  write({ 'form-words': 'Deposit 5000 in bank' });
  // A payin debits its first account, so 1010 lands there, and the second stays empty because the
  // credit has no code.
  expect([field('form-amount')?.value, field('form-first')?.value, field('form-second')?.value]).toEqual([
    ...['5000', '1010', ''],
  ]);
  const heard = shell.$('#form-heard')?.textContent;
  expect(heard).toMatch(/Which account\?.*suggest another transaction type.*Add account “Petty <cash>” \(Asset\)/s);

  // In a transfer the debited account is the second one, so 1010 moves there from the first field,
  // and the spoken words are kept.
  write({ 'form-kind': 'xfer' });
  expect([shell.$('#formT')?.textContent, field('form-words')?.value, field('form-second')?.value]).toEqual([
    ...['Transfer', 'Deposit 5000 in bank', '1010'],
  ]);
});
