/*
 * Declares a British company's profile through the server's client and checks what is stored,
 * shown and refused. A change names the section it fills and the revision it builds on, and an
 * accepted one raises the revision by one, so the numbers passed to `changeOf` depend on the order
 * of the saves before them. Changes that must succeed go through `save`, while refusals are sent
 * straight to the client. The fixtures are shared across the tests and are spread into new
 * objects, not altered; each test signs up its own business and so begins at revision 0.
 */
import { randomUUID } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect } from 'vitest';
import { confirmResult } from '../../public/services/recovery/submission-results/confirm-result.ts';
import { type Answer, type Client, test } from './harness.ts';

const PATH = '/compliance/uk-company';
/**
 * The last four digits, 6028, are what the mask leaves visible. The tests search whole answers and
 * files for this string, so a short value that could turn up by chance would make them fail.
 */
const UTR = '4915736028';
const BRITISH = { country_code: 'GB', currency: 'GBP', timezone: 'Europe/London' };

const source = {
  source_type: 'company_document',
  source_reference: 'Certificate of incorporation',
  source_effective_date: null,
  verification_state: 'self_declared',
  evidence_sha256: null,
  reviewer: null,
};
const company = {
  entity_kind: 'private_limited_company',
  legal_name: 'Anwar & Daughters Limited',
  trading_name: null,
  company_number: 'SC 123456',
  incorporation_date: '2020-04-01',
  jurisdiction: 'scotland',
  registered_office: { line1: '4 High Street', line2: null, city: 'Leith', postcode: 'EH6 6AA', country_code: 'GB' },
  sic_codes: ['47110'],
  operation_status: 'active',
  source,
};
/**
 * The override is spread last and wins. With `{}` the `utr` key is absent altogether, which the
 * server treats differently from `utr: null`.
 */
const registrations = (corporation_tax: object = {}) => ({
  vat: { state: 'registered', identifier: 'gb 123 4567 89', effective_from: '2021-01-01', source },
  corporation_tax: { state: 'registered', effective_from: '2020-04-01', source, ...corporation_tax },
  paye: { state: 'unknown', identifier: null, effective_from: null, source: null },
});
const period = (kind: string, start: string, end: string) => ({ id: randomUUID(), kind, label: start, start, end });
/**
 * The first period given becomes the current one, and an empty list leaves null there. `more`
 * replaces whole top-level fields and does not merge into them.
 */
const reporting = (periods: readonly Answer[], more: object = {}) => ({
  framework: 'FRS_105',
  framework_version: null,
  framework_source_uri: null,
  accounting_reference_date: '03-31',
  periods,
  current_period_id: periods[0]?.id ?? null,
  comparative_period_id: null,
  preceding_financial_year_id: null,
  size_evidence: [],
  eligibility: {
    status: 'not_assessed',
    reviewer: null,
    reasons: null,
    source_reference: null,
    evidence_sha256: null,
  },
  uncertainties: {
    first_year: true,
    group_status: 'unknown',
    excluded_category: null,
    audit_exemption_uncertain: false,
    turnover_annualisation_review_required: false,
  },
  ...more,
});

/**
 * A new id per call makes two calls two separate changes, even with equal data. To repeat a
 * change, pass the same object again, as `save` does.
 */
const changeOf = (section: string, expected_revision: number, data: object) => ({
  id: randomUUID(),
  expected_revision,
  effective_from: '2026-03-10',
  reason: 'First entry',
  section,
  data,
});

/** Saves as the page does, whose own code judges the answer; the same again must give the same. */
async function save(client: Client, method: 'post' | 'put', change: Answer): Promise<Answer> {
  const { id: user } = await client.get('/auth/me');
  const headers = { 'idempotency-key': change.id };
  const answer = await client[method](PATH, change, headers);
  confirmResult(answer, { path: PATH, body: change }, () => user);
  // The repeat still names the old revision, which would be stale if it were judged afresh. An
  // equal answer shows that the first result was given back and no further revision was made.
  expect(await client[method](PATH, change, headers)).toEqual(answer);
  const status = { key: change.id, method: method.toUpperCase(), path: PATH, body: change };
  expect(await client.post('/submission-status', status)).toEqual({
    state: 'completed',
    response_status: 200,
    response_body: answer,
  });
  return answer;
}

