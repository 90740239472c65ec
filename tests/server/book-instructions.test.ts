/*
 * Checks what plain sentences, in English and in Urdu, turn into: a draft with its entry, a
 * question back or a refusal. Each test enters the accounts, people or budgets that a sentence can
 * refer to, sends it through said and compares the draft, or the entry as entryOf writes it.
 * Preparing a sentence doesn't post it, so where a later sentence depends on the result, the test
 * posts it through the ordinary route first. The server's day lies in March 2026, which is what
 * "this month" comes to.
 */
import { expect } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';

/** What a sentence leads to, as its form gets it. */
async function said(owner: Client, text: string, selections: object = {}): Promise<Answer> {
  // The text is first read into a command, and the command is then prepared together with what the
  // user has picked. Without selections the server must settle each name itself or ask.
  const { command } = await owner.post('/ai-entry/commands', { text });
  return owner.post('/ai-entry/commands/prepare', { command, selections });
}

/**
 * Writes each line as code, debit, credit and, where there is one, the party, so a whole entry
 * compares as a few strings: '1000 0 85000.00' is a credit of 85000.00 on 1000.
 */
const entryOf = ({ suggested_entry: entry }: Answer) =>
  entry.lines.map(({ code, party, debit, credit }: Answer) =>
    [code, debit, credit, ...(party ? [party] : [])].join(' '),
  );

test('an asset is bought, taken into the register, worn and sold, each by one sentence', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const mill = await owner.post('/suppliers', { name: 'Al Noor Mills' });

  const bought = await said(owner, 'bought a freezer for 85000 from cash, lasts 5 years');
  expect(bought).toMatchObject({ status: 'ready', workflow: { adapter: 'assetjournal' } });
  expect(entryOf(bought)).toEqual(['1500 85000.00 0', '1000 0 85000.00']);
  // The draft also says where it is to be posted, which is no part of the entry. A field that is
  // undefined drops out when the body is written as JSON.
  const { id: purchase } = await owner.post('/journal', { ...bought.draft, posting_endpoint: undefined });

  // It says itself how to go on, and the register then knows that very purchase.
  const register = await said(owner, bought.settlement[1].next);
  expect(register.draft).toMatchObject({
    action: 'register',
    name: 'Freezer',
    cost: '85000',
    useful_life_months: '60',
    acquisition_entry_id: purchase,
  });
  const { name, cost, purchase_date } = register.draft;
  const terms = { name, cost, purchase_date, useful_life_months: 60, acquisition_entry_id: purchase };
  const { id: asset_id } = await owner.post('/fixed-assets', terms);
  // The purchase belongs to the registered freezer by now, so a second one at the same price must
  // not be linked to it.
  const again = await said(owner, 'register asset freezer 85000 life 5 years');
  expect(again.draft.acquisition_entry_id).toBeUndefined();
  expect(again.settlement[0]).toContain('stands in the register already');

  // Bought on credit from a supplier, an asset becomes a bill instead of a journal entry. This one
  // is prepared and not posted, so the freezer stays the one asset that depreciation finds.
  expect(await said(owner, 'bought a van from Al Noor on credit for 900000, lasts 8 years')).toMatchObject({
    status: 'ready',
    workflow: { adapter: 'assetbill' },
    draft: { party_id: mill.id, lines: [{ description: 'Van', unit_price: '900000' }] },
  });

  const worn = await said(owner, 'depreciation for this month');
  expect(worn).toMatchObject({ status: 'ready', draft: { action: 'depreciate', asset_id, month: '2026-03-01' } });
  // 85000 over 60 months is 1416.666…, rounded to 1416.67.
  expect(entryOf(worn)).toEqual(['6400 1416.67 0', '1590 0 1416.67']);
  await owner.post(`/fixed-assets/${asset_id}/depreciate`, { month: '2026-03-01' });
  // With March posted, the general request finds nothing to do, while the next one, which names
  // the freezer, is told why.
  expect(await said(owner, 'run depreciation')).toMatchObject({
    requirements: ['Nothing is left to depreciate for this month.'],
  });
  expect((await said(owner, 'depreciate the freezer')).requirements[0]).toContain('posted already');

  const sold = await said(owner, 'sold old freezer for 12000');
  // The 1416.67 posted for March is taken back with its sides turned round, and then come the
  // proceeds. The lines after these three aren't compared.
  expect(sold).toMatchObject({ status: 'ready', draft: { action: 'dispose', asset_id, proceeds: '12000' } });
  // The month of the sale bears no wear.
  expect(entryOf(sold).slice(0, 3)).toEqual(['6400 0 1416.67', '1590 1416.67 0', '1000 12000.00 0']);
  // Whoever sells freezers may have sold one of those.
  await owner.post('/products', { name: 'Dawlance Freezer' });
  // The sale above was prepared and not posted, so the asset is still there to be sold. The new
  // product alone makes the same sentence unclear.
  await expect(said(owner, 'sold old freezer for 12000')).rejects.toMatchObject({ code: 'COMMAND_UNCLEAR' });
});

