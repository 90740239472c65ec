import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { magnitude, sum } from '../../../packages/shared/decimal.ts';
import { Refusal, refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { readDetails } from '../document-details.ts';
import { moneyAccounts } from '../money/bank-accounts.ts';
import { purchasedLines, soldLines } from '../sales/returnable.ts';
import { sha256Of } from './digest.ts';
import { type Evidence, findEvidence, latestEvidence, type Payload, recordEvidence, UNFILED } from './evidence.ts';
import { isVatTreatment, type KeptRule, needFittingRule, ruleOfReview, VAT_TREATMENTS } from './vat-facts.ts';

/**
 * A posted entry as VAT looks at it: `readSource` gives the lines of its document as they were posted, and evidence says of each
 * how it counts. The boxes are added up from that evidence alone, so whatever posts with its evidence keeps it like this:
 *
 * ```ts
 * const evidence = recordPosted(call, { id: body.id, asked: { ...body, path } }, () => {
 *   postDraft(call, 'invoice', documentId, revision); // runs once; not for a request that comes again
 *   const source = readSource(call, entryOfTheInvoice);
 *   const lineOf = ({ row }) => data.lines.find((line) => line.document_line_id === row.original_line_id);
 *   return { source, payload: { ...supplyEvidence(call, source, data, lineOf), posting: { … } } };
 * });
 * ```
 *
 * The payload is what was sent, and `lines` in the order of the source: each a `VatLine`. Goods that come back inherit theirs: the
 * payload has `source_kind: 'partial_return'`, `status: 'reviewed'`, a `tax_point`, and lines with the treatment, the policy, the
 * side and the rule of the sale, but `net_minor` and `tax_minor` below zero.
 */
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
  /** As the document counts: a sale numbers its goods first, then its services. */
  readonly original_line_no: number;
  readonly line_net: string;
  /** Charged, or claimed back. */
  readonly line_tax: string;
  /** What a supplier charged, whether or not it can be claimed back. */
  readonly charged_tax: string;
  /** It was bought to be kept, or had been. */
  readonly is_capital: boolean;
}

/** A line of reviewed evidence: all that the boxes need to know of it. */
export interface VatLine {
  readonly line_key: string;
  readonly treatment: string;
  readonly base_policy: string | null;
  readonly rate_review_id: string | null;
  readonly side: Side;
  readonly net_minor: string;
  readonly tax_minor: string;
  readonly posted_row: PostedRow;
  readonly rate_review: KeptRule | null;
}

/** What the person said of a line. */
export interface SaidLine {
  readonly treatment: string;
  readonly base_policy: string;
  readonly rate_review_id?: string | null | undefined;
}

/** What the person said of the whole supply, as it was sent. */
export interface SaidSupply extends Payload {
  readonly tax_point: string;
  readonly territory: string;
  readonly supply_nature: string;
  readonly status: string;
}

type Reading = Pick<ReadCall, 'book' | 'tenant'>;

export const sourceStream = (entryId: string): string => `source:${entryId}`;

/** Keeps the first evidence of an entry that is posted with it. A request that comes again posts nothing and gets the same. */
export function recordPosted(
  call: Call,
  { id, asked }: { readonly id: string; readonly asked: object },
  post: () => { readonly source: Pick<VatSource, 'entryId'>; readonly payload: Payload },
): Evidence {
  const known = findEvidence(call, id);
  // The stream is known only once the entry is posted; a repeat goes to that of its first time.
  const posted = known ? undefined : post();
  const entryId = posted?.source.entryId ?? known?.source_entry_id ?? '';
  const stream = { stream: sourceStream(entryId), kind: 'source', stale: 'UK_VAT_STALE' };
  return recordEvidence(call, stream, { ...asked, id, expected_revision: 0 }, () => ({
    payload: posted?.payload ?? {},
    source_entry_id: entryId,
  }));
}

/**
 * What is kept of a supply. Reviewed evidence must fit what was posted, line by line, or it is refused; a draft keeps the codes of
 * what is still open as its `exceptions`.
 */
