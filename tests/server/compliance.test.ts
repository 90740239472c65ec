/*
 * Checks the compliance cases: privacy requests, retention policies and filing evidence. A case
 * grows by stages, each sent with the revision that its sender last saw, so the tests hand the
 * answer of one stage on to the next. The longest test follows an erasure into the places where
 * contact details could linger, such as repeated answers, sync changes, conflicts and old backups.
 * The others look at the order of stages, archived customers, the retention plan and the papers of
 * a country.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { encodeHlc, Hlc } from '../../packages/shared/hlc.ts';
import { RESET_CONFIRMATION } from '../../public/shared/reset-confirmation.ts';
import { type Answer, type Client, test } from './harness.ts';
import { device } from './ledger/device.ts';
import { shown } from './proved.ts';

/**
 * Without a latest stage this opens a new case at revision 0. With one it goes on in the same case
 * and expects that revision, so an answer of revision 1 leads to a stage that becomes revision 2.
 * The id is new with every call, so a true repeat has to send the same object again.
 */
const stageOf = (kind: string, state: string, data: object, latest?: Answer) => ({
  id: randomUUID(),
  case_id: latest?.case_id ?? randomUUID(),
  kind,
  expected_revision: latest?.revision ?? 0,
  state,
  data,
});

/**
 * Gives back the server's answer, which serves as the latest of the next stage.
 */
const record = (client: Client, ...stage: Parameters<typeof stageOf>) =>
  shown(client, '/compliance/cases', stageOf(...stage));

/**
 * The default address steps in for undefined alone. A null is passed on, and so Ayesha starts
 * without an address.
 */
const addCustomer = (owner: Client, name: string, address: string | null = 'Mall Road') =>
  owner.post('/customers', { name, phone: '0300 1234567', email: `${name}@example.com`, address });