test('an opening balance stands on its account or person, and is brought in once', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/customers', { name: 'Sana', opening_balance: '500' });
  await owner.post('/customers', { name: 'Bilal Ahmed' });
  await owner.post('/suppliers', { name: 'Al Noor Mills' });
  await owner.post('/bank-accounts', { name: 'Meezan', code: '1011', opening_balance: '0' });
  for (const [text, entry] of [
    ['opening balance cash 25000', ['1000 25000.00 0', '3900 0 25000.00']],
    ['پہلے سے بینک میں 2 لاکھ تھے', ['1011 200000.00 0', '3900 0 200000.00']],
    ['opening balance capital 90000', ['3000 0 90000.00', '3900 90000.00 0']],
    ['opening balance accumulated depreciation 700', ['1590 0 700.00', '3900 700.00 0']],
    ['opening balance Bilal 12000', ['1100 12000.00 0 Bilal Ahmed', '3900 0 12000.00']],
    ['I owed Bilal 12000 when I started', ['1100 0 12000.00 Bilal Ahmed', '3900 12000.00 0']],
    ['I owed Al Noor 50000 when I started', ['2000 0 50000.00 Al Noor Mills', '3900 50000.00 0']],
  ] as const) {
    const review = await said(owner, text);
    expect(review, text).toMatchObject({ status: 'ready', draft: { posting_endpoint: '/opening-balances' } });
    expect(entryOf(review), text).toEqual(entry);
  }
  // The first two name no single item or person, and the last name is nobody's here, so the server
  // asks instead of guessing.
  for (const text of ['opening balance stock 5000', 'opening balance receivables 500', 'opening balance Zubair 500']) {
    expect(await said(owner, text), text).toMatchObject({ status: 'needs_clarification' });
  }

  // Two devices have the same before them.
  const reviews = [0, 1].map(() => said(owner, 'Bilal owed me 12000 when I started'));
  // Both reviews are prepared before either is posted, so neither can know of the other. Each
  // becomes a function that confirms its review and then posts the lines under that review's id as
  // the key. The second is thus refused for what the book holds, not answered as a repeat.
  const [post, repeat] = (await Promise.all(reviews)).map(({ draft, command_review_id: id }) => async () => {
    const body = { entry_date: draft.date, lines: draft.lines };
    const sent = { method: 'POST', path: '/opening-balances', body, submission_key: id };
    await owner.post(`/ai-entry/commands/reviews/${id}/confirm`, sent);
    return owner.post('/opening-balances', body, { 'x-command-review-id': id, 'idempotency-key': id });
  });
  await post?.();
  await expect(repeat?.()).rejects.toMatchObject({ code: 'OPENING_POSTED' });
  // Neither the wording nor the amount gets round it: 9000 is turned down like 12000, and so is
  // the 500 that came in when the customer was created.
  for (const text of [
    'Bilal owed me 12000 when I started',
    'opening balance Bilal 9000',
    'Sana owed me 500 before I started',
  ]) {
    expect(await said(owner, text), text).toMatchObject({
      status: 'needs_clarification',
      requirements: [expect.stringContaining('in the book already')],
    });
  }

  // Two of one name are never told apart by chance.
  const traders = await owner.post('/suppliers', { name: 'Akram Traders' });
  await owner.post('/customers', { name: 'Akram Khan' });
  // A supplier and a customer share the first name, so no default is offered. With the supplier
  // picked, the 700 is a debit on 2000 and not on 1100.
  const asked = await said(owner, 'Akram owed me 700 when I started');
  expect(asked).toMatchObject({ status: 'needs_clarification', entities: [{ default: null }] });
  const chosen = await said(owner, 'Akram owed me 700 when I started', { entity: traders.id });
  expect(entryOf(chosen)).toEqual(['2000 700.00 0 Akram Traders', '3900 0 700.00']);
});

