import type { OfflineEngine } from '../../packages/database/engine.ts';
import type { LocalBook } from '../../packages/database/open-book.ts';
import type { AccountPostings } from '../../packages/database/reads/account-postings.ts';
import type { AccountBalance, BalanceOptions, TrialBalance } from '../../packages/database/reads/balances.ts';
import { lateRows } from '../../packages/database/reads/late-rows.ts';
import type { LedgerRow, StatementRow } from '../../packages/database/reads/ledger.ts';
import { earnedOn, type FinancialReport, type ReportRange } from '../../packages/database/reads/ledger-report.ts';
import { TAX_ACCOUNTS } from '../../packages/database/reads/tax-accounts.ts';
import {
  type GoodsSold,
  goodsSold,
  invoicesTakenBackOn,
  linesOfTrade,
  owedToSuppliers,
  quantitiesSold,
  type SalesDay,
  salesByDay,
  salesOn,
} from '../../packages/database/reads/trade.ts';
import { soldWithoutCost } from '../../packages/database/reads/unknown-costs.ts';
import type { SqliteLike, SqlRow, SqlValue } from '../../packages/database/sqlite-like.ts';
import { CodedError } from '../../packages/shared/coded-error.ts';
import {
  type CashDay,
  type CashFlowRange,
  type CashFlowReport,
  readCashFlow,
  readCashFlowSeries,
} from '../shared/journal-cash-flow.ts';
import { byReceipt, receiptNumberIn } from '../shared/receipt-number.ts';
import { type BookReadiness, localBookReadiness } from './book-readiness.ts';

/**
 * How screens read figures from the device book, and the only way. Without the open book of the signed-in business every
 * read fails with `NO_CANONICAL_BOOK`: an absent book never reads as a balance of zero. Balances are debit less credit;
 * amounts are minor units of the business's currency.
 */
export interface CanonicalReader {
  /** Whether the device's copy may be trusted as a whole. */
  snapshotStatus(): BookReadiness;
  available(): boolean;

  accountBalance(accountId: string): number;
  /** Null for a code that the book doesn't hold; an account that was never posted to has 0. */
  accountBalanceByCode(code: string, options?: BalanceOptions): number | null;
  /** By code. */
  accountBalances(options?: Pick<BalanceOptions, 'to'>): AccountBalance[];
  accountLedger(accountId: string): LedgerRow[];
  accountLedgerByCode(code: string): LedgerRow[] | null;
  /** The same for a page, which shows few of them: with the sums of all. */
  accountPostings(code: string): AccountPostings | null;
  /** A sale of a till stands there under the number of its receipt, which the customer has. */
  partyStatement(partyId: string): StatementRow[];
  partyBalance(partyId: string): number;
  /** Up to 30 days past due, up to 60, up to 90, and longer; as text. */
  partyAging(partyId: string, isCustomer: boolean, asOf: string): string[];
  /** The same by party, for all who were ever posted to, or for those of them who are named by their ids. */
  agingOfParties(isCustomer: boolean, asOf: string, parties?: readonly string[]): Map<string, string[]>;
  trialBalance(): TrialBalance;
  financialReport(range: ReportRange): FinancialReport;
  /**
   * Debit less credit of each party on these accounts together, through a day, in any order; what names no party counts as one of
   * them.
   */
  partyPositions(codes: readonly string[], to: string): number[];
  /** What was posted to an account on these days, by what posted it. Opening balances are left out. */
  accountMovements(code: string, days: { from: string; to: string }): AccountMovement[];
  /** The codes of the accounts on which sales tax stands: what is owed of it, or what can be claimed back. */
  taxAccounts(side: keyof typeof TAX_ACCOUNTS): string[];
  /** What was sold on a day, less what came back: its revenue. */
  salesOn(day: string): number;
  /** What the sales of each day came to, with tax and before returns, the first day first. */
  salesByDay(takenBack?: readonly string[]): SalesDay[];
  /** The days on which formal invoices were taken back, by their ids. */
  invoicesTakenBackOn(ids: readonly string[]): Map<string, string>;
  /** What is left of a day's sales after the cost of the goods and all expenses, as Profit & Loss has it. */
  earnedOn(day: string): number;
  /** Of how many goods nobody knows what they cost that were sold: on a day, or in all time. No profit knows them. */
  soldWithoutCost(day?: string): number;
  /** What was sold in all, item by item. */
  goodsSold(): GoodsSold;
  /** How much of each product, by id in ten-thousandths. */
  quantitiesSold(): Map<string, bigint>;
  /** How much came in with a purchase, all goods together, in ten-thousandths. Fails while the book has none of them. */
  goodsReceived(purchaseId: string): number;
  /**
   * What a list may say that was there of each product, by id in ten-thousandths: what was counted first, and all openings together.
   * Each lot of a medicine is an opening, and so is what was sold before somebody counted.
   */
  openedStock(): Map<string, readonly bigint[]>;
  /** By id. Who was never posted to isn't in it. */
  owedToSuppliers(): Map<string, bigint>;

