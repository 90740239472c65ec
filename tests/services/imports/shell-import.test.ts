// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Phrase } from '../../../public/core/phrases.ts';
import { installImports } from '../../../public/modules/offline-app/book/imports.ts';
import { installRecordMarks } from '../../../public/modules/offline-app/sync/record-marks.ts';
import { installUpload } from '../../../public/modules/offline-app/sync/upload.ts';
import { installChartShapedFile } from '../../../public/services/imports/shell-chart-shaped-file.ts';
import { TEMPLATES } from '../../../public/services/imports/shell-import/kinds.ts';
import { otherSidesIn, owedQuestions } from '../../../public/services/imports/shell-import/owed-question.ts';
import { refusedFile } from '../../../public/services/imports/shell-import/refusals.ts';
import { reviewImport } from '../../../public/services/imports/shell-import/review.ts';
import { installImport } from '../../../public/services/imports/shell-import.ts';
import { installImportOpeningBalances } from '../../../public/services/imports/shell-import-opening-balances.ts';
import { installOpeningBalanceLine } from '../../../public/services/imports/shell-opening-balance-line.ts';
import { installPartyShapedFile } from '../../../public/services/imports/shell-party-shaped-file.ts';
import { toCSV } from '../../../public/shared/csv-cell.ts';
import type { FakeRequest } from '../../fakes/network.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { openShell, type TestShell } from '../../modules/offline-app/shell.ts';

/**
 * Renewed before each test. The helpers below read it when they are called, so they must run
 * inside a test and not while the tables are built.
 */
let shell: TestShell;

beforeEach(() => {
  const platform = fakePlatform();
  const names = ['Import', 'ImportOpeningBalances', 'OpeningBalanceLine', 'ChartShapedFile', 'PartyShapedFile'];
  // These hang on globalThis and not on the shell, so they would outlive the test that installed
  // them.
  for (const name of names) Reflect.deleteProperty(globalThis, `DodevaVhell${name}`);
  installChartShapedFile();
  installPartyShapedFile();
  installOpeningBalanceLine();
  installImportOpeningBalances(platform);
  installImport(platform);
  // Takes the place of the app's saving, drawing and pulling, which these tests don't need.
  // saySaved goes straight to the toast, which is where toast() below reads how an import ended.
  const rest = {
    newUid: platform.random.uuid,
    persist: vi.fn(),
    syncUI: vi.fn(),
    pullNow: vi.fn(async () => 0),
    saySaved: async (phrase: Phrase) => shell.toast(phrase),
  };
  shell = openShell(
    '<div id="overlay-root"></div>',
    [installRecordMarks, installUpload, installImports, () => rest],
    platform,
  );
  // Online is the usual case here, in which rows may go to the server. Tests that want the outcome
  // in shell.D alone set this to false first.
  shell.S.online = true;
});
// One test puts a device book on the global scope, and the next must not find it there.
afterEach(() => void vi.unstubAllGlobals());

const toast = () => shell.$('#toast')?.textContent;
/** Answers every row as imported, and keeps what was sent. */
function answerImports(path: string) {
  // Handed out while still empty and filled as requests arrive, so a test looks at it after the
  // import has ended. It goes on growing over several imports, which is why some tests take a
  // slice or the last entry.
  const sent: Record<string, unknown>[] = [];
  shell.platform.network.answer(`POST /api${path}`, ({ body }: FakeRequest) => {
    // Goods travel under products, the other kinds under rows.
    const { rows, products } = body as Record<string, Record<string, unknown>[]>;
    const part = rows ?? products ?? [];
    sent.push(...part);
    // Both counts are given, so the same answer serves for either address.
    return { body: { imported: part.length, created: part.length } };
  });
  return sent;
}

// The opening template is left out because it doesn't send rows to an address of its kind: it
// becomes one entry, with tests of its own at the end.
test.each(Object.entries(TEMPLATES).filter(([kind]) => kind !== 'opening'))(
  'the template of %s can be imported as it is',
  async (kind, { columns, examples }) => {
    const path = { customers: '/import/customers', suppliers: '/import/suppliers', items: '/products/bulk-import' }[
      kind
    ];
    const own: Record<string, string> = { taxcodes: 'tax-codes', taxrates: 'tax-rates', bankaccounts: 'bank-accounts' };
    // Items have an address of their own, three kinds are written there with a hyphen, and the
    // rest go by their kind as it stands.
    answerImports(path ?? `/import/${own[kind] ?? kind}`);
    // n must equal the number of examples, so a template row that was dropped in silence would
    // fail as well.
    expect(await shell.importCSV(kind, toCSV(columns, examples))).toMatchObject({ ok: true, n: examples.length });
  },
);

test('the headings of any list may be written otherwise, below a title', async () => {
  const rates = answerImports('/import/tax-rates');
  await shell.importCSV('taxrates', 'Rates of 2026\nCode,Rate,Valid From\nGST,17%,2026-01-01');
  // toEqual allows no further fields: the title above the headings leaves no row behind, 17%
  // becomes the number 17, and the mode that the file doesn't mention is filled in.
  expect(rates).toEqual([{ tax_code: 'GST', rate_percent: 17, mode: 'exclusive', valid_from: '2026-01-01' }]);
  const banks = answerImports('/import/bank-accounts');
  await shell.importCSV('bankaccounts', 'Account code,Institution\n1010,Meezan');
  // A name that the file lacks goes out as null and isn't made up from the institution.
  expect(banks).toEqual([{ account_code: '1010', name: null, institution: 'Meezan' }]);
});

describe('a file with a wrong row is refused whole, with the row', () => {
  const accounts = 'code,name,classification,opening_balance';
  const items = 'sku,name,unit_cost,total_value,opening_qty,sale_price,tax_rate';
  // In each case one wrong cell or row is enough. Telephones are compared by their digits and
  // names without case, so ALI with 03001 repeats Ali with 0300-1. An unquoted 1,250 splits into
  // two cells and gives three values under two headings. For the goods, 3744 times 25 is 93600.00,
  // so a total of 93600.27 contradicts the cost.
  test.each<[kind: string, head: string, row: string, problem: string]>([
    ['customers', 'name,code', 'Ali,C-1\nNoor,C-1', 'duplicate code C-1'],
    ['customers', 'name,phone', 'Ali,0300-1\nALI,03001', 'row 3: ALI is in this file before'],
    ['customers', 'name,phone', 'Ali,9.23001E+11', 'row 2: the spreadsheet has shortened a number to 9.23001E+11'],
    ['customers', 'who,phone', 'Ali,0300-1', 'this file has no column "name"'],
    ['customers', 'name,opening_balance', 'Ali,"12,50"', 'the opening balance of Ali is not an amount'],
    ['customers', 'name,opening_balance', 'Ali,1.250', '1.250 could be 1250 or 1.25'],
    ['customers', 'name,opening_balance', 'Ali,"0,125"', 'the opening balance of Ali is not an amount'],
    ['customers', 'name,opening_balance', 'Ali,1,250', 'row 2: it has more values than there are headings'],
    ['customers', 'name,credit_limit', 'Ali,-5', 'Ali credit limit cannot be negative'],
    ['accounts', accounts, '4000,Sales Revenue,revenue,100', '4000 is revenue; conversion openings belong'],
    ['accounts', accounts, '1000,Cash,asset,0', '1000 already exists as Cash in Hand (asset)'],
    ['items', items, 'A,Tea,,,"1,000",,', 'the quantity of A is not a number'],
    ['items', items, 'A,Tea,,,1.00001,,', 'the quantity of A has more than four decimals'],
    ['items', items, 'A,Tea,,,5,,', 'A has a quantity, but not what it cost'],
    ['items', items, 'A,Tea,,50,,,', 'A has a value, but no quantity'],
    ['items', items, 'A,Tea,3744,93600.27,25,,', 'A: cost times quantity is 93600.00, but the total says 93600.27'],
    ['items', items, 'A,Tea,,,,,usual', 'A tax rate is not a number'],
    ['journal', 'date,debit_account,credit_account,amount', '2026-08-01,1000,3000,0', 'row 2 amount must be'],
    ['journal', 'date,debit_account,credit_account,amount', '01/08/2026,1000,3000,5', '01/08/2026 could be two'],
    ['taxrates', 'tax_code,rate_percent,valid_from', 'GST,17.12345,2026-01-01', 'row 2 rate_percent must have'],
  ])('%s: %s %s', async (kind, head, row, problem) => {
    const outcome = await shell.importCSV(kind, `${head}\n${row}`);
    expect(outcome).toMatchObject({ ok: false, error: expect.stringContaining(problem) });
    // The problem has to follow the colon at once, so the texts in the table are the beginnings of
    // the messages, not just parts of them.
    expect(toast()).toContain(`Import refused: ${problem}`);
    // Sound rows of the same file mustn't get through either: nothing has gone to the server, and
    // the book of the device is as empty as before.
    expect(shell.platform.network.requests).toEqual([]);
    expect([shell.D.customers, shell.D.items]).toEqual([[], []]);
  });
});

