import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { readDetails } from '../document-details.ts';
import { moneyAccountsEver } from '../money/bank-accounts.ts';
import { purchasedLines, soldLines } from '../sales/returnable.ts';
import { sha256Of } from './digest.ts';
import { journalLines, movedBy, suppliedBy, vatControls } from './vat-journal-proof.ts';

/** A posted entry as VAT looks at it: the document behind it, line by line, as it was posted. */
export interface VatSource {
  readonly entryId: string;
  readonly family: Family;
  readonly documentId: string;
  readonly documentNo: string;
  readonly accountingDate: string;
  readonly documentDate: string;
  readonly side: Side;
  /** Empty for what is no supply document. */
  readonly lines: readonly PostedLine[];
  readonly digest: string;
  /** The entry that this one takes back. */
  readonly reversalOf: string | null;
  /** People wrote it as a journal. */
  readonly isByHand: boolean;
}

/** Sales and what else the business supplies, or what it buys. */
export type Side = 'output' | 'input';

export type Family =
  | 'sale'
  | 'invoice'
  | 'purchase'
  | 'bill'
  | 'expense'
  | 'return'
  | 'credit_note'
  | 'asset_disposal'
  | 'bank_charge'
  | 'bank_interest'
  | 'reversal'
  | 'journal';

export interface PostedLine {
  readonly line_key: string;
  readonly index: number;
  readonly row: PostedRow;
}

/** Amounts are pence as text; below zero for what was taken back. */
export interface PostedRow {
  /** The id of the document's own line, where it has one. */
  readonly original_line_id: string | null;
  /** The line's number in the document: a sale numbers its goods first, then its services. */
  readonly original_line_no: number;
  readonly line_net: string;
  /** Charged, or claimed back. */
  readonly line_tax: string;
  /** What a supplier charged, whether or not it can be claimed back. */
  readonly charged_tax: string;
  /** What the tax was worked out on, where that isn't the price: orders tax their lines before a discount on the whole. */
  readonly original_net_minor?: string;
  /** Whether it is an asset that the business buys to keep, or sells after keeping it. */
  readonly is_capital: boolean;
  /** The side of VAT, where it isn't that of the whole source: a journal can hold both. */
  readonly side?: Side;
  /** The accounts on which a journal stands. */
  readonly accounts?: string;
}

type Reading = Pick<ReadCall, 'book' | 'tenant'>;

/** The posted entry with the lines of its document. */
export function readSource(call: Reading, entryId: string): VatSource {
  const { book, tenant } = call;
  const entry = book.get("SELECT * FROM journal_entries WHERE id = ? AND tenant_id = ? AND state = 'final'", [
    entryId,
    tenant.id,
  ]);
  if (!entry) refuse(404, 'ENTRY_NOT_FOUND', 'There is no such journal entry.');
  const isReversal = entry.source_type === 'reversal';
  const {
    family,
    side,
    documentDate,
    rows,
    isByHand = false,
  } = isReversal ? takenBack(call, entry) : readRows(call, entry);
  const lines = rows.map((row, index) => ({
    line_key: lineKeyOf(entryId, row),
    index,
    row,
  }));
  const posted = book.all(
    'SELECT account_id, debit_minor, credit_minor FROM journal_lines WHERE journal_entry_id = ? ORDER BY line_no',
    [entryId],
  );
  return {
    entryId,
    family,
    side,
    documentId: String(entry.source_id ?? entryId),
    documentNo: String(entry.reference ?? ''),
    accountingDate: String(entry.entry_date),
    documentDate: documentDate ?? String(entry.entry_date),
    lines,
    reversalOf: isReversal ? String(entry.source_id) : null,
    isByHand,
    digest: sha256Of([entryId, entry.entry_date, entry.currency, posted.map((line) => Object.values(line)), lines]),
  };
}

/** The key by which evidence knows a line of an entry. What takes the entry back has the same ones. */
export const lineKeyOf = (entryId: string, { original_line_id: id, original_line_no: lineNo }: PostedRow): string =>
  sha256Of([entryId, id, lineNo]);

interface Rows {
  readonly family: Family;
  readonly side: Side;
  readonly documentDate?: string;
  readonly rows: readonly PostedRow[];
  readonly isByHand?: boolean;
}

/** What a reversal takes back of a supply counts the other way round, from its own day on. */
function takenBack(call: Reading, entry: SqlRow): Rows {
  const original = readSource(call, String(entry.source_id));
  if (original.lines.length === 0) return JOURNAL;
  const opposite = (amount: string) => String(-BigInt(amount));
  return {
    family: 'reversal',
    side: original.side,
    isByHand: original.isByHand,
    rows: original.lines.map(({ row }) => ({
      ...row,
      line_net: opposite(row.line_net),
      line_tax: opposite(row.line_tax),
      charged_tax: opposite(row.charged_tax),
      ...(row.original_net_minor && { original_net_minor: opposite(row.original_net_minor) }),
    })),
  };
}

