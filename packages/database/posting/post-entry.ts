import { AccountCode } from '../../accounting-core/chart.ts';
import { LARGEST_AMOUNT } from '../../shared/largest-amount.ts';
import { insert } from '../insert.ts';
import { OutboxError } from '../outbox-error.ts';
import { paymentTargets } from '../reads/ageing-payments.ts';
import type { AgeingDocument } from '../reads/ageing-targets.ts';
import type { SqliteLike } from '../sqlite-like.ts';
import { exactMinorInput } from './exact-amounts.ts';
import type { Posting } from './posting.ts';

export interface EntryLine {
  accountId: string;
  debitMinor?: number | null | undefined;
  creditMinor?: number | null | undefined;
  partyId?: string | null | undefined;
  memo?: string | null | undefined;
}

/** A journal entry as a writer hands it over. */
export interface ProvisionalEntry {
  id: string;
  entryDate: string;
  reference: string;
  memo?: string | null | undefined;
  /** What the entry was posted for: `sale`, `sale_cogs`, `manual` … */
  sourceType: string;
  /** The source document; a manual journal has none. */
  sourceId?: string | null | undefined;
  currency: string;
  lines: readonly EntryLine[];
}

/** Posts the entry of a document, on a device as provisional. Call it on the handle that `apply` receives. */
export function postEntry(book: Posting, db: SqliteLike, entry: ProvisionalEntry): void {
  const { tenantId } = book.identity;
  postProvisional(db, tenantId, entry);
  if (book.provisional) return;
  db.run("UPDATE journal_entries SET state = 'final', sync_state = 'synced' WHERE id = ? AND tenant_id = ?", [
    entry.id,
    tenantId,
  ]);
}

/** Entries whose amounts come from earlier ones. They may be too large, so that a mistake in the book can still be reversed. */
const FOLLOWS = /^(reversal|return|stock_cost|delivery_challan|[a-z]+_cogs)$/;

/** Writes a balanced entry that stands until the server's own arrives. */
export function postProvisional(db: SqliteLike, tenantId: string, entry: ProvisionalEntry): void {
  const { id, entryDate, reference, memo, sourceType, sourceId, currency } = entry;
  const lines = entry.lines.map((line) => ({
    ...line,
    debitMinor: exactMinorInput(line.debitMinor, 'A journal debit'),
    creditMinor: exactMinorInput(line.creditMinor, 'A journal credit'),
  }));
  const debits = lines.reduce((total, line) => total + BigInt(line.debitMinor), 0n);
  const credits = lines.reduce((total, line) => total + BigInt(line.creditMinor), 0n);
  if (debits !== credits) {
    throw new OutboxError(
      'UNBALANCED',
      `Provisional entry does not balance: debits ${debits} vs credits ${credits} (minor units). Refusing to record it.`,
    );
  }
  const isTooLarge = lines.some(({ debitMinor, creditMinor }) => Math.max(debitMinor, creditMinor) > LARGEST_AMOUNT);
  if (isTooLarge && !FOLLOWS.test(sourceType)) {
    throw new OutboxError('AMOUNT_TOO_LARGE', 'This amount is too large. Was a barcode scanned into it?');
  }
  if (lines.length < 2) throw new OutboxError('TOO_FEW_LINES', 'A journal entry needs at least two lines');

  insert(db, 'journal_entries', {
    id,
    tenant_id: tenantId,
    entry_date: entryDate,
    reference,
    memo: memo ?? null,
    source_type: sourceType,
    source_id: sourceId ?? null,
    currency,
    state: 'provisional',
    sync_state: 'local',
    created_at: new Date().toISOString(),
  });
  for (const [at, line] of lines.entries()) {
    insert(db, 'journal_lines', {
      tenant_id: tenantId,
      journal_entry_id: id,
      line_no: at + 1,
      account_id: line.accountId,
      party_id: line.partyId ?? null,
      debit_minor: line.debitMinor,
      credit_minor: line.creditMinor,
      currency,
      memo: line.memo ?? null,
    });
  }
  if (sourceType === 'payment') recordLocalCashFlow(db, tenantId, entry);
}