test('a budget is set, held and copied, and what was paid ahead becomes a cost', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const accounts: Answer[] = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((one) => one.code === code)?.id;

  expect(await said(owner, 'activate the budget')).toMatchObject({ workflow: { adapter: 'workflow' } });
  const limit = await said(owner, 'budget for rent 50000 a month');
  const cap = { month: '2026-03', account_id: idOf('6000'), limit_amount: '50000' };
  // There is no plan yet, so plan_id is null. Once the limit is posted, the drafts name its plan.
  expect(limit).toMatchObject({ status: 'ready', draft: { ...cap, plan_id: null } });
  expect(await said(owner, 'budget for marketing 5000')).toMatchObject({ status: 'needs_clarification' });
  // This route takes the month as period, so the draft's own month is left out.
  const { plan_id } = await owner.post('/budgets', { ...cap, period: '2026-03', month: undefined });
  const plan = { plan_id, currency: 'PKR' };
  expect((await said(owner, 'budget for petrol 9000')).draft).toMatchObject({ plan_id, account_id: idOf('6300') });
  expect((await said(owner, 'warn me at 90% of the budget')).draft).toMatchObject({
    ...plan,
    action: 'controls',
    control_mode: 'warn',
    warn_percent: 90,
  });
  const activate = await said(owner, 'approve march budget');
  expect(activate.draft).toMatchObject({ ...plan, action: 'activate' });
  const controls = { control_mode: 'warn', warn_percent: 90, status: 'approved' };
  const { expected_revision } = activate.draft;
  await owner.patch(`/budget-plans/${plan_id}`, { ...controls, expected_revision });
  expect((await said(owner, 'copy march budget to april')).draft).toMatchObject({
    ...plan,
    action: 'revise',
    target_month: '2026-04',
  });
  // The plan is approved by now, so the sentence that went into the draft before leads to a new
  // version.
  expect((await said(owner, 'budget for petrol 9000')).settlement[0]).toContain('begins a new version');

  const rent = await owner.post('/accounts', { code: '1400', name: 'Prepaid rent', type: 'Asset' });
  // With two prepaid accounts, the word rent has to decide which one is credited.
  await owner.post('/accounts', { code: '1401', name: 'Prepaid insurance', type: 'Asset' });
  const recognized = await said(owner, 'recognize 1000 prepaid rent for february');
  // "For february" gives the last day of that month. The cost goes on 6000 and comes off the
  // prepaid account.
  expect(recognized).toMatchObject({
    status: 'ready',
    date: '2026-02-28',
    workflow: { adapter: 'recognition' },
    draft: {
      lines: [
        { account_id: idOf('6000'), debit: '1000' },
        { account_id: rent.id, credit: '1000' },
      ],
    },
  });
  // Nothing was ever put on this account. The entry is ready all the same, with a warning about
  // what is left there.
  expect(recognized.suggested_entry.warnings[0]).toContain('is left on Prepaid rent');
});

test('the name of an own bank account is nobody, unless a customer is called so, too', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/bank-accounts', { name: 'Meezan', code: '1011', opening_balance: '0' });
  // While no customer has the name, money taken is a bank charge on 1011, but money received from
  // it has no clear meaning and is refused.
  const charged = await said(owner, 'Meezan ne 500 liye');
  expect(charged).toMatchObject({ status: 'ready', command: { operation: 'bank.charge' } });
  expect(entryOf(charged)).toContain('1011 0 500.00');
  await expect(said(owner, '5000 from Meezan')).rejects.toMatchObject({ code: 'COMMAND_UNCLEAR' });
  await owner.post('/customers', { name: 'Meezan Traders' });
  // The same sentence now has a customer to belong to and becomes a payment: cash goes up, and
  // 1100 goes down.
  const paid = await said(owner, '5000 from Meezan');
  expect(entryOf(paid)).toEqual(['1000 5000.00 0', '1100 0 5000.00 Meezan Traders']);
});
