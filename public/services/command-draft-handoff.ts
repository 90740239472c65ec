import { isRecord } from '../../packages/shared/record.ts';
import { listen } from '../shared/events.ts';
import { handoffRoute } from '../shared/instructions/workflows.ts';
import { onRelease } from '../shared/release-events.ts';
import { fieldsOf } from './answers/answer-reading.ts';
import { getFromServer } from './api.ts';
import { type DocumentLease, documentLease } from './document-delivery.ts';
import { isDocumentId } from './document-identity.ts';
import type { CommandDrafts } from './recovery/command-drafts.ts';

/** What the server made of an instruction that somebody has read through: the form that takes it knows its fields. */
export interface CommandDraft extends Readonly<Record<string, unknown>> {
  readonly command_review_id: string;
}

interface Handoff {
  readonly operation: string;
  readonly draft: CommandDraft;
  readonly route: string;
}

const MOST_IN_MEMORY = 8;
const NOT_AGAIN =
  'This may be saved already. Look on its list and under Pending submissions before you say or write it again.';
const EXPIRED = 'This command draft expired. Re-enter the instruction in the current business.';

/** The drafts that this page has handed over, by their review, with the session for which they are there. */
const handed = new Map<string, { readonly handoff: Handoff; readonly lease: DocumentLease }>();
/** The reviews of which the person knows that they are done. */
const told = new Set<string>();
let isBound = false;

/** Leads to the form that finishes a reviewed instruction. The draft waits there for a day, also for a page that is loaded anew. */
export async function handoffCommandDraft(operation: string, draft: CommandDraft, route: string): Promise<void> {
  bind();
  const lease = documentLease();
  // Drafts are kept under ids in small letters.
  const id = String(draft.command_review_id).toLowerCase();
  if (!lease() || !isDocumentId(id) || handoffRoute(operation) !== route) {
    throw new Error('Review an actual supported command in the current business.');
  }
  const handoff: Handoff = { operation, draft: structuredClone(draft), route };
  await drafts().saveCommandState(`handoff:${id}`, handoff);
  if (!lease()) throw new Error('The current business changed before draft navigation.');
  handed.set(id, { handoff, lease });
  const [first] = handed.keys();
  if (handed.size > MOST_IN_MEMORY && first) handed.delete(first);
  const go = () => location.assign(`#${route}?command=${id}`);
  // Leaving the review asks nothing: what was typed there goes along.
  if (globalThis.ZarlenDismissal) globalThis.ZarlenDismissal.handoff(go);
  else go();
}

/**
 * The draft that the address names, for a form that takes these operations; null when it names none. Whatever may already
 * have been saved is refused, and so is what was meant for another form, business or day. A form with a draft reads from the
 * server alone, and writes through `commandReviewTransport`.
 */
export async function takeCommandDraft(
  operations: readonly string[],
  params: URLSearchParams,
): Promise<(CommandDraft & { readonly operation: string }) | null> {
  bind();
  const id = params.get('command');
  if (!id || told.has(id)) return null;
  if (!isDocumentId(id)) throw new Error('These words can’t be found any more. Say or write it again.');
  const lease = documentLease();
  const known = handed.get(id);
  const handoff = known?.handoff ?? (await drafts().loadCommandState(`handoff:${id}`));
  const isOurs = isHandoff(handoff) && operations.includes(handoff.operation) && (known?.lease() ?? true) && lease();
  const isHere = isHandoff(handoff) && handoff.route === handoffRoute(handoff.operation) && isOpen(handoff.route);
  // Of what is saved nothing is kept here. "Enter it again" would post it twice.
  if (!handoff && (await isUnderWay(id))) refuseAgain(id);
  if (!isOurs || !isHere) throw new Error(EXPIRED);

  const { draft, operation } = handoff;
  const outcome = await readOutcome(draft.command_review_id);
  if (!lease()) throw new Error('The business changed before command recovery.');
  if (outcome.id !== draft.command_review_id || outcome.operation !== operation || outcome.posting_allowed !== false) {
    throw new Error('These words could not be checked. Say or write it again.');
  }
  if (isSaved(outcome)) await forget(id);
  if (outcome.can_resume !== true || outcome.state !== 'prepared') refuseAgain(id);
  handed.set(id, { handoff, lease });
  return { ...structuredClone(draft), operation };
}

/**
 * Says once that this was saved already, and takes the draft out of the address: whoever tries again or loads the page anew gets
 * the empty form.
 */
function refuseAgain(id: string): never {
  told.add(id);
  history.replaceState(history.state, '', location.hash.split('?')[0]);
  throw new Error(NOT_AGAIN);
}

function bind(): void {
  if (isBound) return;
  isBound = true;
  onRelease(window, 'document', () => handed.clear());
  listen(window, 'zarlen:command-result', async ({ reviewId, originReviewId }) => {
    for (const [id, { handoff, lease }] of [...handed]) {
      if (handoff.draft.command_review_id !== (originReviewId ?? reviewId)) continue;
      // If the server can't be asked what became of the review, its draft stays until it expires.
      const outcome = await readOutcome(reviewId).catch(() => ({}));
      if (lease() && isSaved(outcome)) await forget(id);
    }
  });
}

/** What became of a review, as the server knows it. */
export const readOutcome = async (id: string) =>
  fieldsOf(await getFromServer(`/ai-entry/commands/reviews/${encodeURIComponent(id)}`));

const isUnderWay = async (id: string) => {
  const { state = 'prepared' } = await readOutcome(id).catch(() => fieldsOf(null));
  return state !== 'prepared';
};

/** Whether a review led to a record. */
export const isSaved = ({ state, record_ids }: Readonly<Record<string, unknown>>) =>
  state === 'saved' && Object.keys(fieldsOf(record_ids)).length > 0;

async function forget(id: string): Promise<void> {
  handed.delete(id);
  await drafts().discardCommandState(`handoff:${id}`);
}

const isOpen = (route: string) => location.hash.split('?')[0] === `#${route}`;

function isHandoff(value: unknown): value is Handoff {
  return isRecord(value) && isRecord(value.draft) && isDocumentId(value.draft.command_review_id);
}

function drafts(): CommandDrafts {
  if (!globalThis.ZarlenCommandDrafts) throw new Error(EXPIRED);
  return globalThis.ZarlenCommandDrafts;
}