/** What a payment was for, stored when it is posted. Cash-flow reports read it until the server has posted the payment, too. */
export interface LocalCashFlowEvidence {
  version: 1;
  currency: string;
  /** What was settled, by the code of the control account: "1100" or "2000". */
  controlAmounts: Record<string, string>;
  cashAccountCodes: string[];
  sources: CashFlowSource[];
}

export interface CashFlowSource {
  kind: AgeingDocument;
  documentId: string;
  /** The entry of the document; none when the book has none. */
  entryId: string | null;
  allocationMinor: string;
  /** What the document was made of: its revenue or cost, and its tax. */
  components: { account: { code: string; type: string; name: string }; weightMinor: string }[];
}

export function recordLocalCashFlow(db: SqliteLike, tenantId: string, entry: ProvisionalEntry): void {
  const controlAmounts: Record<string, string> = {};
  const cashAccountCodes: string[] = [];
  for (const { accountId, debitMinor, creditMinor } of entry.lines) {
    const account = db.get('SELECT code, is_control FROM accounts WHERE id = ? AND tenant_id = ?', [
      accountId,
      tenantId,
    ]);
    if (!account) throw new OutboxError('BAD_PAYMENT_SOURCE', 'Payment account unavailable');
    const code = String(account.code);
    if (code === AccountCode.AccountsReceivable || code === AccountCode.AccountsPayable)
      controlAmounts[code] = String((debitMinor ?? 0) + (creditMinor ?? 0));
    // Other control accounts hold what was paid in advance, not cash.
    else if (account.is_control !== 1) cashAccountCodes.push(code);
  }
  const evidence: LocalCashFlowEvidence = {
    version: 1,
    currency: entry.currency,
    controlAmounts,
    cashAccountCodes,
    sources: cashFlowSources(db, tenantId, entry.sourceId ?? '', entry.currency),
  };
  insert(db, 'journal_cash_flow_evidence', {
    entry_id: entry.id,
    tenant_id: tenantId,
    context: JSON.stringify(evidence),
  });
}

/** The documents that a payment settles at present, with what they were made of. */
export const cashFlowSources = (
  db: SqliteLike,
  tenantId: string,
  paymentId: string,
  currency: string,
): CashFlowSource[] =>
  paymentTargets(db, tenantId, paymentId).map(({ kind, id, amount }) => ({
    kind,
    documentId: id,
    ...documentEntry(db, tenantId, kind, id, currency),
    allocationMinor: amount,
  }));

/** The other source under which a document of this kind may have been posted. */
const ALSO: Partial<Record<CashFlowSource['kind'], string>> = { sale: 'service_sale', bill: 'expense' };

function documentEntry(
  db: SqliteLike,
  tenantId: string,
  kind: CashFlowSource['kind'],
  documentId: string,
  currency: string,
): Pick<CashFlowSource, 'entryId' | 'components'> {
  const entry = db.get(
    `SELECT id, currency FROM journal_entries
     WHERE tenant_id = ? AND source_id = ? AND source_type IN (?, ?) AND state <> 'superseded'
     ORDER BY state = 'final' DESC, id LIMIT 1`,
    [tenantId, documentId, kind, ALSO[kind] ?? kind],
  );
  if (!entry) return { entryId: null, components: [] };
  if (entry.currency !== currency) return { entryId: String(entry.id), components: [] };

  const weight =
    kind === 'sale' || kind === 'invoice' ? 'l.credit_minor - l.debit_minor' : 'l.debit_minor - l.credit_minor';
  const lines = db.all(
    `SELECT a.code, a.type, a.name, CAST(${weight} AS TEXT) AS weight
     FROM journal_lines l JOIN accounts a ON a.id = l.account_id AND a.tenant_id = l.tenant_id
     WHERE l.journal_entry_id = ? AND l.tenant_id = ?
       AND a.code NOT IN ('${AccountCode.Cash}', '${AccountCode.Bank}',
         '${AccountCode.AccountsReceivable}', '${AccountCode.AccountsPayable}') AND l.debit_minor <> l.credit_minor
     ORDER BY l.line_no`,
    [entry.id ?? null, tenantId],
  );
  return {
    entryId: String(entry.id),
    components: lines.map((line) => ({
      account: { code: String(line.code), type: String(line.type), name: String(line.name) },
      weightMinor: String(line.weight),
    })),
  };
}