test('what was bought and sold of goods is never taken for their prices', async () => {
  // Beside a rate of 1250, the 20 and 15 under purchase and sale may well be quantities. Taken as
  // prices they would spoil the register, so the import stops with a question.
  const register = await shell.importCSV('items', 'item,rate,purchase,sale\nTea,1250,20,15');
  expect(register).toMatchObject({ ok: false, error: expect.stringContaining('Are "Purchase" and "Sale" prices?') });
  // Price stands above Cost and Sale, so neither row is a full heading by itself. For customers a
  // split heading with Dr and Cr in its second row is read, as a case further down shows.
  const twice = await shell.importCSV('items', 'Item,Price,\n,Cost,Sale\nTea,40,50');
  expect(twice).toMatchObject({ ok: false, error: expect.stringContaining('stand in two rows') });
  expect(shell.D.items).toEqual([]);
});

test('all that is wrong in a file is named at once, by its place in the spreadsheet', async () => {
  // The row of bare commas is no entry but keeps its number, so Noor is on row 4 and Zain on row
  // 6, as the spreadsheet shows them. The heading is row 1.
  const file = 'name,phone,opening_balance\nAli,,5\n,,\nNoor,,five\nBilal,,6\nZain,9.23001E+11,\n';
  await shell.importCSV('customers', file);
  const lines = () => [...document.querySelectorAll('.import-refusals li')].map(({ textContent }) => textContent);
  expect(lines()).toEqual([
    'Row 4: the opening balance of Noor is not an amount. It says "five". Write the amount alone, such as 1250.50.',
    expect.stringMatching(/^row 6: the spreadsheet has shortened a number/),
  ]);
  // The 2000 rows are all wrong in the same way and share one line: row 2 is named first, then the
  // ten rows from 3 to 12, which leaves 2000 - 1 - 10 = 1989.
  await shell.importCSV('customers', `name,opening_balance\n${'Ali,5 each\n'.repeat(2000)}`);
  expect(lines()).toEqual([expect.stringMatching(/^Row 2: .*"5 each".*\(also in rows 3, 4, .*, 12 and 1989 more\)$/)]);
  // The later of two equal codes is the one refused. Different codes make different messages, so
  // these two aren't joined into one line.
  await shell.importCSV('customers', 'name,code\nAli,C-1\nNoor,C-2\nZain,C-1\nBilal,C-2');
  expect(lines()).toEqual(['Row 4: duplicate code C-1', 'Row 5: duplicate code C-2']);
  answerImports('/import/customers');
  await shell.importCSV('customers', 'name,phone,opening_balance\nAli,,5');
  // A successful import takes away the list of the refused one before it. Otherwise the person
  // would go on correcting rows that are in already.
  expect(lines()).toEqual([]);
});

test('figures in Urdu digits count as they do anywhere else, and names stay as they are written', async () => {
  // The name has an Urdu digit too and keeps it, while the telephone and the amount are turned
  // into plain digits. The amount uses the Arabic marks for thousands and decimals: it is 1250.50,
  // or 125050 in minor units.
  const people = answerImports('/import/customers');
  await shell.importCSV('customers', 'name,phone,opening_balance\nدکان ۵,۰۳۰۰۱۲۳۴۵۶۷,"۱٬۲۵۰٫۵۰"');
  expect(people).toMatchObject([{ name: 'دکان ۵', phone: '03001234567', opening_balance_minor: 125_050 }]);
  const goods = answerImports('/products/bulk-import');
  await shell.importCSV('items', 'name,opening_qty,unit_cost\nچائے,۱٫۵,۲۰۰');
  expect(goods).toMatchObject([{ opening_qty: '1.5', purchase_price: '200.00' }]);
});

test('amounts may stand there as a spreadsheet or a shopkeeper writes rupees', async () => {
  shell.S.cur = 'PKR';
  const people = answerImports('/import/customers');
  // Brackets mean a minus, so (500.00) becomes -50000, and a dash by itself means no amount, so it
  // becomes null and not 0. The grouping in lakhs gives 125000.50, or 12500050 in minor units.
  const owed = ['"1,250.00 Rs."', '"Rs. 1,250/-"', '"Rs1,25,000.50"', 'PKR 5', '"(500.00)"', ' -   ', '-Rs. 5'];
  // The place in the list makes each name different, since a repeated name could be refused before
  // its amount is looked at.
  const file = `name,opening_balance\n${owed.map((amount, at) => `Ali ${at},${amount}`).join('\n')}`;
  await shell.importCSV('customers', file);
  expect(people.map((row) => row.opening_balance_minor)).toEqual([
    125_000,
    125_000,
    12_500_050,
    500,
    -50_000,
    null,
    -500,
  ]);
  // Pounds aren't taken from a list in rupees.
  shell.S.cur = 'GBP';
  expect(await shell.importCSV('customers', 'name,opening_balance\nNoor,Rs. 5')).toMatchObject({ ok: false });
  // The currency decides how many decimals an amount has. KD 1.250 has three and is 1250 minor
  // units, while a case further up refuses a bare 1.250 because it could be 1250 or 1.25.
  for (const [cur, amount, minor] of [
    ['AED', '"Dhs. 1,250"', 125_000],
    ['KWD', 'KD 1.250', 1250],
    ['SAR', '5 ر.س', 500],
  ] as const) {
    shell.S.cur = cur;
    await shell.importCSV('customers', `name,opening_balance\n${cur},${amount}`);
    // The last entry is this round's, as the array still holds the rows of the earlier imports in
    // this test.
    expect(people.at(-1)).toMatchObject({ name: cur, opening_balance_minor: minor });
  }
});

test('how customers are reached and when they pay comes with them, to the server and to the book of this device', async () => {
  const people = answerImports('/import/customers');
  const terms = 'ali@shop.example,"Main Bazaar, Lahore",1234567-8,14';
  const head = 'name,email,address,tax_number,payment_terms_days';
  // With a credit limit in the file, the row is looked for in what the server got.
  await shell.importCSV('customers', `${head},credit_limit\nAli,${terms},500`);
  const [email, address] = ['ali@shop.example', 'Main Bazaar, Lahore'];
  expect(people).toMatchObject([{ email, address, tax_number: '1234567-8', payment_terms_days: 14 }]);
  await shell.importCSV('customers', `${head}\nNoor,${terms}`);
  // This file has no credit limit and its row lands in the book of the device. The list must have
  // exactly one entry, so the import of Ali before it wrote nothing here.
  expect(shell.D.customers).toMatchObject([{ n: 'Noor', em: email, ad: address, tn: '1234567-8', dd: 14 }]);
  expect(await shell.importCSV('customers', `${head}\nZain,,,,soon`)).toMatchObject({ ok: false });
});