export function supplyEvidence(
  call: Call,
  source: VatSource,
  said: SaidSupply,
  lineOf: (line: PostedLine) => SaidLine | undefined,
): Payload {
  const before = linesOf(latestEvidence(call, sourceStream(source.entryId)));
  const isReviewed = said.status === 'reviewed';
  const exceptions = new Set<string>();
  const settle = (check: () => void) => {
    try {
      check();
    } catch (error) {
      if (isReviewed || !(error instanceof Refusal)) throw error;
      exceptions.add(error.code);
    }
  };
  if (source.lines.length === 0) {
    refuse(422, 'UK_VAT_NO_SUPPLY', 'This entry belongs to no supply document. Record journal evidence for it.');
  }

  settle(() => needKnownTerritory(said));
  settle(() => needLedgerVat(call, source));
  const lines = source.lines.map((posted): VatLine => {
    const line = lineOf(posted) ?? refuse(422, 'UK_VAT_LINES', 'Classify every line of the posted document.');
    const { treatment, base_policy, rate_review_id = null } = line;
    const kept = before.find(({ line_key }) => line_key === posted.line_key)?.rate_review_id;
    const rule = rate_review_id ? ruleOfReview(call, rate_review_id, said.tax_point, kept) : undefined;
    settle(() => needFittingLine(source.side, posted, line, rule));
    settle(() => needKnownPlace(said, source.side, treatment));
    return {
      ...{ line_key: posted.line_key, treatment, base_policy, rate_review_id },
      side: source.side,
      net_minor: posted.row.line_net,
      tax_minor: posted.row.line_tax,
      posted_row: posted.row,
      rate_review: rule ?? null,
    };
  });
  return { ...said, lines, exceptions: [...exceptions] };
}

/** The lines that evidence keeps; none where it is of a journal. */
export const linesOf = (evidence: Pick<Evidence, 'payload'> | undefined): readonly VatLine[] =>
  Array.isArray(evidence?.payload.lines) ? (evidence.payload.lines as VatLine[]) : [];

function needKnownTerritory({ territory, supply_nature }: SaidSupply): void {
  if (territory === 'NI') {
    refuse(422, 'UK_VAT_NORTHERN_IRELAND_UNSUPPORTED', 'Supplies in Northern Ireland are not supported here.');
  }
  if (supply_nature === 'mixed') {
    refuse(422, 'UK_VAT_MIXED_SUPPLY_UNSUPPORTED', 'A mixed supply is not supported here. Post its parts apart.');
  }
}

/** The boxes are added up from the lines, the books from the entry: both must say the same. */
function needLedgerVat(call: Reading, { entryId, side, lines }: VatSource): void {
  const debited = debitedOn(call, entryId, side);
  if ((side === 'input' ? debited : -debited) === sum(lines.map(({ row }) => BigInt(row.line_tax)))) return;
  refuse(422, 'UK_VAT_LEDGER_DIFFERS', 'The VAT on the lines is not what the entry posted to the VAT accounts.');
}

/** What a supply across the border can be, by its side. */
const INTERNATIONAL: Readonly<Record<Side, readonly string[]>> = {
  output: ['zero_rated', 'outside_scope'],
  input: ['zero_rated', 'exempt', 'outside_scope', 'reverse_charge', 'import_postponed'],
};

function needKnownPlace({ territory, supply_nature }: SaidSupply, side: Side, treatment: string): void {
  if (territory === 'international' && isVatTreatment(treatment) && !INTERNATIONAL[side].includes(treatment)) {
    refuse(422, 'UK_VAT_INTERNATIONAL_UNSUPPORTED', 'This treatment is not supported for an international supply.');
  }
  const nature = { reverse_charge: 'services', import_postponed: 'goods' }[treatment];
  if (nature && nature !== supply_nature) {
    refuse(422, 'UK_VAT_SUPPLY_NATURE', `This treatment is for ${nature} from abroad.`);
  }
}

/** Pence by which a tax may differ from its rate: suppliers round in their own ways. */
const ROUNDING: Readonly<Record<Side, bigint>> = { output: 1n, input: 5n };
const MILLION = 1_000_000n;

