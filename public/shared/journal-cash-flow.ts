import type { DeviceIdentity } from '../../packages/database/open-book.ts';
import type { AgeingContext } from '../../packages/database/reads/ageing-context.ts';
import type { SqliteLike, SqlRow } from '../../packages/database/sqlite-like.ts';
import { CodedError } from '../../packages/shared/coded-error.ts';
import { magnitude, sum } from '../../packages/shared/decimal.ts';
import { isDigits } from '../../packages/shared/exact-text.ts';
import { type CashFlowBand, type CashFlowRow, cashFlowFromRows, type FlowSources } from './cash-flow.ts';
import { accountOf, settledPurposes } from './cash-flow-purposes.ts';

export interface CashFlowRange {
  /** From the beginning when absent. */
  from?: string | undefined;
  to?: string | undefined;
  /** Accounts that are cash beside those that the book knows. */
  cashCodes?: readonly string[] | undefined;
}

/** In safe numbers of minor units. */
export interface CashFlowReport extends Record<CashFlowBand, { inflowMinor: number; outflowMinor: number }> {
  openingMinor: number;
  closingMinor: number;
}

/** Minor units as text. */
export interface CashDay {
  date: string;
  incoming: string;
  outgoing: string;
}

interface Book {
  db: SqliteLike;
  identity: Pick<DeviceIdentity, 'tenantId' | 'functionalCurrency'>;
}

const BEGINNING = '0000-01-01';
const END = '9999-12-31';
const CASH_CODES = ['1000', '1010'];
const MAX_DAYS = 31;

export function readCashFlow(
  book: Book,
  { from = BEGINNING, to = END, cashCodes = [] }: CashFlowRange = {},
): CashFlowReport {
  const codes = readCashCodes(book, to, cashCodes);
  const flow = cashFlowFromRows(readRows(book, { from, to, codes }), { cashCodes: codes, from, to });
  const before = readCashBefore(book, from, codes);
  const totals = (band: CashFlowBand) => ({
    inflowMinor: shown(flow[band].inflowMinor),
    outflowMinor: shown(flow[band].outflowMinor),
  });
  return {
    Operating: totals('Operating'),
    Investing: totals('Investing'),
    Financing: totals('Financing'),
    openingMinor: shown(before),
    closingMinor: shown(before + flow.closingMinor),
  };
}

export function readCashFlowSeries(
  book: Book,
  { dates, cashCodes = [] }: { dates: readonly string[]; cashCodes?: readonly string[] | undefined },
): CashDay[] {
  const areDays = Array.isArray(dates) && dates.every((date) => /^\d{4}-\d{2}-\d{2}$/.test(date));
  const [first, ...others] = areDays ? [...dates].sort() : [];
  if (first === undefined || others.length >= MAX_DAYS) throw new Error('Invalid cash movement dates');

  const last = others.at(-1) ?? first;
  const codes = readCashCodes(book, last, cashCodes);
  const days = new Map<string, CashFlowRow[]>(dates.map((date) => [date, []]));
  for (const row of readRows(book, { from: first, to: last, codes })) days.get(row.date)?.push(row);
  return dates.map((date) => {
    const flow = cashFlowFromRows(days.get(date) ?? [], { cashCodes: codes, from: date, to: date });
    const bands = [flow.Operating, flow.Investing, flow.Financing];
    return {
      date,
      incoming: String(sum(bands.map(({ inflowMinor }) => inflowMinor))),
      outgoing: String(sum(bands.map(({ outflowMinor }) => outflowMinor))),
    };
  });
}

/** The accounts that are cash: those below the heads of the chart, and those that payments went through. */
function readCashCodes({ db, identity }: Book, to: string, named: readonly string[]): string[] {
  if (!db.get("SELECT 1 FROM sqlite_schema WHERE name = 'journal_cash_flow_evidence'")) {
    throw new CodedError(
      'CASH_FLOW_ENGINE_UPDATE_REQUIRED',
      'Update the local accounting engine before reading payment cash flow',
    );
  }
  const rows = db.all(CASH_ACCOUNTS, [identity.tenantId, to]);
  return [...new Set([...CASH_CODES, ...named, ...rows.map(({ code }) => String(code))])];
}

interface Movements {
  from: string;
  to: string;
  codes: readonly string[];
  /** Leaves out what was posted in this currency. */
  except?: string;
}

/** The lines of all entries that touched cash, in the business's currency. */
function readRows({ db, identity }: Book, { from, to, codes, except = '' }: Movements): CashFlowRow[] {
  const { tenantId, functionalCurrency } = identity;
  const moved = [tenantId, from, to, JSON.stringify(codes), except];
  /** An entry has its facts in one of the tables: its own device's until the server has posted it for good. */
  const factsOf = (table: string, states: string) =>
    new Map(
      db
        .all(
          `SELECT f.entry_id, f.context FROM journal_entries e JOIN ${table} f ON f.entry_id = e.id ${MOVED} AND e.state ${states}`,
          moved,
        )
        .map(({ entry_id, context }) => [entry_id, JSON.parse(String(context))]),
    );
  const contexts: Map<unknown, Partial<AgeingContext>> = factsOf('journal_aging_context', "<> 'provisional'");
  const evidence: Map<unknown, FlowSources> = factsOf('journal_cash_flow_evidence', "= 'provisional'");

  const lines = db.all(`${LINES} ${MOVED}`, moved);
  const purposesOf = settledPurposes(db, tenantId, lines);
  const rows = lines.map((line): CashFlowRow => {
    const context = contexts.get(line.entry_id);
    const sources = line.state === 'provisional' ? evidence.get(line.entry_id) : context?.cash_flow_sources;
    const { debit, credit } =
      line.currency === functionalCurrency ? line : translated(line, context, functionalCurrency);
    return {
      entryId: String(line.entry_id),
      date: String(line.entry_date),
      ...accountOf(line),
      accountId: String(line.account_id),
      partyId: line.party_id === null ? null : String(line.party_id),
      currency: String(line.currency),
      debitMinor: exactAmount(debit),
      creditMinor: exactAmount(credit),
      flowSources: purposesOf(line, sources),
      reversalOf: context?.reversal_of,
    };
  });
  return withoutTransfers(rows, new Set(codes));
}

