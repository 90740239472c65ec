/*
 * Checks what the prepare endpoint makes of a command, whether built by hand or read from a text.
 * Most tests open a small shop with known books, prepare a command, and compare its status, draft
 * and questions, or its suggested entry as flattened by `entryOf`. Where something is unclear,
 * they send the returned command back with a selection or a changed term. One test carries a
 * review on through confirmation to its posting. Many expected amounts rest on `openShop`, where
 * rice costs 60 and sells at 100.
 */
import { expect } from 'vitest';
import { blankCommand, blankCommandLine, type Command } from '../../public/shared/instructions/command.ts';
import { isNonPosting } from '../../public/shared/instructions/review.ts';
import { type Answer, type Client, test } from './harness.ts';

const PREPARE = '/ai-entry/commands/prepare';
/**
 * The terms are spread last and so replace the blanks; a test names just the terms it is about.
 * `said` does the same for a whole command.
 */
const line = (terms: object) => ({ ...blankCommandLine(), ...terms });
const said = (operation: string, terms: Partial<Command>) => ({ ...blankCommand(operation), ...terms });
const prepare = (client: Client, command: Command, selections: object = {}): Promise<Answer> =>
  client.post(PREPARE, { command, selections });
/**
 * Makes one string of each line, as code, debit, credit and, where there is one, the party: '1100
 * 0 5000.00 Bilal Ahmed' is a credit of 5000.00. The order of the lines is kept, so `toEqual`
 * checks that as well.
 */
const entryOf = ({ suggested_entry: entry }: Answer) =>
  entry.lines.map(({ code, party, debit, credit }: Answer) =>
    [code, debit, credit, ...(party ? [party] : [])].join(' '),
  );

/** A shop that has bought 20 of rice at 60, and sold 5 of them to Bilal Ahmed, who owes 500. */
async function openShop(owner: Client) {
  // Openings of zero leave Bilal's balance to the sale below alone: 5 × 100 = 500. The purchase
  // has to come before that sale, which takes its goods from it; 15 of rice remain, and later
  // tests count on that.
  const opening = { opening_balance: '0', opening_balance_date: '2026-03-01' };
  const bilal = await owner.post('/customers', { name: 'Bilal Ahmed', ...opening });
  const mill = await owner.post('/suppliers', { name: 'Al Noor Mills', ...opening });
  const rice = await owner.post('/products', { name: 'Rice', sku: 'RC', selling_price: '100' });
  const bought = { product_id: rice.id, qty: '20', unit_cost: '60' };
  await owner.post('/purchases', { supplier_id: mill.id, items: [bought] });
  const sold = { product_id: rice.id, qty: '5', unit_price: '100' };
  await owner.post('/sales', { customer_id: bilal.id, payment_method: 'credit', items: [sold] });
  return { bilal, mill, rice };
}

/**
 * Two of rice: 2 × 100 = 200.00 is taken at the selling price, and the second pair moves the goods
 * at cost, 2 × 60 = 120.00.
 */
const SOLD_FOR_CASH = ['1000 200.00 0', '4000 0 200.00', '5000 120.00 0', '1200 0 120.00'];
/**
 * Gives an array of one line, as `lines` expects. Inside `openShop` the same name is the product
 * instead.
 */
const rice = (quantity: string, terms: object = {}) => [line({ item_name: 'rice', quantity, ...terms })];

