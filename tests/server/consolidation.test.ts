/*
 * Puts two businesses of one owner through the consolidation routes and checks that the group's
 * figures equal their own statements less the trade between them. The tests also check that a
 * paper is kept only against the books it was reviewed on, that faulty groups and eliminations are
 * refused, and that reading needs rights in both businesses. Each test starts from openFamily,
 * which books the trade and returns a group that is not saved yet, so the test posts it before
 * asking for a preview or a paper. Amounts go in as decimal text, and reports give them back as
 * text in minor units.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { readConsolidationReport } from '../../public/services/consolidation-result.ts';
import { type Answer, type Client, type TestServer, test } from './harness.ts';
import { proved } from './proved.ts';

const WHY = 'Both are owned in full by the same person.';
const MARCH = { from: '2026-03-01', to: '2026-03-31' };

/** Two businesses of one person: the factory sold to the shop for 700 on credit, and to others. A customer of it paid ahead. */
async function openFamily(server: TestServer) {
  const owner = await server.signUp({ currency: 'PKR', shop_name: 'Shop' });
  const factory = await server.signUp({ currency: 'PKR', shop_name: 'Factory' });
  // The role has to be given before groupOf runs at the end, because the owner's client reads the
  // factory's chart there. A business in which the owner may read no reports would not come back
  // with its accounts.
  await factory.post('/test/staff', { email: owner.email, role: 'accountant' });
  const book = async (client: Client) => {
    const accounts: { id: string; code: string }[] = await client.get('/accounts');
    const account = (code: string) => accounts.find((one) => one.code === code)?.id ?? '';
    return (date: string, debit: string, credit: string, amount: string, party_id?: string) => {
      // Receivables (1100) and payables (2000) carry the party they are owed by or to; the other
      // accounts get none, so one helper serves cash sales and trade on credit alike.
      const of = (code: string) => (['1100', '2000'].includes(code) ? { party_id } : {});
      const lines = [
        { account_id: account(debit), debit: amount, ...of(debit) },
        { account_id: account(credit), credit: amount, ...of(credit) },
      ];
      return client.post('/journal', { date, memo: 'Trade', lines });
    };
  };
  const { id: shopAtFactory } = await factory.post('/customers', { name: 'Shop' });
  const { id: other } = await factory.post('/customers', { name: 'Other' });
  const { id: factoryAtShop } = await owner.post('/suppliers', { name: 'Factory' });
  const [inShop, inFactory] = [await book(owner), await book(factory)];
  await inFactory('2026-02-10', '1000', '4000', '50.25');
  await inFactory('2026-03-05', '1100', '4000', '700', shopAtFactory);
  // The other customer owes nothing yet, so these 200 leave a credit on 1100. The tests expect it
  // among the liabilities instead of taken off the 700 that the shop owes.
  await inFactory('2026-03-06', '1000', '1100', '200', other);
  await inShop('2026-03-05', '5000', '2000', '700', factoryAtShop);
  await inShop('2026-03-08', '1000', '4000', '1000');
  return { owner, factory, inFactory, group: await groupOf(owner) };
}

/** Every account stands for the one of the same code in the owner's business. */
async function groupOf(owner: Client) {
  const entities: Answer[] = await owner.get('/consolidation/entities');
  const charts = await Promise.all(
    entities.map(({ tenant_id }) => owner.get(`/consolidation/entities/${tenant_id}/chart`)),
  );
  const { tenant_id: own } = await owner.get('/auth/me');
  // The owner's chart serves as the group's chart. Mapping by code works because both businesses
  // use the same codes; a code found only in the factory would point at no group account.
  const chart: Answer[] = charts.find(({ tenant_id }) => tenant_id === own).accounts;
  // The id is made here by the caller, so tests can name the group in a path without reading it
  // from an answer. Ownership is in basis points: 10000 is the whole business.
  return {
    id: randomUUID(),
    title: 'Family',
    policy: 'wholly_owned_same_currency',
    ownership_basis: WHY,
    chart: chart.map(({ code, name, type }) => ({ code, name, type })),
    members: charts.map(({ tenant_id, accounts }) => ({
      tenant_id,
      ownership_bps: 10000,
      mappings: accounts.map(({ id, code }: Answer) => ({ account_id: id, group_code: code })),
    })),
  };
}

const line = (group_code: string, debit: string, credit: string) => ({ group_code, debit, credit });
/**
 * The first entry clears the 700 the shop owes the factory, the second the factory's sale against
 * the shop's cost. Each balances by itself, and '700' beside '700.00' shows that both spellings
 * count as the same amount.
 */
