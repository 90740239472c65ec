import { createModal, type Modal } from '../../core/modal.ts';
import type { Transport } from '../../shared/http-client.ts';
import { signedIn } from '../../shared/owner-snapshot.ts';
import { commandReviewTransport, getFromServer } from '../api.ts';
import { documentLease } from '../document-delivery.ts';
import { ownedDialogWorkflow } from '../view-workflow.ts';
import {
  type FormPlace,
  type FormTexts,
  type HeldForm,
  type HeldRecord,
  heldRecord,
  newRequestId,
  openHeldForm,
} from './held-form.ts';
import type { ReviewedRequest } from './held-submission.ts';

/**
 * A dialog that posts only what a person saw. `prepare` reads the actual records and says what the dialog shows, asks and
 * sends; the server reviews the request before it is sent, and the rest is as in `openHeldForm`:
 *
 * ```ts
 * openReviewedSubmission({
 *   draft,
 *   kind: `asset:${draft.asset_id}`,
 *   operation: 'asset.dispose',
 *   async prepare({ draft, get }) {
 *     const asset = readAsset(await get(`/fixed-assets/${draft.asset_id}`));
 *     return { title: 'Review asset disposal', terms: html`<p>${asset.name}</p>`, request: …, question: …, … };
 *   },
 * });
 * ```
 */
export interface ReviewedSubmission<Draft extends object> {
  draft: Draft & ReviewDraft;
  /**
   * Names the request that is held while its outcome is open: whoever opens this kind again finds it, whatever draft
   * they bring. Without a kind it is forgotten when the dialog closes.
   */
  kind?: string;
  /** Names for whom the request is held; by default for the session, the business and the sign-in. */
  identity?: readonly unknown[];
  /** Has the server review the request first. A draft with a review of its own is always confirmed there. */
  operation?: string;
  /** Whether the page that opened the dialog is still there. */
  parentActive?: () => boolean;
  /** The held request is forgotten with a locked book, too, when that closes the dialog. */
  forgetsWithLease?: boolean;
  /** The dialog was closed, whatever became of the request. */
  closed?: (() => unknown) | undefined;
  /** Reads through `get`, which fails once the dialog's owner has gone. What this throws, the caller shows. */
  prepare(opening: Opening<Draft>): ReviewForm | Promise<ReviewForm>;
}

export interface ReviewDraft {
  /** The server's review of the instruction from which the draft came. */
  command_review_id?: string | null;
}

export interface Opening<Draft> {
  /** The given draft, or that of the held request. */
  draft: Draft;
  /** A request is held, so the records may already show what it did. */
  held: boolean;
  /** The body of the held request. A field without a name is filled from it. */
  sent: ReviewedRequest['body'] | undefined;
  get: Transport['get'];
}

/** What the dialog of a reviewed submission shows and sends. Markup comes from `html`. */
export interface ReviewForm extends HeldForm {
  /** Begins the key of a new request, such as `asset-`. Where neither it nor the request gives one, `submission-recovery.ts` does. */
  key?: string;
}

/** The texts of every reversal of a document. */
export const REVERSAL_TEXTS: FormTexts = {
  send: 'Reverse',
  retry: 'Retry same reversal',
  offline: 'Reconnect before confirming this reversal.',
  saving: 'Saving…',
  held: 'Keep the original details and retry the same reversal; do not create another.',
  refused: 'Close this review and re-enter the instruction against current records.',
  unconfirmed: 'It isn’t known whether this was taken back. Look under Pending submissions before you try again.',
};

/** The request remembers its draft and its road: under another review the server would take it for another request. */
interface DraftRequest<Draft> extends ReviewedRequest {
  draft: Draft & ReviewDraft;
  transport: Transport;
}

/** Ends when the dialog is shown. */
export async function openReviewedSubmission<Draft extends object>(
  submission: ReviewedSubmission<Draft>,
): Promise<Modal> {
  const { kind, operation, identity = signedIn(), parentActive = () => true, forgetsWithLease = false } = submission;
  const record: HeldRecord<DraftRequest<Draft>> = kind
    ? heldRecord(kind, identity)
    : { identity, intent: null, busy: false, refresh: null };
  const { intent } = record;
  const draft = intent ? intent.draft : structuredClone(submission.draft);
  const transport = intent ? intent.transport : commandReviewTransport(draft.command_review_id, { operation });

  const lease = documentLease();
  const owner = () => [lease(), parentActive(), location.hash, ...signedIn()];
  const { flow, open } = ownedDialogWorkflow(owner, { ...transport, get: getFromServer });
  const form = await submission.prepare({
    draft,
    held: intent !== null,
    sent: intent?.body,
    get: flow.get,
  });
  flow.assertActive();

  const place: FormPlace = {
    ...flow,
    open: (markup, options) =>
      open(
        window,
        (content, { onClose }) =>
          createModal(content, {
            ...options,
            onClose() {
              if (forgetsWithLease && !lease()) Object.assign(record, { intent: null, identity: null });
              onClose();
              options?.onClose?.();
            },
          }),
        markup,
      ),
  };
  return openHeldForm(
    place,
    record,
    {
      endsWithRefusal: true,
      ...form,
      async request(fields, reason) {
        const key = form.key && form.key + newRequestId();
        return { ...(key && { key }), ...(await form.request(fields, reason)), draft, transport };
      },
      saved(answer, sent) {
        const { after, ...end } = form.saved(answer, sent);
        return { ...end, after: after && (() => parentActive() && after()) };
      },
    },
    { onClose: () => void submission.closed?.() },
  );
}