test('an instruction shows the very entry that its form would post, and posts nothing', async ({ server }) => {
  const owner = await server.signUp();
  await openShop(owner);
  // Taken before any command is prepared and compared after the last one, so that a posting by any
  // of the cases would show.
  const before = await owner.get('/ledger/trial-balance');
  // Names are given as people say them: "5 hazar" has to come out as 5000.00, and "bijli" has to
  // find account 6200. The purchase has its own price, 2 × 50 = 100.00, and passes through the
  // supplier's account even though it is paid at once. The sales return names no customer:
  // reference 1 leads to the credit sale in `openShop`, and so to Bilal. The purchase return gives
  // no price and goes back at the cost of 60.
  const cases: readonly (readonly [Command, readonly string[]])[] = [
    [
      said('receipt.create', { party_name: 'Bilal', total: '5 hazar' }),
      ['1000 5000.00 0', '1100 0 5000.00 Bilal Ahmed'],
    ],
    [
      said('payment.create', { party_name: 'al noor', total: '200', payment_method: 'bank' }),
      ['2000 200.00 0 Al Noor Mills', '1010 0 200.00'],
    ],
    [
      said('expense.create', { total: '8500', lines: [line({ account_name: 'bijli' })] }),
      ['6200 8500.00 0', '1000 0 8500.00'],
    ],
    [
      said('sale.create', { party_name: 'Bilal', payment_method: 'credit', lines: rice('2') }),
      ['1100 200.00 0 Bilal Ahmed', '4000 0 200.00', '5000 120.00 0', '1200 0 120.00'],
    ],
    [
      said('purchase.create', {
        party_name: 'Al Noor',
        payment_method: 'cash',
        lines: rice('2', { unit_price: '50' }),
      }),
      ['1200 100.00 0', '2000 0 100.00 Al Noor Mills', '2000 100.00 0 Al Noor Mills', '1000 0 100.00'],
    ],
    [
      said('bank.transfer', {
        total: '700',
        lines: [line({ account_name: 'cash', credit: '700' }), line({ account_name: 'bank', debit: '700' })],
      }),
      ['1010 700.00 0', '1000 0 700.00'],
    ],
    [said('sale.create', { payment_method: 'cash', lines: rice('2') }), SOLD_FOR_CASH],
    [
      said('sale.return', { reference: '1', lines: rice('2') }),
      ['4100 200.00 0', '1100 0 200.00 Bilal Ahmed', '1200 120.00 0', '5000 0 120.00'],
    ],
    [
      said('purchase.return', { party_name: 'Al Noor', lines: rice('2') }),
      ['2000 120.00 0 Al Noor Mills', '1200 0 120.00'],
    ],
    [
      said('journal.create', {
        lines: [line({ account_name: 'rent', debit: '900' }), line({ account_name: 'cash', credit: '900' })],
      }),
      ['6000 900.00 0', '1000 0 900.00'],
    ],
    [said('inventory.adjust', { stock: { mode: 'decrease' }, lines: rice('2') }), ['5100 120.00 0', '1200 0 120.00']],
  ];
  for (const [command, entry] of cases) {
    const review = await prepare(owner, command);
    // None of these commands has a date, so the review fills in 10 March 2026, the day that the
    // other expectations here count from as well.
    expect(review, command.operation).toMatchObject({ status: 'ready', requirements: [], date: '2026-03-10' });
    expect(isNonPosting(review)).toBe(true);
    expect(entryOf(review), command.operation).toEqual(entry);
  }
  expect(await owner.get('/ledger/trial-balance')).toEqual(before);
  // The one sale is that of `openShop`.
  expect(await owner.get('/sales')).toHaveLength(1);
});

test('who is meant is asked where several fit, and a choice ends with the name that it was made for', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { bilal } = await openShop(owner);
  // Shares its first name with Bilal Ahmed, which makes "Bilal" fit two customers. The phone
  // number comes back as the secondary text that helps to tell them apart.
  const other = await owner.post('/customers', { name: 'Bilal Traders', phone: '0300 1234567' });
  const receipt = said('receipt.create', { party_name: 'Bilal', total: '500' });
  const asked = await prepare(owner, receipt);
  expect(asked).toMatchObject({ status: 'needs_clarification', requirements: ['Choose the customer.'] });
  // While a question is open there is no draft at all, not even a partial one that could be posted
  // by mistake.
  expect(asked.draft).toBeUndefined();
  // Both fit equally well, so neither is preselected.
  expect(asked.entities[0]).toMatchObject({
    key: 'entity',
    default: null,
    candidates: [{ label: 'Bilal Ahmed' }, { label: 'Bilal Traders', secondary: '0300 1234567' }],
  });

  // The command that came back is sent again, not the first one: the choice belongs to the name in
  // it.
  const chosen = await prepare(owner, asked.command, { entity: other.id });
  expect(chosen).toMatchObject({ status: 'ready', draft: { party_id: other.id } });
  // The old choice is sent along with a new name. It was made for "Bilal", so it lapses, and the
  // full name finds its customer by itself.
  const renamed = await prepare(owner, { ...chosen.command, party_name: 'Bilal Ahmed' }, { entity: other.id });
  expect(renamed.draft.party_id).toBe(bilal.id);

  // What only sounds or looks alike is proposed, and counts once the person has said so.
  for (const name of ['بلال احمد', 'Bilal Ahmad']) {
    const proposed = await prepare(owner, { ...receipt, party_name: name });
    // The likely customer is preselected, yet the status still asks. `toMatchObject` wants arrays
    // of equal length, so `{}` stands for a second entity of which nothing more is checked.
    expect(proposed).toMatchObject({ status: 'needs_clarification', entities: [{ default: bilal.id }, {}] });
    // Sends the very id that was proposed: the choice, not a better match, is what makes it ready.
    expect(await prepare(owner, proposed.command, { entity: bilal.id })).toMatchObject({ status: 'ready' });
  }
  // Resembles nobody closely enough, so there is nothing to propose.
  expect((await prepare(owner, { ...receipt, party_name: 'Kamrel' })).entities[0].default).toBeNull();
  // The customer and the supplier are both called so in part.
  await owner.post('/customers', { name: 'Noor Bakers' });
  // "Noor" is part of both Noor Bakers, a customer, and Al Noor Mills, a supplier. A full name
  // settles it.
  const paid = (name: string) => prepare(owner, said('payment.create', { party_name: name, total: '50' }));
  expect(await paid('Noor')).toMatchObject({ status: 'needs_clarification' });
  expect(await paid('Al Noor Mills')).toMatchObject({ status: 'ready' });
});