const TRADE = [
  { title: 'Owed within', reason: WHY, lines: [line('2000', '700', '0'), line('1100', '0', '700.00')] },
  { title: 'Sold within', reason: WHY, lines: [line('4000', '700', '0'), line('5000', '0', '700')] },
];

test('a group shows what the statements of its businesses say, less what they have between themselves', async ({
  server,
}) => {
  const { owner, factory, group } = await openFamily(server);
  const saved = await proved(owner, '/consolidation/groups', group);
  const preview = async (eliminations: object[]) => {
    const report = await owner.post(`/consolidation/groups/${group.id}/preview`, { ...MARCH, eliminations });
    return readConsolidationReport(report, saved);
  };

  const plain = await preview([]);
  // Dropping the point gives minor units only for text with two decimals: '50.25' becomes 5025,
  // while '700' would become 700 and be a hundred times too small.
  const minor = (amount: string) => BigInt(amount.replace('.', ''));
  const statements = await Promise.all(
    [owner, factory].map(async (client) => ({
      trial: await client.get(`/ledger/trial-balance?as_of=${MARCH.to}`),
      sheet: await client.get(`/ledger/balance-sheet?as_of=${MARCH.to}`),
      result: await client.get(`/ledger/pl?from=${MARCH.from}&to=${MARCH.to}`),
    })),
  );
  const total = (figure: (of: Answer) => string) =>
    String(statements.reduce((sum, statement) => sum + minor(figure(statement)), 0n));
  // The expected sums come from the statements of the two businesses, not from fixed numbers. Only
  // the February sale of 50.25 lies before the period, which gives the 5025 brought forward.
  expect(plain.totals).toMatchObject({
    assets_minor: total(({ sheet }) => sheet.totals.A),
    period_profit_minor: total(({ result }) => result.net),
    profit_brought_forward_minor: '5025',
  });
  // Both lists are sorted as text, so the order in which the report names its sources does not
  // matter.
  expect(plain.sources.map(({ debit_minor }) => debit_minor).sort()).toEqual(
    statements.map(({ trial }) => String(minor(trial.totD))).sort(),
  );

  const less = await preview(TRADE);
  // Assets are cash of 250.25 and 1000 plus the 700 owed, 1950.25, less 700 within the group:
  // 1250.25. Liabilities keep the 200 paid ahead, which leaves 1050.25 as equity.
  expect(less.totals).toMatchObject({ assets_minor: '125025', liabilities_minor: '20000', equity_minor: '105025' });
  const row = (code: string) => less.rows.find((one) => one.code === code);
  expect(row('4000')).toMatchObject({ source_credit_minor: '175025', group_credit_minor: '105025' });
  // The shop's cost of 700 meets an elimination of 700, so the row stays in the report with
  // nothing on either side.
  expect(row('5000')).toMatchObject({ group_debit_minor: '0', group_credit_minor: '0' });
});

test('a paper is kept as it was reviewed, and only while the books are the same', async ({ server }) => {
  const { owner, inFactory, group } = await openFamily(server);
  await owner.post('/consolidation/groups', group);
  const papers = `/consolidation/groups/${group.id}/papers`;
  const terms = { ...MARCH, eliminations: TRADE };
  // A paper carries the two digests of the preview it rests on, by which the server can tell
  // whether the books still say what the reviewer saw. Each call makes a new id, hence a new
  // paper.
  const review = async () => {
    const { source_digest, report_digest } = await owner.post(`/consolidation/groups/${group.id}/preview`, terms);
    const expected = { expected_source_digest: source_digest, expected_report_digest: report_digest };
    return { ...terms, ...expected, id: randomUUID(), reason: WHY };
  };
  const paper = await review();
  await proved(owner, papers, paper);
  // Reviewed before the next entry but posted after it, so its digests belong to books that have
  // changed since.
  const late = await review();
  await inFactory('2026-03-10', '1000', '4000', '1');
  await expect(owner.post(papers, late)).rejects.toMatchObject({ code: 'CONSOLIDATION_CHANGED' });
  // The answer of the first got lost, and the books have moved on.
  await proved(owner, papers, paper);
  // Exactly one paper is listed: sending the first again under its id added no second, and the
  // refused one left nothing behind.
  expect(await owner.get(papers)).toMatchObject([{ id: paper.id, from_date: MARCH.from, reason: WHY }]);
  const { report } = await owner.get(`${papers}/${paper.id}`);
  expect(report.report_digest).toBe(paper.expected_report_digest);
});