test('the cost of opening stock comes from its whole value, and lakhs are read as they are written', async () => {
  const sent = answerImports('/products/bulk-import');
  // Tea has no unit cost, so it is worked out: 29.61 / 6 = 4.935, rounded to 4.94. The rounded
  // cost times 6 is 29.64, so it can't be checked against the total again. Rice has no code and no
  // rate, and gets a new code and the class zero.
  const file =
    'name,sku,total_value,opening_qty,sale_price,tax_rate\nTea,A,29.61,6.0,"1,25,000",18%\nRice,,"3,744",1,,';
  await shell.importCSV('items', file);
  expect(sent).toMatchObject([
    { sku: 'A', purchase_price: '4.94', opening_qty: '6', selling_price: '125000.00', tax_class: 'standard' },
    { sku: 'SKU-1002', purchase_price: '3744.00', opening_qty: '1', selling_price: '0.00', tax_class: 'zero' },
  ]);
  // Goods that went to the server aren't written into the device's own list by the import as well.
  expect(shell.D.items).toEqual([]);
});

describe('who owes whom is read as the list says it', () => {
  // 1000 Dr less 500 Cr is 500 Dr, so the last row agrees with the two above it. It is a sum and
  // not a person, and must not come in as a third.
  const people = 'Ali,"1,000.00 Dr"\nNoor,500.00 Cr\nTotal,500.00 Dr';
  // A positive figure is the usual side of the kind: customers who owe, suppliers who are owed.
  // That is why the same rows change their signs between the first two cases. A word or letter for
  // the side beats the sign, so "-1,000" beside S is 100000. A letter under Class says nothing of
  // sides, so there Noor's minus counts. Where debts, payments and a balance stand side by side,
  // the balance is taken: 1000 - 300 = 700.
  test.each<[kind: string, file: string, owed: number[]]>([
    ['customers', `name,balance\n${people}`, [100_000, -50_000]],
    ['suppliers', `name,balance\n${people}`, [-100_000, 50_000]],
    ['customers', 'Party Name,Balance,Type\nAli,"1,000",Dr\nNoor,500,CR.\nTotal,500,Dr', [100_000, -50_000]],
    ['customers', 'Party,Type,Balance,Phone\nAli,D,1000,1\nNoor,C,500,2\nZain,,0,3', [100_000, -50_000, 0]],
    ['customers', 'Party,Balance,\nAli,"-1,000",S\nNoor,500,H', [100_000, -50_000]],
    ['suppliers', 'Particulars,Name,Debit,Credit\nx,Ali,1000,\nx,Noor,,500', [-100_000, 50_000]],
    ['customers', 'Party,Receivable Balance,Payable Balance\nAli,1000,0\nNoor,0,500', [100_000, -50_000]],
    ['customers', 'Party,Class,Balance\nAli,A,1000\nNoor,C,-500', [100_000, -50_000]],
    ['customers', 'Name,Balance,Dr/Cr\nAli,1000,Dr\nNoor,500,Credit Balance\nZain,0,-', [100_000, -50_000, 0]],
    ['customers', 'Name,Balance,Status\nAli,1000,You’ll get\nNoor,500,You will give', [100_000, -50_000]],
    ['customers', 'Naam,Lene hain,Dene hain\nAli,1000,\nNoor,,500', [100_000, -50_000]],
    ['customers', 'Name,Balance,Remarks\nAli,1000,due\nNoor,500,Advance', [100_000, -50_000]],
    ['suppliers', 'Name,Due,Advance\nMills,1000,0\nGul,0,500', [100_000, -50_000]],
    ['customers', 'Name,Balance\nAli,"1,20,000"\nNoor,500-\nZain,500 (advance)', [12_000_000, -50_000, -50_000]],
    ['customers', 'Name,Udhaar,Jama,Baqaya\nAli,1000,300,700\nNoor,0,500,-500', [70_000, -50_000]],
    ['customers', 'Customer,,Balance,\nName,Phone,Dr,Cr\nAli,1,1000,\nNoor,2,,500', [100_000, -50_000]],
    [
      'accounts',
      'Books\nCode,Account name,Type,Sub type,Balance\n1015,Shop,Asset,Deposit,1000\n1016,Bank,Asset,,500 Cr\nTotal,,,,500',
      [100_000, -50_000],
    ],
  ])('%s: %s', async (kind, file, owed) => {
    const sent = answerImports(`/import/${kind}`);
    await shell.importCSV(kind, file);
    // A row without a balance may carry null or lack the field, and both count as 0 here.
    expect(sent.map((row) => row.opening_balance_minor ?? 0)).toEqual(owed);
  });

  test('and where it doesn’t say, as the person does', async () => {
    const sent = answerImports('/import/suppliers');
    // A minus for a supplier would normally mean that the supplier owes. Naming the kind in
    // otherSides turns the whole list round, so -500 becomes 50000 owed to Mills.
    await shell.importCSV('suppliers', 'name,balance\nMills,-500', { otherSides: ['suppliers'] });
    expect(sent).toMatchObject([{ opening_balance_minor: 50_000 }]);
    // Gives the text of each choice that the form offers, or an empty list where nothing needs
    // asking.
    const asked = (rows: string) => {
      const form = document.createElement('form');
      form.innerHTML = owedQuestions('suppliers', shell.parseCSV(`name,opening_balance\n${rows}`));
      return [...form.querySelectorAll('label')].map((label) => label.textContent?.trim());
    };
    // Each choice is one reading of the whole list, shown by one row of either sign. Answering for
    // Mills therefore settles Gul as well.
    expect(asked('Mills,-500\nGul,70')).toEqual([
      'Mills owes you 500You owe Gul 70',
      'You owe Mills 500Gul owes you 70',
    ]);
    // Two choices each time: a minus raises the question in whatever form it is written, even
    // beside Dr.
    expect(['(500) Dr', '-Rs. 500', 'Rs. (500)'].map((owed) => asked(`Mills,${owed}`).length)).toEqual([2, 2, 2]);
    // Without a minus, or with Dr and Cr spelled out, there is nothing to ask.
    expect([...asked('Mills,500/-\nGul,70'), ...asked('Mills,500 Dr\nGul,70 Cr')]).toEqual([]);
  });
});

test('rows that lack a name, or have one that was there before, are told before anything comes in', () => {
  const rows = shell.parseCSV('name,phone,opening_balance\nAli,,5\n,0300-1,7\nali,,6\nNoor,1,1\nNoor,2,1');
  // Not awaited, because the promise waits for a person to answer the dialog. The dialog is
  // already drawn when the call returns.
  void reviewImport(shell.platform.page, 'customers', 'khata.csv', rows);
  const told = document.querySelector('dialog')?.textContent;
  // The 3 is the row in the spreadsheet, not a count: one row has no name. Only ali is named as
  // repeated, since the two rows called Noor have different telephones.
  expect(told).toContain('Rows without a name are left out: 3.');
  expect(told).toContain('Several rows have the same name: ali.');
});

