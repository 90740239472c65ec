import { movingLines } from '../../packages/database/reads/ledger.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { ofContacts } from '../../packages/shared/contact-fields.ts';
import type { PartyProfile } from '../../public/modules/parties/party-kind.ts';
import type { ReadAs } from '../../public/services/answers/answer-reading.ts';
import type { Party, PartyStatement } from '../../public/services/party-contract.ts';
import { PAYABLES, RECEIVABLES } from '../../public/shared/owed.ts';
import { byReceipt, receiptNumberIn } from '../../public/shared/receipt-number.ts';
import { knownName, normalizeSearch, phoneDigits } from '../../public/shared/search-text.ts';
import { type Condition, listOf } from '../http/list.ts';
import { oneOf } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { majorText, moneyText } from './amounts.ts';
import type { LedgerCall } from './feed.ts';
import { editMaster, findMaster } from './masters.ts';
import { withRevision } from './versions.ts';

export type PartyType = 'customer' | 'supplier';

/** By what people are found in lists; in the top bar: `server/routes/search.ts`. */
const SEARCHED = { search: ['r.display_name', 'r.phone', 'r.email'], phone: 'r.phone' };
const LIVE = "r.archived_at IS NULL AND r.sync_state <> 'deleted'";

/** Customers and suppliers, those in use. The balance is what is owed: by a customer, or to a supplier. */
export const PARTIES_OF = { customer: partiesOf('customer'), supplier: partiesOf('supplier') } as const;

function partiesOf(type: PartyType) {
  return listOf(
    'parties',
    {
      ...SEARCHED,
      where: `r.party_type = '${type}' AND ${LIVE}`,
      order: 'r.display_name COLLATE NOCASE, r.id',
    },
    (call) => {
      const balances = partyBalances(call, type);
      return (row): ReadAs<Party> => ({
        balance: majorText(call, balances.get(String(row.id)) ?? 0n),
        ...tellTerms(call, row),
      });
    },
  );
}

/** Customers and suppliers together, for forms that choose one. */
export const PARTIES = listOf(
  'parties',
  {
    ...SEARCHED,
    where: LIVE,
    order: 'r.party_type, r.display_name COLLATE NOCASE, r.id',
    filters: { partyType: [oneOf('customer', 'supplier'), 'r.party_type = ?'] },
  },
  () => tellParty,
);

/** One party, whether it is archived or not: its documents name it for good. */
export function readParty(call: LedgerCall, id: string, type?: PartyType): SqlRow {
  const party = findMaster(call, 'party', id);
  if (!party || party.sync_state === 'deleted' || (type && party.party_type !== type)) {
    refuse(404, 'PARTY_NOT_FOUND', ['There is no such {type}.', { type: [type ?? 'customer or supplier'] }]);
  }
  return party;
}

/** The party as the forms of other documents choose and name it. */
export const tellParty = (party: SqlRow) => ({
  ...tellContact(party),
  partyType: party.party_type,
  displayName: party.display_name,
  taxNumber: party.tax_number ?? null,
  notes: party.notes ?? null,
  archived: party.archived_at !== null,
});

/** What the form of a party edits, with a revision that an edit must name. */
export function tellProfile(call: LedgerCall, party: SqlRow) {
  const archived = party.archived_at !== null;
  return withRevision({ ...tellTerms(call, party), archived }) satisfies ReadAs<Omit<PartyProfile, 'kind'>>;
}