const JOURNAL: Rows = { family: 'journal', side: 'output', rows: [] };

/** The kinds of documents that say what was supplied. */
const READERS: Readonly<Record<string, (call: Reading, entry: SqlRow) => Rows | undefined>> = {
  sale(call, { source_id }) {
    const sale = call.book.get('SELECT * FROM sales WHERE id = ?', [source_id ?? null]);
    if (!sale) return undefined;
    const rows = soldLines(call, sale).map((line) =>
      taxedOn(rowOf(line.id, line.lineNo, line.netMinor, line.taxMinor), line.taxedMinor),
    );
    return { family: 'sale', side: 'output', documentDate: String(sale.sale_date), rows };
  },
  invoice: (call, entry) => tradeRows(call, entry, 'invoice'),
  bill: (call, entry) => tradeRows(call, entry, 'bill'),
  purchase(call, entry) {
    const purchase = call.book.get('SELECT * FROM purchases WHERE id = ?', [entry.source_id ?? null]);
    if (!purchase) return undefined;
    const { rows, nets, taxes } = purchasedLines(call, purchase);
    const lines = nets.map((net, at) => rowOf(rows[at] ? String(rows[at].id) : null, at + 1, net, taxes[at] ?? 0n));
    return {
      family: 'purchase',
      side: 'input',
      documentDate: String(purchase.purchase_date),
      rows: asClaimed(lines, claimedOn(call, entry)),
    };
  },
  expense(call, entry) {
    const expense = call.book.get('SELECT * FROM expenses WHERE id = ?', [entry.source_id ?? null]);
    if (!expense) return undefined;
    const { net_minor: net = Number(expense.amount_minor), tax_minor: tax = 0 } = readDetails<{
      net_minor: number;
      tax_minor: number;
    }>(call, String(expense.id));
    const rows = asClaimed([rowOf(String(expense.id), 1, BigInt(net), BigInt(tax))], claimedOn(call, entry));
    return { family: 'expense', side: 'input', documentDate: String(expense.expense_date), rows };
  },
  return(call, entry) {
    const document = ownContent<{ direction: string; items: ReturnedItem[] }>(call, entry);
    if (!document) return undefined;
    const { direction, items } = document.content;
    const side = direction === 'sales_return' ? 'output' : 'input';
    const rows = items.map(({ line_total_minor: net, tax_minor: tax = 0, taxed_minor: taxed = net }, at) =>
      taxedOn(rowOf(null, at + 1, -BigInt(net), -BigInt(tax)), -BigInt(taxed)),
    );
    return {
      family: 'return',
      side,
      documentDate: document.date,
      rows: side === 'output' ? rows : asClaimed(rows, claimedOn(call, entry)),
    };
  },
  asset_disposal(call, { id }) {
    const row = call.book.get(
      `SELECT CAST(SUM(l.debit_minor) AS TEXT) AS proceeds FROM journal_lines l
       WHERE l.journal_entry_id = ?1 AND l.account_id IN (SELECT value FROM json_each(?2))`,
      [id ?? null, JSON.stringify(moneyAccountsEver(call).map((account) => account.id))],
    );
    if (!row?.proceeds) return undefined;
    const sold = { ...rowOf(null, 1, BigInt(String(row.proceeds)), 0n), is_capital: true };
    return { family: 'asset_disposal', side: 'output', rows: [sold] };
  },
  /** What a bank charges or pays has no VAT. Money that only changes its place is no supply. */
  cashbook(call, { id }) {
    const row = call.book.get(
      `SELECT a.type, abs(l.debit_minor - l.credit_minor) AS net FROM journal_lines l JOIN accounts a ON a.id = l.account_id
       WHERE l.journal_entry_id = ? AND a.type IN ('Expense', 'Income')`,
      [id ?? null],
    );
    if (!row) return undefined;
    const rows = [rowOf(null, 1, BigInt(Number(row.net)), 0n)];
    return row.type === 'Expense'
      ? { family: 'bank_charge', side: 'input', rows }
      : { family: 'bank_interest', side: 'output', rows };
  },
  credit_note: (call, entry) => creditRows(call, entry),
  credit_redemption: (call, entry) => creditRows(call, entry),
  manual: (call, entry) => handRows(call, entry),
  recurring_journal: (call, entry) => handRows(call, entry),
};

interface ReturnedItem {
  readonly line_total_minor: number;
  readonly tax_minor?: number;
  readonly taxed_minor?: number;
}

/** Whether an entry belongs to a document that says what was supplied. */
export const isSupply = (call: Reading, { id, type }: { readonly id: string; readonly type: string }): boolean =>
  SOMETIMES.includes(type) ? readSource(call, id).lines.length > 0 : Object.hasOwn(READERS, type);

