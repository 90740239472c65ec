import { isRecord } from '../../../packages/shared/record.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { postToServer } from '../../services/api.ts';
import { isSaved, readOutcome } from '../../services/command-draft-handoff.ts';
import { forgetVoiceDraft } from '../../services/commands/shell-qv-words.ts';
import { type DocumentLease, documentLease } from '../../services/document-delivery.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { listen } from '../../shared/events.ts';
import type { CommandReview } from '../../shared/instructions/review.ts';
import { splitSpokenInstructions } from '../../shared/instructions/split-instructions.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { onRelease } from '../../shared/release-events.ts';

/**
 * The instructions of one text, which are worked through one after the other. Each is reviewed and posted by itself: what one
 * of them led to says nothing about the others, and none chooses a record for another.
 */
export interface InstructionGroup {
  readonly original: string;
  readonly parts: readonly string[];
  /** One for each part. */
  readonly steps: InstructionStep[];
  /** Which of them is being worked on. */
  selected: number;
  /** The person wants to find them again after a reload. */
  recoveryEnabled: boolean;
  /** False once the session, the business or the page is another. */
  readonly active: DocumentLease;
  /** Is told of each change. */
  watch?: () => void;
}

export interface InstructionStep {
  /** Stands beside it, for the person. */
  readonly state: string;
  /** The server's latest review of it. */
  readonly reviewId: string | null;
  /**
   * `blocked`: something was sent, and the server hasn't said yet what became of it. `approval`: saved, and a manager has to
   * agree. `shown`: its answer was a report or ledger.
   */
  readonly progress: 'open' | 'blocked' | 'saved' | 'approval' | 'shown';
}

/** All that is kept for a reload: no review and no choice, so each open action is reviewed anew. */
export interface InstructionSnapshot {
  readonly version: 1;
  readonly original: string;
  readonly selected: number;
  readonly steps: readonly {
    readonly reviewId: string | null;
    readonly state: string;
    readonly saved: boolean;
    readonly navigated: boolean;
  }[];
}

const PLAN = 'instruction-plan';

/** The one of this page. */
let current: InstructionGroup | null = null;
let isBound = false;

export const isLive = (group: InstructionGroup): boolean => group === current && group.active();

export const isSavedStep = ({ progress }: InstructionStep): boolean => progress === 'saved' || progress === 'approval';

export const isRemaining = (step: InstructionStep): boolean => !isSavedStep(step) && step.progress !== 'shown';

/** Those that are under way for this text, or a new group. Fails for a text that can't be split. */
export function accountingInstructionGroup(original: string): InstructionGroup {
  bind();
  const isSame = current?.original === original && current.steps.some(isRemaining);
  if (current && isSame && isLive(current)) return current;
  const parts = splitSpokenInstructions(original, { today: fiscalToday(), currency: summaryCurrency() ?? '' });
  current = {
    original,
    parts,
    selected: 0,
    recoveryEnabled: false,
    active: documentLease(),
    steps: parts.map(() => ({ state: 'Not looked at yet', reviewId: null, progress: 'open' })),
  };
  return current;
}

/** The person comes back: to what can go on, before what waits for an answer. */
export function selectRemaining(original: string): void {
  if (current?.original !== original) return;
  const { steps } = current;
  const open = steps.findIndex(({ progress }) => progress === 'open');
  const next = open < 0 ? steps.findIndex(isRemaining) : open;
  if (next >= 0) current.selected = next;
}

/** It was prepared, whether it can go on or not. */
export function rememberInstructionReview(
  group: InstructionGroup,
  index: number,
  review: CommandReview,
): Promise<void> {
  return remember(group, index, {
    state: review.status === 'ready' ? 'Ready' : 'Something is missing',
    reviewId: review.command_review_id ?? null,
    progress: 'open',
  });
}

/** Its answer was a report or ledger. */
export function rememberInstructionNavigation(group: InstructionGroup, index: number): Promise<void> {
  return remember(group, index, { state: 'Workspace navigation requested', progress: 'shown' });
}

