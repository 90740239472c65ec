import { AccountCode } from '../../accounting-core/chart.ts';
import { CodedError } from '../../shared/coded-error.ts';
import { type CurrencyInfo, getCurrency } from '../../shared/currency.ts';
import { isDigits } from '../../shared/exact-text.ts';
import { businessToday } from '../posting/posting.ts';
import type { SqliteLike, SqlRow, SqlValue } from '../sqlite-like.ts';
import { type AgeingFact, ageLedger, isDocument } from './ageing.ts';
import type { AgeingContext } from './ageing-context.ts';
import { historicalDueDate } from './ageing-due-date.ts';
import { pastPaymentTargets, targetsOfPayments } from './ageing-payments.ts';
import { type AgeingTarget, functionalTargets } from './ageing-targets.ts';
import { textColumn } from './ledger-columns.ts';

/**
 * What a customer owes on a day, or a supplier is owed, in the bands of `ageLedger`: minor units of the business's
 * currency as text. The first is negative where more was paid than owed.
 */
export function localPartyAging(
  db: SqliteLike,
  partyId: string,
  isCustomer: boolean,
  asOf: string,
  currency: string,
): string[] {
  const lines = linesWhere(db, 'l.party_id = ?2', [asOf, partyId]);
  return ageAccounts({ db, isCustomer, asOf, currency }, lines).get(partyId) ?? ['0', '0', '0', '0'];
}

/**
 * What each customer owes on a day, or each supplier is owed, in the bands of `ageLedger`: all who were posted to by then, or
 * some of them. One by one, thousands of customers take seconds.
 */
export function localAgingOfParties(
  db: SqliteLike,
  isCustomer: boolean,
  asOf: string,
  currency: string,
  parties = idsOf(db, isCustomer),
): Map<string, string[]> {
  const aged: [string, string[]][] = [];
  for (let at = 0; at < parties.length; at += TOGETHER) {
    const some = JSON.stringify(parties.slice(at, at + TOGETHER));
    const lines = linesWhere(db, 'l.party_id IN (SELECT value FROM json_each(?2))', [asOf, some]);
    aged.push(...ageAccounts({ db, isCustomer, asOf, currency }, lines));
  }
  return new Map(aged);
}

/** Parties whose lines are read at once. All lines of a large shop would be more than the memory that is quick to use. */
const TOGETHER = 200;

function idsOf(db: SqliteLike, isCustomer: boolean): readonly string[] {
  const side = 'SELECT json_group_array(id) AS ids FROM parties WHERE party_type = ?';
  return JSON.parse(String(db.get(side, [isCustomer ? 'customer' : 'supplier'])?.ids));
}

interface AgeingQuestion extends Pick<PartyAccount, 'db' | 'isCustomer'> {
  asOf: string;
  currency: string;
}

function ageAccounts(
  { db, isCustomer, asOf, currency }: AgeingQuestion,
  lines: readonly SqlRow[],
): Map<string, string[]> {
  const [first] = lines;
  if (!first) return new Map();
  const home = getCurrency(currency, asOf);
  const tenantId = String(db.get('SELECT tenant_id FROM journal_entries WHERE id = ?', [first.id ?? null])?.tenant_id);
  const isPast = asOf < businessToday({ identity: { tenantId }, raw: () => db });
  const asked = { db, isCustomer, tenantId, home, pastDay: isPast ? asOf : undefined };

  const parties = new Map<string, SqlRow[]>();
  for (const line of lines) {
    const partyId = String(line.party_id);
    const own = parties.get(partyId);
    if (own) own.push(line);
    else parties.set(partyId, [line]);
  }
  const accounts = [...parties].map(([partyId, own]) => ({
    partyId,
    entries: readEntries({ ...asked, partyId }, own),
  }));
  const payments = readPayments(
    asked,
    accounts.flatMap(({ entries }) => entries.filter(isPayment)),
  );
  const ageParty = (partyId: string, entries: readonly PartyEntry[]) => {
    const facts = entries.map((entry) => ({
      ...entry.fact,
      amount: String(entry.functional),
      targets: entry.functional < 0n ? targetsOf(payments, entry) : [],
    }));
    return (ageLedger(facts, asOf).get(partyId) ?? [0n, 0n, 0n, 0n]).map(String);
  };
  return new Map(accounts.map(({ partyId, entries }) => [partyId, ageParty(partyId, entries)]));
}