/** Every posting on a party's account with what was owed after it. The opening balance is the first of them. */
export function partyHistory(call: LedgerCall, party: SqlRow) {
  const { book, tenant } = call;
  const type = party.party_type === 'customer' ? 'customer' : 'supplier';
  const lines = book.all(
    // A fleet pays for many cars at once: what was billed names the work.
    `SELECT e.id, e.entry_date, e.reference, COALESCE(l.memo, e.memo, iif(b.sale_id IS NULL, NULL, s.notes)) AS memo,
       e.source_type, e.source_id, s.notes AS sale_notes,
       CAST(l.debit_minor AS TEXT) AS debit, CAST(l.credit_minor AS TEXT) AS credit
     FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id
       -- What takes a sale back is told by the same number.
       LEFT JOIN journal_entries o ON o.id = e.source_id AND e.source_type = 'reversal'
       LEFT JOIN sales s ON s.id = COALESCE(o.source_id, e.source_id) AND COALESCE(o.source_type, e.source_type) = 'sale'
       LEFT JOIN server_billings b ON b.sale_id = s.id
     WHERE l.party_id = ? AND l.account_id IN (${controls(type)}) ORDER BY e.entry_date, e.rowid, l.line_no`,
    [party.id ?? null, tenant.id],
  );
  let balance = 0n;
  const moving = movingLines(
    lines,
    (line) => ({
      entryId: String(line.id),
      date: String(line.entry_date),
      reference: String(line.reference),
      sourceType: String(line.source_type),
      net: Number(line.debit) - Number(line.credit),
    }),
    (line, debit, credit) => ({ ...line, debit, credit }),
  );
  const rows = moving.map(({ id, entry_date, reference, memo, debit, credit, sale_notes, source_type, source_id }) => {
    balance += signed(type, BigInt(String(debit)) - BigInt(String(credit)));
    const receipt = receiptNumberIn(sale_notes);
    return {
      entry_id: id,
      date: entry_date,
      reference,
      memo: byReceipt(memo, reference, receipt),
      source_type,
      source_id,
      /** The number on the customer's paper, where a till has sold it. */
      receipt_no: receipt ?? null,
      debit: majorText(call, String(debit)),
      credit: majorText(call, String(credit)),
      balance: majorText(call, balance),
    };
  });
  return {
    party_id: party.id,
    currency: tenant.currency,
    opening_balance: majorText(call, 0n),
    closing_balance: majorText(call, balance),
    rows,
  } satisfies ReadAs<PartyStatement>;
}

/** Takes a party out of lists and pickers, once nothing is owed any more. */
export function archiveParty(call: LedgerCall, party: SqlRow): void {
  const id = String(party.id);
  const balance = partyBalances(call, party.party_type === 'customer' ? 'customer' : 'supplier', id).get(id) ?? 0n;
  if (balance !== 0n) {
    const amount = moneyText(call, balance);
    refuse(409, 'PARTY_HAS_BALANCE', [
      'The balance of {name} is {amount}. Settle it first.',
      { name: String(party.display_name), amount },
    ]);
  }
  needNoDeposit(call, party);
  if (party.archived_at === null) editMaster(call, 'party', id, { archived_at: call.now.toISOString() });
}

/** Brings an archived party back into lists and choices. */
export function restoreParty(call: LedgerCall, party: SqlRow): void {
  if (party.archived_at !== null) editMaster(call, 'party', String(party.id), { archived_at: null });
}

/** For what is agreed and not posted yet, such as an order: whoever was archived meanwhile is listed again, not out of sight with it. */
export function needListed(call: LedgerCall, id: string, type: PartyType): void {
  restoreParty(call, readParty(call, id, type));
}

/** What a customer has left as a deposit for something rented is in no balance of theirs, and still has to go back. */
export function needNoDeposit(call: LedgerCall, { id = null, display_name }: SqlRow): void {
  const row = call.book.get(
    `SELECT COALESCE(SUM(delta_minor), 0) AS held FROM server_rental_deposits
     WHERE contract_id IN (SELECT id FROM server_rental_contracts WHERE customer_id = ?)`,
    [id],
  );
  const held = Number(row?.held);
  if (held === 0) return;
  refuse(409, 'PARTY_HAS_DEPOSIT', [
    'A rental deposit of {name} is still held: {amount}. Refund it first.',
    { name: String(display_name), amount: moneyText(call, held) },
  ]);
}

/** Brings back those whom an entry leaves with a balance: money that somebody owes must not be out of sight. */
export function listWhoOwes(call: LedgerCall, entryId: string): void {
  const archived = call.book.all(
    `SELECT DISTINCT p.id, p.party_type FROM journal_lines l JOIN parties p ON p.id = l.party_id
     WHERE l.journal_entry_id = ? AND p.archived_at IS NOT NULL`,
    [entryId],
  );
  for (const { id, party_type } of archived) {
    const balance = partyBalances(call, party_type === 'customer' ? 'customer' : 'supplier', String(id)).get(
      String(id),
    );
    if (balance) editMaster(call, 'party', String(id), { archived_at: null });
  }
}

export interface Contact {
  readonly name?: string | undefined;
  readonly email?: string | null | undefined;
  readonly phone?: string | null | undefined;
}

const MOST_MATCHES = 20;