test('what somebody unknown pays goes where the review says', async ({ server }) => {
  const owner = await server.signUp();
  await openShop(owner);
  const opening = { opening_balance: '0', opening_balance_date: '2026-03-01' };
  // As the main account, 1015 takes what is paid by bank with no account named. In a shop without
  // it, the tests above and below expect 1010.
  await owner.post('/bank-accounts', { name: 'Meezan', code: '1015', currency: 'PKR', is_main: 1, ...opening });
  const sold = (terms: object) => prepare(owner, said('sale.create', { lines: rice('2'), ...terms }));
  const byBank = await sold({ payment_method: 'bank' });
  expect(entryOf(byBank)[0]).toBe('1015 200.00 0');
  expect(byBank.draft).toMatchObject({ party_id: null, payment_method: 'bank', paid: '200.00' });
  // An account that is named goes before the main one, and its code will do as a name.
  const payments = [{ amount: '200', source_name: '1010', method: 'bank' }];
  expect(entryOf(await sold({ payment_method: 'bank', payments }))[0]).toBe('1010 200.00 0');
  // The parts add up to the sale, 150 + 50 = 200, so that only the missing customer can be asked
  // about.
  const inParts = [
    { amount: '150', source_name: 'Meezan', method: 'bank' },
    { amount: '50', source_name: 'cash', method: 'cash' },
  ];
  expect(await sold({ payment_method: 'split', payments: inParts })).toMatchObject({
    status: 'needs_clarification',
    requirements: [expect.stringMatching(/Choose the customer\.$/)],
  });
  // The same parts with a customer: the bank part reaches the account named for it.
  const known = await sold({ payment_method: 'split', payments: inParts, party_name: 'Bilal' });
  expect(entryOf(known)).toContain('1015 150.00 0');
});

test('a total that the price list does not come to is asked about', async ({ server }) => {
  const owner = await server.signUp();
  await openShop(owner);
  // Three of rice unless told otherwise, which come to 3 × 100 = 300 on the price list.
  const sale = (total: string, quantity = '3') =>
    prepare(owner, said('sale.create', { party_name: 'Bilal', payment_method: 'cash', total, lines: rice(quantity) }));
  expect(await sale('300')).toMatchObject({ status: 'ready', draft: { paid: '300.00' } });
  // 200 is neither taken as a discount nor as a part payment: the person has to say what is meant.
  expect(await sale('200')).toMatchObject({ status: 'needs_clarification' });
  // More than there is: its form says so too, and may take it from another place.
  const short = await sale('4000', '40');
  // 40 × 100 = 4000, so the total agrees and only the stock falls short, with 15 left. That is a
  // warning beside a ready draft, not a question.
  expect(short).toMatchObject({ status: 'ready', draft: { paid: '4000.00' } });
  expect(short.suggested_entry.warnings[0]).toMatch('not enough of Rice');
});

test('who pays for milk without tax is asked for no more than the till asks', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/products', {
    name: 'Milk',
    selling_price: '100',
    purchase_price: '60',
    opening_qty: '9',
    tax_class: 'zero',
  });
  await owner.post('/tax/codes', { code: 'ZERO', name: 'Zero-rated' });
  // Both rates are set, so that picking the wrong one would show: at 18 percent the two milk would
  // come to 236.00 rather than 200.00.
  for (const [tax_code, rate_percent] of Object.entries({ STD: '18', ZERO: '0' })) {
    await owner.post('/tax/rates', { tax_code, rate_percent, valid_from: '2026-01-01' });
  }
  const lines = [line({ item_name: 'milk', quantity: '2' })];
  const cash = await prepare(owner, said('sale.create', { payment_method: 'cash', lines }));
  expect(cash).toMatchObject({ status: 'ready', draft: { paid: '200.00' } });
  expect(entryOf(cash)).toContain('4000 0 200.00');
});