async function remember(group: InstructionGroup, index: number, change: Partial<InstructionStep>): Promise<void> {
  const before = group.steps[index];
  if (!before || !isLive(group)) return;
  const said = wordsLeft(group);
  group.steps[index] = { ...before, ...change };
  group.watch?.();
  if (wordsLeft(group) !== said) await forgetVoiceDraft(said, wordsLeft(group));
  // Once nothing is left, there is nothing to come back to.
  if (group.recoveryEnabled)
    await (group.steps.some(isRemaining) ? keepInstructions(group, index) : discardInstructions());
}

// What became of them

/**
 * An instruction is about to be read anew. Its earlier review is withdrawn, so that a form which still stands open somewhere
 * can't post it as well; if it has led to a record already, the step says so.
 */
export async function takeUpAgain(group: InstructionGroup, index: number): Promise<void> {
  if (group.recoveryEnabled) await learnKept(group);
  const { reviewId, progress } = group.steps[index] ?? {};
  if (!reviewId || progress === 'shown') return;
  const path = `/ai-entry/commands/reviews/${encodeURIComponent(reviewId)}/withdraw`;
  const { withdrawn } = fieldsOf(await postToServer(path, {}));
  const free = { progress: 'open', reviewId: null } as const;
  await remember(group, index, withdrawn === true ? free : standingOf(await readOutcome(reviewId), reviewId));
}

/** After a reload: what the server says of each. */
export async function verifyInstructions(group: InstructionGroup): Promise<void> {
  for (const [index, { reviewId }] of group.steps.entries()) {
    if (!reviewId) continue;
    const outcome = await readOutcome(reviewId).catch(() => ({}));
    if (!isLive(group)) return;
    await remember(group, index, standingOf(outcome, reviewId));
  }
}

type Outcome = Awaited<ReturnType<typeof readOutcome>>;

function standingOf(outcome: Outcome, reviewId: string): Partial<InstructionStep> {
  const { id, posting_allowed, state, status } = outcome;
  const blocked = (reason: string) => ({ state: reason, progress: 'blocked' }) as const;
  if (id !== reviewId || posting_allowed !== false) {
    return blocked('Not known: look whether it is saved before you enter it again');
  }
  if (isSaved(outcome)) {
    if (status === 'pending_approval') return { state: 'Saved; approval pending', progress: 'approval' };
    return { state: status === 'draft' ? 'Draft saved' : 'Saved', progress: 'saved' };
  }
  if (state === 'saved') return blocked(UNPROVEN);
  return state === 'prepared' ? {} : blocked('Not known whether it is saved. See Pending submissions');
}

const UNPROVEN = 'Look whether it is saved before you go on. See Pending submissions, too.';

function bind(): void {
  if (isBound) return;
  isBound = true;
  onRelease(window, 'document', () => {
    const released = current;
    current = null;
    released?.watch?.();
  });
  listen(window, 'zarlen:command-result', async ({ reviewId, originReviewId }) => {
    // Terms that were edited in the form may have got a review of their own.
    const reviews = [originReviewId, reviewId];
    const group = current;
    const index = group?.steps.findIndex((step) => step.reviewId !== null && reviews.includes(step.reviewId)) ?? -1;
    if (!group || index < 0) return;
    const keep = (change: Partial<InstructionStep>) => remember(group, index, change).catch(() => {});
    void keep({ state: 'Not known yet whether it is saved', progress: 'blocked', reviewId });
    const standing = await readOutcome(reviewId).then(
      (outcome) => standingOf(outcome, reviewId),
      (error: unknown) => ({ state: reasonOf(error), progress: 'blocked' as const }),
    );
    await keep(standing.progress ? standing : { state: UNPROVEN });
  });
}

// The words that an entry box offers again

/** As they can be reviewed again, without those that are recorded. */
function wordsLeft({ original, parts, steps }: InstructionGroup): string {
  const left = parts.filter((_, index) => steps[index] && !isSavedStep(steps[index]));
  return left.length === parts.length ? original.trim() : left.join('\n---\n');
}

// Keeping them for a reload

export function instructionSnapshot({ original, selected, steps }: InstructionGroup): InstructionSnapshot {
  return {
    version: 1,
    original,
    selected,
    steps: steps.map((step) => ({
      reviewId: step.reviewId,
      state: step.state,
      saved: isSavedStep(step),
      navigated: step.progress === 'shown',
    })),
  };
}