  /** Fails when the purpose of a movement isn't proven. */
  cashFlow(range?: CashFlowRange): CashFlowReport;
  /** What came in and went out on each of up to 31 days. */
  cashFlowSeries(days: { dates: readonly string[]; cashCodes?: readonly string[] | undefined }): CashDay[];
  /** Empty for an entry that the book doesn't hold or the server has replaced. */
  journalLines(entryId: string): JournalLine[];
  /** All, or those with these ids; the latest first. */
  journalEntries(ids?: readonly string[]): JournalEntry[];
  /** Their ids alone, in the same order: at once also for a journal of years, of which mostly the latest are looked at. */
  journalEntryIds(): { readonly length: number; at(place: number): string | undefined };
  journalEntry(entryId: string): JournalEntry | undefined;
  /** What was sold or bought with a sale or purchase. It has no lines where only the server knows the goods. */
  tradeOf(documentId: string): Trade;
}

export interface Trade {
  /** The number on the customer's paper, where a till gave one. */
  readonly receipt: string | undefined;
  readonly lines: readonly {
    readonly name: string;
    /** In ten-thousandths. */
    readonly quantity: bigint;
    /** Less the discount of the line. That of the whole bill, and a tax that isn't in the prices, stand apart. */
    readonly amountMinor: number;
  }[];
}

export interface AccountMovement {
  sourceType: string | null;
  /** Debit less credit. */
  netMinor: number;
}

export interface JournalLine {
  accountCode: SqlValue;
  accountName: SqlValue;
  partyName: SqlValue;
  memo: SqlValue;
  debitMinor: number;
  creditMinor: number;
}

export interface JournalEntry {
  entryId: SqlValue;
  date: SqlValue;
  reference: SqlValue;
  memo: SqlValue;
  sourceType: SqlValue;
  sourceId: SqlValue;
  debitMinor: number;
  creditMinor: number;
}

declare global {
  var __ZarlenCanonicalRead: CanonicalReader | undefined;
}

/** The engine's reads. Without them the page has no figures, though it has a book. */
const NEEDED = [
  'localAccountBalance',
  'localAccountBalanceByCode',
  'localAccountBalances',
  'localAccountLedger',
  'localPartyStatement',
  'localPartyBalance',
  'localTrialBalance',
] as const;

type EngineReads = Pick<
  OfflineEngine,
  | (typeof NEEDED)[number]
  | 'localAccountLedgerByCode'
  | 'localAccountPostings'
  | 'localPartyAging'
  | 'localAgingOfParties'
  | 'localFinancialReport'
>;

/** What a read is asked beside the book. */
type Question<Read> = Read extends (db: SqliteLike, ...question: infer Asked) => unknown ? Asked : never;

