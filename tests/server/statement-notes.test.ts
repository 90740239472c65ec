/*
 * Checks the notes to the financial statements through the requests that clients of different
 * roles send. Notes and designations are written with the revision the writer last saw, and the
 * effect is read back from the checklist for March 2026. Each test signs up an owner of its own,
 * then posts the journal entries or assets that its notes draw on.
 */
import { expect } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';

/**
 * Writes take the period from here while the checklist address spells it out again; both must name
 * the same dates, or a test would read another period than it wrote.
 */
const march = { from: '2026-03-01', to: '2026-03-31' };
const checklist = (client: Client) => client.get('/reports/statement-notes?from=2026-03-01&to=2026-03-31');
/**
 * Fetches the checklist anew on each call, so it shows the state after the latest write.
 */
const noteIn = async (client: Client, key: string) =>
  (await checklist(client)).notes.find((note: Answer) => note.key === key);

test('notes are written once for all, and every wording stays with its author', async ({ server }) => {
  const owner = await server.signUp();
  const accountant = await server.hire(owner, 'accountant');
  // An expected revision of 0 says that nothing has been written yet; each accepted write raises
  // the number by one.
  const write = (client: Client, note_key: string, expected_revision: number, said: object) =>
    client.post('/reports/statement-notes', { ...march, note_key, expected_revision, ...said });

  const later = 'later_events';
  await write(owner, later, 0, { state: 'entered', body: 'A flood in April.' });
  // The owner's note is already at revision 1, so a write that still expects 0 is refused and
  // changes nothing. The same author succeeds below by expecting 1, which makes revision 2.
  const stale = write(accountant, later, 0, { state: 'not_applicable', reason: 'Nothing happened.' });
  await expect(stale).rejects.toMatchObject({ status: 409, code: 'RECORD_CHANGED' });
  await write(accountant, later, 1, { state: 'not_applicable', reason: 'It was in May.' });
  expect(await noteIn(owner, later)).toMatchObject({
    state: 'not_applicable',
    revision: 2,
    entry: { reason: 'It was in May.', created_by_name: accountant.email },
  });
  const { revisions } = await owner.get(
    `/reports/statement-notes/history?from=${march.from}&to=${march.to}&note_key=${later}`,
  );
  // The newest comes first. Revision 2 gives a reason instead of a text, hence the null, and the
  // owner's wording survives beneath it.
  expect(revisions.map(({ revision, body }: Answer) => [revision, body])).toEqual([
    [2, null],
    [1, 'A flood in April.'],
  ]);

  const refusals = [
    write(owner, 'equity_movement', 0, { state: 'entered', body: 'Ours' }),
    write(owner, 'basis', 0, { state: 'not_applicable', reason: 'No' }),
    write(owner, 'basis', 0, { state: 'entered', body: ' ' }),
  ];
  // allSettled keeps the order of the requests whichever is answered first, so the codes line up
  // with the refusals. A write that went through would show up as false.
  const codes = (await Promise.allSettled(refusals)).map((one) => 'reason' in one && one.reason.code);
  expect(codes).toEqual(['NOTE_GENERATED', 'NOTE_REQUIRED', 'NOTE_EMPTY']);
  const viewer = await server.hire(owner, 'viewer');
  await expect(write(viewer, 'basis', 0, { state: 'entered', body: 'Mine' })).rejects.toMatchObject({ status: 403 });

  // Once everything is covered, the notes are ready.
  for (const { key, state, may_be_not_applicable } of (await checklist(owner)).notes) {
    // Notes already covered are left alone; later_events, for one, stands at revision 2 and would
    // refuse a write that expects 0.
    if (state !== 'missing') continue;
    // A note that has to be given cannot be waved away with a reason, as the refusal for 'basis'
    // showed, so it gets a text.
    const said = may_be_not_applicable ? { state: 'not_applicable', reason: 'None' } : { state: 'entered', body: 'So' };
    await write(owner, key, 0, said);
  }
  expect(await checklist(owner)).toMatchObject({ ready_for_review: true, summary: { missing: 0, with_issues: 0 } });
});