test('a chart that changes statements of closed months is asked about first', async () => {
  shell.S.online = false;
  // Account 1000 alone counts as part of closed months, so a change to 1010 goes through without a
  // question.
  Object.assign(shell, { isInClosedBooks: (code: string) => code === '1000' });
  const bringIn = (code: string, name: string) =>
    shell.importCSV('accounts', `code,name,classification,sub_classification\n${code},${name},asset,Deposit`);
  expect(await bringIn('1010', 'Bank Account')).toMatchObject({ updated: 1 });
  for (const answer of ['Cancel', 'Save']) {
    const outcome = bringIn('1000', 'Cash in Hand');
    // A function and not an element, because the dialog appears some time after the import has
    // started and the search has to be repeated until then.
    const button = () => [...document.querySelectorAll('button')].find((one) => one.textContent?.trim() === answer);
    await vi.waitFor(() => expect(button()).toBeDefined());
    button()?.click();
    // Cancel must refuse the same change that Save lets through.
    expect(await outcome).toMatchObject({ ok: answer === 'Save' });
  }
});

test('a shop’s own list of customers with their old debts comes in by its own headings', async () => {
  shell.S.cur = 'PKR';
  const people = answerImports('/import/customers');
  // The list has a title, an empty row, a column of serial numbers, semicolons and a sum at its
  // end. One customer must be left of all this.
  const file = 'Khata 2026\n\nS.No;Customer Name;Mobile No;Balance\n1;Ali;0300-1;"Rs. 1,250/-"\n;Total;;"1,250"';
  await shell.importCSV('customers', file);
  expect(people).toMatchObject([{ name: 'Ali', phone: '0300-1', opening_balance_minor: 125_000 }]);
  expect(people).toHaveLength(1);
  // 500 + 300 - 700 = 100, so the four figures agree, and the closing balance of 100 is the one
  // that is taken, as 10000 minor units.
  await shell.importCSV('customers', 'Party,Opening Balance,Debit,Credit,Closing Balance\nNoor,500,300,700,100');
  expect(people[1], 'owes what is left at the end').toMatchObject({ name: 'Noor', opening_balance_minor: 10_000 });
  const goods = answerImports('/products/bulk-import');
  // Wholesale as the one price of a list isn't taken for the selling price or the cost; the file
  // is refused.
  expect(await shell.importCSV('items', 'Item,Wholesale\nTea,50\nSalt,20')).toMatchObject({ ok: false });
  await shell.importCSV('items', 'Item Name,Purchase Rate,Sale Rate,Stock\nTea,40,50,3');
  expect(goods).toMatchObject([{ name: 'Tea', purchase_price: '40.00', selling_price: '50.00', opening_qty: '3' }]);
});