test('what is typed into the terms of a draft counts, or is asked about', async ({ server }) => {
  const owner = await server.signUp();
  await openShop(owner);
  const sale = (terms: Partial<Command>) =>
    prepare(owner, said('sale.create', { party_name: 'Bilal', payment_method: 'split', lines: rice('2'), ...terms }));
  // 50 of the 200 is paid now. Without that amount a split payment cannot be worked out, which is
  // what the next expectation asks about.
  expect(await sale({ paid: '50' })).toMatchObject({ status: 'ready', draft: { paid: '50.00' } });
  expect(await sale({})).toMatchObject({ requirements: [expect.stringContaining('how much is paid now')] });
  const invoice = said('invoice.create', { party_name: 'Bilal', lines: rice('2', { unit_price: '50' }) });
  // An invoice is not drafted with either of these terms left out in silence; each of them leads
  // to a question.
  for (const terms of [{ discount: '5' }, { paid: '20' }]) {
    expect(await prepare(owner, { ...invoice, ...terms })).toMatchObject({ status: 'needs_clarification' });
  }
});

test('a payment settles the document that was named, or the one that comes to its amount', async ({ server }) => {
  const owner = await server.signUp();
  const { bilal } = await openShop(owner);
  const receipt = (terms: Partial<Command>) => said('receipt.create', { party_name: 'Bilal', ...terms });
  const [sale] = await owner.get('/sales');
  // The draft holds amounts as they were typed, '500', while outstanding amounts come back with
  // decimals, '500.00'.
  const allocation = (amount: string) => [{ id: sale.id, kind: 'sale', amount }];

  // No document is named, but 500 is exactly what the one open sale still lacks, so the receipt is
  // set against it.
  const whole = await prepare(owner, receipt({ total: '500' }));
  expect(whole).toMatchObject({
    party_outstanding: '500.00',
    open_documents: [{ id: sale.id, outstanding: '500.00' }],
  });
  expect(whole.draft).toMatchObject({ party_id: bilal.id, direction: 'receipt', allocations: allocation('500') });
  // 400 matches no open document, so the receipt stays unallocated rather than being put on the
  // sale by guess.
  expect((await prepare(owner, receipt({ total: '400' }))).draft.allocations).toBeUndefined();

  // Named by its number, the sale does take a part: 400 of its 500.
  const named = receipt({ total: '400', payment: { document_reference: '1' } });
  const part = await prepare(owner, named);
  expect(part.draft.allocations).toEqual(allocation('400'));
  // The choice made in the review goes before the reference, which is still in the command.
  expect((await prepare(owner, part.command, { document: 'on_account' })).draft.allocations).toBeUndefined();
  // 100 more than the named sale still lacks, so what to do with the rest is asked.
  expect(await prepare(owner, { ...named, total: '600' })).toMatchObject({ status: 'needs_clarification' });

  // Bilal is a customer and not a supplier, so money going out to him is offered as a refund
  // instead.
  const refund = await prepare(owner, said('payment.create', { party_name: 'Bilal', total: '50' }));
  expect(refund).toMatchObject({ status: 'needs_clarification', alternative: { operation: 'customer.refund' } });
});

test('money that is transferred to somebody pays them, and the books keep only words that are true', async ({
  server,
}) => {
  const owner = await server.signUp();
  await openShop(owner);
  const read = async (text: string): Promise<Command> => (await owner.post('/ai-entry/commands', { text })).command;
  // The text says "transfer", but the money goes to a supplier, so the entry debits the supplier's
  // account, not a second account of the shop's own. The last test has the plain transfer between
  // two accounts.
  const transfer = await read('transfer 700 from bank to al noor');
  expect(entryOf(await prepare(owner, transfer))).toEqual(['2000 700.00 0 Al Noor Mills', '1010 0 700.00']);

  const rent = await read('paid rent 590 cash');
  // A new date does not contradict the sentence that was typed, so it is kept as the memo.
  expect((await prepare(owner, { ...rent, date: '2026-03-09' })).draft.memo).toBe('paid rent 590 cash');
  // "590 cash" is no longer true once the total or the method changes. The memo then falls back to
  // "rent", and no narration is given. `as const` keeps 'bank' a literal, so that the spread still
  // fits `Command`.
  for (const wrong of [{ total: '500' }, { payment_method: 'bank' as const }]) {
    const { draft, narration } = await prepare(owner, { ...rent, ...wrong });
    expect([draft.memo, narration]).toEqual(['rent', undefined]);
  }
});