/** `findBook` gives the book that is open now, whosever it is. */
export function canonicalReads(
  engine: Partial<EngineReads> | null,
  findBook: () => LocalBook | undefined,
): CanonicalReader {
  /** The book counts only while its own business is signed in. */
  function openBook(): { db: SqliteLike; identity: LocalBook['identity'] } | undefined {
    const book = findBook();
    const session = globalThis.ZarlenTenantSession;
    if (!book || (session && session.context()?.tenantId !== book.identity.tenantId)) return undefined;
    try {
      return { db: book.raw(), identity: book.identity };
    } catch {
      return undefined;
    }
  }

  function canonicalBook() {
    const book = openBook();
    if (book) return book;
    throw new CodedError(
      'NO_CANONICAL_BOOK',
      'No canonical financial database on this device. The books cannot be read until it is available; the figures shown would otherwise be a second, stale copy.',
    );
  }

  const ask = <Name extends keyof EngineReads>(name: Name, ...question: Question<EngineReads[Name]>) =>
    askIn(canonicalBook().db, name, ...question);

  function askIn<Name extends keyof EngineReads>(
    db: SqliteLike,
    name: Name,
    ...question: Question<EngineReads[Name]>
  ): ReturnType<EngineReads[Name]> {
    const read = engine?.[name];
    if (read) return Reflect.apply(read, undefined, [db, ...question]) as ReturnType<EngineReads[Name]>;
    throw new CodedError('NO_CANONICAL_READ', `The canonical read ${name} is not available in this build`);
  }

  const currency = () => canonicalBook().identity.functionalCurrency;

  const known = new WeakMap<SqliteLike, { changes: SqlValue | undefined; answers: Map<string, unknown> }>();

  /** What adds up the whole book does so once, until a row of it changes. Nobody writes into such an answer. */
  function remembered<Answer>(db: SqliteLike, question: string, read: () => Answer): Answer {
    const changes = db.get('SELECT total_changes() AS changes')?.changes;
    let last = known.get(db);
    if (!last || last.changes !== changes) {
      last = { changes, answers: new Map() };
      known.set(db, last);
    }
    const { answers } = last;
    if (!answers.has(question)) answers.set(question, read());
    return answers.get(question) as Answer;
  }

  /** The book for questions that several pages ask alike. */
  function rememberingBook() {
    const { db, identity } = canonicalBook();
    const answer =
      <Answer>(read: (sql: string, params?: readonly SqlValue[]) => Answer) =>
      (sql: string, params: readonly SqlValue[] = []) =>
        remembered(db, [sql, ...params].join('\n'), () => read(sql, params));
    const { all, get } = db;
    return { db: { ...db, all: answer(all.bind(db)), get: answer(get.bind(db)) }, identity };
  }

  const askOnce = <Name extends keyof EngineReads>(name: Name, ...question: Question<EngineReads[Name]>) =>
    askIn(rememberingBook().db, name, ...question);

  return {
    snapshotStatus() {
      if (globalThis.ZarlenDB?.db?.persistenceHealth().ok === false) {
        const reason =
          'It isn’t known whether this device saved everything. Check under Sync & Backup before you rely on these figures.';
        return { ready: false, reason, pending: null, isUnsaved: true };
      }
      const [book, person] = [findBook(), globalThis.ZarlenTenantSession?.context()];
      const db = openBook()?.db;
      const read = () => localBookReadiness(book, person);
      return db ? remembered(db, `readiness of ${JSON.stringify(person)}`, read) : read();
    },
    available: () => openBook() !== undefined && NEEDED.every((name) => typeof engine?.[name] === 'function'),

    accountBalance: (accountId) => askOnce('localAccountBalance', accountId),
    accountBalanceByCode: (code, options = {}) => askOnce('localAccountBalanceByCode', code, options),
    accountBalances: (options = {}) => askOnce('localAccountBalances', options),
    accountLedger: (accountId) => ask('localAccountLedger', accountId),
    accountLedgerByCode: (code) => ask('localAccountLedgerByCode', code),
    accountPostings: (code) => ask('localAccountPostings', code),
    partyStatement: (partyId) =>
      ask('localPartyStatement', partyId).map(({ saleNotes, ...line }) => {
        const receipt = receiptNumberIn(saleNotes);
        return { ...line, reference: receipt ?? line.reference, memo: byReceipt(line.memo, line.reference, receipt) };
      }),
    partyBalance: (partyId) => ask('localPartyBalance', partyId),
    partyAging: (partyId, isCustomer, asOf) => ask('localPartyAging', partyId, isCustomer, asOf, currency()),
    agingOfParties: (isCustomer, asOf, parties) => ask('localAgingOfParties', isCustomer, asOf, currency(), parties),
    trialBalance: () => askOnce('localTrialBalance'),
    financialReport: (range) => askOnce('localFinancialReport', currency(), range, groupsOnPage()),
    partyPositions(codes, to) {
      const { db, identity } = rememberingBook();
      const question = [identity.tenantId, JSON.stringify(codes), to];
      const nets: string[] = JSON.parse(String(db.get(POSITIONS, question)?.nets));
      return nets.map(safeAmount);
    },
    accountMovements(code, { from, to }) {
      const { db, identity } = canonicalBook();
      return db.all(MOVEMENTS, [identity.tenantId, code, from, to]).map(({ source, net }) => ({
        sourceType: source === null ? null : String(source),
        netMinor: safeAmount(net),
      }));
    },
    taxAccounts(side) {
      const { db, identity } = canonicalBook();
      const rows = db.all(`SELECT code FROM accounts WHERE id IN (${TAX_ACCOUNTS[side]}) ORDER BY code`, [
        identity.tenantId,
      ]);
      return rows.map(({ code }) => String(code));
    },
    salesOn(day) {
      return safeAmount(String(salesOn(canonicalBook().db, day, groupsOnPage())));
    },
    salesByDay: (takenBack) => salesByDay(canonicalBook().db, takenBack),
    invoicesTakenBackOn: (ids) => invoicesTakenBackOn(canonicalBook().db, ids),
    earnedOn(day) {
      const { db, identity } = rememberingBook();
      return safeAmount(String(earnedOn(db, identity.functionalCurrency, day)));
    },
    soldWithoutCost(day) {
      return soldWithoutCost(rememberingBook().db, day ? { from: day, to: day } : {});
    },
    goodsSold() {
      const { db, identity } = canonicalBook();
      // The dashboard asks for those without a cost, too.
      const { all } = rememberingBook().db;
      return remembered(db, 'goods sold', () => goodsSold({ ...db, all }, identity.tenantId));
    },
    quantitiesSold: () => quantitiesSold(canonicalBook().db),
    goodsReceived(purchaseId) {
      const { db, identity } = canonicalBook();
      const goods = db.get(RECEIVED, [identity.tenantId, purchaseId]);
      if (!goods?.lines) throw new Error('This device has no goods of this purchase');
      return safeAmount(goods.quantity);
    },
    openedStock() {
      const { db, identity } = canonicalBook();
      const rows = db.all(OPENED_STOCK, [identity.tenantId]);
      return new Map(rows.map(({ id, first, all }) => [String(id), [BigInt(String(first)), BigInt(String(all))]]));
    },
    owedToSuppliers() {
      const { db, identity } = canonicalBook();
      return owedToSuppliers(db, identity.tenantId);
    },

    cashFlow: (range) => readCashFlow({ ...rememberingBook(), groupOf: groupsOnPage() }, range),
    cashFlowSeries: (days) => readCashFlowSeries(rememberingBook(), days),
    journalLines(entryId) {
      const { db, identity } = canonicalBook();
      return db.all(LINES_OF_ENTRY, [identity.tenantId, entryId]).map(withSafeAmounts<JournalLine>);
    },
    journalEntries(ids) {
      const { db, identity } = canonicalBook();
      const rows = ids
        ? db.all(entriesWhere('e.id IN (SELECT value FROM json_each(?))'), [identity.tenantId, JSON.stringify(ids)])
        : db.all(entriesWhere('TRUE'), [identity.tenantId]);
      return rows.map(withSafeAmounts<JournalEntry>);
    },
    journalEntryIds() {
      const { db, identity } = canonicalBook();
      const idsOf = (question: string, ...more: number[]): string[] =>
        JSON.parse(String(db.get(question, [identity.tenantId, ...more])?.ids));
      const length = Number(db.get(ENTRY_COUNT)?.entries);
      const at = lateRows(() => length, {
        first: (count) => idsOf(LATEST_IDS, count),
        last: (count) => idsOf(FIRST_IDS, count),
        all: () => idsOf(LATEST_IDS, length),
      });
      return { length, at };
    },
    journalEntry(entryId) {
      const { db, identity } = canonicalBook();
      const entry = db.get(entriesWhere('e.id = ?'), [identity.tenantId, entryId]);
      return entry && withSafeAmounts<JournalEntry>(entry);
    },
    tradeOf(documentId) {
      const { db, identity } = canonicalBook();
      const document = [identity.tenantId, documentId];
      const notes = db.get('SELECT notes FROM sales WHERE tenant_id = ? AND id = ?', document)?.notes;
      const lines = db.all(LINES_OF_TRADE, document).map(({ name, quantity, amount }) => ({
        name: String(name ?? ''),
        quantity: BigInt(String(quantity)),
        amountMinor: safeAmount(amount),
      }));
      return { receipt: receiptNumberIn(notes), lines };
    },
  };
}