test('what would make the totals wrong is refused', async ({ server }) => {
  const { owner, group } = await openFamily(server);
  const [first, second] = group.members;
  const without = (code: string) => ({
    ...group,
    id: randomUUID(),
    members: group.members.map((member) => ({
      ...member,
      mappings: member.mappings.filter(({ group_code }: Answer) => group_code !== code),
    })),
  });
  // One account mapped two times would be counted twice in the group.
  const twice = { ...first, mappings: [...(first?.mappings ?? []), first?.mappings[0]] };
  const refused = (body: object, code: string) =>
    expect(owner.post('/consolidation/groups', { ...body, id: randomUUID() })).rejects.toMatchObject({ code });
  await refused({ ...group, members: [twice, second] }, 'GROUP_MAPPING');
  await refused({ ...group, members: [first, first] }, 'GROUP_MEMBERS');
  // An account may not be mapped to a group account of another type; with the whole chart made
  // 'Asset', sales, for one, no longer fit.
  await refused({ ...group, chart: group.chart.map((one) => ({ ...one, type: 'Asset' })) }, 'GROUP_MAPPING');

  const preview = (id: string, lines: object[]) =>
    owner.post(`/consolidation/groups/${id}/preview`, { ...MARCH, eliminations: [{ title: 'T', reason: WHY, lines }] });
  // A group with a gap in its mappings can be saved. It is refused at the preview, where account
  // 4000 turns out to hold figures that have no place in the group.
  const partial = without('4000');
  await owner.post('/consolidation/groups', partial);
  await expect(preview(partial.id, [])).rejects.toMatchObject({ code: 'INVALID_FIELD' });
  await expect(preview(partial.id, [line('2000', '1', '0'), line('1100', '0', '1')])).rejects.toMatchObject({
    code: 'GROUP_ACCOUNT_UNMAPPED',
  });
  await owner.post('/consolidation/groups', group);
  // Each case breaks one rule and keeps the others. The third, for example, balances at 1 to 1,
  // but its first line has both sides and its second has none.
  for (const [lines, code] of [
    [[line('2000', '1', '0'), line('1100', '0', '2')], 'ELIMINATION_UNBALANCED'],
    [[line('2000', '1', '0'), line('nowhere', '0', '1')], 'ELIMINATION_ACCOUNT'],
    [[line('2000', '1', '1'), line('1100', '0', '0')], 'ELIMINATION_LINE'],
    [[line('2000', '1.001', '0'), line('1100', '0', '1.001')], 'INVALID_AMOUNT'],
  ] as const) {
    // The code is also the message of the expectation, so a failure says which case it was.
    await expect(preview(group.id, [...lines]), code).rejects.toMatchObject({ code });
  }
});

test('nobody sees figures of a business in which they may read no reports', async ({ server }) => {
  const { owner, factory, group } = await openFamily(server);
  await owner.post('/consolidation/groups', group);
  const preview = (client: Client) =>
    client.post(`/consolidation/groups/${group.id}/preview`, { ...MARCH, eliminations: [] });
  const shut = { status: 403, code: 'ENTITY_NOT_REPORTABLE' };

  const viewer = await server.hire(owner, 'viewer');
  expect((await viewer.get('/consolidation/entities')).map(({ name }: Answer) => name).sort()).toEqual([
    'Own shop',
    'Shop',
  ]);
  // The viewer can read the shop but not the factory, and one closed member is enough to shut the
  // whole report.
  await expect(preview(viewer)).rejects.toMatchObject(shut);
  await expect(viewer.get(`/consolidation/groups/${group.id}/papers`)).rejects.toMatchObject(shut);
  await factory.post('/test/staff', { email: viewer.email, role: 'viewer' });
  expect((await preview(viewer)).reconciled).toBe(true);
  // Reading in both businesses does not include the right to save a paper.
  await expect(viewer.post(`/consolidation/groups/${group.id}/papers`, {})).rejects.toMatchObject({ status: 403 });

  // The factory takes the right back.
  await factory.post('/test/staff', { email: owner.email, role: 'cashier' });
  const { tenant_id } = await factory.get('/auth/me');
  await expect(owner.get(`/consolidation/entities/${tenant_id}/chart`)).rejects.toMatchObject({ status: 404 });
  await expect(preview(owner)).rejects.toMatchObject(shut);
});
