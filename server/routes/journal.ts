/*
 * Lists and reads journal entries, posts those written by hand, and reverses or corrects them. New
 * entries, loan repayments and the replacements of corrected entries all go through postByHand,
 * which recognises repeats, checks currency and date, and writes the audit entry. A posted entry
 * isn't edited: a correction reverses it and posts a replacement that points back to it.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { recordChange } from '../business/audit.ts';
import { day, id, list, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, post } from '../http/route.ts';
import type { NewLine } from '../ledger/accounts/journal.ts';
import { findAnomalies, JOURNAL, readEntry } from '../ledger/accounts/journal-list.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { reversalDay } from '../ledger/accounts/reversal-day.ts';
import { amount, minorOf } from '../ledger/amounts.ts';
import { needSameMoney } from '../ledger/banking/locks.ts';
import { keepDetails } from '../ledger/document-details.ts';
import { postJournal } from '../ledger/documents.ts';
import { reverseEntry } from '../ledger/entry-reversals.ts';
import { needCurrency } from '../ledger/money/money-source.ts';
import { keepingCounts } from '../ledger/stock/counted-since.ts';
import { askedBefore } from '../ledger/versions.ts';
import { disposeOfAnother } from '../ledger/wrong-asset.ts';

/** The general journal: every posted entry, and those that people write by hand. */

const lines = list(
  record({
    account_id: id,
    party_id: optional(id),
    debit: optional(amount),
    credit: optional(amount),
    memo: optional(text(500)),
  }),
  { min: 2, max: 200 },
);

/**
 * The fields are kept apart from record() because the correction adds a reason to them. Only the
 * lines are required.
 */
const entry = {
  id: optional(id),
  /** The forms name it differently. */
  date: optional(day),
  entry_date: optional(day),
  reference: optional(text(200)),
  memo: optional(text(2000)),
  currency: optional(text(3)),
  lines,
};

const reversal = record({
  id: optional(id),
  /** The asset that was really disposed of, where the entry is the disposal of another one. */
  for_asset_id: optional(id),
});

/**
 * What the reader of an entry gives: the inner ReturnType is the reader that record() makes, the
 * outer one its result.
 */
type Entry = ReturnType<ReturnType<typeof record<typeof entry>>>;

export default defineRoutes(
  get('/journal', { query: JOURNAL.query }, (call) => JOURNAL.list(call, call.query)),
  get('/journal/anomalies', findAnomalies),
  get('/journal/:id', (call) => readEntry(call, call.params.id) ?? refuseUnknown()),

  post('/journal', { body: record(entry) }, (call) => postNew(call, call.body)),
  // What is paid back of a loan, with its interest, is an entry like any other.
  post('/loans/repayments', { body: record(entry) }, (call) => postNew(call, call.body)),

  post('/journal/:id/reverse', { body: reversal }, (call) => {
    // Read before anything is written: an unknown id ends here with 404, and both ways of
    // reversing below need the original.
    const original = readEntry(call, call.params.id) ?? refuseUnknown();
    const { id: reversalId, for_asset_id: assetId } = call.body;
    const reversal = assetId
      ? disposeOfAnother(call, original, assetId, { id: reversalId })
      : keepingCounts(call, () => reverseEntry(call, call.params.id, original, { id: reversalId }));
    // A replay under another id than the one asked for means that the entry had been reversed
    // already. A caller that sends no id gets already_reversed on every replay.
    return {
      id: reversal.id,
      original_id: call.params.id,
      replayed: reversal.replayed,
      already_reversed: reversal.replayed && reversal.id !== call.body.id,
    };
  }),

  post('/journal/:id/correct', { body: record({ ...entry, reason: text(1000, { min: 1 }) }) }, (call) => {
    const { reason, reference } = call.body;
    const original = readEntry(call, call.params.id) ?? refuseUnknown();
    const replacement = call.body.id ?? uuidv7();
    // A date that was sent wins over entry_date, and that over today. postByHand uses the same
    // order, so the reversal is dated by the day that the replacement will get.
    const { entry_date = call.today, date = entry_date } = call.body;
    // Days are compared as text below, which gives the order of time for year-month-day. For an
    // original of 2025-03-10 that can be reversed from 2025-04-01 on, a replacement of 2025-04-05
    // puts the reversal on 2025-04-05 too; a replacement of 2025-03-05 lies before the original
    // and leaves it on 2025-04-01.
    const [originalDay, reversedOn] = [String(original.date), reversalDay(call, String(original.date))];
    // Entries without a source type count as written by hand.
    if (original.source_type !== null && original.source_type !== 'manual') {
      refuse(409, 'NOT_MANUAL', 'Only an entry that was written by hand is corrected here.');
    }
    const reversal = reverseEntry(call, call.params.id, original, {
      // If the reversal can't have the day of the original, it gets that of the replacement: no month has one without the other.
      date: reversedOn > originalDay && date >= originalDay ? date : reversedOn,
      memo: reason,
      despite: 'statement',
    });
    // A replayed reversal is fine if the replacement exists too: then this is a repeat of the same
    // correction. If it doesn't, the entry was reversed in some other way, and posting a
    // replacement now would be a surprise. A repeat without the replacement's id also ends here,
    // since it gets a fresh uuid.
    if (reversal.replayed && !readEntry(call, replacement)) {
      refuse(409, 'ALREADY_REVERSED', 'This entry was reversed before. Post the replacement as a new entry.');
    }
    // The replacement has the original's number in its own, so whoever searches for that finds both.
    const number = reference?.trim() || (original.reference ? `${original.reference}-C` : undefined);
    // A reference that was sent is kept; otherwise an original numbered 17 gives 17-C, and one
    // without a number gives none.
    const { id, replayed } = postByHand(call, { ...call.body, id: replacement, reference: number }, call.params.id);
    // The comparison needs both entries, so it follows the posting. The original then keeps the id
    // of its replacement. A replay has nothing new to compare or keep.
    if (!replayed) {
      needSameMoney(call, call.params.id, id);
      keepDetails(call, call.params.id, { corrected_by: id });
    }
    return { id, original_id: call.params.id, replacement_id: id, reversal_id: reversal.id, replayed };
  }),
);

function postNew(call: Call, body: Entry) {
  const posted = postByHand(call, body);
  return { ...readEntry(call, posted.id), ...posted };
}

/**
 * A repeat is answered first, so it doesn't go through the currency and date checks a second time.
 * The third argument is the id of the entry being corrected, and is missing for an ordinary one.
 */
function postByHand(call: Call, body: Entry, corrects?: string) {
  const { id = uuidv7(), entry_date, date = entry_date ?? call.today, reference, memo, currency } = body;
  if (askedBefore(call, id, body)) return { id, replayed: true };
  needCurrency(call, currency);
  confirmDate(call, date);
  // A side that wasn't sent counts as zero, so a line with only a debit of 25.00 gets a credit of
  // 0.
  const lines = body.lines.map(
    (line): NewLine => ({
      account: line.account_id,
      party: line.party_id,
      memo: line.memo,
      debit: minorOf(call, line.debit ?? '0'),
      credit: minorOf(call, line.credit ?? '0'),
    }),
  );
  const posted = postJournal(call, { id, date, reference: reference?.trim() || undefined, memo, corrects, lines });
  if (!posted.replayed) recordChange(call, { entity: 'journal_entry', id, action: 'post' });
  return posted;
}

/**
 * Stands to the right of ??, so that the handlers go on only with an entry that was found.
 */
const refuseUnknown = () => refuse(404, 'ENTRY_NOT_FOUND', 'There is no such journal entry.');