describe('records that are there already', () => {
  test('are known again by their names when a spreadsheet has taken the zeros from their codes', async () => {
    shell.D.items.push({ c: '007', n: 'Tea', g: 'General', p: 50, k: 40, s: '5', t: 0 });
    shell.S.online = false;
    // The code 7 no longer matches 007, so TEA is found by its name without regard to case, and
    // the record keeps its own code. Rice has no counterpart and comes in new under 7.5.
    const file = 'name,sku,sale_price\nTEA,7,55\nRice,7.5,9';
    expect(await shell.importCSV('items', file)).toMatchObject({ created: 1, updated: 1 });
    expect(shell.D.items).toMatchObject([{ c: '007', p: '55.00', s: '5' }, { c: '7.5' }]);
  });

  test('keep the telephone, the tax number and the barcode that a spreadsheet has shortened', async () => {
    // The file has the same numbers without the plus sign or the leading zeros, as a spreadsheet
    // leaves them when it takes them for figures.
    const ali = { c: 'CUST-001', n: 'Ali', p: '+923001234567', tn: '0012345' };
    const tea = { c: 'TEA', n: 'Tea', bc: '012345678905', g: 'General', p: '50.00', k: '40.00', s: '5', t: 0 } as const;
    shell.D.customers.push({ ...ali });
    shell.D.items.push({ ...tea });
    shell.S.online = false;
    const people = 'name;code;phone;tax_number\nAli;CUST-001;923001234567;12345';
    // Skipped means that no difference was found. Had the shortened numbers counted as changes,
    // this would be an update, and the full ones would be lost.
    expect(await shell.importCSV('customers', people)).toMatchObject({ skipped: 1 });
    const goods = 'name;sku;barcode;tax_rate\nTea;TEA;12345678905;zero';
    expect(await shell.importCSV('items', goods)).toMatchObject({ skipped: 1 });
    expect([shell.D.customers, shell.D.items]).toMatchObject([[ali], [tea]]);
  });

  test('take only the cells that were filled, and keep a posted balance', async () => {
    const ali = {
      c: 'CUST-001',
      n: 'Ali',
      p: '0300-1234567',
      obm: '5000',
      clm: '900',
      lim: '9.00',
      uid: 'a',
      sy: 'now',
    };
    const noor = { c: 'CUST-002', n: 'Noor', p: '—', obm: '0' };
    // Copies go into the list, so that a change by the import can't reach the constants. The
    // expectations would otherwise be compared with themselves.
    shell.D.customers.push({ ...ali }, { ...noor });
    shell.S.online = false;
    // Ali's balance is posted, so the 77 is left out, and his dash for a limit counts as an empty
    // cell. Noor's record isn't uploaded and has no telephone, so the first Noor fills it and 12
    // becomes 1200. The second Noor has another number and becomes a record of her own.
    const file = 'name,phone,opening_balance,credit_limit\nALI,,77,-\nNoor,0321-1,12,\nNoor,0333-2,,';
    expect(await shell.importCSV('customers', file)).toMatchObject({ created: 1, updated: 2, skipped: 0 });
    expect(shell.D.customers).toMatchObject([
      { c: 'CUST-001', n: 'ALI', p: '0300-1234567', obm: '5000', clm: '900' },
      { c: 'CUST-002', p: '0321-1', obm: '1200' },
      { c: 'CUST-003', n: 'Noor', p: '0333-2' },
    ]);
    expect(toast()).toContain('1 opening balance or stock left out');
  });

  test('keep their stock, price and cost when a list says nothing of them', async () => {
    const known = { c: 'A', n: 'Tea', g: 'Drinks', p: '50', k: '40', s: '7', oq: '10', t: 1 as const };
    shell.D.items.push({ ...known }, { ...known, c: 'B', n: 'Rice', uid: 'b', sy: 'now' });
    shell.S.online = false;
    // Three of the ten were sold; what the server knows moves by documents alone.
    const file = 'name,sku,sale_price,opening_qty\nTea,A,55,12\nRice,B,60,99';
    expect(await shell.importCSV('items', file)).toMatchObject({ updated: 2 });
    // Tea was opened with 10 and has 7 left, so three are gone. With an opening of 12 the stock
    // becomes 12 - 3 = 9. Rice is on the server already: its price changes, but its 99 is left
    // out.
    expect(shell.D.items).toMatchObject([
      { ...known, p: '55.00', s: '9', oq: '12' },
      { ...known, c: 'B', n: 'Rice', p: '60.00' },
    ]);
    expect(toast()).toContain('1 opening balance or stock left out');
    // By the device book, just that was posted.
    const book = { available: () => true, openedStock: () => new Map([['b', [990_000n]]]) };
    // The amount in the book has four decimals, so 990000 is the 99 that the file says for Rice.
    // As that very quantity is posted, leaving it out is no longer worth a message.
    vi.stubGlobal('__ZarlenCanonicalRead', book);
    await shell.importCSV('items', file);
    expect(toast()).not.toContain('left out');
    // The answer to its upload got lost: the server may have posted the ten.
    shell.D.items.push({ ...known, c: 'C', n: 'Salt', oso_id: 'sent' });
    await shell.importCSV('items', 'name,sku,opening_qty\nSalt,C,12');
    // The stock of Salt stays at 7 of 10. If the 10 were posted and the device now said 12, the
    // two would part for good.
    expect(shell.D.items[2]).toMatchObject({ s: '7', oq: '10' });
    expect(toast()).toContain('1 opening balance or stock left out');
  });

  test('stay archived, and get no twin under their code', async () => {
    const salt = { c: 'SALT', n: 'Salt', p: '50', s: '0', uid: 's', sy: 'now', arch: 1 as const };
    shell.D.items.push({ ...salt });
    // Once the code matches and once just the name. Neither may change the archived record or put
    // a second one beside it.
    for (const file of ['name,sku,sale_price\nSalt,SALT,55', 'name,sale_price\nSalt,55']) {
      expect(await shell.importCSV('items', file)).toMatchObject({ skipped: 1 });
      expect(shell.D.items).toEqual([salt]);
    }
    expect(toast()).toContain('1 archived record left unchanged, such as Salt');
  });

  test('stay archived as customers, too, and owe nothing anew', async () => {
    const ali = { c: 'x', n: 'Ali', p: '0300-1234567', obm: '5000', uid: 'x', sy: 'now', arch: 1 as const };
    shell.D.customers.push({ ...ali });
    shell.S.online = false;
    // The first row is the archived Ali, as the telephone has the same digits. The second has
    // another number and counts as another person, so he is created in spite of the equal name.
    const file = 'name,code,phone,opening_balance\nAli,C-1,03001234567,50\nAli,C-2,0321-7654321,7';
    expect(await shell.importCSV('customers', file)).toMatchObject({ created: 1, skipped: 1 });
    expect(shell.D.customers).toMatchObject([ali, { c: 'C-2', obm: '700' }]);
    expect(toast()).toContain('1 archived record left unchanged, such as Ali');

    // A new spelling with the known number can't be decided without the person, so the import
    // waits for the dialog and is awaited after the answer.
    const respelled = shell.importCSV('customers', 'name,phone,opening_balance\nAli Khan,0300-1234567,50');
    await vi.waitFor(() =>
      expect(shell.$('#overlay-root')?.textContent).toContain('Ali · 0300-1234567 · 50.00 · archived'),
    );
    // Sent without a tick, the form says that both are the same person. The record is archived, so
    // the row is skipped and its 50 isn't owed again.
    shell.$('#overlay-root [type="submit"]')?.click();
    expect(await respelled).toMatchObject({ created: 0, skipped: 1 });
  });

  test('are known by code and name with another number, also where the code was never seen', async () => {
    shell.S.online = false;
    await shell.importCSV('customers', 'name,code,phone,opening_balance\nAli,C-1,0300-1,50');
    const [ali] = shell.D.customers;
    // The uid takes the place of the code, so neither C-1 nor the new telephone in the next file
    // matches anything in the record.
    if (ali) Object.assign(ali, { c: ali.uid });
    const again = await shell.importCSV('customers', 'name,code,phone,opening_balance\nAli,C-1,0300-2,50');
    expect(again).toMatchObject({ created: 0, updated: 1 });
    // The opening balance is still 5000: the same debt was recognised and not added a second time.
    expect(shell.D.customers).toMatchObject([{ p: '0300-2', obm: '5000' }]);
  });

  test('are found again where two of them bear one name', async () => {
    shell.S.online = false;
    // The two rows differ in their price alone. On the second import each must find its own
    // record, or one would overwrite the other and count as an update.
    const file = 'name,sale_price\nLays,30\nLays,50';
    expect(await shell.importCSV('items', file)).toMatchObject({ created: 2 });
    expect(await shell.importCSV('items', file)).toMatchObject({ created: 0, skipped: 2 });
  });

  test('are known without a code after somebody gave them another name', async () => {
    const sent = answerImports('/products/bulk-import');
    const file = 'name,opening_qty,unit_cost\nTea,10,5\nSalt,1,1';
    await shell.importCSV('items', file);
    // The id that went out with Tea is given to the renamed item below. The second import of the
    // same file has to arrive at this id again, since no name leads to the item any more.
    const uid = String(sent[0]?.id);
    shell.D.items.push({ c: 'SKU-1001', n: 'Tea 950g', p: '50', s: '10', uid, sy: 'now' });
    await shell.importCSV('items', file);
    // The first two entries are from the first import. The row called Tea now goes out under the
    // name that the item has today, so the import doesn't undo the renaming.
    expect(sent.slice(2)).toMatchObject([{ id: uid, name: 'Tea 950g', sku: 'SKU-1001' }, { name: 'Salt' }]);
  });

  test('are asked for where only a name or a number was corrected', async () => {
    const person = (n: string, p: string, uid: string) => ({ c: uid, n, p, obm: '50000', uid, sy: 'now' });
    shell.D.customers.push(person('Ali', '0300-1234567', 'ali'), person('Noor', '0321-1234567', 'noor'));
    const sent = answerImports('/import/customers');
    // Ali Khan has Ali's number and Noor her own name, both with the known balance of 500. Sana
    // shares Ali's number, but her 70 speaks for another person. Zain and Zoya share a number with
    // each other and with nobody in the list, so no question is asked about them.
    const rows = [
      'Ali Khan,0300-1234567,500',
      'Noor,0333-1234567,500',
      'Sana,0300-1234567,70',
      'Zain,0345-1234567,5',
      'Zoya,0345-1234567,6',
    ];
    const importing = shell.importCSV('customers', `name,phone,opening_balance\n${rows.join('\n')}`);
    await vi.waitFor(() => expect(shell.$('#overlay-root')?.textContent).toContain('in your list already?'));
    const ticks = shell.$$<HTMLInputElement>('#overlay-root [name="new"]');
    // A tick means that the row is somebody new. It is set beforehand for Sana alone, because her
    // balance differs, and the person can change each of them.
    expect(ticks.map((tick) => [tick.closest('label')?.textContent, tick.checked])).toEqual([
      ['Ali Khan · 0300-1234567 · 500.00 = Ali · 0300-1234567 · 500.00', false],
      ['Noor · 0333-1234567 · 500.00 = Noor · 0321-1234567 · 500.00', false],
      ['Sana · 0300-1234567 · 70.00 = Ali · 0300-1234567 · 500.00', true],
    ]);
    shell.$('#overlay-root [type="submit"]')?.click();
    expect(await importing).toMatchObject({ ok: true });
    // is_other marks a row as another person in spite of a shared number. Zoya gets it because
    // Zain, one row earlier, has hers.
    expect(sent).toMatchObject([{ id: 'ali' }, { id: 'noor' }, { is_other: true }, {}, { is_other: true }]);
    const cancelled = shell.importCSV('customers', 'name,phone\nA. Khan,0300-1234567');
    await vi.waitFor(() => expect(shell.$('#overlay-root')?.textContent).toContain('A. Khan'));
    // The answered dialog may still be in the page, marked as closed, so the selector has to pass
    // it by.
    shell.$('#overlay-root .overlay:not([data-dialog-closed]) [data-close]')?.click();
    expect(await cancelled).toMatchObject({ ok: false, error: 'Import cancelled: nothing was saved' });
  });

  test('are two where one file has both, whichever row comes first', async () => {
    shell.D.customers.push({ c: 'A', n: 'Ali', p: '0300-1234567', uid: 'ali', sy: 'now' });
    shell.D.customers.push({ c: 'B', n: 'Noor', p: '—', uid: 'noor', sy: 'now' });
    const sent = answerImports('/import/customers');
    // Ali stands in the file himself, so Sana with his number can't be him, though her row comes
    // first. The Noor without a number fits the record without one, which makes the Noor with a
    // number another person. The file settles all this, so no dialog has to be answered here.
    const rows = [
      'Sana,0300-1234567,5',
      'Ali,0300-1234567,5',
      'Noor,0333-1234567,5',
      'Noor,,6',
      'Zoya,,7',
      'Zoya,0345-1234567,8',
    ];
    expect(await shell.importCSV('customers', `name,phone,opening_balance\n${rows.join('\n')}`)).toMatchObject({
      ok: true,
    });
    expect(sent.map(({ is_other = false }) => is_other)).toEqual([true, false, true, false, false, true]);
  });

  test('are known by their barcodes after their names were corrected in the file', async () => {
    const tea = { c: 'SKU-1001', n: 'Tee', bc: '8961', p: '50', s: '10', uid: 'tea', sy: 'now' };
    shell.D.items.push({ ...tea }, { c: 'SALT', n: 'Salt', bc: '8962', p: '5', s: '1' });
    const sent = answerImports('/products/bulk-import');
    const importing = shell.importCSV('items', 'name,barcode,opening_qty,unit_cost\nTea,8961,10,5');
    await vi.waitFor(() => expect(shell.$('#overlay-root')?.textContent).toContain('Tee becomes Tea'));
    // The button with 1 agrees, and the one with 0, used in a later test, declines.
    shell.$('[data-c="1"]')?.click();
    expect(await importing).toMatchObject({ ok: true });
    expect(sent).toMatchObject([{ id: 'tea', name: 'Tea', sku: 'SKU-1001' }]);
    // With codes in the file, the barcode no longer decides who is meant: TEA and SALT both claim
    // the one that belongs to Tee. Rice and Oil share a new one, and the later row is refused.
    const twice = await shell.importCSV('items', 'sku,name,barcode\nTEA,Tea,8961\nSALT,Salt,8961\nA,Rice,1\nB,Oil,1');
    expect(twice.errors).toEqual([
      ...['Tee', 'Tee'].map((name) => expect.stringContaining(`The barcode 8961 belongs to ${name}`)),
      expect.stringContaining('The barcode 1 stands in this file twice, first for Rice'),
    ]);
  });

  test('leave their former name to a new item', async () => {
    const sent = answerImports('/products/bulk-import');
    await shell.importCSV('items', 'name,opening_qty,unit_cost\nTea,10,5');
    const uid = String(sent[0]?.id);
    shell.D.items.push({ c: 'SKU-1001', n: 'Tea 950g', p: '50', s: '10', uid, sy: 'now' });
    // Both names are in the file now, so the row called Tea can't mean the renamed item, as it did
    // when it stood alone. It must go out without an id and with the next free code.
    const file = 'name,sale_price,opening_qty,unit_cost\nTea,20,3,5\nTea 950g,60,10,5';
    await shell.importCSV('items', file);
    expect(sent.slice(1)).toMatchObject([
      { id: null, name: 'Tea', sku: 'SKU-1002' },
      { id: uid, name: 'Tea 950g', selling_price: '60.00' },
    ]);
    shell.D.items.push({ c: 'SKU-1002', n: 'Tea', p: '20', s: '3', uid: 'loose', sy: 'now' });
    await shell.importCSV('items', file);
    // As soon as an item called Tea is in the list, the row finds it by name, whatever its uid
    // looks like.
    expect(sent.slice(3).map(({ id }) => id)).toEqual(['loose', uid]);
  });

  test('get another name only after the person agreed', async () => {
    shell.D.customers.push({ c: 'CUST-001', n: 'Ali' }, { c: 'CUST-002', n: 'Noor' });
    const importing = shell.importCSV('customers', 'name,code\nBilal,CUST-001');
    await vi.waitFor(() => expect(shell.$('#overlay-root')?.textContent).toContain('Ali becomes Bilal'));
    shell.$('[data-c="0"]')?.click();
    expect(await importing).toMatchObject({ ok: false, error: 'Import cancelled: nothing was saved' });
    // toEqual shows that declining left no trace, not even a new field on the record.
    expect(shell.D.customers[0]).toEqual({ c: 'CUST-001', n: 'Ali' });
    shell.D.employees.push({ c: 'EMP-001', n: 'Sana' });
    const hiring = shell.importCSV('employees', 'name,employee_no\nBilal,EMP-001');
    await vi.waitFor(() => expect(shell.$('#overlay-root')?.textContent).toContain('Sana becomes Bilal'));
    shell.$('[data-c="0"]')?.click();
    expect(await hiring).toMatchObject({ ok: false });
    // Noor is the name of CUST-002, so there is nothing to agree to: the file is refused without a
    // dialog.
    const taken = await shell.importCSV('customers', 'name,code\nNoor,CUST-001');
    expect(taken.error).toBe('Another customer is already called "Noor"');
  });
});