test('what is paid ahead is no expense yet', async ({ server }) => {
  const owner = await server.signUp();
  const { command }: { command: Command } = await owner.post('/ai-entry/commands', { text: 'paid rent 900 advance' });
  expect(await prepare(owner, command)).toMatchObject({ status: 'needs_clarification' });
  // The answer to the question: the same command under another operation. With no account to hold
  // the prepayment, it leads to the page of accounts instead of a draft.
  const ahead = { ...command, operation: 'expense.prepaid' };
  expect(await prepare(owner, ahead)).toMatchObject({ workflow: { adapter: 'workflow', route: '/accounts' } });
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const text = 'recognize 75 prepaid rent monthly for 12 months';
  const { command: monthly } = await owner.post('/ai-entry/commands', { text });
  // Enabling the module is not enough by itself; the asset account is still missing.
  expect(await prepare(owner, monthly)).toMatchObject({ workflow: { adapter: 'workflow', route: '/accounts' } });
  const { id } = await owner.post('/accounts', { code: '1400', name: 'Prepaid expenses', type: 'Asset' });
  // Nothing in the command has changed since the first try. The new account alone turns it into an
  // entry, and no expense account is touched.
  expect(entryOf(await prepare(owner, ahead))).toEqual(['1400 900.00 0', '1000 0 900.00']);
  // Twelve runs of 75 make up the 900. That 900 was only prepared and not posted, so the new
  // account still holds nothing.
  expect(await prepare(owner, monthly)).toMatchObject({
    draft: { credit_account_id: id, max_runs: 12 },
    settlement: [expect.stringContaining('is left on'), { amount: 'PKR 0.00', account: 'Prepaid expenses' }],
  });
});

test('whoever took the rent may have been owed it already: that is asked of those on the lists', async ({ server }) => {
  const owner = await server.signUp();
  await openShop(owner);
  const read = async (name: string) => {
    const { command } = await owner.post('/ai-entry/commands', { text: `Paid 150 rent to ${name}` });
    return prepare(owner, command);
  };
  // Kamrel is neither a customer nor a supplier, so the rent is booked as an expense without a
  // question.
  expect(entryOf(await read('Kamrel'))).toEqual(['6000 150.00 0', '1000 0 150.00']);
  for (const name of ['Bilal', 'Al Noor']) {
    const asked = await read(name);
    expect(asked).toMatchObject({ status: 'needs_clarification', requirements: [expect.stringContaining('owed')] });
    // Clearing `question` while leaving the operation as it is answers that this is a new expense.
    // The typed words remain true and stay as the narration.
    const spent = await prepare(owner, { ...asked.command, question: null });
    expect(entryOf(spent)).toEqual(['6000 150.00 0', '1000 0 150.00']);
    expect(spent.narration).toBe(`Paid 150 rent to ${name}`);
  }
  await owner.post('/suppliers', { name: 'Imran Estates' });
  // Being on the list of suppliers is not enough to be asked about: nothing has been bought from
  // this one.
  expect(entryOf(await read('Imran Estates'))).toEqual(['6000 150.00 0', '1000 0 150.00']);
  const { command } = await read('Al Noor');
  // The other answer: under `payment.create` the same 150 goes against the supplier's account,
  // 2000, and no rent is booked.
  const settled = await prepare(owner, { ...command, question: null, operation: 'payment.create' });
  expect(entryOf(settled)).toEqual(['2000 150.00 0 Al Noor Mills', '1000 0 150.00']);
});

test('questions lead to a report or a ledger, and whatever is not prepared to its page', async ({ server }) => {
  const owner = await server.signUp();
  const { bilal } = await openShop(owner);
  const draft = async (operation: string, terms: Partial<Command> = {}) =>
    (await prepare(owner, said(operation, terms))).draft;
  // `toEqual` allows nothing beyond these keys, so a question about a ledger carries no terms of a
  // posting.
  expect(await draft('report.ledger', { party_name: 'Bilal' })).toEqual({
    destination: { kind: 'customers', id: bilal.id },
    balance: { amount: '500.00', currency: 'PKR' },
  });
  // Counted from 10 March 2026, last month is the whole of February, which has 28 days that year.
  expect(await draft('report.profit_loss', { report: { preset: 'last_month' } })).toEqual({
    report_route: '/ledger?tab=pl',
    report_filters: { from: '2026-02-01', to: '2026-02-28' },
  });
  expect(await draft('report.aging', { report: { type: 'supplier' } })).toMatchObject({
    report_filters: { type: 'supplier', as_of: '2026-03-10' },
  });
  // An operation that is known but has no draft of its own still leads to its page. One that is
  // unknown is refused, as the last expectation shows.
  expect(await prepare(owner, said('payroll.run', {}))).toMatchObject({
    workflow: { adapter: 'workflow', route: '/payroll' },
  });
  await expect(prepare(owner, said('nothing.known', {}))).rejects.toMatchObject({ code: 'COMMAND_UNKNOWN' });
});

