import type { Dialog } from '../../components/page.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import type { TradeDocument } from '../../services/answers/trade-document-reading.ts';
import type { HeldRecord } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest, ReviewIntent } from '../../services/reviews/held-submission.ts';
import { reviewLatestDraft } from '../../services/stale-draft-review.ts';
import { ApiError } from '../../shared/api-error.ts';

export interface DraftParts<Document extends TradeDocument, Request extends ReviewedRequest> {
  readonly noun: 'invoice' | 'bill';
  /** The draft as it was opened; a new one has none. */
  readonly opened: Document | undefined;
  read(id: string): Promise<Document>;
  /** Whether the server's draft is what the request asked for. */
  isSavedAs(now: Document, intent: ReviewIntent<Request>): boolean;
  /** The accounts by which the lines of somebody else's revision are named. */
  readonly heads: Parameters<typeof reviewLatestDraft>[2];
  readonly texts: { readonly stale: string; readonly posted: string; readonly missing: string };
}

export interface SavedDraft<Document> {
  /** The dialog, which notices that somebody else has changed the draft. */
  readonly dialog: Dialog;
  /** What the next saving changes. */
  base(): Document | undefined;
  /** Whether the server may have another draft than the form shows. */
  isInDoubt(): boolean;
  /**
   * Looks at it. True when the form's request was saved and only its answer was lost: the same request gets that answer, and
   * saves nothing.
   */
  review(): Promise<boolean>;
}

/** Keeps the editor of a draft and the server's own record of it together, so that nobody's change is overwritten unseen. */
export function followSavedDraft<Document extends TradeDocument, Request extends ReviewedRequest>(
  dialog: Dialog,
  held: HeldRecord<Request>,
  { noun, opened, read, isSavedAs, heads, texts }: DraftParts<Document, Request>,
): SavedDraft<Document> {
  let base = opened;
  let isStale = false;

  /** Somebody else's revision becomes the base of what is typed here, if the person takes it as such. */
  async function takeLatest(id: string): Promise<void> {
    const latest = await read(id);
    if (latest.status !== 'draft') throw new Error(texts.posted);
    if (!(await reviewLatestDraft(latest as Fields, noun, heads)) || !dialog.active()) return;
    base = latest;
    isStale = false;
    held.refresh?.();
    dialog.toast('Your fields now change the latest draft. Review them, then save.');
  }

  return {
    dialog: {
      ...dialog,
      async put(...call) {
        try {
          return await dialog.put(...call);
        } catch (error) {
          if (!(error instanceof ApiError && CHANGED.has(error.code))) throw error;
          isStale = true;
          throw new ApiError(texts.stale, error);
        }
      },
    },
    base: () => base,
    isInDoubt: () => isStale || held.intent?.uncertain === true,
    async review() {
      const { intent } = held;
      if (held.busy) return false;
      if (!intent) {
        if (opened && isStale) await takeLatest(opened.id);
        return false;
      }
      const now = await read(opened?.id ?? String(intent.body.id)).catch((error: unknown) => {
        throw error instanceof ApiError && error.status === 404 ? new Error(texts.missing) : error;
      });
      if (!opened || isSavedAs(now, intent)) return true;
      if (now.status !== 'draft') throw new Error(texts.posted);
      // It never arrived, or somebody has changed the draft since. What was typed is still there.
      held.intent = null;
      isStale = now.revision !== base?.revision;
      held.refresh?.();
      dialog.toast(isStale ? texts.stale : NOT_SAVED, 'warn');
      return false;
    },
  };
}

const CHANGED: ReadonlySet<unknown> = new Set(['STALE_DRAFT', 'DOCUMENT_POSTED']);
const NOT_SAVED = 'Your change is not saved. Your fields are preserved; save them again.';