describe('a list of another kind is recognised', () => {
  const ledger = 'Accounts Payable,\nAccrued Liabilities,\nAli,';
  // A few names of accounts aren't enough, as a supplier may be called Rent. Three among four rows
  // are, and so are two names of liabilities followed by a person, or a column of codes such as
  // 1000, 1100 and 1200. For goods, a telephone column points to people unless there is a column
  // of item codes beside it.
  test.each<[kind: string, file: string, refused: string | undefined]>([
    ['customers', 'name,sub_classification\nAli,x', 'chart-shaped'],
    ['suppliers', 'name,code\nCash in Hand,\nInventory,\nRent,\nAli,', 'chart-shaped'],
    ['suppliers', 'name,code\nA,1000\nB,1100\nC,1200', 'chart-shaped'],
    ['suppliers', `name,code\n${ledger}`, 'chart-shaped'],
    ['suppliers', 'name,code\nRent,\nInventory,', undefined],
    ['suppliers', 'name,code\nAccrued Expense,\nSales,\nAli,', undefined],
    ['items', 'name,phone\nA,1\nB,2\nC,3', 'party-shaped'],
    ['items', 'name,phone,sku\nA,1,a\nB,2,b\nC,3,c', undefined],
    ['items', 'name,credit_limit\nA,1', 'party-shaped'],
  ])('%s: %j', async (kind, file, refused) => {
    // An undefined refused says just that the list wasn't taken for another kind, not that the
    // import went well.
    expect((await shell.importCSV(kind, file)).refused).toBe(refused);
  });
});

describe('a long import', () => {
  const file = (count: number) =>
    `name,opening_balance\n${Array.from({ length: count }, (_, at) => `C${at},1`).join('\n')}`;

  test('is numbered over its parts, and names what wasn’t sent when the server fails', async () => {
    const { network } = shell.platform;
    const row = (number: number) => ({ row: number, ok: false, error: 'Too long' });
    // The 1200 rows go out in parts of 500, 500 and 200, and each answer serves one part. The
    // second part rejects its own row 7, and the third fails as a whole.
    network.answer(
      'POST /api/import/customers',
      { body: { imported: 500, created: 500 } },
      { body: { imported: 499, created: 499, rejected: 1, results: [row(7)] } },
      { status: 403, body: { error: 'Your role may not do this.' } },
    );
    const importing = shell.importCSV('customers', file(1200));
    // Moves the platform's clock on in small steps until the closing message is there. The import
    // is awaited after that.
    await vi.waitFor(async () => {
      await shell.platform.advance(10);
      expect(toast()).toContain(' added, ');
    });
    // The outcome is ok although the last part failed, since 500 + 499 = 999 customers are stored.
    // What is missing has to be read from the message.
    expect(await importing).toMatchObject({ ok: true, n: 999, created: 999, rejected: 1 });
    expect(toast()).toContain(
      '(1 row failed: Too long; stopped: 200 rows not sent, from imported row 1001 (Your role may not do this.). Import those rows again to finish)',
    );
    // Row 7 of the second part is imported row 507. The heading makes it row 508 in the
    // spreadsheet, and its name is C506 because the names count from 0.
    expect(shell.$('.import-refusals li')?.textContent).toBe('Row 508 · C506: Too long');
    expect(shell.$('.import-line')).toBeNull();
  });

  test('is refused above the limit before anything else', async () => {
    const outcome = await shell.importCSV('customers', file(5001));
    // toEqual leaves no room for a list of errors: the rows themselves weren't judged.
    expect(outcome).toEqual({ ok: false, error: 'too many rows' });
    expect(toast()).toContain('This file has 5001 rows.');
  });
});