const ON_ACCOUNT = 'l.account_id = (SELECT id FROM accounts WHERE tenant_id = ?1 AND code = ?2)';

/** What the book keeps of each party in all time, less what is dated later. The rest of the accounts names no party. */
const POSITIONS = `
  WITH asked AS MATERIALIZED (
    SELECT id FROM accounts WHERE tenant_id = ?1 AND code IN (SELECT value FROM json_each(?2))),
  named AS MATERIALIZED (
    SELECT SUM(net) AS net FROM (
      SELECT party_id, net_minor AS net FROM party_sums WHERE account_id IN (SELECT id FROM asked)
      UNION ALL
      SELECT l.party_id, l.credit_minor - l.debit_minor
      FROM journal_entries e INDEXED BY idx_je_day CROSS JOIN journal_lines l ON l.journal_entry_id = e.id
      WHERE e.entry_date > ?3 AND e.state <> 'superseded'
        AND +l.party_id IS NOT NULL AND +l.account_id IN (SELECT id FROM asked)
    ) GROUP BY party_id
  )
  SELECT json_group_array(CAST(net AS TEXT)) AS nets FROM (
    SELECT net FROM named
    UNION ALL
    SELECT COALESCE(SUM(debit_minor - credit_minor), 0) - (SELECT COALESCE(SUM(net), 0) FROM named)
    FROM account_days WHERE account_id IN (SELECT id FROM asked) AND entry_date <= ?3)`;

