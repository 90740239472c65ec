import { createModal, type Modal } from '../../core/modal.ts';
import type { Question } from '../../core/questions.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Transport } from '../../shared/http-client.ts';
import { commandReviewTransport, getFromServer } from '../api.ts';
import { documentLease } from '../document-delivery.ts';
import { liveSaleReview, type ReviewRecord } from '../live-sale-review.ts';
import { confirmReviewedAction } from '../owned-confirmation.ts';
import { ownedDialogWorkflow } from '../view-workflow.ts';
import {
  type HeldSubmission,
  type ReviewedRequest,
  type ReviewIntent,
  sendThrough,
  submitHeld,
} from './held-submission.ts';
import { bindReview, readReason, reviewMarkup } from './reviewed-submission-dialog.ts';

/**
 * A dialog that posts only what a person saw, and posts it once. `prepare` reads the actual records and says what the
 * dialog shows, asks and sends; the rest is the same for every such dialog:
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
  /** For whom it is held; by default for the session, the business and the sign-in. */
  identity?: readonly unknown[];
  /** Has the server review the request first. A draft with a review of its own is always confirmed there. */
  operation?: string;
  /** Whether the page that opened the dialog is still there. */
  parentActive?: () => boolean;
  /** Also a locked book forgets what is held, when the dialog closes with it. */
  forgetsWithLease?: boolean;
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
  get: Transport['get'];
}

/** One dialog. Markup comes from `html`; a field's name is that of its member in the request's body. */
export interface ReviewForm extends Pick<HeldSubmission<ReviewedRequest>, 'accepts' | 'verify' | 'isRefusal'> {
  title: string;
  /** Markup of what is about to be posted. */
  terms: string;
  reason?: WrittenReason;
  consents?: readonly Consent[];
  /** Markup of further fields. */
  fields?: string;
  /** Markup below the fields. */
  note?: string;
  /** The button takes something back that was posted. */
  danger?: boolean;
  texts: ReviewTexts;
  /** The dialog's own controls are in the page; their fields already show a held request. */
  ready?(form: HTMLFormElement): void;
  /** Reads the fields; what it throws is shown, and nothing is kept. */
  request(fields: FormData, reason: string): ReviewedRequest | Promise<ReviewedRequest>;
  question(request: ReviewedRequest): Question;
  /** After a refusal the fields can be corrected and sent anew. Otherwise the dialog has served its time. */
  staysOpen?: boolean;
  /** Begins the key of a new request, such as `asset-`. Without it and a key of the request's own, the road makes one. */
  key?: string;
  saved(answer: unknown): Saved;
}

export interface WrittenReason {
  label?: string;
  min?: number;
  max?: number;
  /** One line instead of three. */
  short?: boolean;
  refusal: string;
}

export interface Consent {
  name: string;
  label: string;
  /** Said when the box is empty; without it the person may choose. */
  refusal?: string | undefined;
}

export interface ReviewTexts extends Pick<HeldSubmission<ReviewedRequest>, 'offline' | 'unconfirmed' | 'unverified'> {
  /** On the button. */
  review: string;
  /** On the button while a request is held. */
  retry: string;
  /** While the request is on its way. */
  saving?: string;
  /** Follows the message of a failure that leaves the outcome open. */
  held?: string;
  /** Follows the message of a refusal. */
  refused?: string;
}

/** What the dialog says at the end. Without a text it closes. */
export interface Saved {
  text?: string;
  link?: { text: string; href: string };
  /** Shown for a moment above the page. */
  notice?: string;
  /** Lets the page behind go on, once the dialog has closed. */
  then?: (() => unknown) | undefined;
}

/** What every reversal of a document says. */
export const REVERSAL_TEXTS: ReviewTexts = {
  review: 'Review and confirm',
  retry: 'Retry same reversal',
  offline: 'Reconnect before confirming this reversal.',
  saving: 'Saving the reviewed reversal…',
  held: 'Keep the original details and retry the same reversal; do not create another.',
  refused: 'Close this review and re-enter the instruction against current records.',
  unconfirmed: 'The reversal outcome is unconfirmed. Keep the original request and reconcile Pending submissions.',
};

/** The request remembers its draft and its road: under another review the server would take it for another request. */
interface HeldRequest<Draft> extends ReviewedRequest {
  draft: Draft & ReviewDraft;
  transport: Transport;
}

type HeldRecord<Draft> = ReviewRecord<ReviewIntent<HeldRequest<Draft>>>;

/** Ends when the dialog is shown. */
export async function openReviewedSubmission<Draft extends object>(
  submission: ReviewedSubmission<Draft>,
): Promise<Modal> {
  const { kind, operation, identity = signIn(), parentActive = () => true, forgetsWithLease = false } = submission;
  const record: HeldRecord<Draft> = kind
    ? liveSaleReview(window, kind, identity)
    : { identity, intent: null, busy: false, refresh: null };
  const { intent } = record;
  const draft = intent ? intent.draft : structuredClone(submission.draft);
  const transport = intent ? intent.transport : commandReviewTransport(draft.command_review_id, { operation });

  const lease = documentLease();
  const owner = () => {
    const session = globalThis.ZarlenTenantSession;
    return [lease(), parentActive(), location.hash, session, session?.generation()];
  };
  const { flow, open } = ownedDialogWorkflow(owner, { ...transport, get: getFromServer });
  const form = await submission.prepare({ draft, held: intent !== null, get: flow.get });
  flow.assertActive();

  const modal = open(
    window,
    (markup, { onClose }) =>
      createModal(markup, {
        onClose() {
          if (forgetsWithLease && !lease()) Object.assign(record, { intent: null, identity: null });
          onClose();
        },
      }),
    reviewMarkup(form),
  );
  const submit = (fields: FormData) =>
    submitHeld<HeldRequest<Draft>>({
      ...form,
      ...form.texts,
      review: record,
      active: flow.active,
      async build() {
        const reason = readReason(form, fields);
        const key = form.key && form.key + newRequestId();
        return { ...(key && { key }), ...(await form.request(fields, reason)), draft, transport };
      },
      confirm: (request) =>
        confirmReviewedAction(flow.active, { danger: form.danger ?? false, ...form.question(request) }),
      send: (held) => sendThrough(flow, held),
    });
  bindReview({ form, modal, record, submit, active: flow.active, parentActive });
  return modal;
}

/** An id for a request or a record that it makes. */
export const newRequestId = (): string => browserPlatform().random.uuid();

/** The session, the business and the sign-in. */
function signIn(): readonly unknown[] {
  const session = globalThis.ZarlenTenantSession;
  return [session, session?.generation(), session?.context()?.tenantId, globalThis.__ZARLEN_API_TOKEN];
}