test('nobody gets a draft of what they may not post', async ({ server }) => {
  const owner = await server.signUp();
  await openShop(owner);
  const cashier = await server.hire(owner, 'cashier');
  // The lines have no amounts, yet the answer is a refusal and not a question about them: the
  // right to post is what counts here.
  const journal = said('journal.create', { lines: [line({ account_name: 'rent' }), line({ account_name: 'cash' })] });
  await expect(prepare(cashier, journal)).rejects.toMatchObject({ status: 403 });
  const receipt = said('receipt.create', { party_name: 'Bilal', total: '500' });
  // The same cashier may take money, so the refusal above is about journals and not about commands
  // as a whole.
  expect(await prepare(cashier, receipt)).toMatchObject({ status: 'ready' });
  // They see no accounts, and the form of an invoice asks for one.
  const text = 'Invoice Bilal Ahmed for rice 1000';
  const { command } = await cashier.post('/ai-entry/commands', { text, mode: 'deterministic' });
  // With no quantity in the text, 1000 becomes the unit price of the line. The draft is ready
  // although no account was chosen.
  expect(await prepare(cashier, command)).toMatchObject({
    status: 'ready',
    workflow: { route: '/sales/new' },
    draft: { payment_method: 'credit', lines: [{ unit_price: '1000' }] },
  });

  // Comes last, because once the capability is off not even the owner can prepare the receipt that
  // was ready a moment ago.
  const policy = { version: 1, revision: 0, disabled: ['assistance.commands'], role_denied: {} };
  await owner.put('/capabilities', policy);
  await expect(prepare(owner, receipt)).rejects.toMatchObject({ code: 'MODULE_NOT_ENABLED' });
});

test('what is edited in the form is posted once under the same review', async ({ server }) => {
  const owner = await server.signUp();
  await openShop(owner);
  const { draft, command_review_id: id } = await prepare(
    owner,
    said('expense.create', { total: '300', lines: [line({ account_name: 'rent' })] }),
  );
  // A function, because the state is read twice: before anything is sent, and after the expense is
  // saved.
  const outcome = () => owner.get(`/ai-entry/commands/reviews/${id}`);
  expect(await outcome()).toMatchObject({ operation: 'expense.create', state: 'prepared', can_resume: true });

  const { amount, account_code, payment_method } = draft;
  const body = { amount, account_code, payment_method, expense_date: '2026-03-10' };
  // Confirming posts no expense. It tells the review which request is about to be sent, and under
  // which key; `send` then makes that request with the review's id and the same key in its
  // headers.
  const confirm = (sent: object, key: string) =>
    owner.post(`/ai-entry/commands/reviews/${id}/confirm`, {
      method: 'POST',
      path: '/expenses',
      body: sent,
      submission_key: key,
    });
  const send = (sent: object, key: string) =>
    owner.post('/expenses', sent, { 'x-command-review-id': id, 'idempotency-key': key });
  const edited = { ...body, amount: '350' };
  // The second confirmation replaces the first, so what was confirmed before the edit is then
  // turned away with 409 even though its body and key belong together.
  await confirm(body, 'first');
  await confirm(edited, 'second');
  await expect(send(body, 'first')).rejects.toMatchObject({ status: 409 });
  const saved = await send(edited, 'second');
  expect(await outcome()).toMatchObject({ state: 'saved', can_resume: false, record_ids: { id: saved.id } });

  // The same key and body again, as after a lost answer: the saved expense comes back and no
  // second one is made.
  expect(await send(edited, 'second')).toEqual(saved);
  // A review that has led to a record takes no further confirmation, not even under a new key.
  await expect(confirm(body, 'third')).rejects.toMatchObject({ code: 'COMMAND_REVIEW_POSTED' });
  // One expense, with the edited amount, after three attempts to send.
  expect(await owner.get('/expenses')).toMatchObject([{ amount: '350.00' }]);
});

