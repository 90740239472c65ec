/*
 * Reads one credit note, shows it as a document in a dialog and offers to print it. The first read
 * finishes before the view opens, so if it fails no view appears and the caller gets the error.
 */
import type { Place } from '../../components/page.ts';
import { openRecordView } from '../../components/record-view.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import {
  bindReviewedDocumentActions,
  reviewedDocumentActions,
  reviewedDocumentBody,
} from '../../services/merchant-document-actions.ts';
import { creditNoteContent } from '../../services/papers/credit-note-document.ts';

/** Shows a credit note with each use of it, as it is printed. */
export async function viewCreditNote(
  place: Place,
  { id, number }: { readonly id: string; readonly number: string },
): Promise<void> {
  const dialog = place.dialog();
  // Shared by the shown and the printed content, so both are built for the same id, number and
  // currency, even where the note is read again.
  const selection = { id, reference: number, currency: summaryCurrency() ?? '' };
  const read = () => dialog.get(`/credit-notes/${encodeURIComponent(id)}`);
  const content = creditNoteContent(await read(), selection);
  openRecordView(dialog, {
    title: 'Credit note review',
    draw(body) {
      body.innerHTML = reviewedDocumentBody(content) + reviewedDocumentActions('Print credit note');
      bindReviewedDocumentActions(body, {
        isCurrent: dialog.active,
        getSource: read,
        getContent: (note) => creditNoteContent(note, selection),
        getSettings: () => dialog.get('/settings'),
      });
    },
  });
}