test('a company is declared section by section, and each revision stays as it was', async ({ server }) => {
  const owner = await server.signUp(BRITISH);
  expect(await owner.get(PATH)).toMatchObject({ configured: false, revision: 0, profile: { company: null } });
  // Revision 0 is the right one here, so the refusal comes from the profile not being enabled. The
  // company section has to come first, sent with `enable: true`.
  const early = owner.put(PATH, changeOf('registrations', 0, registrations()));
  await expect(early).rejects.toMatchObject({ code: 'UK_PROFILE_DISABLED' });

  await save(owner, 'post', { ...changeOf('company', 0, company), enable: true });
  await save(owner, 'put', changeOf('registrations', 1, registrations()));
  const year = period('accounts', '2025-04-01', '2026-03-31');
  const latest = await save(owner, 'put', changeOf('reporting', 2, reporting([year])));
  // Identifiers come back without spaces and in capitals: 'SC 123456' as 'SC123456', 'gb 123 4567
  // 89' as 'GB123456789'.
  expect(latest).toMatchObject({
    revision: 3,
    profile: { company: { company_number: 'SC123456' }, registrations: { vat: { identifier: 'GB123456789' } } },
    readiness: { accounts_period: { start: year.start, end: year.end } },
  });

  const stale = owner.put(PATH, changeOf('company', 2, company));
  await expect(stale).rejects.toMatchObject({ status: 409, code: 'UK_PROFILE_STALE' });
  const { rows, next_revision } = await owner.get(`${PATH}/history`);
  // A history row carries the whole profile as it stood then. The first two still say
  // 'not_assessed', which they would not if rows were filled from the latest profile.
  expect(rows.map((row: Answer) => [row.revision, row.section, row.profile.reporting.framework])).toEqual([
    [1, 'company', 'not_assessed'],
    [2, 'registrations', 'not_assessed'],
    [3, 'reporting', 'FRS_105'],
  ]);
  expect(next_revision).toBeNull();
});

test('the whole tax reference stands nowhere in the clear, and stays until it is replaced or cleared', async ({
  server,
}) => {
  const owner = await server.signUp(BRITISH);
  await save(owner, 'post', { ...changeOf('company', 0, company), enable: true });
  const masks = [];
  // Declaring the company took revision 1, so index 0 to 3 become expected revisions 1 to 4. A
  // missing `utr` keeps the stored one, null clears it.
  for (const [revision, given] of [{ utr: UTR }, {}, { utr: null }, { utr: UTR }].entries()) {
    const { profile } = await save(owner, 'put', changeOf('registrations', revision + 1, registrations(given)));
    masks.push(profile.registrations.corporation_tax.utr_masked);
  }
  expect(masks).toEqual(['******6028', '******6028', null, '******6028']);
  // The eleven digits contain the whole reference, so a refusal that quoted its input would be
  // caught.
  const wrong = owner.put(PATH, changeOf('registrations', 5, registrations({ utr: `${UTR}1` })));
  await expect(wrong).rejects.not.toThrow(UTR);

  expect(JSON.stringify([await owner.get(`${PATH}/history`), await owner.get('/audit-logs')])).not.toContain(UTR);
  // Files are read as raw bytes, so the search also covers binary ones. Directories are skipped
  // because they cannot be read as files.
  for (const file of await readdir(server.dataDir, { recursive: true, withFileTypes: true })) {
    if (!file.isFile()) continue;
    expect((await readFile(join(file.parentPath, file.name))).includes(UTR), file.name).toBe(false);
  }
});

const first = period('accounts', '2025-04-01', '2026-03-31');
const size = { period_id: first.id, turnover_minor: '250', balance_sheet_total_minor: null, average_employees: null };
// A row breaks one rule. Both ends of a period count: 2026-03-31 lies in both accounts, and
// 2025-04-01 to 2026-04-01 is 366 days, one more than that year has.
test.for([
  ['a company number that no register has', 'company', { ...company, company_number: '1234567' }],
  ['a tax reference of another length', 'registrations', registrations({ utr: '123' })],
  ['a registration without its source', 'registrations', registrations({ source: null })],
  ['accounts that share days', 'reporting', reporting([first, period('accounts', '2026-03-31', '2027-03-30')])],
  [
    'a tax period of more than a year',
    'reporting',
    reporting([first, period('corporation_tax', '2025-04-01', '2026-04-01')]),
  ],
  ['a period that ends before it begins', 'reporting', reporting([period('accounts', '2026-04-01', '2026-03-01')])],
  [
    'the size of a period that is not there',
    'reporting',
    reporting([], { size_evidence: [{ ...size, currency: 'GBP', source }] }),
  ],
  ['an unknown currency', 'reporting', reporting([first], { size_evidence: [{ ...size, currency: 'ZZZ', source }] })],
] as const)('%s is refused', async ([, section, data], { server }) => {
  const owner = await server.signUp(BRITISH);
  await save(owner, 'post', { ...changeOf('company', 0, company), enable: true });
  // Revision 1 is current, so the 422 is about the data and not about staleness.
  await expect(owner.put(PATH, changeOf(section, 1, data))).rejects.toMatchObject({ status: 422 });
  expect(await owner.get(PATH)).toMatchObject({ revision: 1 });
});

test('only who administers a business in the United Kingdom sees its company', async ({ server }) => {
  const owner = await server.signUp(BRITISH);
  const accountant = await server.hire(owner, 'accountant');
  await expect(accountant.get(PATH)).rejects.toMatchObject({ status: 403 });
  const elsewhere = await server.signUp({ country_code: 'PK', currency: 'PKR' });
  await expect(elsewhere.get(PATH)).rejects.toMatchObject({ code: 'UK_COUNTRY_REQUIRED' });
});