test('a schedule is drawn from what the accountant designates, until it is withdrawn', async ({ server }) => {
  const owner = await server.signUp();
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((one: Answer) => one.code === code).id;
  const brother = await owner.post('/customers', { name: 'Bilal' });
  // The party on the first line is what ties the 40 to the customer; the related party schedule
  // below is made from it.
  const lines = [
    { account_id: idOf('1100'), party_id: brother.id, debit: '40' },
    { account_id: idOf('4900'), credit: '40' },
  ];
  await owner.post('/journal', { entry_date: '2026-03-05', lines });
  await owner.post('/journal', {
    entry_date: '2026-03-06',
    lines: [
      { account_id: idOf('6350'), debit: '7.5' },
      { account_id: idOf('1010'), credit: '7.5' },
    ],
  });

  // The terms are spread last, so a caller can turn the default around and withdraw with
  // designated: false.
  const designate = (terms: object) => owner.post('/reports/statement-designations', { designated: true, ...terms });
  const bank = { role: 'finance_cost', account_id: idOf('6350') };
  // The expense is posted by now, yet the note stays missing: posting alone does not put an
  // account on the schedule.
  expect(await noteIn(owner, 'finance_cost')).toMatchObject({ state: 'missing', schedule_from: 'finance_cost' });
  await designate({ ...bank, expected_revision: 0 });
  const related = { role: 'related_party', party_id: brother.id, expected_revision: 0 };
  // A refused designation leaves no revision behind, which is why the next call can expect 0
  // again.
  await expect(designate(related)).rejects.toMatchObject({ code: 'RELATIONSHIP_MISSING' });
  await designate({ ...related, relationship: 'Brother of the owner' });
  // The role accepts only accounts of a fitting type, and 4900 is not one.
  await expect(designate({ ...bank, account_id: idOf('4900'), expected_revision: 0 })).rejects.toMatchObject({
    code: 'ACCOUNT_TYPE',
  });
  expect((await noteIn(owner, 'finance_cost')).content.lines).toEqual([{ account: 'Bank Charges', amount: '7.50' }]);
  expect((await noteIn(owner, 'related_parties')).content.lines).toMatchObject([
    { party: 'Bilal', relationship: 'Brother of the owner', debits: '40.00', closing_balance: '40.00' },
  ]);

  // Withdrawing is a revision too: it expects 1 and leaves the designation in the list at revision
  // 2, no longer designated.
  await designate({ ...bank, designated: false, expected_revision: 1 });
  expect(await noteIn(owner, 'finance_cost')).toMatchObject({ state: 'missing' });
  const { designations } = await owner.get('/reports/statement-designations');
  expect(designations.map(({ role, designated, revision }: Answer) => [role, designated, revision])).toEqual([
    ['finance_cost', false, 2],
    ['related_party', true, 1],
  ]);

  // What was chosen can be withdrawn also once it was deleted.
  const { id: account_id } = await owner.post('/accounts', { code: '2300', name: 'Warranties', type: 'Liability' });
  await designate({ role: 'provision', account_id, expected_revision: 0 });
  await owner.delete(`/accounts/${account_id}`);
  // Withdrawal must not insist that the account still exists, or the designation could never be
  // taken back.
  await designate({ role: 'provision', account_id, designated: false, expected_revision: 1 });
  expect(await noteIn(owner, 'provisions')).toMatchObject({ state: 'missing' });
});

test('the note on assets follows the register, and says when the ledger holds another value', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((one: Answer) => one.code === code).id;
  // Posts the cost to the ledger only. The register is filled separately by add, so a test can
  // make the two agree or differ.
  const buy = (cost: string, account_id = idOf('1500')) =>
    owner.post('/journal', {
      entry_date: '2026-02-01',
      lines: [
        { account_id, debit: cost },
        { account_id: idOf('3000'), credit: cost },
      ],
    });
  const add = async (name: string, cost: string) => {
    const terms = { name, category: 'Machinery', purchase_date: '2026-02-01', useful_life_months: 10 };
    const { id } = await owner.post('/fixed-assets', { ...terms, cost });
    return `/fixed-assets/${id}`;
  };
  await buy('1500');
  const [mill, oven] = [await add('Mill', '1000'), await add('Oven', '500')];
  // Over 10 months the mill loses 100 a month and the oven 50. February's 150 becomes the opening
  // depreciation of the March note, and March's 150 its charge.
  for (const month of ['2026-02-01', '2026-03-01']) {
    for (const asset of [mill, oven]) await owner.post(`${asset}/depreciate`, { month });
  }
  const cash = { proceeds: '350', proceeds_account_id: idOf('1000') };
  // The header repeats the disposal date, so the two have to change together.
  await owner.post(
    `${oven}/dispose`,
    { disposal_date: '2026-03-31', ...cash },
    { 'x-confirm-future-date': '2026-03-31' },
  );

  const { content, issues } = await noteIn(owner, 'property_plant_equipment');
  // The oven takes its cost of 500 and two months of 50 with it. Depreciation closes at 150 + 150
  // - 100 = 200, and the carrying amount at 1000 - 200 = 800.
  expect([content.lines, issues]).toMatchObject([
    [
      {
        class: 'Machinery',
        depreciation: 'Straight line, 10 months',
        cost_opening: '1500.00',
        additions: '0.00',
        disposals_cost: '500.00',
        cost_closing: '1000.00',
        depreciation_opening: '150.00',
        depreciation_charge: '150.00',
        depreciation_on_disposals: '100.00',
        depreciation_closing: '200.00',
        carrying_opening: '1350.00',
        carrying_closing: '800.00',
      },
    ],
    [],
  ]);
  // A business may keep its vehicles on an account of their own.
  const { id: vehicles } = await owner.post('/accounts', { code: '1510', name: 'Vehicles', type: 'Asset' });
  const { id: acquisition_entry_id } = await buy('800', vehicles);
  const van = { name: 'Van', purchase_date: '2026-02-01', useful_life_months: 10, cost: '800' };
  // The entry given here leads to the account the van was posted to. That account then joins the
  // comparison, and ledger and register agree without an issue.
  await owner.post('/fixed-assets', { ...van, acquisition_entry_id });
  const withVan = await noteIn(owner, 'property_plant_equipment');
  expect([withVan.issues, withVan.content.accounts.includes(vehicles)]).toEqual([[], true]);
  // This puts 20 more on 1500 than the register knows of, which is the one issue expected.
  await buy('20');
  expect((await noteIn(owner, 'property_plant_equipment')).issues).toHaveLength(1);
});
