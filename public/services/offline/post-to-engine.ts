/*
 * Lets the shell post documents into the device book, build the body of a journal entry, price a
 * sale and upload the queue. Posting uses the create function installed at that moment and turns
 * what it throws into an answer, after counting it in a tally that the whole page shares. A
 * refusal because of stock also starts saving a draft, whose outcome reaches the caller later
 * through the same answer object. The other operations keep no state of their own between calls.
 */
import { calculateSale, type Whole } from '../../../packages/accounting-core/calculators/sale.ts';
import type { LocalBook } from '../../../packages/database/open-book.ts';
import { exactToNumber } from '../../../packages/database/posting/exact-amounts.ts';
import { outboxRowToOperation, type SendOperations, uploadBatch } from '../../local/outbox-upload.ts';
import type { Platform } from '../../platform/platform.ts';
import type { AuthorityResult, OutboxDrainResult } from '../../shared/authority-result.ts';
import { messageOf, reasonOf } from '../../shared/reason-of.ts';
import { getV6OfflineCreate } from '../document-identity.ts';
import { isOfflineStockRefusal } from './offline-stock-policy.ts';
import type { OfflineStockDrafts } from './offline-stock-policy-drafts.ts';

/** How the shell posts into the device book, and sends what waits there. */
export interface WriteThrough {
  /** The device book can take documents now. */
  isWriteThroughEnabled(): boolean;
  /** Posts a document, or says why not; it never fails. The book isn't stored yet when it returns. */
  writeThrough(path: string, body: Readonly<Record<string, unknown>>): AuthorityResult;
  /** The request of a journal entry; null when it isn't a balanced entry over two accounts at least. */
  journalBody(spec: JournalSpec): JournalBody | null;
  outboxRowToOperation: typeof outboxRowToOperation;
  /** Sends one batch of the queue. */
  drainOutbox(book: LocalBook | null | undefined, send: SendOperations, limit?: number): Promise<OutboxDrainResult>;
  /** What a sale would come to. */
  quoteSale(sale: SaleQuery): SaleQuote;
}

export interface JournalSpec {
  id?: string | undefined;
  entryDate?: string | undefined;
  memo?: string | null | undefined;
  reference?: string | undefined;
  currency?: string | undefined;
  /** Either these lines, or one amount from one account to another. */
  lines?: readonly JournalSpecLine[] | undefined;
  debitCode?: string | undefined;
  creditCode?: string | undefined;
  amountMinor?: number | undefined;
}

export interface JournalSpecLine {
  accountCode: string;
  /** The account's id, where the form knows it: the device book and the shell's may have one code for two accounts. */
  accountId?: string | undefined;
  debitMinor?: number | undefined;
  creditMinor?: number | undefined;
  partyId?: string | null | undefined;
  memo?: string | null | undefined;
}

export interface JournalBody {
  id?: string;
  entry_date?: string;
  memo: string | null;
  reference?: string;
  currency?: string;
  lines: {
    accountCode: string;
    account_id?: string;
    debit_minor: number;
    credit_minor: number;
    party_id?: string | null;
    memo?: string | null;
  }[];
}

export interface SaleQuery {
  items: readonly { qty: string | number; unitPriceMinor: Whole; taxRatePpm?: Whole }[];
  discountMinor?: Whole;
  taxRatePpm?: Whole;
}

/**
 * This list drives both the `SaleQuote` type and the copying in `quoteSale`, so a total added here
 * appears in both.
 */
const QUOTED = ['subtotalMinor', 'discountMinor', 'taxableMinor', 'taxMinor', 'roundingMinor', 'totalMinor'] as const;

/** What a sale comes to, in minor units. */
export type SaleQuote = Record<(typeof QUOTED)[number], number>;

/** Documents that the device refused since the page was loaded. */
interface Refusals {
  count: number;
  byReason: Record<string, number>;
  last: { path: string; reason: string; at: string } | null;
}

