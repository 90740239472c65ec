/*
 * Sets up a VAT-registered business and the helpers with which tests write into its books. A
 * document or journal is posted first, which gives a ledger entry; that entry is then given its
 * VAT evidence, and the working of a period adds up the boxes from it. The helpers share the
 * owner's client and the ids looked up during set-up, and they read an entry's current revision
 * and digest just before they record evidence for it.
 */
import { randomUUID } from 'node:crypto';
import { readJournalContext, readWorking } from '../../public/services/uk/vat-answers.ts';
import type { Answer, Client, TestServer } from './harness.ts';
import { proved } from './proved.ts';
import { reviewAll } from './register.ts';

/**
 * Sixty-four hex digits, the length of a SHA-256 digest. The records made here spread this into
 * their data.
 */
export const PROOF = { source_reference: 'Folder 7', evidence_sha256: 'a'.repeat(64) };
export const QUARTER = { from: '2026-04-01', to: '2026-06-30' };
export const STANDARD = {
  effective_to: null,
  frequency: 'quarterly',
  tax_point_basis: 'reviewed_source',
  partial_exemption: false,
};

/** A registered business in London on 5 July 2026, with reviewed rates of 20% and 5%. */
export async function openBusiness(server: TestServer, scheme: object = { scheme: 'standard_accrual' }) {
  const account = await server.signUp({
    country_code: 'GB',
    currency: 'GBP',
    timezone: 'Europe/London',
    registration_status: 'registered',
  });
  for (const [code, tax_type, rate] of [
    ['STD', 'sales', '20'],
    ['RED', 'sales', '5'],
    ['STDP', 'purchase', '20'],
    ['REDP', 'purchase', '5'],
    // Entertaining customers: its VAT can't be claimed back.
    ['FUN', 'purchase', '20'],
  ]) {
    await account.post('/tax/codes', { code, name: code, tax_type, ...(code === 'FUN' && { recoverable: false }) });
    await account.post('/tax/rates', { tax_code: code, rate_percent: rate, valid_from: '2025-01-01' });
  }
  await reviewAll(account);
  const { id: goods } = await account.post('/products', { name: 'Lamp', opening_qty: '50', purchase_price: '10' });
  // From the harness's 10 March, 117 days lead to 5 July 2026, so the quarter from April to June
  // is over. The owner signs in again after the jump, and everything below uses that new client.
  server.pass({ days: 117 });
  const owner = await server.signIn(account);
  // The scheme is spread after the standard fields, so a caller can replace any of them, and the
  // start date too.
  await record(owner, '/compliance/uk-vat/profile', { ...STANDARD, effective_from: '2025-01-01', ...scheme, ...PROOF });
  const accounts = await owner.get('/accounts');
  const idOf = (code: string): string => accounts.find((one: Answer) => one.code === code).id;
  const { rows } = await owner.get('/tax/rate-reviews?date=2026-05-01&limit=100');
  // A code without a review on 1 May 2026 makes this throw, rather than pass on an undefined id.
  const ruleOf = (code: string) => rows.find((row: Answer) => row.tax_code === code).review.id;
  const customer = (await owner.post('/customers', { name: 'Ada' })).id;
  const supplier = (await owner.post('/suppliers', { name: 'Mill' })).id;
  const books = { owner, idOf, ruleOf, goods, customer, supplier };
  return { ...books, ...writers(books) };
}

/**
 * Each call makes a new id. Revision 0 stands for a first record; whoever records again has to
 * pass the revision just read.
 */
export const record = (owner: Client, path: string, data: object, expected_revision = 0) =>
  proved(owner, path, { id: randomUUID(), expected_revision, data });

interface Books {
  readonly owner: Client;
  idOf(code: string): string;
  ruleOf(code: string): string;
  readonly customer: string;
  readonly supplier: string;
}

type Line = readonly [net: string, percent: string, account?: string];