test('contact details are erased for the person of the request alone, and once nothing is owed', async ({ server }) => {
  const owner = await server.signUp();
  const [ayesha, bilal] = [await addCustomer(owner, 'Ayesha', null), await addCustomer(owner, 'Bilal')];
  const keyed = { 'idempotency-key': 'notes of Ayesha' };
  // The same key is used again after the erasure, to see what a repeat is then told.
  const note = () => owner.put(`/parties/${ayesha.id}`, { notes: 'Comes on Fridays' }, keyed);
  expect(await note()).toMatchObject({ email: 'Ayesha@example.com' });
  const till = device(owner);
  // The edit is stamped a minute ahead of the server's clock. Eleven minutes pass before the
  // erasure, so the edit is still the older of the two when the till sends it at last.
  const edited = encodeHlc(new Hlc(till.id).now(server.now().getTime() + 60_000));
  const edit = { id: ayesha.id, address: 'Canal Road', field_hlc: { address: edited } };
  const late = till.operation('party', edit, 'UPDATE');
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '5' });
  const items = [{ product_id, qty: '1', unit_price: '100' }];
  // The unpaid 100 gives Ayesha a balance, which is what the first erasure below fails on.
  // Reversing the sale clears it.
  const sale = await owner.post('/sales', { customer_id: ayesha.id, items });
  const terms = {
    request_type: 'erase_contact',
    party_id: ayesha.id,
    received_on: '2026-03-10',
    identity_reference: 'Seen at the till',
    legal_hold: false,
  };
  const received = await record(owner, 'privacy_request', 'received', terms);
  const verified = await record(owner, 'privacy_request', 'identity_verified', terms, received);
  const path = `/compliance/cases/${verified.case_id}/erase-contact`;
  // Each erasure builds on the verified stage. The refused ones leave the case at that revision,
  // so the last one can still use it.
  const erasure = (more = {}) => stageOf('privacy_request', 'fulfilled', { ...terms, ...more }, verified);
  const refused = (to: string, stage: object, code: string) =>
    expect(owner.post(to, stage)).rejects.toMatchObject({ code });

  await refused(path, erasure(), 'PARTY_HAS_BALANCE');
  await owner.post(`/sales/${sale.id}/reverse`, { reason: 'Wrong price' });
  // These differ from a good erasure in one point each: another party, a legal hold, a case other
  // than the one in the path, and the general route, which doesn't take the fulfilment of an
  // erasure.
  await refused(path, erasure({ party_id: bilal.id }), 'COMPLIANCE_IDENTITY');
  await refused(path, erasure({ legal_hold: true }), 'LEGAL_HOLD');
  await refused(path, { ...erasure(), case_id: randomUUID() }, 'COMPLIANCE_IDENTITY');
  await refused('/compliance/cases', erasure(), 'COMPLIANCE_IDENTITY');

  // The hold stands in another request of the same person.
  const other = await record(owner, 'privacy_request', 'received', { ...terms, legal_hold: true });
  await refused(path, erasure(), 'LEGAL_HOLD');
  // The terms say legal_hold false, and that lifts the hold. The flag of the newest version
  // counts, not the name of the state on_hold.
  await record(owner, 'privacy_request', 'on_hold', terms, other);

  // Nothing about the stage has changed, but after eleven minutes the owner has to give the
  // password again before anything is erased.
  server.pass({ minutes: 11 });
  await refused(path, erasure(), 'STEP_UP_REQUIRED');
  await owner.post('/auth/step-up', { password: owner.password });
  // An empty name gets the change rejected, and a rejected change is kept as a conflict together
  // with what it carried, here the email address.
  const vain = { id: ayesha.id, display_name: '', email: ayesha.email };
  // Both are made before the erasure, but one is sent before it and one after. The erasure has to
  // clean the conflict that is already stored and also the one that arrives later.
  const [early, after] = [till.operation('party', vain, 'UPDATE'), till.operation('party', vain, 'UPDATE')];
  expect((await till.push([early])).results).toMatchObject([{ status: 'rejected' }]);
  const last = erasure();
  // Taken while the details are still there, to be restored at the end.
  const backup = await owner.get('/backup');
  const erased = await shown(owner, path, last);
  // The same stage with the same id is a repeat and gets the first answer, not a complaint that
  // the revision is stale.
  expect(await owner.post(path, last)).toEqual(erased);
  // Nor are they told to a repeat of what was sent before.
  expect(await note()).toMatchObject({ notes: 'Comes on Fridays', email: null });
  expect((await till.push([after])).results).toMatchObject([{ status: 'rejected' }]);
  const without = { original_payload: { email: null } };
  expect(await owner.get('/sync/conflicts')).toMatchObject({ conflicts: [without, without] });
  // A till was without connection since before.
  await till.push([late]);

  const customers = await owner.get('/customers');
  // Ayesha's address is still null although the till has sent Canal Road by now, and Bilal has
  // lost nothing.
  expect(customers.map(({ name, phone, email, address }: Answer) => [name, phone, email, address])).toEqual([
    ['Ayesha', null, null, null],
    ['Bilal', '0300 1234567', 'Bilal@example.com', 'Mall Road'],
  ]);
  // A device that is set up now doesn't find them among the old changes either.
  const changes = JSON.stringify(await owner.get('/sync/pull?since=0'));
  // Bilal's address shows that contact details do travel in this answer. Without that, the absence
  // of Ayesha's would prove little.
  expect(changes).toContain('Bilal@example.com');
  expect(changes).not.toContain('Ayesha@example.com');

  // Nor does a backup of before bring them back.
  expect(JSON.stringify(backup)).toContain('Ayesha@example.com');
  await owner.post('/backup/restore', { backup, confirm: true, reopen_closed_periods: false, reason: '' });
  // The restored books hold the old details, so the erasure has to be applied to them anew.
  expect(await owner.get('/customers')).toEqual(customers);
  expect(JSON.stringify(await owner.get('/sync/pull?since=0&data_epoch=1'))).not.toContain('Ayesha@example.com');
  // That they were erased stays on record.
  expect((await owner.get('/compliance/cases')).rows).toContainEqual(
    expect.objectContaining({ case_id: verified.case_id, state: 'fulfilled', revision: 3 }),
  );
});