test('a new number of a customer is in the draft, and money paid now is never dropped', async ({ server }) => {
  const owner = await server.signUp();
  await openShop(owner);
  const { command } = await owner.post('/ai-entry/commands', { text: 'update customer Bilal phone 03001112223' });
  expect(await prepare(owner, command)).toMatchObject({
    status: 'ready',
    draft: { changes: { phone: '03001112223' } },
  });

  // On credit and yet 50 paid: the two terms disagree, so the person is asked instead of the 50
  // being left out.
  const sale = said('sale.create', { party_name: 'Bilal', payment_method: 'credit', lines: rice('2'), paid: '50' });
  expect(await prepare(owner, sale)).toMatchObject({
    status: 'needs_clarification',
    requirements: ['Something is paid already: choose how, or leave its amount empty.'],
  });
  // Their forms take no money.
  for (const text of ['ordered 5 rice at 60 from Al Noor, paid 100 cash', 'invoice Bilal for 2 rice at 100 cash']) {
    // An order and an invoice are both told with cash in the sentence. The amount is not dropped,
    // and the person is told to record it separately.
    const told = await owner.post('/ai-entry/commands', { text });
    const requirements = ['Leave out what is paid already: record it as a receipt or payment of its own.'];
    expect(await prepare(owner, told.command)).toMatchObject({ status: 'needs_clarification', requirements });
  }
});

test('a pack or a weight counts as what the product is counted in, and a price is asked about where it may be that of one', async ({
  server,
}) => {
  const owner = await server.signUp();
  await openShop(owner);
  const sold = (lines: Command['lines'], terms: object = {}) =>
    prepare(owner, said('sale.create', { payment_method: 'cash', lines, ...terms }));
  const inItsUnit = ['Write each quantity in what the product is counted in, for example pieces or kilos.'];
  // Rice was created without a unit, so there is nothing to convert grams, cartons or sacks into.
  for (const quantity of ['100 gram', '2 cartons', '2 bori']) {
    expect(await sold(rice(quantity)), quantity).toMatchObject({
      status: 'needs_clarification',
      requirements: inItsUnit,
    });
  }
  const prices = { purchase_price: '60', selling_price: '100', min_stock: '0' };
  const opening = { opening_qty: '20', opening_date: '2026-03-01' };
  // Flour, unlike rice, is counted in kilos, which makes a weight convertible.
  await owner.post('/products/bulk-import', { products: [{ name: 'Flour', unit: 'kg', ...prices, ...opening }] });
  const ofFlour = (quantity: string, terms: object = {}) => [line({ item_name: 'flour', quantity, ...terms })];
  // 500 gram is 0.5 of a kilo, and 0.5 × 100 = 50.00.
  expect((await sold(ofFlour('500 gram'))).draft).toMatchObject({ lines: [{ quantity: '0.5' }], paid: '50.00' });
  // Half a kilo for 60 is 120 a kilo.
  const dear = await sold(ofFlour('500 gram', { unit_price: '0.12' }), { total: '60' });
  // The price is converted along with the quantity: 0.12 a gram is 120.00 a kilo, and 0.5 × 120.00
  // still makes the 60 that was said.
  expect(dear.draft).toMatchObject({ lines: [{ quantity: '0.5', unit_price: '120.00' }], paid: '60.00' });

  // 4 × 25 = 100, but 100 is also the list price of one. The total may therefore be for all four
  // or for each, and agreeing arithmetic does not settle it.
  const open = await sold(rice('4', { unit_price: '25' }), { total: '100' });
  expect(open).toMatchObject({
    status: 'needs_clarification',
    requirements: ['Choose whether that is the price of one, or of all.'],
  });
  // Choosing 100 as the price of one replaces the 25 and the old total: 4 × 100 = 400.00.
  const each = await prepare(owner, open.command, { price: '100' });
  expect(each.draft).toMatchObject({ lines: [{ quantity: '4', unit_price: '100' }], paid: '400.00' });
});