/** The server has looked at a journal, and finds nothing wrong. */
const CHECKED = { body: { results: [] } };

test('of a journal with a wrong row nothing is posted, and the row is named', async () => {
  // Keeps the flag of each request, so that a check can be told from a posting.
  const asked: unknown[] = [];
  shell.platform.network.answer('POST /api/import/journal', ({ body }: FakeRequest) => {
    asked.push((body as { check_only?: boolean }).check_only);
    return {
      body: {
        results: [
          { row: 1, ok: true },
          { row: 2, ok: false, error: 'No account 1234' },
        ],
      },
    };
  });
  // The title and the heading take rows 1 and 2, so the server's row 2 is row 4 of the file. The
  // narration Total must not make the first entry look like a sum: without it the numbering would
  // shift by one.
  const file =
    'August\nDate,Narration,Debit account,Credit account,Amount\n20260801,Total,6000,1000,5\n2026-08-02,,6000,1234,5';
  expect(await shell.importCSV('journal', file)).toMatchObject({ ok: false, errors: ['No account 1234'] });
  // One request, and that a check: after a wrong row, none follows that would post.
  expect(asked).toEqual([true]);
  expect(shell.$('.import-refusals')?.textContent).toMatch(/^Nothing was imported[\s\S]*Row 4: No account 1234/);
});

test('rows that say the same as those of another file are shown, and added only where they happened once more', async () => {
  const sent: object[][] = [];
  // Builds an answer that also records the rows it was asked about. The checks before posting are
  // answered by CHECKED and leave nothing in sent.
  const answer = (results: object[], created: number) => (request: FakeRequest) => {
    sent.push((request.body as { rows: object[] }).rows);
    return { body: { imported: created, created, skipped: results.length - created, results } };
  };
  const alike = (row: number) => ({ row, ok: true, alike: true });
  // The answers are used in this order. The first import takes a check, the posting and a second
  // posting for the ticked row. The next import takes the same three, but its last one is refused
  // with 403.
  shell.platform.network.answer(
    'POST /api/import/journal',
    CHECKED,
    answer([alike(1), { row: 2, ok: true }, alike(3)], 1),
    answer([{ row: 1, ok: true }], 1),
    CHECKED,
    answer([{ row: 1, ok: true }, { row: 2, ok: true }, alike(3)], 2),
    { status: 403, body: { error: 'Your role may not do this.' } },
  );
  // The first and the third row are equal, so their labels in the dialog are too, and their place
  // alone tells them apart.
  const rows = ['2026-08-01,Rent,6000,1000,5', '2026-08-01,Tea,6000,1000,6', '2026-08-01,Rent,6000,1000,5'];
  const file = `date,narration,debit_account,credit_account,amount\n${rows.join('\n')}`;
  const importing = shell.importCSV('journal', file);
  await vi.waitFor(() => expect(shell.$('#overlay-root')?.textContent).toContain('Did these happen once more?'));
  const ticks = shell.$$<HTMLInputElement>('#overlay-root [name="new"]');
  expect(ticks.map((tick) => tick.closest('label')?.textContent)).toEqual(
    Array.from({ length: 2 }, () => '2026-08-01 · Rent · 6000 · 1000 · 5'),
  );
  // The second tick belongs to the third row of the file, because the second row wasn't alike and
  // isn't listed.
  ticks[1]?.click();
  shell.$('#overlay-root [type="submit"]')?.click();
  // One row came in at once and one after the tick, which makes 2. The row that stayed without a
  // tick is the one skipped.
  expect(await importing).toMatchObject({ ok: true, created: 2, skipped: 1 });
  // Only the ticked row goes out again, unchanged but for the mark that it happened once more.
  // Without the mark it would be the same request that was just answered with alike.
  expect(sent[1]).toEqual([{ ...sent[0]?.[2], is_further: true }]);

  const again = shell.importCSV('journal', file);
  // The dialog of the first import may still be in the page, so only one that isn't closed counts.
  const tick = '#overlay-root .overlay:not([data-dialog-closed]) [name="new"]';
  await vi.waitFor(() => expect(shell.$(tick)).not.toBeNull());
  shell.$(tick)?.click();
  shell.$('#overlay-root .overlay:not([data-dialog-closed]) [type="submit"]')?.click();
  expect(await again).toMatchObject({ ok: true, created: 2, skipped: 1 });
  // The two rows of the first posting stay stored. The ticked one never got through, and the
  // message gives its number so that it can be imported again.
  expect(toast()).toContain('stopped: 1 row not sent, from imported row 3');
});

test('a refused row goes out as it was typed: corrected, it comes in with its amounts', async () => {
  const { network } = shell.platform;
  const refusal = { row: 2, ok: false, error: 'name must have at most 200 characters' };
  network.answer('POST /api/import/customers', { body: { imported: 1, created: 1, results: [refusal] } });
  await shell.importCSV('customers', 'name,opening_balance,credit_limit\nAli,5,\nLong,"7,500.50",90000');
  // The file for the person is made from a Blob, and this is where the test gets hold of it
  // without a real download.
  const download = vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:x');
  shell.$('[data-rows]')?.click();
  const [file] = download.mock.lastCall ?? [];
  download.mockRestore();
  const sent = answerImports('/import/customers');
  // The file goes back in with its added columns for the row and the error, which must not disturb
  // the import. The amounts survive: 7,500.50 is 750050 and 90000 is 9000000 in minor units.
  await shell.importCSV('customers', (await new Response(file as Blob).text()).replace('Long', 'Short'));
  expect(sent).toMatchObject([{ name: 'Short', opening_balance_minor: 750_050, credit_limit_minor: 9_000_000 }]);
});

test('refused rows go out as a file that no spreadsheet runs', () => {
  const refused = [{ row: 2, error: 'Unknown, sorry', values: { name: '=1+1', phone: '"x"' } }];
  // The apostrophe before =1+1 keeps a spreadsheet from running it as a formula. Quotation marks
  // are doubled, and the error is quoted because of its comma.
  expect(refusedFile(refused)).toBe('name,phone,row,error\n\'=1+1,"""x""",2,"Unknown, sorry"\n');
});