function writers({ owner, idOf, ruleOf, customer, supplier }: Books) {
  // Each line is a net price, a VAT percentage and perhaps an account; without one, bills go to
  // 6900 and invoices to 4900. The entry exists only once the document is posted, so it is read
  // back afterwards.
  const post = async (kind: 'invoices' | 'bills', day: string, lines: readonly Line[], due = day) => {
    const isBill = kind === 'bills';
    const items = lines.map(([unit_price, tax_percent, account = isBill ? '6900' : '4900']) => ({
      description: 'Work',
      quantity: '1',
      unit_price,
      tax_percent,
      account_id: idOf(account),
    }));
    const party_id = isBill ? supplier : customer;
    const { id } = await owner.post(`/${kind}`, { party_id, issue_date: day, due_date: due, items });
    await owner.post(`/${kind}/${id}/post`, {});
    const { posted_entry_id: entry } = await owner.get(`/${kind}/${id}`);
    return { id, entry };
  };
  // One treatment is enough for an entry with many lines: lines beyond the list take the first.
  // What is passed in `more` comes last and so wins, for example over the tax point.
  const review = async (entry: string, treatments: readonly string[], more: object = {}) => {
    const path = `/compliance/uk-vat/sources/${entry}`;
    const { revision, source_digest, event, line_keys } = await owner.get(path);
    const isPurchase = ['bill', 'purchase', 'expense', 'journal'].includes(event.family);
    const lines = line_keys.map(({ line_key }: Answer, at: number) => {
      const treatment = treatments[at] ?? treatments[0];
      // The empty strings mean that no rate rule applies, and `??` keeps them where `||` would
      // turn them into STD. So reduced_5 on a bill gives REDP, standard_20 on an invoice gives
      // STD, and zero_rated gives null.
      const rule = { reduced_5: 'RED', zero_rated: '', exempt: '', outside_scope: '' }[treatment ?? ''] ?? 'STD';
      return {
        line_key,
        treatment,
        base_policy: treatment === 'outside_scope' ? 'exclude_non_supply' : 'normal_supply',
        rate_review_id: rule ? ruleOf(isPurchase ? `${rule}P` : rule) : null,
      };
    });
    const data = {
      source_digest,
      invoice_date: event.document_date,
      tax_point: event.document_date,
      supply_country: 'GB',
      territory: 'GB',
      supply_nature: 'services',
      status: 'reviewed',
      reason: ' As agreed ',
      ...PROOF,
      lines,
      ...more,
    };
    return record(owner, path, data, revision);
  };
  const journal = async (day: string, lines: readonly (readonly [code: string, debit: string, credit: string])[]) => {
    const rows = lines.map(([code, debit, credit]) => ({ account_id: idOf(code), debit, credit }));
    return (await owner.post('/journal', { date: day, lines: rows })).id;
  };
  // The journal must be posted already. Its entry date serves as the tax point unless `more`
  // brings another.
  const explain = async (entry: string, source_kind: string, policy: string, more: object = {}) => {
    const path = `/compliance/uk-vat/journals/${entry}`;
    const { source_digest, revision, entry: posted } = readJournalContext(await owner.get(path), entry);
    const data = {
      source_kind,
      policy,
      status: 'reviewed',
      source_digest,
      tax_point: posted.entry_date,
      reason: 'Checked',
      reviewer: 'Mo',
      ...PROOF,
      ...more,
    };
    return record(owner, path, data, revision);
  };
  const working = async ({ from, to } = QUARTER) => {
    const answer = await owner.get(`/compliance/uk-vat/working?from=${from}&to=${to}`);
    readWorking(answer);
    // The server's own answer is returned, not what the reader made of it, so tests can compare
    // whole answers.
    return answer;
  };
  /** Somebody reviews the quarter: from then on what it counts stays as it was. */
  const report = async () => {
    // The digest comes from the working of the same quarter, fetched immediately before, and ties
    // the review to those figures.
    const { working_digest } = await working();
    const data = { ...QUARTER, working_digest, reviewer: 'Mo', qualification: 'ACA', ...PROOF };
    return record(owner, '/compliance/uk-vat/reviews', data);
  };
  return { post, review, journal, explain, working, report };
}

/**
 * Boxes come in the order of the answer's keys, so index 0 is box 1 and index 3 is box 4. Pence
 * become pounds: '6667' gives 66.67.
 */
export const boxesOf = ({ boxes_minor }: Answer) => Object.values(boxes_minor).map((amount) => Number(amount) / 100);

/** What the lines of each box come to. */
export const drilled = ({ drilldown, sources }: Answer) =>
  Object.entries({ box1: 'tax_minor', box4: 'tax_minor', box6: 'net_minor', box7: 'net_minor' }).map(([box, amount]) =>
    drilldown[box].reduce((sum: bigint, at: number) => sum + BigInt(sources[at][amount]), 0n),
  );

export const codesOf = ({ exceptions }: Answer) => exceptions.map(({ code }: Answer) => code.replace('UK_VAT_', ''));
