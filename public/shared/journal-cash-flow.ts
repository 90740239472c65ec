import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { isBroughtIn } from '../../packages/database/brought-in.ts';
import type { DeviceIdentity } from '../../packages/database/open-book.ts';
import type { AgeingContext } from '../../packages/database/reads/ageing-context.ts';
import type { SqliteLike, SqlRow } from '../../packages/database/sqlite-like.ts';
import { CodedError } from '../../packages/shared/coded-error.ts';
import { magnitude, sum } from '../../packages/shared/decimal.ts';
import { isDigits } from '../../packages/shared/exact-text.ts';
import { type CashFlowRow, type CashFlowTotals, cashFlowFromRows, type FlowSources } from './cash-flow.ts';
import { type CashFlowBand, cashFlowBand, type GroupOf } from './cash-flow-band.ts';
import { accountOf, settledPurposes } from './cash-flow-purposes.ts';

export interface CashFlowRange {
  /** The first day; the beginning of the book when absent. */
  from?: string | undefined;
  to?: string | undefined;
  /** Accounts that are cash beside those that the book knows. */
  cashCodes?: readonly string[] | undefined;
}

/** The cash-flow statement in minor units: in numbers, but for sums that no number holds exactly. */
export type CashFlowReport = CashFlowOf<number | bigint>;

type CashFlowOf<Minor> = Record<CashFlowBand, { inflowMinor: Minor; outflowMinor: Minor }> &
  Record<'openingMinor' | 'closingMinor', Minor>;

/** Minor units as text. */
export interface CashDay {
  date: string;
  incoming: string;
  outgoing: string;
}

interface Book {
  db: SqliteLike;
  identity: Pick<DeviceIdentity, 'tenantId' | 'functionalCurrency'>;
  /** The groups of the accounts, which the book itself doesn't keep. */
  groupOf?: GroupOf | undefined;
}

const BEGINNING = '0000-01-01';
const END = '9999-12-31';
const CASH_CODES = [AccountCode.Cash, AccountCode.Bank];
const MAX_DAYS = 31;
/** Marks the half of an entry in which cash went out. */
const PAID = ' paid';

export function readCashFlow(book: Book, range?: CashFlowRange): CashFlowReport {
  const { Operating, Investing, Financing, openingMinor, closingMinor } = readExactCashFlow(book, range);
  const totals = ({ inflowMinor, outflowMinor }: CashFlowTotals) => ({
    inflowMinor: shown(inflowMinor),
    outflowMinor: shown(outflowMinor),
  });
  return {
    Operating: totals(Operating),
    Investing: totals(Investing),
    Financing: totals(Financing),
    openingMinor: shown(openingMinor),
    closingMinor: shown(closingMinor),
  };
}

export function readExactCashFlow(
  book: Book,
  { from = BEGINNING, to = END, cashCodes = [] }: CashFlowRange = {},
): CashFlowOf<bigint> {
  const codes = readCashCodes(book, to, cashCodes);
  const { trade, others } = readMoved(book, { from, to, codes });
  const flow = cashFlowFromRows(readRows(book, others, codes), { cashCodes: codes, from, to, groupOf: book.groupOf });
  const before = readOpeningCash(book, { from, to, codes });
  const { Operating, Investing, Financing, closingMinor } = flow;
  const [incoming, outgoing] = [sum(trade.map((day) => day.incoming)), sum(trade.map((day) => day.outgoing))];
  return {
    Operating: {
      inflowMinor: Operating.inflowMinor + incoming,
      outflowMinor: Operating.outflowMinor + outgoing,
    },
    Investing,
    Financing,
    openingMinor: before,
    closingMinor: before + closingMinor + incoming - outgoing,
  };
}

/** The entries whose cash can't be given to a purpose, with the reason. Because of them, these days have no cash flow. */
export function readCashFlowDoubts(
  book: Book,
  { from = BEGINNING, to = END, cashCodes = [] }: CashFlowRange = {},
): Map<string, string> {
  const codes = readCashCodes(book, to, cashCodes);
  const { others } = readMoved(book, { from, to, codes });
  const { review } = cashFlowFromRows(readRows(book, others, codes), {
    cashCodes: codes,
    from,
    to,
    groupOf: book.groupOf,
    review: true,
  });
  return new Map(review.map(({ entryId, reason }) => [entryId.replace(PAID, ''), reason]));
}

