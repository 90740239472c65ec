import type { Phrase } from '../../core/phrases.ts';
import type { Command } from '../../shared/instructions/command.ts';
import type { CommandReview } from '../../shared/instructions/review.ts';

/** The dialog, for whoever leads through several instructions. */
export interface InstructionDesk {
  /** Between the text and what it came to. */
  readonly host: HTMLElement;
  /** Below the review, for what few need. */
  readonly foot: HTMLElement;
  /** The whole text. A new one clears the review. */
  text(): string;
  write(text: string): void;
  /** Empties the review: what was asked for it counts no more. */
  clear(): void;
  active(): boolean;
  say(phrase: Phrase): void;
  fail(error: unknown): void;
  /** Does one thing at a time; nothing while another is under way. */
  work(said: Phrase, run: () => Promise<unknown>): Promise<void>;
  /** Call it after adding buttons or fields: while something is under way they can't be used. */
  setControls(): void;
  /** Opens the dialog again, after a form has taken its place. */
  reopen(text: string): Promise<unknown>;
}

export interface InstructionPlan {
  /** The instruction of the text that is to be interpreted now, or why there is none. Fails for a text that can't be split. */
  next(text: string): Promise<{ readonly instruction: string } | { readonly refusal: Phrase }>;
  /** Other instructions of the text may have been recorded already. */
  hasSeveral(): boolean;
  /** The person writes another text. */
  rewritten(): void;
  /** It was prepared, whether it can go on or not. */
  prepared(review: CommandReview): void;
  /** A report or ledger was its answer. */
  answered(): void;
}

/** Fills the part of the review in which its own terms can be edited. */
export type DraftEditor = (host: HTMLElement, desk: ReviewDesk) => void;

/** One drawn review, for whatever lets the person change what was understood. */
export interface ReviewDesk {
  readonly review: CommandReview;
  /** The command as the person has it now. Fields write into it, and it is sent when it is validated again. */
  readonly edited: Command;
  /** Call it at every change: what was prepared can't be handed on any more. */
  changed(said?: Phrase): void;
  /** Has the edited command prepared anew, with the records that are chosen. Does nothing while something else is under way. */
  prepareEdited(said: Phrase): Promise<void>;
}
