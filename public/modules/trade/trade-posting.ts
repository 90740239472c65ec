import type { Place } from '../../components/page.ts';
import { factList } from '../../components/record-view.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type TradeDocument, totalOf } from '../../services/answers/trade-document-reading.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { filedReturnNote } from '../../services/taxes/filed-return-note.ts';
import type { TradeKind } from './trade-kind.ts';

interface PostingRequest<Document> extends ReviewedRequest {
  readonly document: Document;
}

/** Posts the very revision of a draft that the person sees: from then on it is owed. `read` was read a moment ago. */
export function openTradePosting<Document extends TradeDocument>(
  place: Place,
  kind: TradeKind<Document>,
  read: Document,
  posted: () => unknown,
): void {
  const { texts } = kind;
  const held = heldRecord<PostingRequest<Document>>(kind.heldAs('post', read.id));
  const document = held.intent?.document ?? read;
  const { id, total, currency, date, revision } = document;
  if (!held.intent && document.status !== 'draft') throw new Error(texts.notDraft);
  const dialog = place.dialog();
  const path = `${kind.path}/${encodeURIComponent(id)}`;
  openHeldForm<PostingRequest<Document>>(dialog, held, {
    title: texts.post,
    terms: html`${safeHtml(
      factList([
        ['Document', kind.numberOf(document)],
        ['Party', kind.partyOf(document)],
        ['Total', fmt.money(total, currency, date)],
      ]),
    )}`,
    texts: { send: 'Post', retry: 'Retry same posting', unconfirmed: texts.unposted },
    // A draft may have waited until the tax return for its day was filed.
    ready: (form) => void filedReturnNote(date).then((note) => note && form.querySelector('.facts')?.after(note)),
    // What would be posted is no longer what was reviewed.
    endsWithRefusal: true,
    outdated: posted,
    request: () => ({ path: `${path}/post`, document, body: { expected_revision: revision } }),
    accepts: (answer) => Boolean(kind.posted(answer, document)),
    async verify() {
      const now = kind.read(await dialog.get(path), id);
      return now.status !== 'draft' && Boolean(now.posted_entry_id) && totalOf(now) === totalOf(document);
    },
    saved: () => ({ notice: texts.posted, after: posted }),
  });
}