/** Whose account is read, and as of when: a past day is aged by what was known on it. */
interface PartyAccount {
  db: SqliteLike;
  tenantId: string;
  partyId: string;
  isCustomer: boolean;
  home: CurrencyInfo;
  pastDay: string | undefined;
}

interface PartyEntry {
  fact: Omit<AgeingFact, 'amount' | 'targets'>;
  context: AgeingContext | null;
  /** The currency in which it was agreed. */
  currency: string;
  transaction: bigint;
  functional: bigint;
}

/** A sale that the server doesn't know yet says itself when it is due. */
const DUE_BY_SALE = `
  SELECT s.due_date FROM sales s
  WHERE s.id = e.source_id AND s.tenant_id = e.tenant_id AND e.source_type IN ('sale', 'service_sale')`;

/** What is read of a line. The last columns are for entries that the server has told no context of. */
const LINE = {
  id: 'e.id',
  party_id: 'l.party_id',
  entry_date: 'e.entry_date',
  source_type: 'e.source_type',
  source_id: 'e.source_id',
  state: 'e.state',
  line_no: 'l.line_no',
  account_id: 'l.account_id',
  currency: 'l.currency',
  debit: 'CAST(l.debit_minor AS TEXT)',
  credit: 'CAST(l.credit_minor AS TEXT)',
  context: 'c.context',
  code: 'CASE WHEN c.context IS NULL THEN (SELECT a.code FROM accounts a WHERE a.id = l.account_id) END',
  due_date: `CASE WHEN c.context IS NULL THEN (${DUE_BY_SALE}) END`,
};
const NAMES = Object.keys(LINE);

/** The lines as one text: thousands of rows take their time. */
const LINES_THROUGH_DAY = `
  SELECT json_group_array(json_array(${Object.values(LINE).join(', ')})) AS lines
  FROM journal_lines l
  JOIN journal_entries e ON e.id = l.journal_entry_id AND e.tenant_id = l.tenant_id
  LEFT JOIN journal_aging_context c ON c.entry_id = e.id AND c.tenant_id = e.tenant_id
  WHERE e.state <> 'superseded' AND e.entry_date <= ?1`;

function linesWhere(db: SqliteLike, condition: string, params: readonly SqlValue[]): SqlRow[] {
  const lines: SqlValue[][] = JSON.parse(String(db.get(`${LINES_THROUGH_DAY} AND ${condition}`, params)?.lines));
  return lines.map((values) => {
    const row: SqlRow = {};
    for (const [at, name] of NAMES.entries()) row[name] = values[at] ?? null;
    return row;
  });
}

function readEntries(account: PartyAccount, lines: readonly SqlRow[]): PartyEntry[] {
  const entries = new Map<SqlValue | undefined, PartyEntry>();
  for (const line of lines) {
    const context = readContext(line);
    if (!isOnControlAccount(account, line, context)) continue;
    const { currency, transaction, functional } = amountsOf(account, line, context);
    const entry = entries.get(line.id) ?? {
      fact: factOf(account, line, context),
      context,
      currency,
      transaction: 0n,
      functional: 0n,
    };
    if (entry.currency !== currency) throw new Error('Ageing requires one transaction currency per party entry');
    entry.transaction += transaction;
    entry.functional += functional;
    entries.set(line.id, entry);
  }
  return [...entries.values()];
}

function readContext({ state, context }: SqlRow): AgeingContext | null {
  if (context === null && state === 'final') {
    throw syncRequired('Connect and finish syncing to refresh ageing details. Your local entries are preserved.');
  }
  const read: AgeingContext | null = JSON.parse(String(context));
  if (read && read.version !== 1) throw new Error('Unsupported ageing context');
  return read;
}

function isOnControlAccount({ isCustomer }: PartyAccount, line: SqlRow, context: AgeingContext | null): boolean {
  if (!context) return line.code === (isCustomer ? AccountCode.AccountsReceivable : AccountCode.AccountsPayable);
  return (isCustomer ? context.ar_accounts : context.ap_accounts).includes(String(line.account_id));
}