export function readCashFlowSeries(
  book: Book,
  { dates, cashCodes = [] }: { dates: readonly string[]; cashCodes?: readonly string[] | undefined },
): CashDay[] {
  const areDays = Array.isArray(dates) && dates.every((date) => /^\d{4}-\d{2}-\d{2}$/.test(date));
  const [first, ...more] = areDays ? [...dates].sort() : [];
  if (first === undefined || more.length >= MAX_DAYS) throw new Error('Invalid cash movement dates');

  const last = more.at(-1) ?? first;
  const codes = readCashCodes(book, last, cashCodes);
  const { trade, others } = readMoved(book, { from: first, to: last, codes });
  const days = new Map<string, CashFlowRow[]>(dates.map((date) => [date, []]));
  for (const row of readRows(book, others, codes)) days.get(row.date)?.push(row);
  return dates.map((date) => {
    const flow = cashFlowFromRows(days.get(date) ?? [], { cashCodes: codes, from: date, to: date });
    const bands = [flow.Operating, flow.Investing, flow.Financing];
    const { incoming, outgoing } = trade.find((day) => day.date === date) ?? { incoming: 0n, outgoing: 0n };
    return {
      date,
      incoming: String(incoming + sum(bands.map(({ inflowMinor }) => inflowMinor))),
      outgoing: String(outgoing + sum(bands.map(({ outflowMinor }) => outflowMinor))),
    };
  });
}

/** The accounts that are cash: those under 1000 and 1010, and those that payments went through, but not withheld tax. */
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
  /** Reads only what the business brought into its book; without it, all but that. */
  isBroughtIn?: boolean;
}

/** The cash that came in and went out in a day's plain trade. */
interface TradeDay {
  readonly date: string;
  readonly incoming: bigint;
  readonly outgoing: bigint;
}

/**
 * The entries that moved cash. Most are plain sales for cash: SQL adds those up by day, because line by line they would take
 * ten times as long. The others are given by their ids.
 */
function readMoved({ db, identity, groupOf }: Book, { from, to, codes, except = '', isBroughtIn = false }: Movements) {
  const { tenantId, functionalCurrency } = identity;
  const accounts = db.all('SELECT id, code, name, type FROM accounts WHERE tenant_id = ?', [tenantId]);
  const isCash = ({ code }: SqlRow) => codes.includes(String(code));
  const isTrade = (account: SqlRow) => !isCash(account) && cashFlowBand(accountOf(account), groupOf) === 'Operating';
  const idsOf = (wanted: (account: SqlRow) => boolean) => JSON.stringify(accounts.filter(wanted).map(({ id }) => id));
  const days = db.all(MOVED, [
    tenantId,
    from,
    to,
    except,
    functionalCurrency,
    idsOf(isCash),
    idsOf(isTrade),
    isBroughtIn ? 1 : 0,
  ]);
  return {
    trade: days.map(
      ({ date, incoming, outgoing }): TradeDay => ({
        date: String(date),
        incoming: BigInt(String(incoming)),
        outgoing: BigInt(String(outgoing)),
      }),
    ),
    others: days.flatMap(({ others }) => JSON.parse(String(others)) as string[]),
  };
}