/** Parties of the type that have the same name, address or telephone number, archived ones too. */
export function findDuplicates(call: LedgerCall, type: PartyType, contact: Contact, exceptId?: string) {
  const keys = keysOf(contact);
  const matches = allParties(call, type, maybeAlike(keys), 'r.id, r.display_name, r.email, r.phone, r.archived_at')
    .filter(({ id }) => id !== exceptId)
    .map((row) => {
      const own = keysOf({ name: String(row.display_name), email: textOf(row.email), phone: textOf(row.phone) });
      const matched_on = (['name', 'email', 'phone'] as const).filter((key) => keys[key] && keys[key] === own[key]);
      return { id: row.id, name: row.display_name, matched_on, archived: row.archived_at !== null };
    })
    .filter(({ matched_on }) => matched_on.length > 0);
  return { matches: matches.slice(0, MOST_MATCHES), truncated: matches.length > MOST_MATCHES };
}

const keysOf = ({ name, email, phone }: Contact) => ({
  name: knownName(name),
  email: normalizeSearch(email),
  phone: phoneDigits(phone),
});

const textOf = (value: unknown) => (value === null ? null : String(value));

/** Leaves out most of those who are somebody else. SQLite folds the letters of English only, so whoever is written in others stays. */
function maybeAlike({ name, email, phone }: ReturnType<typeof keysOf>): Condition {
  const around = (parts: readonly string[]) => (parts.join('') ? `%${parts.join('%')}%` : null);
  return [
    `r.display_name LIKE ? OR r.email LIKE ? OR r.phone LIKE ?
     OR r.display_name || COALESCE(r.email, '') || COALESCE(r.phone, '') GLOB '*[^ -~]*'`,
    around(name.split(' ')),
    around([email]),
    around([...phone]),
  ];
}

/** All customers, or all suppliers, with those that are archived. */
export const allParties = (
  { book, tenant }: LedgerCall,
  type: PartyType,
  [only, ...values]: Condition = ['true'],
  columns = 'r.*',
): SqlRow[] =>
  book.all(
    `SELECT ${columns} FROM parties r
     WHERE r.tenant_id = ? AND r.party_type = ? AND r.sync_state <> 'deleted' AND (${only})
     ORDER BY r.display_name COLLATE NOCASE, r.id`,
    [tenant.id, type, ...values],
  );

export const liveParties = (call: LedgerCall, type: PartyType) => allParties(call, type, ['r.archived_at IS NULL']);

export const archivedParties = (call: LedgerCall, type: PartyType) =>
  allParties(call, type, ['r.archived_at IS NOT NULL']).map((party) => ({
    ...tellContact(party),
    name: party.display_name,
  }));

/** What one customer owes, in minor units. */
export const owedByCustomer = (call: LedgerCall, id: string): bigint =>
  partyBalances(call, 'customer', id).get(id) ?? 0n;

/** What is owed by every customer, or to every supplier, in minor units; or by one alone. */
export function partyBalances(
  { book, tenant }: LedgerCall,
  type: PartyType,
  partyId?: string,
): ReadonlyMap<string, bigint> {
  const rows = book.all(
    `SELECT party_id, CAST(SUM(net_minor) AS TEXT) AS balance FROM party_sums
     WHERE account_id IN (${controls(type, '?1')}) ${partyId ? 'AND party_id = ?2' : ''} GROUP BY party_id`,
    [tenant.id, ...(partyId ? [partyId] : [])],
  );
  return new Map(rows.map(({ party_id, balance }) => [String(party_id), signed(type, BigInt(String(balance)))]));
}

/** The accounts that hold what is owed, with what was paid ahead. */
export function controls(type: PartyType, tenant = '?'): string {
  const codes = type === 'customer' ? RECEIVABLES : PAYABLES;
  return `SELECT id FROM accounts WHERE tenant_id = ${tenant} AND code IN (${codes.map((code) => `'${code}'`).join(', ')})`;
}

const signed = (type: PartyType, debitMinor: bigint) => (type === 'customer' ? debitMinor : -debitMinor);

const tellContact = (party: SqlRow) => ({ id: party.id, ...ofContacts((field) => party[field]) });

/** The terms of a party. Their order stays: the revision is made of it. */
const tellTerms = (call: LedgerCall, party: SqlRow) => ({
  ...tellContact(party),
  name: party.display_name,
  currency: party.currency,
  credit_limit: party.credit_limit_minor == null ? null : majorText(call, String(party.credit_limit_minor)),
  payment_terms_days: party.payment_terms_days ?? null,
  opening_balance: majorText(call, String(party.opening_balance_minor)),
});