/** The line's amounts as agreed and in the business's currency; what adds to the debt is positive. */
function amountsOf({ isCustomer, home }: PartyAccount, line: SqlRow, context: AgeingContext | null) {
  const date = String(line.entry_date);
  if (getCurrency(home.code, date).exponent !== home.exponent) {
    throw new Error('Currency exponent changed; historical translation requires review.');
  }
  const owed = (debit: unknown, credit: unknown, refusal: string): bigint => {
    if (!isDigits(debit) || !isDigits(credit)) throw new Error(refusal);
    return isCustomer ? BigInt(debit) - BigInt(credit) : BigInt(credit) - BigInt(debit);
  };
  const transaction = owed(line.debit, line.credit, 'Invalid ledger amount');
  const translated = context?.functional_lines?.find(({ line_no }) => line_no === line.line_no);
  const agreed = translated?.currency ?? line.currency;
  const currency = agreed === home.code ? home.code : getCurrency(agreed, date).code;

  if (!context?.functional_lines) {
    if (line.currency !== home.code) throw syncRequired('Finish syncing functional currency amounts.');
    return { currency, transaction, functional: transaction };
  }
  if (context.functional_currency !== home.code) throw new Error('Functional currency mismatch');
  const functional = owed(translated?.debit, translated?.credit, 'Missing exact functional ledger amount');
  return { currency, transaction, functional };
}

function factOf({ partyId, pastDay }: PartyAccount, line: SqlRow, context: AgeingContext | null): PartyEntry['fact'] {
  const date = String(line.entry_date);
  const sourceType = textColumn(line.source_type);
  const currentDue = context ? context.due_date : textColumn(line.due_date);
  const hasHistory = pastDay !== undefined && line.state === 'final' && isDocument(sourceType);
  return {
    entryId: String(line.id),
    partyId,
    date,
    dueDate: hasHistory
      ? historicalDueDate(context?.due_history ?? [], pastDay, date, currentDue ?? null)
      : (currentDue ?? date),
    sourceType,
    sourceId: textColumn(line.source_id),
    reversalOf: context?.reversal_of ?? null,
  };
}

/** A credit that says what it settles by the allocations of its payment. */
const isPayment = ({ fact, functional }: PartyEntry) => functional < 0n && fact.sourceType === 'payment';

interface Payments {
  /** The party of each that the book holds. */
  readonly parties: ReadonlyMap<string, string>;
  targetsOf(id: string): AgeingTarget[];
}

/** Asked for one by one, those of thousands of customers take as long as all the rest. */
function readPayments({ db, tenantId, pastDay }: Omit<PartyAccount, 'partyId'>, entries: PartyEntry[]): Payments {
  const ids = entries.map(({ fact }) => String(fact.sourceId));
  const held = db.all(
    'SELECT id, party_id FROM payments WHERE tenant_id = ? AND id IN (SELECT value FROM json_each(?))',
    [tenantId, JSON.stringify(ids)],
  );
  const targets = targetsOfPayments(db, tenantId, ids);
  return {
    parties: new Map(held.map(({ id, party_id }) => [String(id), String(party_id)])),
    targetsOf(id) {
      const past = pastDay === undefined ? undefined : pastPaymentTargets(db, tenantId, id, pastDay);
      return past ?? targets.get(id) ?? [];
    },
  };
}

/** What a credit settles; without a target it settles the oldest charges. */
function targetsOf(payments: Payments, { fact, context, transaction, functional }: PartyEntry): AgeingTarget[] {
  if (fact.sourceType === 'payment') {
    const id = String(fact.sourceId);
    if (context && payments.parties.get(id) !== fact.partyId) {
      throw syncRequired('Finish syncing the payment before reading ageing.');
    }
    return functionalTargets(payments.targetsOf(id), String(transaction), String(functional));
  }
  if (!context?.target_kind || !context.target_id) return [];
  return [{ kind: context.target_kind, id: context.target_id, amount: String(-functional) }];
}

const syncRequired = (message: string) => new CodedError('AGING_SYNC_REQUIRED', message);