/** These put the VAT into the hands of the buyer. */
export const SELF_CHARGED: readonly string[] = ['reverse_charge', 'domestic_reverse_charge', 'import_postponed'];

function needFittingLine(side: Side, { index, row }: PostedLine, said: SaidLine, rule: KeptRule | undefined): void {
  const { treatment, base_policy } = said;
  const line = index + 1;
  if (treatment === 'unknown') refuse(422, 'UK_VAT_TREATMENT_UNRESOLVED', `Line ${line}: choose its VAT treatment.`);
  const isForeign = treatment === 'reverse_charge' || treatment === 'import_postponed';
  if (!isVatTreatment(treatment) || (isForeign && side === 'output')) {
    const named = treatment.replaceAll('_', ' ');
    refuse(422, 'UK_VAT_TREATMENT_UNSUPPORTED', `Line ${line}: the treatment "${named}" is not supported here.`);
  }
  if ((treatment === 'outside_scope') === (base_policy === 'normal_supply')) {
    refuse(
      422,
      'UK_VAT_BASE_POLICY',
      `Line ${line}: a supply outside the scope of VAT is either left out or included as business; every other is an ordinary one.`,
    );
  }
  if (VAT_TREATMENTS[treatment] > 0 || rule) needFittingRule(treatment, rule, line);
  const charged = SELF_CHARGED.includes(treatment) ? 0n : BigInt(VAT_TREATMENTS[treatment]);
  const offBy = magnitude(BigInt(row.charged_tax) * MILLION - BigInt(row.line_net) * charged);
  if (charged === 0n ? BigInt(row.charged_tax) !== 0n : offBy > ROUNDING[side] * MILLION) {
    refuse(422, 'UK_VAT_TAX_DIFFERS', `Line ${line}: the posted VAT is not that of its treatment.`);
  }
}

/** The accounts that hold VAT: what is owed of it, and what can be claimed back. */
export function vatControls({ book, tenant }: Reading): Readonly<Record<Side, ReadonlySet<string>>> {
  const idsOf = (code: string, column: string) =>
    new Set(
      book
        .all(
          `SELECT id FROM accounts WHERE tenant_id = ?1 AND code = ?2 UNION
           SELECT ${column} FROM tax_codes WHERE tenant_id = ?1 AND tax_type IN ('sales', 'purchase') AND ${column} IS NOT NULL`,
          [tenant.id, code],
        )
        .map(({ id }) => String(id)),
    );
  return { output: idsOf('2100', 'payable_account_id'), input: idsOf('1300', 'receivable_account_id') };
}