describe('opening balances', () => {
  const id = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
  const file = (...rows: string[]) => `type,code,name,opening_balance\n${rows.join('\n')}`;
  // Runs after the outer beforeEach, so the shell is new and its lists are empty. Mills has a uid
  // but no sy, which is how a supplier that isn't uploaded looks here.
  beforeEach(() => {
    const sy = 'now';
    shell.D.customers.push({ c: 'CUST-001', n: 'Ali', uid: id(1), sy }, { c: 'CUST-002', n: 'Noor', uid: id(2), sy });
    shell.D.suppliers.push({ c: 'SUPP-001', n: 'Mills', uid: id(3) });
  });

  test('become one balanced entry; rows that can’t be posted are named and left out', async () => {
    let sent: unknown;
    shell.platform.network.answer('POST /api/opening-balances', ({ body }) => {
      sent = body;
      return { body: { id: 'entry', replayed: false } };
    });
    // The name ali with a space after it still finds Ali. A minus for a customer becomes a credit,
    // and so does a plus for the owner's account 3000. Account 1000 has no amount and is passed
    // over without an error.
    const rows = ['customer,,ali ,"2,50,000"', 'Customer,,Noor,-50000', 'account,3000,Owner,10', 'account,1000,,'];
    const bad = ['supplier,,Mills,5', 'account,1100,,5', 'account,1200,,5', 'account,4000,,5', 'customer,,Bilal,5'];
    const outcome = await shell.importCSV('opening', file(...rows, ...bad));
    expect(outcome).toMatchObject({ ok: true, n: 3, entryId: 'entry', errors: expect.arrayContaining([]) });
    // The heading is row 1 and the four rows above take 2 to 5, so the first bad row is 6.
    expect(outcome.errors).toEqual([
      expect.stringContaining('row 6: "Mills" isn’t uploaded yet'),
      expect.stringContaining('row 7: the balance of Accounts Receivable comes from its customer rows'),
      expect.stringContaining('row 8: the balance of Inventory comes from the opening stock'),
      expect.stringContaining('row 9: 4000 is Sales Revenue'),
      expect.stringContaining('row 10: no customer named "Bilal"'),
    ]);
    // The last line balances the entry: 250000 debit less 50000 and 10 credit leaves 199990, which
    // goes to 3900. It isn't counted in n or in the 3 lines of the message.
    expect(sent).toMatchObject({
      lines: [
        { account_code: '1100', party_id: id(1), debit: '250000.00', memo: 'ali' },
        { account_code: '1100', party_id: id(2), credit: '50000.00' },
        { account_code: '3000', credit: '10.00' },
        { account_code: '3900', credit: '199990.00' },
      ],
    });
    expect(toast()).toBe('Opening balances posted: 3 lines, 5 skipped');
  });

  // The type is the same on all rows of a case and can't fit them all, yet the outcome is the same
  // three times: the columns Debit and Credit decide the side.
  test.each([
    ['Account Code,Account Name,Debit,Credit', ''],
    ['Account Code,Account Name,Type,Debit,Credit', 'Asset,'],
    ['Code,Account,Account Type,Debit,Credit', 'Liability,'],
  ])('are those of another ledger’s trial balance, as it comes: %s', async (headings, type) => {
    let sent: unknown;
    shell.platform.network.answer('POST /api/opening-balances', ({ body }) => {
      sent = body;
      return { body: { id: 'entry' } };
    });
    const rows = [`1000,Cash in Hand,${type}"1,500.00",`, `3000,Capital,${type},900`, `1010,Bank,${type},600`];
    // An account with 0.00 is dropped without an error, even one such as 4000 that couldn't be
    // posted with an amount. The row of totals needs one more empty cell when there is a column
    // for the type, or its figures would slip to the left.
    const more = [`4000,Sales,${type},0.00`, `7777,Prepaid,${type}5,`, `,Total,${type && ','}1505,1500`];
    const outcome = await shell.importCSV('opening', [headings, ...rows, ...more].join('\n'));
    expect(outcome.errors).toEqual([expect.stringContaining('row 6: no account 7777')]);
    // 1500 debit equals 900 and 600 credit, so no balancing line is added. The 5 of the unknown
    // account 7777 is missing from both sides.
    expect(sent).toMatchObject({
      lines: [
        { account_code: '1000', debit: '1500.00' },
        { account_code: '3000', credit: '900.00' },
        { account_code: '1010', credit: '600.00' },
      ],
    });
  });

  test('who owes whom in them is asked of customers and suppliers apart, and posted as it was said', async () => {
    const rows = file('customer,,Ali,-5', 'account,3000,Owner,-9', 'supplier,,Mills,5', 'customer,,Noor,7');
    const form = document.createElement('form');
    form.innerHTML = owedQuestions('opening', shell.parseCSV(rows));
    // The choices are about customers alone: the one supplier row has no minus, and the owner's
    // account is nobody who could owe.
    expect([...form.querySelectorAll('label')].map((label) => label.textContent?.trim())).toEqual([
      'You owe Ali 5Noor owes you 7',
      'Ali owes you 5You owe Noor 7',
    ]);
    // The second input is the second choice, in which Ali owes 5 and Noor is owed 7.
    form.querySelectorAll('input')[1]?.click();
    const sent: object[] = [];
    shell.platform.network.answer('POST /api/opening-balances', ({ body }) => {
      sent.push(body as object);
      return { body: { id: 'entry' } };
    });
    await shell.importCSV('opening', rows, { otherSides: otherSidesIn(form) });
    // The answer turns Ali and Noor round but leaves the owner's -9 a debit. Mills isn't uploaded
    // and stays out, and the fourth line balances the entry.
    expect(sent).toMatchObject([{ lines: [{ debit: '5.00' }, { debit: '9.00' }, { credit: '7.00' }, {}] }]);
  });

  test('that are there already are left out, and the rest is posted', async () => {
    const bodies: { id: string; lines: unknown[] }[] = [];
    // Records the request and then gives the answer it was made with, so that the requests can be
    // compared in their order.
    const keep = (answer: object) => (request: FakeRequest) => {
      bodies.push(request.body as (typeof bodies)[0]);
      return answer;
    };
    // The 0 is the place of the refused line in the request, which here is Ali's. His row in the
    // file is 2, and the message has to name that one.
    const posted = { status: 409, body: { code: 'OPENING_POSTED', error: 'Posted', lines: [0] } };
    shell.platform.network.answer('POST /api/opening-balances', keep(posted), keep({ body: { id: 'entry' } }));
    const rows = file('customer,,Ali,5', 'customer,,Noor,7');
    expect(await shell.importCSV('opening', rows)).toMatchObject({
      n: 1,
      errors: ['row 2: the opening balance of "Ali" is already posted'],
    });
    // The second try has a new balancing line of 7.00. The first one covered Ali's 5 too and would
    // no longer fit.
    expect(bodies[1]?.lines).toMatchObject([{ party_id: id(2), debit: '7.00' }, { credit: '7.00' }]);
    // The same lines have the same id, so that the server knows them after a lost answer.
    shell.platform.network.answer('POST /api/opening-balances', keep({ body: { id: 'entry', replayed: true } }));
    await shell.importCSV('opening', file('customer,,Noor,7'));
    // The file is another one than before, but its lines are those of the second request, so the
    // id follows from the lines and not from the file.
    expect(bodies[2]?.id).toBe(bodies[1]?.id);
    expect(toast()).toBe('Opening balances posted: 1 line (already posted)');
    // The entry with this id exists but was taken back, so the answer is no proof that the balance
    // still stands.
    const takenBack = { id: 'entry', replayed: true, taken_back_by: id(9) };
    shell.platform.network.answer(
      'POST /api/opening-balances',
      keep({ body: takenBack }),
      keep({ body: { id: 'new' } }),
    );
    await shell.importCSV('opening', file('customer,,Noor,7'));
    // The lines are the same, but under the old id the server would keep answering with the entry
    // that was taken back. A different id lets them be posted anew, and the message no longer says
    // that they were there already.
    expect(bodies[4]?.id).not.toBe(bodies[3]?.id);
    expect(toast()).toBe('Opening balances posted: 1 line');
  });
});