/** Fails for what doesn't fit its own text. */
export function restoreInstructionSnapshot(snapshot: unknown): InstructionGroup {
  if (!isRecord(snapshot) || snapshot.version !== 1 || typeof snapshot.original !== 'string') throw new Error(INVALID);
  const { original, selected, steps } = snapshot;
  if (!Array.isArray(steps)) throw new Error(INVALID);
  const group = accountingInstructionGroup(original);
  const isWhole = steps.length === group.parts.length && steps.every(isRecord);
  if (!isWhole || !Number.isInteger(selected) || !(Number(selected) in group.parts)) {
    throw new Error('The saved instruction plan is incomplete.');
  }
  group.selected = Number(selected);
  group.steps.splice(0, steps.length, ...steps.map(restoredStep));
  return group;
}

const INVALID = 'The saved instruction plan is invalid. Re-enter the original instructions.';

function restoredStep({ reviewId: kept, saved, navigated }: Record<string, unknown>): InstructionStep {
  const reviewId = isDocumentId(kept) ? kept : null;
  // It counts as saved once the server has said so.
  if (saved) return { reviewId, state: 'Not known yet whether it is saved', progress: 'blocked' };
  return { reviewId, state: 'Restored; review again', progress: navigated ? 'shown' : 'open' };
}

/** `changed` is the step that this page knows best. */
export async function keepInstructions(group: InstructionGroup, changed = -1): Promise<void> {
  if (group.recoveryEnabled) await learnKept(group, changed);
  if (isLive(group)) await drafts().saveCommandState(PLAN, instructionSnapshot(group));
}

/** Another tab may have gone on with the same instructions: what it has reviewed or recorded counts here too. */
async function learnKept(group: InstructionGroup, changed = -1): Promise<void> {
  const kept = await keptInstructions();
  if (!isRecord(kept) || kept.original !== group.original || !Array.isArray(kept.steps)) return;
  for (const [index, known] of group.steps.entries()) {
    const other: unknown = kept.steps[index];
    const isNews = isRecord(other) && isDocumentId(other.reviewId) && other.reviewId !== known.reviewId;
    if (isNews && index !== changed && isRemaining(known)) group.steps[index] = restoredStep(other);
  }
}

/** Undefined when there are none. */
export const keptInstructions = async (): Promise<unknown> => drafts().loadCommandState(PLAN);

export const discardInstructions = async (): Promise<void> => drafts().discardCommandState(PLAN);

function drafts() {
  if (globalThis.ZarlenCommandDrafts) return globalThis.ZarlenCommandDrafts;
  throw new Error('A part of the application did not load. Reload the page.');
}

// An instruction that leans on another

const REFERS_BACK = [
  /\b(?:same|above|previous|that|this)\s+(?:customer|supplier|invoice|bill|order|payment|job|booking|item|account|amount|balance)\b/i,
  /\b(?:pay|settle|reverse|return|invoice)\s+(?:it|them)\b/i,
  /\b(?:usi|us\s+hi|pichl[aeiy]|upar\s+wal[aeiy])\b/i,
  /(?:اسی|پچھلا|پچھلے|پچھلی|مذکورہ)\s*(?:گاہک|سپلائر|بل|انوائس|رقم|آرڈر)/,
];

/** Why an instruction can't be read yet; null for one that says itself whom and what it means. */
export function instructionDependencyQuestion({ parts, steps }: InstructionGroup, index: number): string | null {
  const text = (parts[index] ?? '').replace(/"(?:\\.|[^"\\])*"/gs, ' ');
  if (!REFERS_BACK.some((pattern) => pattern.test(text))) return null;
  const earlier = steps.slice(0, index);
  if (earlier.some(({ progress }) => progress === 'approval')) {
    return 'The one before waits for a manager’s approval. Wait for it, then say the name or number again.';
  }
  if (!earlier.every(isSavedStep)) {
    return 'It isn’t known whether the one before was saved. Look first, then say the name or number again.';
  }
  return 'Say the name or number again: “the same” or “it” isn’t clear here.';
}
