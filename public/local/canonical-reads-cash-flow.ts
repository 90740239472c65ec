/*
 * Works out how much cash came in and went out, from the journal lines of the device's SQLite
 * book. Both exported reads go through readRows, which loads the lines of a span of days, puts
 * them in the business's currency, gathers the codes of the cash accounts and cancels transfers
 * between them. Its rows and codes then go to cashFlowFromRows, once for a whole range or once for
 * each day asked for. Sums are kept in bigint until the result is written out, and an amount that
 * can't be read exactly throws instead of counting as zero.
 */
import type { DeviceIdentity } from '../../packages/database/open-book.ts';
import type { AgeingContext } from '../../packages/database/reads/ageing-context.ts';
import type { SqliteLike, SqlRow } from '../../packages/database/sqlite-like.ts';
import { CodedError } from '../../packages/shared/coded-error.ts';
import { magnitude, sum } from '../../packages/shared/decimal.ts';
import { isDigits } from '../../packages/shared/exact-text.ts';
import { type CashFlowBand, type CashFlowRow, cashFlowFromRows, type FlowSources } from '../shared/cash-flow.ts';
import { accountOf, settledPurposes } from './cash-flow-purposes.ts';

export interface CashFlowRange {
  /** From the beginning when absent. */
  from?: string | undefined;
  /**
   * Inclusive; without it the range runs to END.
   */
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

/**
 * Dates are compared as text, so these two enclose every date written with a four-digit year.
 */
const BEGINNING = '0000-01-01';
const END = '9999-12-31';
/**
 * Cash from the start, whatever the payments say. LINES repeats the same two codes for parent
 * accounts, so a change here has to be made there, too.
 */
const CASH_CODES = ['1000', '1010'];
const MAX_DAYS = 31;

export function readCashFlow(book: Book, { from, to = END, cashCodes = [] }: CashFlowRange = {}): CashFlowReport {
  // Starts at the beginning even when `from` is given: the opening balance needs the rows of
  // earlier days.
  const { rows, codes } = readRows(book, BEGINNING, to, cashCodes);
  const flow = cashFlowFromRows(rows, { cashCodes: codes, from, to });
  const totals = (band: CashFlowBand) => ({
    inflowMinor: shown(flow[band].inflowMinor),
    outflowMinor: shown(flow[band].outflowMinor),
  });
  return {
    Operating: totals('Operating'),
    Investing: totals('Investing'),
    Financing: totals('Financing'),
    openingMinor: shown(flow.openingMinor),
    closingMinor: shown(flow.closingMinor),
  };
}

export function readCashFlowSeries(
  book: Book,
  { dates, cashCodes = [] }: { dates: readonly string[]; cashCodes?: readonly string[] | undefined },
): CashDay[] {
  const areDays = Array.isArray(dates) && dates.every((date) => /^\d{4}-\d{2}-\d{2}$/.test(date));
  // Text order is date order here, so the ends of the sorted copy bound the query. A malformed
  // date or an empty list leaves `first` undefined and fails below. 31 dates leave 30 others and
  // pass; 32 leave 31 and fail.
  const [first, ...others] = areDays ? [...dates].sort() : [];
  if (first === undefined || others.length >= MAX_DAYS) throw new Error('Invalid cash movement dates');

  const { rows, codes } = readRows(book, first, others.at(-1) ?? first, cashCodes);
  const days = new Map<string, CashFlowRow[]>(dates.map((date) => [date, []]));
  // The query spans all days from the first to the last, so rows of days in between that nobody
  // asked for find no list and are dropped.
  for (const row of rows) days.get(row.date)?.push(row);
  return dates.map((date) => {
    // The codes come from the whole span: an account that one day's payment shows to be cash is
    // cash on the other days, too.
    const flow = cashFlowFromRows(days.get(date) ?? [], { cashCodes: codes, from: date, to: date });
    const bands = [flow.Operating, flow.Investing, flow.Financing];
    return {
      date,
      incoming: String(sum(bands.map(({ inflowMinor }) => inflowMinor))),
      outgoing: String(sum(bands.map(({ outflowMinor }) => outflowMinor))),
    };
  });
}

/** The journal's lines in the business's currency, and which accounts are cash by what the payments say. */
function readRows(
  { db, identity }: Book,
  from: string,
  to: string,
  cashCodes: readonly string[],
): { rows: CashFlowRow[]; codes: string[] } {
  if (!db.get("SELECT 1 FROM sqlite_schema WHERE name = 'journal_cash_flow_evidence'")) {
    throw new CodedError(
      'CASH_FLOW_ENGINE_UPDATE_REQUIRED',
      'Update the local accounting engine before reading payment cash flow',
    );
  }
  const { tenantId, functionalCurrency } = identity;
  // A table name can't be bound as a parameter, so it goes into the text; the two calls below pass
  // literals. State and days are filtered as in LINES, so facts and lines cover the same entries.
  const factsOf = (table: string) =>
    new Map(
      db
        .all(
          `SELECT f.entry_id, f.context FROM ${table} f JOIN journal_entries e ON e.id = f.entry_id
           WHERE f.tenant_id = ? AND e.state <> 'superseded' AND e.entry_date BETWEEN ? AND ?`,
          [tenantId, from, to],
        )
        .map(({ entry_id, context }) => [entry_id, JSON.parse(String(context))]),
    );
  const contexts: Map<unknown, Partial<AgeingContext>> = factsOf('journal_aging_context');
  const evidence: Map<unknown, Evidence> = factsOf('journal_cash_flow_evidence');

  const codes = new Set([...CASH_CODES, ...cashCodes]);
  const lines = db.all(LINES, [tenantId, from, to]);
  const purposesOf = settledPurposes(db, tenantId, lines);
  // This mapping also fills `codes`. Transfers can be taken out only after the last line, since a
  // later line may show that the account of an earlier one is cash.
  const rows = lines.map((line): CashFlowRow => {
    const context = contexts.get(line.entry_id);
    const sources = line.state === 'provisional' ? evidence.get(line.entry_id) : context?.cash_flow_sources;
    for (const code of sources?.cashAccountCodes ?? []) codes.add(String(code));
    // An account without a parent gives null or 0 here, hence the strict comparison.
    if (line.holds_money === 1) codes.add(String(line.code));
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
  return { rows: withoutTransfers(rows, codes), codes: [...codes] };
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
    // Only an entry with cash on both sides holds a transfer. Any other, such as a sale paid into
    // one account, passes unchanged.
    if (!first || !cashIn || !cashOut) return entry;
    const purposes = entry.filter(({ code }) => !codes.has(code));
    const earned = magnitude(sum(credited(purposes).map(netOf)));
    const isAllCash = earned <= cashIn;
    // No more can have been received than came in. With 60 credited and 150 in, 60 was received
    // and 90 only moved; with 100 credited and 50 in, it is 50.
    const received = isAllCash ? earned : cashIn;
    // The suffix makes the outgoing half an entry of its own, so that receipts and payments of one
    // journal stay apart.
    const paid = { entryId: `${first.entryId} paid` };
    // Say 100 leaves the till, 97 reaches the bank and 3 is the fee. Then cashIn is 97, cashOut
    // 100 and earned 0: nothing is received, and the paid half credits 0 + 100 - 97 = 3 against
    // the fee's debit of 3. All cash lines fold into the first, which lends its other fields.
    return [
      { ...first, debitMinor: received, creditMinor: 0n },
      ...credited(purposes),
      { ...first, ...paid, debitMinor: 0n, creditMinor: received + cashOut - cashIn },
      ...debited(purposes).map((row) => ({ ...row, ...paid })),
    ];
  });
}

/**
 * A line whose net is zero is neither debited nor credited, so an entry that gets split loses it.
 */
const debited = (rows: readonly CashFlowRow[]) => rows.filter((row) => netOf(row) > 0n);
const credited = (rows: readonly CashFlowRow[]) => rows.filter((row) => netOf(row) < 0n);
const netOf = ({ debitMinor, creditMinor }: CashFlowRow) => BigInt(debitMinor) - BigInt(creditMinor);

type Evidence = FlowSources & { cashAccountCodes?: readonly string[] };

/**
 * Amounts are cast to text so that a large integer isn't rounded to a JavaScript number on its
 * way. The left join keeps accounts that have no parent.
 */
const LINES = `
  SELECT e.id AS entry_id, e.entry_date, e.state, e.currency, e.source_type, e.source_id,
    l.line_no, l.account_id, l.party_id, a.code, a.name, a.type,
    CAST(l.debit_minor AS TEXT) AS debit, CAST(l.credit_minor AS TEXT) AS credit,
    a.is_control = 0 AND p.code IN ('1000', '1010') AS holds_money
  FROM journal_lines l
  JOIN journal_entries e ON e.id = l.journal_entry_id AND e.tenant_id = l.tenant_id
  JOIN accounts a ON a.id = l.account_id AND a.tenant_id = l.tenant_id
  LEFT JOIN accounts p ON p.id = a.parent_id AND p.tenant_id = a.tenant_id
  WHERE l.tenant_id = ? AND e.state <> 'superseded' AND e.entry_date BETWEEN ? AND ?`;

/** What the line came to in the business's own currency, as the server posted it. */
function translated({ line_no }: SqlRow, context: Partial<AgeingContext> | undefined, currency: string) {
  // Matched by line number within the entry's own context. A missing line or a context in another
  // currency throws, because the untranslated amount would otherwise be added to sums of a
  // different currency.
  const line = context?.functional_lines?.find((one) => one.line_no === line_no);
  if (line && context?.functional_currency === currency) return line;
  throw invalidSource('Functional cash-flow evidence is unavailable for this currency');
}

function exactAmount(minor: unknown): bigint {
  // Tested before the conversion, because BigInt alone also accepts '-5' and turns an empty text
  // into 0n.
  if (isDigits(String(minor))) return BigInt(String(minor));
  throw invalidSource('Cash flow requires exact non-negative minor amounts');
}

const invalidSource = (message: string) => new CodedError('CASH_FLOW_SOURCE_INVALID', message);

function shown(minor: bigint): number {
  // Number rounds a bigint that is too large, and the rounded value then fails the test:
  // 9007199254740991n passes, the next one throws.
  const amount = Number(minor);
  if (Number.isSafeInteger(amount)) return amount;
  throw new Error('Cash flow exceeds the local display range');
}