/** An entry that takes another back goes by that one. */
const MOVEMENTS = `
  SELECT iif(o.id IS NULL, e.source_type, o.source_type) AS source,
    CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS net
  FROM journal_entries e CROSS JOIN journal_lines l ON l.journal_entry_id = e.id
  LEFT JOIN journal_entries o ON e.source_type = 'reversal' AND o.id = e.source_id
  WHERE e.tenant_id = ?1 AND e.entry_date BETWEEN ?3 AND ?4 AND e.state <> 'superseded'
    AND iif(o.id IS NULL, e.source_type, o.source_type) IS NOT 'opening_balance' AND ${ON_ACCOUNT}
  GROUP BY 1`;

const RECEIVED = `
  SELECT COUNT(*) AS lines, CAST(SUM(qty_scaled) AS TEXT) AS quantity
  FROM purchase_items WHERE tenant_id = ? AND purchase_id = ?`;

const LINES_OF_TRADE = `
  SELECT name, CAST(quantity AS TEXT) AS quantity, CAST(amount AS TEXT) AS amount
  FROM (${linesOfTrade('?1', '?2')}) ORDER BY part, line_no`;

const OPENED_STOCK = `
  SELECT product_id AS id, MIN(rowid), CAST(qty_delta_scaled AS TEXT) AS first, CAST(SUM(qty_delta_scaled) AS TEXT) AS "all"
  FROM stock_movements
  WHERE tenant_id = ? AND movement_type = 'opening_stock' GROUP BY product_id`;