test('a case goes through its stages on the version that somebody saw, and keeps each of them', async ({ server }) => {
  const owner = await server.signUp();
  const accountant = await server.hire(owner, 'accountant');
  await expect(accountant.get('/compliance/cases')).rejects.toMatchObject({ status: 403 });
  const { forms } = await owner.get('/compliance/forms');
  for (const { initial_state, states, fields } of forms) {
    const known = states.map(({ state }: Answer) => state);
    // Each state that a form names as next must be one of its own states, or a case could be led
    // to where no form describes it.
    expect(known).toEqual(expect.arrayContaining([initial_state, ...states.flatMap(({ next }: Answer) => next)]));
    expect(new Set(fields.map(({ key }: Answer) => key)).size).toBe(fields.length);
  }

  const customer = await addCustomer(owner, 'Ayesha');
  const terms = { request_type: 'access_contact', party_id: customer.id, received_on: '2026-03-10' };
  const first = await record(owner, 'privacy_request', 'received', terms);
  // The digest belongs to this export of the profile. The fulfilment has to name it, as proof of
  // what was handed over.
  const { export_digest, profile } = await owner.get(`/compliance/cases/${first.case_id}/export`);
  expect(profile).toMatchObject({ displayName: 'Ayesha', phone: '0300 1234567' });
  const seen = { ...terms, identity_reference: 'Passport' };
  const second = await record(owner, 'privacy_request', 'identity_verified', seen, first);

  // In turn: a revision that has been overtaken, a step backwards, a fulfilment without a digest,
  // one with a wrong digest, and a field that the form doesn't know. The last row has neither a
  // latest stage nor a code: it opens a second case, which the paging below needs.
  for (const [state, data, latest, code] of [
    ['identity_verified', seen, first, 'COMPLIANCE_STALE'],
    ['received', seen, second, 'COMPLIANCE_STAGE'],
    ['fulfilled', seen, second, 'INVALID_FIELD'],
    ['fulfilled', { ...seen, export_digest: 'none' }, second, 'INVALID_FIELD'],
    ['refused', { ...seen, color: 'red' }, second, 'INVALID_FIELD'],
    ['received', terms, undefined, undefined],
  ] as const) {
    const answer = record(owner, 'privacy_request', state, data, latest);
    if (code) await expect(answer).rejects.toMatchObject({ code });
    else await answer;
  }
  const delivered = { ...seen, export_digest, delivery_reference: 'By hand' };
  await record(owner, 'privacy_request', 'fulfilled', delivered, second);

  const page = await owner.get('/compliance/cases?limit=1');
  // The list shows a case once, at its newest version, and the case that was changed last comes
  // first.
  expect(page.rows).toMatchObject([{ case_id: first.case_id, state: 'fulfilled', revision: 3, payload: delivered }]);
  const rest = await owner.get(`/compliance/cases?limit=1&cursor=${page.next_cursor}`);
  expect(rest).toMatchObject({ rows: [{ state: 'received', revision: 1 }], next_cursor: null });
  // Counting from revision 0 brings the whole history, with the older stages still in it.
  const history = await owner.get(`/compliance/cases/${first.case_id}?after_revision=0`);
  expect(history.versions.map(({ state }: Answer) => state)).toEqual(['received', 'identity_verified', 'fulfilled']);
  expect(history.next_revision).toBeNull();
});

test('a customer of earlier days can be named, and what was recorded outlasts the books', async ({ server }) => {
  const owner = await server.signUp();
  const { id: party_id } = await addCustomer(owner, 'Ayesha');
  // Deleting takes the customer out of the plain search, while the search with archived ones still
  // finds the same id.
  await owner.delete(`/customers/${party_id}`);
  const found = async (more = '') => (await owner.get(`/search?q=ayesha${more}`)).results;
  expect(await found()).toEqual([]);
  expect(await found('&with_archived=true')).toMatchObject([{ kind: 'customers', id: party_id }]);

  const terms = { request_type: 'erase_contact', party_id, received_on: '2026-03-10', identity_reference: 'Passport' };
  // This has to come before the reset, as a case can't be opened for a party that the books no
  // longer know.
  const received = await record(owner, 'privacy_request', 'received', terms);
  await owner.post('/tenant/reset', { confirm: RESET_CONFIRMATION });
  // The case goes on from the revision it had before the reset, and even the erasure goes through
  // although the customer is gone from the books.
  const verified = await record(owner, 'privacy_request', 'identity_verified', terms, received);
  const last = stageOf('privacy_request', 'fulfilled', terms, verified);
  await shown(owner, `/compliance/cases/${verified.case_id}/erase-contact`, last);
  await expect(record(owner, 'privacy_request', 'received', terms)).rejects.toMatchObject({ code: 'PARTY_NOT_FOUND' });
});

