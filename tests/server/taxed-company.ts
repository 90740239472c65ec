/*
 * Sets up a UK company over the test server's HTTP routes and hands back helpers for working on
 * its corporation tax computations. Setup signs up an owner, declares the company, declares its
 * periods, and then reads the tax context once; the helpers close over that context to turn
 * account codes and dates into ids. A computation is normally saved from a draft first and then
 * moved on by steps, with both going through one shared writer that fetches the current revision
 * before sending.
 */
import { randomUUID } from 'node:crypto';
import type { CTContext, CTDraft } from '../../public/shared/uk/ct-data.ts';
import { UNDECLARED } from '../../server/ledger/uk/company-profile.ts';
import type { Answer, Client, TestServer } from './harness.ts';
import { proved } from './proved.ts';

/**
 * The digest is 'ab' repeated 32 times, giving 64 hex characters, the length of a SHA-256 digest.
 */
export const proof = { reviewer: 'A. Baker', source_reference: 'Tax file 2026', evidence_sha256: 'ab'.repeat(32) };
export const evidence = { ...proof, review_state: 'reviewed' as const };
/**
 * Both ends are inclusive, so this year starts the day after YEAR_BEFORE ends.
 */
export const YEAR = ['2025-04-01', '2026-03-31'] as const;
export const YEAR_BEFORE = ['2024-04-01', '2025-03-31'] as const;

export interface Company {
  readonly owner: Client;
  readonly server: TestServer;
  /** Posts an entry and tells the names of its debited line. */
  post(day: string, debit: string, credit: string, amount: string): Promise<{ entry: string; line: string }>;
  /** The address of a declared period's computation. */
  at(days: readonly [start: string, end: string]): string;
  /**
   * Builds the body without sending it; a key in changes replaces the whole default value under
   * that key.
   */
  draft(days: readonly [start: string, end: string], changes?: Partial<CTDraft>): CTDraft;
  save(days: readonly [start: string, end: string], changes?: Partial<CTDraft>): Promise<Answer>;
  /**
   * The step name becomes the last segment of the computation's address.
   */
  step(days: readonly [start: string, end: string], step: string, data?: object): Promise<Answer>;
}

/** A company whose accounts cover these days, each a tax period of its own unless others are given. */
export async function startCompany(
  server: TestServer,
  accountsOf: readonly (readonly [string, string])[],
  taxOf: readonly (readonly [string, string])[] = accountsOf,
): Promise<Company> {
  server.pass({ days: 60 });
  const owner = await server.signUp({ country_code: 'GB', currency: 'GBP', timezone: 'Europe/London' });
  const source = {
    source_type: 'company_document',
    source_reference: 'Certificate',
    source_effective_date: null,
    verification_state: 'self_declared',
    evidence_sha256: null,
    reviewer: null,
  };
  // Revisions are passed by hand: the company section goes out expecting 0 and the reporting
  // section expecting 1, so the two writes must stay in this order.
  const change = (expected_revision: number, section: string, data: object) => ({
    id: randomUUID(),
    expected_revision,
    effective_from: '2024-04-01',
    reason: 'Declared',
    section,
    data,
  });
  await owner.post('/compliance/uk-company', {
    ...change(0, 'company', {
      entity_kind: 'private_limited_company',
      legal_name: 'Harbour Lane Bakery Limited',
      trading_name: null,
      company_number: '01234567',
      incorporation_date: '2022-04-01',
      jurisdiction: 'england_wales',
      registered_office: { line1: '1 Quay', line2: null, city: 'Hull', postcode: 'HU1 1AA', country_code: 'GB' },
      sic_codes: [],
      operation_status: 'active',
      source,
    }),
    enable: true,
  });
  const period =
    (kind: string) =>
    ([start, end]: readonly [string, string]) => ({ id: randomUUID(), kind, label: `Year to ${end}`, start, end });
  // Accounts periods come first because post reads periods[0] as the first accounts period. With
  // the default taxOf, each pair of dates yields two periods with separate ids.
  const periods = [...accountsOf.map(period('accounts')), ...taxOf.map(period('corporation_tax'))];
  await owner.put(
    '/compliance/uk-company',
    change(1, 'reporting', { ...UNDECLARED.reporting, framework: 'FRS_105', periods }),
  );
  // Read after both declarations so that it holds the new periods. It is not refreshed, so later
  // drafts keep this foundation revision.
  const context: CTContext = await owner.get('/compliance/uk-ct/context');
  const account = (wanted: string) => String(context.accounts.find(({ code }) => code === wanted)?.id);

  // Both dates must match a declared period exactly; a range merely inside one finds nothing and
  // gives the string 'undefined'.
  const idOf = ([start, end]: readonly [string, string]) =>
    String(context.periods.find((one) => one.start === start && one.end === end)?.id);
  const at = (days: readonly [string, string]) => `/compliance/uk-ct/computations/${idOf(days)}`;
  // The defaults describe a nil case: no adjustments, losses, allowances or associated companies.
  // The merge is shallow, so overriding company means supplying its evidence again.
  const draft: Company['draft'] = (days, changes) => ({
    period_id: idOf(days),
    foundation_revision: context.foundation_revision,
    tax_expense_account_id: account('6950'),
    ct_payable_account_id: account('2400'),
    company: { residence: 'UK', regime: 'ordinary_trading', evidence },
    period_evidence: { trade_commenced_on: '2022-04-01', evidence },
    exempt_distributions_minor: '0',
    profits_evidence: evidence,
    associated_companies: {
      count: '0',
      basis: 'distinct_companies_in_period',
      unchanged_throughout_period: true,
      evidence,
    },
    adjustments: [],
    loss_register: [],
    allowance_register: [],
    relief_applications: [],
    losses: { state: 'nil', evidence },
    capital_allowances: { state: 'nil', evidence },
    ...proof,
    ...changes,
  });
  // Reads the revision from the computation's own address, while path may be a step beneath it.
  // Await each write before starting the next, since overlapping calls could read the same
  // revision.
  const write = async (path: string, at: string, data: object) => {
    const { revision } = await owner.get(at);
    return proved(owner, path, { id: randomUUID(), expected_revision: revision, data });
  };
  return {
    owner,
    server,
    at,
    draft,
    async post(date, debit, credit, amount) {
      const lines = [
        { account_id: account(debit), debit: amount },
        { account_id: account(credit), credit: amount },
      ];
      const { id: entry } = await owner.post('/journal', { date, memo: `${debit} ${amount}`, lines });
      // The journal's answer is used only for the entry id, so the line is looked up in the
      // sources of the first accounts period, whatever the posting date. The debited line is the
      // one whose debit_minor is not the string '0'.
      const { entries } = await owner.get(`/compliance/uk-accounts/sources?period_id=${periods[0]?.id}`);
      const posted = entries.find(({ id }: Answer) => id === entry);
      return { entry, line: posted?.lines.find(({ debit_minor }: Answer) => debit_minor !== '0').id };
    },
    save: (days, changes) => write(at(days), at(days), draft(days, changes)),
    async step(days, step, data) {
      // Ties the step to the working currently stored, so the computation needs a payload before
      // this runs. Values in data are spread last and can replace the digest or the proof.
      const { working_digest } = (await owner.get(at(days))).payload;
      return write(`${at(days)}/${step}`, at(days), { working_digest, ...proof, ...data });
    },
  };
}