/** All cash that was there when the period began. The book adds up what is in its own currency. */
function readCashBefore(book: Book, from: string, codes: readonly string[]): bigint {
  if (from === BEGINNING) return 0n;
  const { tenantId, functionalCurrency } = book.identity;
  const own = book.db.get(CASH_BEFORE, [tenantId, from, JSON.stringify(codes), functionalCurrency]);
  const others = readRows(book, { from: BEGINNING, to: from, codes, except: functionalCurrency });
  const earlier = others.filter(({ date, code }) => date < from && codes.includes(code));
  return BigInt(String(own?.sum ?? 0)) + sum(earlier.map(netOf));
}

/**
 * Takings that go to the bank less its fee, noted in one journal: money that only changes its place cancels. What came in
 * beside it was for the lines that were credited, what went out for those that were debited.
 */
function withoutTransfers(rows: readonly CashFlowRow[], codes: ReadonlySet<string>): CashFlowRow[] {
  const entries = new Map<string, CashFlowRow[]>();
  for (const row of rows) entries.set(row.entryId, [...(entries.get(row.entryId) ?? []), row]);
  return [...entries.values()].flatMap((entry) => {
    const cash = entry.filter(({ code }) => codes.has(code));
    const [first] = cash;
    const [cashIn, cashOut] = [debited(cash), credited(cash)].map((lines) => magnitude(sum(lines.map(netOf))));
    if (!first || !cashIn || !cashOut) return entry;
    const purposes = entry.filter(({ code }) => !codes.has(code));
    const earned = magnitude(sum(credited(purposes).map(netOf)));
    const isAllCash = earned <= cashIn;
    const received = isAllCash ? earned : cashIn;
    const paid = { entryId: `${first.entryId} paid` };
    return [
      { ...first, debitMinor: received, creditMinor: 0n },
      ...credited(purposes),
      { ...first, ...paid, debitMinor: 0n, creditMinor: received + cashOut - cashIn },
      ...debited(purposes).map((row) => ({ ...row, ...paid })),
    ];
  });
}

const debited = (rows: readonly CashFlowRow[]) => rows.filter((row) => netOf(row) > 0n);
const credited = (rows: readonly CashFlowRow[]) => rows.filter((row) => netOf(row) < 0n);
const netOf = ({ debitMinor, creditMinor }: CashFlowRow) => BigInt(debitMinor) - BigInt(creditMinor);

const IN_CASH = `(SELECT c.id FROM accounts c, json_each(?4) cash WHERE c.tenant_id = ?1 AND c.code = cash.value)`;

/** Entries without cash say nothing of its flow, and most sales on credit are such. */
const MOVED = `WHERE e.tenant_id = ?1 AND e.state <> 'superseded' AND e.entry_date BETWEEN ?2 AND ?3 AND e.currency <> ?5
  AND e.id IN (SELECT journal_entry_id FROM journal_lines WHERE account_id IN ${IN_CASH})`;

const LINES = `
  SELECT e.id AS entry_id, e.entry_date, e.state, e.currency, e.source_type, e.source_id,
    l.line_no, l.account_id, l.party_id, a.code, a.name, a.type,
    CAST(l.debit_minor AS TEXT) AS debit, CAST(l.credit_minor AS TEXT) AS credit
  FROM journal_entries e
  JOIN journal_lines l ON l.journal_entry_id = e.id AND l.tenant_id = e.tenant_id
  JOIN accounts a ON a.id = l.account_id AND a.tenant_id = l.tenant_id`;

const CASH_BEFORE = `
  SELECT CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS sum
  FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id AND e.tenant_id = l.tenant_id
  WHERE l.account_id IN ${IN_CASH.replace('?4', '?3')}
    AND e.state <> 'superseded' AND e.entry_date < ?2 AND e.currency = ?4`;

const CASH_ACCOUNTS = `
  SELECT a.code FROM accounts a JOIN accounts p ON p.id = a.parent_id AND p.tenant_id = a.tenant_id
  WHERE a.tenant_id = ?1 AND a.is_control = 0 AND p.code IN ('1000', '1010')
  UNION SELECT a.code FROM accounts a WHERE a.tenant_id = ?1 AND a.is_control = 0 AND a.code NOT IN ('1100', '2000')
    AND a.id IN (SELECT l.account_id FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id
      WHERE e.tenant_id = ?1 AND e.source_type = 'payment' AND e.state <> 'superseded' AND e.entry_date <= ?2)`;

/** What the line came to in the business's own currency, as the server posted it. */
function translated({ line_no }: SqlRow, context: Partial<AgeingContext> | undefined, currency: string) {
  const line = context?.functional_lines?.find((one) => one.line_no === line_no);
  if (line && context?.functional_currency === currency) return line;
  throw invalidSource('Functional cash-flow evidence is unavailable for this currency');
}

function exactAmount(minor: unknown): bigint {
  if (isDigits(String(minor))) return BigInt(String(minor));
  throw invalidSource('Cash flow requires exact non-negative minor amounts');
}

const invalidSource = (message: string) => new CodedError('CASH_FLOW_SOURCE_INVALID', message);

function shown(minor: bigint): number {
  const amount = Number(minor);
  if (Number.isSafeInteger(amount)) return amount;
  throw new Error('Cash flow exceeds the local display range');
}