/** The posted entry with the lines of its document. */
export function readSource(call: Reading, entryId: string): VatSource {
  const { book, tenant } = call;
  const entry = book.get("SELECT * FROM journal_entries WHERE id = ? AND tenant_id = ? AND state = 'final'", [
    entryId,
    tenant.id,
  ]);
  if (!entry) refuse(404, 'ENTRY_NOT_FOUND', 'There is no such journal entry.');
  const isReversal = entry.source_type === 'reversal';
  const { family, side, documentDate, rows } = isReversal ? takenBack(call, entry) : readRows(call, entry);
  const lines = rows.map((row, index) => ({
    line_key: sha256Of([entryId, row.original_line_id, row.original_line_no]),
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
    digest: sha256Of([entryId, entry.entry_date, entry.currency, posted.map((line) => Object.values(line)), lines]),
  };
}

interface Rows {
  readonly family: Family;
  readonly side: Side;
  readonly documentDate?: string;
  readonly rows: readonly PostedRow[];
}

/** What a reversal takes back of a supply counts the other way round, from its own day on. */
function takenBack(call: Reading, entry: SqlRow): Rows {
  const original = readSource(call, String(entry.source_id));
  if (original.lines.length === 0) return JOURNAL;
  const opposite = (amount: string) => String(-BigInt(amount));
  return {
    family: 'reversal',
    side: original.side,
    rows: original.lines.map(({ row }) => ({
      ...row,
      line_net: opposite(row.line_net),
      line_tax: opposite(row.line_tax),
      charged_tax: opposite(row.charged_tax),
    })),
  };
}

const JOURNAL: Rows = { family: 'journal', side: 'output', rows: [] };

/** The kinds of documents that say what was supplied. */
const READERS: Readonly<Record<string, (call: Reading, entry: SqlRow) => Rows | undefined>> = {
  sale(call, { source_id }) {
    const sale = call.book.get('SELECT * FROM sales WHERE id = ?', [source_id ?? null]);
    if (!sale) return undefined;
    const rows = soldLines(call, sale).map((line) => rowOf(line.id, line.lineNo, line.netMinor, line.taxMinor));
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
    const rows = items.map(({ line_total_minor: net, tax_minor: tax = 0 }, at) =>
      rowOf(null, at + 1, -BigInt(net), -BigInt(tax)),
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
      [id ?? null, JSON.stringify(moneyAccounts(call).map((account) => account.id))],
    );
    if (!row?.proceeds) return undefined;
    const sold = { ...rowOf(null, 1, BigInt(String(row.proceeds)), 0n), is_capital: true };
    return { family: 'asset_disposal', side: 'output', rows: [sold] };
  },
  credit_note: (call, entry) => creditRows(call, entry),
  credit_redemption: (call, entry) => creditRows(call, entry),
};

interface ReturnedItem {
  readonly line_total_minor: number;
  readonly tax_minor?: number;
}

/** Whether an entry belongs to a document that says what was supplied. */
export const isSupply = (call: Reading, { id, type }: { readonly id: string; readonly type: string }): boolean =>
  // An asset that brought nothing was scrapped, not sold.
  type === 'asset_disposal' ? readSource(call, id).lines.length > 0 : Object.hasOwn(READERS, type);

const readRows = (call: Reading, entry: SqlRow): Rows => READERS[String(entry.source_type)]?.(call, entry) ?? JOURNAL;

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

/** What the entry put on the account of VAT to claim back. */
const claimedOn = (call: Reading, { id }: SqlRow): bigint => debitedOn(call, String(id), 'input');

function debitedOn(call: Reading, entryId: string, side: Side): bigint {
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

/** Where only a part of the VAT was claimed back nobody knows of which lines, so the document counts as one line. */
function asClaimed(rows: readonly PostedRow[], claimed: bigint): readonly PostedRow[] {
  const total = (field: 'line_net' | 'charged_tax') => sum(rows.map((row) => BigInt(row[field])));
  const charged = total('charged_tax');
  if (claimed === charged) return rows;
  if (claimed === 0n) return rows.map((row) => ({ ...row, line_tax: '0' }));
  return [{ ...rowOf(null, 1, total('line_net'), charged), line_tax: String(claimed) }];
}

/** A source as it is opened: the posted lines, and the evidence that is kept of them or follows from another one. */
export function tellSource(call: Reading, entryId: string) {
  const source = readSource(call, entryId);
  const evidence = latestEvidence(call, sourceStream(entryId));
  const original = source.reversalOf ? latestEvidence(call, sourceStream(source.reversalOf)) : undefined;
  const opposite = (amount: string) => String(-BigInt(amount));
  return {
    ...UNFILED,
    revision: evidence?.revision ?? 0,
    source_digest: source.digest,
    event: {
      entry_id: entryId,
      family: source.family,
      document_id: source.documentId,
      document_no: source.documentNo,
      accounting_date: source.accountingDate,
      document_date: source.documentDate,
    },
    line_keys: source.lines,
    ...(evidence && { evidence }),
    ...(original?.payload.source_kind === 'partial_return' && {
      derived_evidence: {
        kind: 'return_reversal',
        tax_point: source.accountingDate,
        invoice_date: original.payload.invoice_date ?? original.payload.tax_point,
        original_entry_id: source.reversalOf,
        lines: linesOf(original).map(({ treatment, net_minor, tax_minor }) => ({
          treatment,
          net_minor: opposite(net_minor),
          tax_minor: opposite(tax_minor),
        })),
      },
    }),
  };
}