declare global {
  var __ZARLEN_WRITE_THROUGH_FALLBACKS__: Refusals | undefined;
}

export function createWriteThrough({ clock }: Pick<Platform, 'clock'>, drafts: OfflineStockDrafts): WriteThrough {
  function noteRefusal(path: string, reason: string): void {
    // The tally is created at the first refusal and lives on the global object, so several
    // write-through objects on one page add to the same counts.
    globalThis.__ZARLEN_WRITE_THROUGH_FALLBACKS__ ??= { count: 0, byReason: {}, last: null };
    const refusals = globalThis.__ZARLEN_WRITE_THROUGH_FALLBACKS__;
    refusals.count += 1;
    refusals.byReason[reason] = (refusals.byReason[reason] ?? 0) + 1;
    refusals.last = { path, reason, at: clock.iso() };
  }

  /** The answer comes at once; its reason is written anew when it is known whether the draft is kept. */
  function keepDraft(path: string, body: object, refusal: Error): AuthorityResult {
    const answer: AuthorityResult = { ok: false, reason: refusal.message, engaged: true };
    // The caller already holds `answer` when this settles, so the handlers change that object
    // instead of returning another. `reason` is rewritten before `draftSave` resolves: whoever
    // awaits it then reads the final text. A failed save resolves to false and does not reject.
    answer.draftSave = drafts.retainOfflineStockDraft(globalThis.__ZARLEN_V6_LOCAL__, path, body, refusal).then(
      (kept) => {
        answer.reason = kept.message;
        return true;
      },
      (error: unknown) => {
        answer.reason = `Draft storage is not confirmed. Keep this form open. ${reasonOf(error, '')}`;
        return false;
      },
    );
    return answer;
  }

  return {
    isWriteThroughEnabled: () => getV6OfflineCreate() !== undefined,
    writeThrough(path, body) {
      const create = getV6OfflineCreate();
      // `engaged: false` tells this case from a refusal by the device book, and it is not counted
      // as one.
      if (!create) return { ok: false, reason: 'disabled', engaged: false };
      try {
        const result = create(path, body);
        return { ok: true, id: result.id, result };
      } catch (error) {
        // The code comes first so that refusals group well: `PHARMACY_CONNECTION_REQUIRED` is one
        // entry in the tally, while the message names the product and would make one entry for
        // each.
        const reason = codeOf(error) || reasonOf(error, 'refused');
        noteRefusal(path, reason);
        if (isOfflineStockRefusal(error)) return keepDraft(path, body, error);
        return { ok: false, reason, sentence: reasonOf(error, reason), engaged: true };
      }
    },
    journalBody,
    outboxRowToOperation,
    drainOutbox,
    quoteSale,
  };
}

function journalBody(spec: JournalSpec): JournalBody | null {
  // Given `lines` win over the single amount, even when the array is empty; that leaves no
  // accounts and ends in null.
  const lines = spec.lines?.map(splitLine) ?? twoLines(spec);
  // Amounts are safe integers one by one, but their sum may not be, hence BigInt. It throws on a
  // fraction or NaN, so this stays a function that is called only after `isExact` has passed.
  const total = (side: 'debit_minor' | 'credit_minor') => lines.reduce((sum, line) => sum + BigInt(line[side]), 0n);
  // Each line needs an account and exactly one side that isn't zero: 500 and 0 passes, while 500
  // and 500 or 0 and 0 fails.
  const isExact = lines.every(
    ({ accountCode, debit_minor, credit_minor }) =>
      accountCode && isAmount(debit_minor) && isAmount(credit_minor) && (debit_minor === 0) !== (credit_minor === 0),
  );
  // What one customer owes may go to another: both stand on one account.
  const ends = new Set(lines.map(({ accountCode, party_id = '' }) => `${accountCode} ${party_id}`));
  // The order of these tests matters, because the totals can only be computed from exact amounts.
  // Moving 500 on account 1200 from party A to party B gives two ends and passes; the same move
  // without parties gives one end and returns null.
  if (!isExact || ends.size < 2 || total('debit_minor') !== total('credit_minor')) return null;
  const { id, entryDate, memo, reference, currency } = spec;
  return {
    ...(id && { id }),
    ...(entryDate && { entry_date: entryDate }),
    memo: memo ?? null,
    ...(reference && { reference }),
    ...(currency && { currency }),
    lines,
  };
}

