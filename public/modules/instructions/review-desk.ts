import type { Phrase } from '../../core/phrases.ts';
import type { Command } from '../../shared/instructions/command.ts';
import type { CommandReview, Selections, SuggestedEntry } from '../../shared/instructions/review.ts';
import type { Adapter } from '../../shared/instructions/workflows.ts';

/**
 * What the review of an instruction is made of, besides its frame. A further editor is a file of its own, and a line here:
 *
 *   export const expenseEditor: DraftEditor = (host, { edited, changed }) => { … };
 */
export interface ReviewUnits {
  /** By the adapter of the workflow. Where there is none, the person chooses among records and validates them. */
  readonly editors: Readonly<Partial<Record<Adapter, DraftEditor>>>;
  /** Adds the proposed debit and credit lines to the host. */
  readonly suggestedEntry?: (host: HTMLElement, proposed: { entry?: SuggestedEntry; currency: string }) => void;
  /** Understands what somebody says to put a draft right: "not 1500, 2000". */
  readonly correct?: (said: string, draft: Corrected & { readonly review: CommandReview; today: string }) => Correction;
}

export const REVIEW_UNITS: ReviewUnits = { editors: {} };

/** Fills the part of the review in which its own terms can be edited. */
export type DraftEditor = (host: HTMLElement, desk: ReviewDesk) => void;

/** One drawn review, for whatever lets the person change what was understood. */
export interface ReviewDesk {
  readonly review: CommandReview;
  /** The command as the person has it now. Fields write into it, and it is sent when it is validated again. */
  readonly edited: Command;
  /** Belongs to every change: what was prepared can't be handed on any more. */
  changed(said?: Phrase): void;
  /** Has the edited command prepared anew, with the records that are chosen. Does nothing while something else is under way. */
  prepareEdited(said: Phrase): Promise<void>;
}

interface Corrected {
  readonly command: Command;
  readonly selections: Selections;
}

/** `applied` says in a few words what has changed. */
export type Correction = { readonly error: string } | (Corrected & { readonly applied: readonly string[] });