test('a pack is no kilo, and a dozen no piece: where a quantity may be either, it is asked', async ({ server }) => {
  const owner = await server.signUp();
  const prices = { purchase_price: '60', selling_price: '100', min_stock: '0' };
  const opening = { opening_qty: '200', opening_date: '2026-03-01' };
  // These goods have a size in their name, Soap excepted, but no unit of their own. Buns and Flour
  // below have a unit and no size.
  const names = ['Atta 20kg', 'Ghee 1 kg', 'Eggs, one dozen', 'Pens 10 pcs', 'Soap', 'Pepsi 1.5L'];
  const goods = names.map((name) => ({ name, ...prices, ...opening }));
  const buns = { name: 'Buns', unit: 'dozen', ...prices, ...opening };
  const flour = { name: 'Flour', unit: 'kg', ...prices, ...opening };
  await owner.post('/products/bulk-import', { products: [...goods, buns, flour] });
  await owner.post('/suppliers', { name: 'Al Noor Mills' });
  // The second value is either the quantity expected or a piece of the question. A kilo of ghee is
  // one pack, so 2 kg is 2, but 500 gram would break a pack and is asked about. Eggs come by the
  // dozen: 24 pieces are 2 and half a dozen is 0.5, while a bare 24 might be dozens. A bare 30 of
  // flour is asked about in a sale, yet accepted once "kg" or a price is given, or when it is
  // ordered.
  for (const [text, expected] of [
    ['sold 20kg atta cash', 'pack of its own size'],
    ['20 kg atta damaged', 'pack of its own size'],
    ['sold 3 atta cash', '3'],
    ['sold 2 kg ghee cash', '2'],
    ['sold 500 gram ghee cash', 'pack of its own size'],
    ['sold 2 dozen eggs cash', '2'],
    ['2 darjan eggs toot gaye', '-2'],
    ['sold half dozen eggs cash', '0.5'],
    ['sold 24 pieces eggs cash', '2'],
    ['sold 24 eggs cash', 'counted in dozens'],
    ['sold 2 dozen buns cash', '2'],
    ['sold 12 buns cash', 'counted in dozens'],
    ['sold 20 pcs pens cash', 'pack of its own size'],
    ['sold 2 pens cash', '2'],
    ['sold 2 flour cash', '2'],
    ['sold 30 flour cash', 'what the product is counted in'],
    ['sold 30 kg flour cash', '30'],
    ['sold 30 flour at 100 cash', '30'],
    ['order 30 flour from Al Noor', '30'],
    ['sold 2 dozen soap cash', 'what the product is counted in'],
    ['sold 5 soap cash', '5'],
    ['sold 3 bottles pepsi cash', '3'],
    ['sold 3 litre pepsi cash', 'pack of its own size'],
  ] as const) {
    const { command } = await owner.post('/ai-entry/commands', { text });
    const { draft, requirements } = await prepare(owner, command);
    // Sales keep their goods in `lines` and other drafts in `items`. Where there is no draft, the
    // empty array leaves `line` undefined, and the requirements are compared instead.
    const [line] = draft?.lines ?? draft?.items ?? [];
    // Damaged or broken goods come as `qty_delta`, which is negative: two dozen eggs lost are -2.
    // `toContain` looks for a part of the text, which lets a phrase stand for a whole question.
    expect(line?.quantity ?? line?.qty_delta ?? requirements.join(), text).toContain(expected);
  }
});

test('a sale that is paid partly in cash and partly by bank reaches both accounts', async ({ server }) => {
  const owner = await server.signUp();
  await openShop(owner);
  const text = 'sold 2 rice to Bilal, received 140 cash and 60 by bank';
  const { command } = await owner.post('/ai-entry/commands', { text });
  const review = await prepare(owner, command);
  expect(review).toMatchObject({ status: 'ready', draft: { payments: [{ amount: '140' }, { amount: '60' }] } });
  // 140 + 60 covers the 200 of the sale. `arrayContaining` is used because the entry has further
  // lines, which do not matter here.
  expect(entryOf(review)).toEqual(expect.arrayContaining(['1000 140.00 0', '1010 60.00 0']));
});

test('who pays more than a sale comes to may have paid an old debt, too: that is asked', async ({ server }) => {
  const owner = await server.signUp();
  await openShop(owner);
  // The sale comes to 200 and Bilal still owes 500 from before, so the 300 extra may be meant for
  // that. It makes no difference whether the 500 arrives in one sum or as 400 and 100.
  for (const [text, status] of [
    ['sold 2 rice to Bilal and received 500', 'needs_clarification'],
    ['sold 2 rice to Bilal, received 400 cash and 100 by bank', 'needs_clarification'],
    ['sold 2 rice to Bilal and received 200', 'ready'],
  ] as const) {
    const { command } = await owner.post('/ai-entry/commands', { text });
    expect(await prepare(owner, command), text).toMatchObject({ status });
  }
  // Whoever walks in gets the change back.
  const { draft } = await prepare(
    owner,
    said('sale.create', { payment_method: 'cash', paid: '500', lines: rice('2') }),
  );
  // No customer is named, so there is no old debt to ask about: of the 500 handed over 200.00 is
  // kept, and 300 is change.
  expect(draft).toMatchObject({ paid: '200.00' });
});

test('a transfer says which account the money leaves', async ({ server }) => {
  const owner = await server.signUp();
  // No shop is opened here, since cash and bank are there from the start.
  const { command } = await owner.post('/ai-entry/commands', { text: 'transfer 700 from bank to cash' });
  const { entities } = await prepare(owner, command);
  // Both sides are accounts, so `side` is what tells them apart; the one that the money leaves
  // comes first.
  expect(entities).toMatchObject([{ side: 'from' }, { side: 'to' }]);
});