/** The lines of these entries, in the business's currency. */
function readRows({ db, identity }: Book, entries: readonly string[], codes: readonly string[]): CashFlowRow[] {
  const { tenantId, functionalCurrency } = identity;
  const moved = [tenantId, JSON.stringify(entries)];
  /** The facts of entries are in one of two tables: the device's own until the server has posted the entry. */
  const factsOf = (table: string, states: string) =>
    new Map(
      db
        .all(
          `SELECT f.entry_id, f.context FROM journal_entries e CROSS JOIN ${table} f ON f.entry_id = e.id ${THESE} AND e.state ${states}`,
          moved,
        )
        .map(({ entry_id, context }) => [entry_id, JSON.parse(String(context))]),
    );
  const contexts: Map<unknown, Partial<AgeingContext>> = factsOf('journal_aging_context', "<> 'provisional'");
  const evidence: Map<unknown, FlowSources> = factsOf('journal_cash_flow_evidence', "= 'provisional'");

  const lines = db.all(`${LINES} ${THESE}`, moved);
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

/**
 * All cash that was there when the period began, or that the business brought into its book since: nobody paid it then. The book adds up
 * what is in its own currency.
 */
function readOpeningCash(book: Book, { from, to, codes }: Movements): bigint {
  const { tenantId, functionalCurrency } = book.identity;
  const own = book.db.get(OPENING_CASH, [tenantId, from, JSON.stringify(codes), functionalCurrency, to]);
  const isOther = 'SELECT 1 FROM account_days WHERE lines > 0 AND currency <> ? LIMIT 1';
  if (!book.db.get(isOther, [functionalCurrency])) return BigInt(String(own?.sum ?? 0));
  const others = { from: BEGINNING, codes, except: functionalCurrency };
  const cashIn = (moved: Movements) =>
    readRows(book, readMoved(book, moved).others, codes).filter(({ code }) => codes.includes(code));
  const earlier = cashIn({ ...others, to: from }).filter(({ date }) => date < from);
  return BigInt(String(own?.sum ?? 0)) + sum([...earlier, ...cashIn({ ...others, to, isBroughtIn: true })].map(netOf));
}

/**
 * Some journals also move money between cash accounts, such as takings that go to the bank less its fee. That money cancels.
 * Of the rest, what came in belongs to the credited lines, and what went out to the debited ones.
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
    const paid = { entryId: first.entryId + PAID };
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

/** By day, the sums of entries with cash on one side and only trade on the other, and the ids of all others that moved cash. */
const MOVED = `
  WITH cash AS MATERIALIZED (SELECT value AS id FROM json_each(?6)),
    trade AS MATERIALIZED (SELECT value AS id FROM json_each(?7)),
    moved AS (
      SELECT e.id, e.entry_date, SUM(l.debit_minor - l.credit_minor) FILTER (WHERE l.account_id IN cash) AS net,
        e.currency = ?5 AND MIN(l.account_id IN cash OR l.account_id IN trade) AND (
          MIN(CASE WHEN l.account_id IN cash THEN l.debit_minor - l.credit_minor ELSE 0 END) = 0
          OR MAX(CASE WHEN l.account_id IN cash THEN l.debit_minor - l.credit_minor ELSE 0 END) = 0) AS is_trade
      FROM journal_entries e CROSS JOIN journal_lines l ON l.journal_entry_id = e.id
      WHERE e.tenant_id = ?1 AND e.state <> 'superseded' AND e.entry_date BETWEEN ?2 AND ?3 AND e.currency <> ?4
        AND ${isBroughtIn('e')} = ?8
      GROUP BY e.id HAVING net IS NOT NULL
    )
  SELECT entry_date AS date,
    CAST(SUM(CASE WHEN is_trade THEN MAX(net, 0) ELSE 0 END) AS TEXT) AS incoming,
    CAST(SUM(CASE WHEN is_trade THEN MAX(-net, 0) ELSE 0 END) AS TEXT) AS outgoing,
    json_group_array(id) FILTER (WHERE NOT is_trade) AS others
  FROM moved GROUP BY entry_date`;

/** The plus sign makes SQLite search by the ids, and not by `tenant_id`. */
const THESE = 'WHERE +e.tenant_id = ?1 AND e.id IN (SELECT value FROM json_each(?2))';

const LINES = `
  SELECT e.id AS entry_id, e.entry_date, e.state, e.currency, e.source_type, e.source_id,
    l.line_no, l.account_id, l.party_id, a.code, a.name, a.type,
    CAST(l.debit_minor AS TEXT) AS debit, CAST(l.credit_minor AS TEXT) AS credit
  FROM journal_entries e
  JOIN journal_lines l ON l.journal_entry_id = e.id AND l.tenant_id = e.tenant_id
  JOIN accounts a ON a.id = l.account_id AND a.tenant_id = l.tenant_id`;

const OPENING_CASH = `
  SELECT CAST(SUM(debit_minor - credit_minor) AS TEXT) AS sum FROM account_days
  WHERE account_id IN (SELECT c.id FROM accounts c, json_each(?3) cash WHERE c.tenant_id = ?1 AND c.code = cash.value)
    AND entry_date <= ?5 AND (entry_date < ?2 OR is_opening) AND currency = ?4`;

/**
 * Searches the journal for payments only where an asset isn't one of the usual accounts. To collect the accounts of all
 * payments, a phone would unpack the years of a large shop.
 */
const CASH_ACCOUNTS = `
  SELECT a.code FROM accounts a LEFT JOIN accounts p ON p.id = a.parent_id AND p.tenant_id = a.tenant_id
  WHERE a.tenant_id = ?1 AND a.is_control = 0 AND (p.code IN ('${AccountCode.Cash}', '${AccountCode.Bank}')
    OR lower(a.type) = 'asset' AND a.code NOT IN ('${AccountCode.Cash}', '${AccountCode.Bank}',
      '${AccountCode.AccountsReceivable}', '${AccountCode.TaxReceivable}') AND EXISTS (
      SELECT 1 FROM journal_lines l CROSS JOIN journal_entries e ON e.id = l.journal_entry_id
      WHERE l.account_id = a.id AND e.source_type = 'payment' AND e.state <> 'superseded' AND e.entry_date <= ?2))`;

/** The line's amounts in the business's own currency, as the server posted them. */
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

function shown(minor: bigint): number | bigint {
  const amount = Number(minor);
  return Number.isSafeInteger(amount) ? amount : minor;
}