/** An asset that brought nothing was scrapped, not sold; the cash book also moves money between own accounts. */
const SOMETIMES = ['asset_disposal', 'cashbook', 'manual', 'recurring_journal'];

const readRows = (call: Reading, entry: SqlRow): Rows =>
  READERS[String(entry.source_type ?? 'manual')]?.(call, entry) ?? JOURNAL;

/** What was supplied with a journal that people wrote by hand. */
function handRows(call: Reading, { id, source_type }: SqlRow): Rows | undefined {
  const lines = journalLines(call, String(id));
  const supplied = suppliedBy({ sourceType: String(source_type ?? 'manual'), lines, moved: movedBy(lines) });
  const [first] = supplied;
  if (!first) return undefined;
  const rows = supplied.map(({ side, net, tax, is_capital, accounts }, at) => ({
    ...rowOf(null, at + 1, net, tax),
    is_capital,
    accounts,
    ...(side !== first.side && { side }),
  }));
  return { family: 'journal', side: first.side, rows, isByHand: true };
}

function tradeRows(call: Reading, entry: SqlRow, family: 'invoice' | 'bill'): Rows | undefined {
  const document = ownContent<{ lines: TradeLine[] }>(call, entry);
  if (!document) return undefined;
  const typeOf = (account: string) => call.book.get('SELECT type FROM accounts WHERE id = ?', [account])?.type;
  const rows = document.content.lines.map((line, at) => ({
    ...rowOf(line.id, at + 1, BigInt(line.net_minor), BigInt(line.tax_minor)),
    line_tax: String(line.claimed_minor ?? line.tax_minor),
    is_capital: typeOf(line.account_id) === 'Asset',
  }));
  return { family, side: family === 'invoice' ? 'output' : 'input', documentDate: document.date, rows };
}

interface TradeLine {
  readonly id: string;
  readonly account_id: string;
  readonly net_minor: number;
  readonly tax_minor: number;
  readonly claimed_minor?: number;
}

/** A credit that was given without goods coming back: what it took off the income, without any VAT. */
function creditRows({ book }: Reading, { id }: SqlRow): Rows {
  const row = book.get(
    `SELECT CAST(COALESCE(SUM(l.credit_minor - l.debit_minor), 0) AS TEXT) AS net FROM journal_lines l
     JOIN accounts a ON a.id = l.account_id AND a.type = 'Income' WHERE l.journal_entry_id = ?`,
    [id ?? null],
  );
  return { family: 'credit_note', side: 'output', rows: [rowOf(null, 1, BigInt(String(row?.net)), 0n)] };
}

function ownContent<Content>({ book }: Reading, { source_id }: SqlRow) {
  const row = book.get('SELECT document_date, content FROM server_documents WHERE id = ?', [source_id ?? null]);
  return row && { date: String(row.document_date), content: JSON.parse(String(row.content)) as Content };
}

const rowOf = (id: string | null, lineNo: number, net: bigint, tax: bigint): PostedRow => ({
  original_line_id: id,
  original_line_no: lineNo,
  line_net: String(net),
  line_tax: String(tax),
  charged_tax: String(tax),
  is_capital: false,
});

const taxedOn = (row: PostedRow, taxed?: bigint): PostedRow =>
  taxed === undefined || row.line_tax === '0' || String(taxed) === row.line_net
    ? row
    : { ...row, original_net_minor: String(taxed) };

/** What the entry put on the account of VAT to claim back. */
const claimedOn = (call: Reading, { id }: SqlRow): bigint => debitedOn(call, String(id), 'input');

/** What an entry put on the accounts of one side of VAT, debits above zero. */
export function debitedOn(call: Reading, entryId: string, side: Side): bigint {
  const controls = vatControls(call)[side];
  return sum(
    call.book
      .all('SELECT account_id, debit_minor - credit_minor AS debit FROM journal_lines WHERE journal_entry_id = ?', [
        entryId,
      ])
      .filter(({ account_id }) => controls.has(String(account_id)))
      .map(({ debit }) => BigInt(Number(debit))),
  );
}

/**
 * The lines of a purchase with the VAT that was claimed back. If only a part was claimed, nobody knows on which lines, so the
 * document counts as one line.
 */
function asClaimed(rows: readonly PostedRow[], claimed: bigint): readonly PostedRow[] {
  const total = (field: 'line_net' | 'charged_tax') => sum(rows.map((row) => BigInt(row[field])));
  const charged = total('charged_tax');
  if (claimed === charged) return rows;
  if (claimed === 0n) return rows.map((row) => ({ ...row, line_tax: '0' }));
  return [{ ...rowOf(null, 1, total('line_net'), charged), line_tax: String(claimed) }];
}
