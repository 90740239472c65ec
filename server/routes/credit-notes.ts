/*
 * Issues, lists, redeems and voids the credit notes of customers. Each writing route hands the
 * work to the ledger, records the change for the audit unless it was a replay, and answers with
 * the note read afresh, the journal entry of this very step and whether it was replayed. Issuing
 * and voiding go through `correction`, redeeming doesn't.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { correction } from '../business/approvals.ts';
import { recordChange } from '../business/audit.ts';
import { day, id, oneOf, optional, record, text } from '../http/read.ts';
import { defineRoutes, get, patch, post } from '../http/route.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { amount, minorOf } from '../ledger/amounts.ts';
import { needCurrency } from '../ledger/money/money-source.ts';
import {
  CREDIT_NOTES,
  issueCreditNote,
  listCreditNotes,
  readCreditNote,
  redeemCreditNote,
  voidCreditNote,
} from '../ledger/sales/credit-notes.ts';

/** Credits that customers were given, and what became of them. */

const note = record({
  id: optional(id),
  party_id: id,
  issued_at: optional(day),
  currency: optional(text(3)),
  amount,
  reason: optional(text(2000)),
});

const use = record({
  id: optional(id),
  amount,
  kind: optional(oneOf('sale', 'invoice')),
  document_id: optional(id),
  sale_id: optional(id),
});

export default defineRoutes(
  get('/credit-notes', { query: CREDIT_NOTES.query }, (call) => listCreditNotes(call, call.query)),
  get('/credit-notes/:id', (call) => readCreditNote(call, call.params.id)),

  post(
    '/credit-notes',
    { body: note },
    correction('/credit-notes', (call) => {
      // An id sent by the caller lets a repeated request be recognised. Without one each request
      // gets a new id, and a second try counts as another note.
      const { id: noteId = uuidv7(), issued_at: date = call.today, party_id: partyId, currency, reason } = call.body;
      needCurrency(call, currency);
      confirmDate(call, date);
      // Amounts go to the ledger in minor units.
      const amountMinor = minorOf(call, call.body.amount);
      const { replayed } = issueCreditNote(call, { id: noteId, partyId, date, amountMinor, reason });
      // A replay changed nothing, so a second audit record would tell of a note that was never
      // issued.
      if (!replayed) recordChange(call, { entity: 'credit_note', id: noteId, action: 'post' });
      const saved = readCreditNote(call, noteId);
      return { ...saved, entry_id: saved.journal_entry_id, replayed };
    }),
  ),

  post('/credit-notes/:id/redeem', { body: use }, (call) => {
    // Defaults are filled in from left to right, so `sale_id` has to stand before `document_id`. A
    // body with only `sale_id` S becomes the document `{ kind: 'sale', id: S }`; with neither id
    // there is no document, whatever the kind says.
    const { id: useId = uuidv7(), sale_id, kind = 'sale', document_id = sale_id } = call.body;
    const { entryId, replayed } = redeemCreditNote(call, call.params.id, {
      id: useId,
      amountMinor: minorOf(call, call.body.amount),
      document: document_id === undefined ? undefined : { kind, id: document_id },
    });
    if (!replayed) recordChange(call, { entity: 'credit_note', id: call.params.id, action: 'update' });
    return { ...readCreditNote(call, call.params.id), entry_id: entryId, replayed };
  }),

  patch(
    '/credit-notes/:id/void',
    { body: record({ reason: text(2000, { min: 1 }) }) },
    correction('/credit-notes/:id/void', (call) => {
      const { id: noteId } = call.params;
      const { replayed } = voidCreditNote(call, noteId, call.body.reason.trim());
      if (!replayed) recordChange(call, { entity: 'credit_note', id: noteId, action: 'reverse' });
      // `void_entry_id` is renamed to `entry_id`, so callers find the entry under the same name
      // after each of the three steps.
      const { void_entry_id, ...voided } = readCreditNote(call, noteId);
      return { ...voided, entry_id: void_entry_id, replayed };
    }),
  ),
);