test('the review of contacts goes by the policy of its day', async ({ server }) => {
  const owner = await server.signUp();
  const customer = await addCustomer(owner, 'Ayesha');
  const plan = (asOf: string) => owner.get(`/compliance/retention-plan?as_of=${asOf}`);
  const contact = { id: customer.id, last_activity: '2026-03-10', kept: ['phone', 'email', 'address'] };
  // Without a policy there is no limit, so the customer is listed with the day of the last
  // activity and the kinds of detail that are kept.
  expect(await plan('2026-03-10')).toMatchObject({ policy: null, contacts: [contact], next_cursor: null });

  const policy = { retain_months: 24, effective_from: '2026-01-01', source_reference: 'Handbook' };
  const recorded = await record(owner, 'retention_policy', 'in_force', policy);
  // A second policy from the same day would leave two in force at once. To change the months, the
  // recorded case is revised instead.
  await expect(record(owner, 'retention_policy', 'in_force', policy)).rejects.toMatchObject({
    code: 'COMPLIANCE_POLICY_OVERLAP',
  });
  await record(owner, 'retention_policy', 'revised', { ...policy, retain_months: 12 }, recorded);
  // Twelve months before 9 March 2027 is 9 March 2026, and the customer was active a day after
  // that. One day later the limit falls on the activity itself, which is already enough to be
  // listed.
  expect(await plan('2027-03-09')).toMatchObject({ quiet_since: '2026-03-09', contacts: [] });
  expect(await plan('2027-03-10')).toMatchObject({ policy: { retain_months: 12 }, contacts: [contact] });

  // Whoever is paid at once is on no account, and still somebody to deal with.
  const plumber = await owner.post('/suppliers', { name: 'Plumber', phone: '0300 7654321' });
  // The expense is dated 20 March, ten days after the supplier was added. If it didn't count as
  // activity, the plumber would be listed beside the customer.
  server.pass({ days: 10 });
  await owner.post('/expenses', { amount: '5', payment_method: 'cash', party_id: plumber.id });
  expect((await plan('2027-03-10')).contacts).toEqual([expect.objectContaining({ id: customer.id })]);
});

test('a month and a bill are put beside the rules of their country', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  // The period to compare with ends on the day on which the main one begins, so 1 January would
  // stand in both.
  const shared = 'from=2026-01-01&to=2026-03-31&compare_from=2025-01-01&compare_to=2026-01-01';
  await expect(owner.get(`/reports/financial-statements?${shared}`)).rejects.toMatchObject({ code: 'INVALID_PERIOD' });
  const working = await owner.get('/compliance/tax-working?from=2026-03-01&to=2026-03-31');
  expect(working).toMatchObject({ country_code: 'PK', from: '2026-03-01', report: { reconciled: true } });
  // The evidence takes its period and digest from the working just read, which ties it to those
  // very figures.
  await record(owner, 'filing_evidence', 'prepared', {
    country_code: 'PK',
    period_start: working.from,
    period_end: working.to,
    working_digest: working.working_digest,
  });

  const { id: party_id } = await owner.post('/suppliers', { name: 'Landlord' });
  const { id: account_id } = (await owner.get('/accounts')).find(({ code }: Answer) => code === '6000');
  const items = [{ description: 'Rent', quantity: '1', unit_price: '100', tax_percent: '0', account_id }];
  const bill = await owner.post('/bills', { party_id, issue_date: '2026-03-10', due_date: '2026-03-10', items });
  // The country is that of the business, as the supplier was given none. The missing tax number is
  // told as null and doesn't stop the answer.
  expect(await owner.get(`/compliance/documents/bills/${bill.id}`)).toMatchObject({
    kind: 'bill',
    country_code: 'PK',
    party: { name: 'Landlord', tax_number: null },
    total: '100.00',
  });
});