/**
 * A side left out becomes 0, so a form may fill in just one. `account_id` is left out altogether
 * when it isn't known.
 */
const splitLine = ({ accountCode, accountId, debitMinor = 0, creditMinor = 0, partyId, memo }: JournalSpecLine) => ({
  accountCode,
  ...(accountId && { account_id: accountId }),
  debit_minor: debitMinor,
  credit_minor: creditMinor,
  party_id: partyId ?? null,
  memo: memo ?? null,
});

/**
 * Missing codes become empty and a missing amount 0, both of which `isExact` refuses, so an
 * incomplete request gives null and not an exception.
 */
const twoLines = ({ debitCode = '', creditCode = '', amountMinor = 0 }: JournalSpec): JournalBody['lines'] => [
  { accountCode: debitCode, debit_minor: amountMinor, credit_minor: 0 },
  { accountCode: creditCode, debit_minor: 0, credit_minor: amountMinor },
];

/**
 * Refuses negative amounts, fractions, NaN and whatever lies beyond the range in which a number is
 * exact.
 */
const isAmount = (minor: number) => Number.isSafeInteger(minor) && minor >= 0;

async function drainOutbox(
  book: LocalBook | null | undefined,
  send: SendOperations,
  limit?: number,
): Promise<OutboxDrainResult> {
  if (!book) return { uploaded: 0, failed: 0, pending: 0, skipped: 'no-local' };
  let failure: { error: string; failed: number } | undefined;
  // Notes that the sending itself failed, then throws on, so that `uploadBatch` still sees the
  // error. The catch below can thereby tell a failed request from any other error.
  const sendOrNote: SendOperations = async (operations) => {
    try {
      return await send(operations);
    } catch (error) {
      failure = { error: messageOf(error), failed: operations.length };
      throw error;
    }
  };
  try {
    const {
      held,
      uploaded,
      dropped = 0,
      reasons,
    } = await uploadBatch(book, sendOrNote, limit === undefined ? {} : { limit });
    // A held batch reports no `pending` count, unlike the other results for an open book.
    if (held) return { uploaded: 0, failed: 0, held: 'counter-save-unconfirmed' };
    // Dropped operations are taken out of the uploaded ones: 5 uploaded with 2 dropped reports 3.
    return { uploaded: uploaded - dropped, failed: reasons.length, pending: book.pendingCount(), reasons };
  } catch (error) {
    // Without a noted failure the error came from somewhere other than `send`, and it goes to the
    // caller instead of passing for a failed upload.
    if (!failure) throw error;
    return { uploaded: 0, ...failure, pending: book.pendingCount() };
  }
}

function quoteSale({ items, discountMinor, taxRatePpm }: SaleQuery): SaleQuote {
  // The calculator gets the quantity as text under its own name, `quantity`; price and tax rate of
  // the line pass through unchanged.
  const lines = items.map(({ qty, ...line }) => ({ ...line, quantity: String(qty) }));
  const totals = calculateSale({ lines, discountMinor, taxRatePpm });
  return Object.fromEntries(QUOTED.map((name) => [name, exactToNumber(totals[name], 'A sale')])) as SaleQuote;
}

/**
 * A missing, empty or zero code gives an empty string, which lets `writeThrough` fall back to the
 * message. A numeric code such as 409 becomes '409'.
 */
const codeOf = (error: unknown) => (error instanceof Object && 'code' in error && error.code ? String(error.code) : '');