const LINES_OF_ENTRY = `
  SELECT a.code AS accountCode, a.name AS accountName, p.display_name AS partyName, l.memo,
    CAST(l.debit_minor AS TEXT) AS debitMinor, CAST(l.credit_minor AS TEXT) AS creditMinor
  FROM journal_lines l
  JOIN journal_entries e ON e.id = l.journal_entry_id AND e.tenant_id = l.tenant_id AND e.state <> 'superseded'
  JOIN accounts a ON a.id = l.account_id AND a.tenant_id = l.tenant_id
  LEFT JOIN parties p ON p.id = l.party_id AND p.tenant_id = l.tenant_id
  WHERE l.tenant_id = ? AND l.journal_entry_id = ? ORDER BY l.line_no`;

const LATEST_FIRST = 'ORDER BY e.entry_date DESC, e.created_at DESC, e.rowid DESC';

const entriesWhere = (condition: string) => `
  SELECT e.id AS entryId, e.entry_date AS date, e.reference, e.memo, e.source_type AS sourceType,
    e.source_id AS sourceId, CAST(SUM(l.debit_minor) AS TEXT) AS debitMinor, CAST(SUM(l.credit_minor) AS TEXT) AS creditMinor
  FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id AND l.tenant_id = e.tenant_id
  WHERE e.tenant_id = ? AND ${condition} AND e.state <> 'superseded'
  GROUP BY e.id ${LATEST_FIRST}`;

/** As one text: tens of thousands of rows take their time. The index has them by their days. */
const idsInOrder = (order: string) => `
  SELECT json_group_array(id) AS ids FROM (
    SELECT e.id FROM journal_entries e INDEXED BY idx_je_day
    WHERE e.tenant_id = ?1 AND e.state <> 'superseded' ${order} LIMIT ?2)`;
const LATEST_IDS = idsInOrder(LATEST_FIRST);
const FIRST_IDS = idsInOrder(LATEST_FIRST.replaceAll('DESC', 'ASC'));

/** SQLite counts a whole table many times as fast as those of its rows that fit. */
const ENTRY_COUNT = `
  SELECT (SELECT COUNT(*) FROM journal_entries)
    - (SELECT COUNT(*) FROM journal_entries WHERE state = 'superseded') AS entries`;

/** Under what the business has put its accounts: the chart of the shell's lists knows it, the book doesn't. */
function groupsOnPage(): (code: string) => unknown {
  const groups = new Map(globalThis.D?.accounts?.map(({ c, s }) => [c, s]));
  return (code) => groups.get(code);
}

/** The rows are named in their queries as the screens know them. */
const withSafeAmounts = <Row>(row: SqlRow): Row =>
  ({ ...row, debitMinor: safeAmount(row.debitMinor), creditMinor: safeAmount(row.creditMinor) }) as Row;

function safeAmount(minor: SqlValue | undefined): number {
  const amount = Number(minor ?? 0);
  if (Number.isSafeInteger(amount)) return amount;
  throw new CodedError('BAD_AMOUNT', 'A canonical minor-unit value is not safe to present.');
}
