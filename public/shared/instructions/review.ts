import { isRecord } from '../../../packages/shared/record.ts';
import type { Phrase } from '../fill-message.ts';
import type { Command } from './command.ts';
import type { AnyDraft } from './drafts.ts';
import type { Adapter } from './workflows.ts';

// What the server answers about instructions. Amounts and quantities are decimal text, days are YYYY-MM-DD.

/** GET /ai-entry/commands */
export interface CommandCatalogue {
  version: 1;
  /** The operations that the server understands. The person need not be allowed to do them all. */
  operations: readonly string[];
  /** Besides the server's own reader, a provider can be asked. */
  provider_available: boolean;
}

/** Every answer to an instruction says that it posts nothing, and that somebody has to read it through. */
export interface NonPosting {
  version: 1;
  posting_allowed: false;
  review_required: true;
}

export const NON_POSTING: NonPosting = { version: 1, posting_allowed: false, review_required: true };

export const isNonPosting = (answer: unknown): answer is NonPosting & Record<string, unknown> =>
  isRecord(answer) && answer.version === 1 && answer.posting_allowed === false && answer.review_required === true;

/** POST /ai-entry/commands */
export interface InterpretRequest {
  text: string;
  mode: 'deterministic' | 'provider';
}

export interface CommandInterpretation extends NonPosting {
  command: Command;
}

/** POST /ai-entry/commands/prepare */
export interface PrepareRequest {
  command: Command;
  selections: Selections;
}

/**
 * The records that the person chose, by the key of the entity: `entity` for the party or main record, `document` for the
 * document that is meant or settled (`on_account` for none), `line:0` and so on for the lines, `payment` for where the
 * money goes.
 */
export type Selections = Record<string, string>;

/** The command, matched against the records that the business has now. */
export interface CommandReview extends NonPosting {
  /** `ready`: the draft can be handed on as it is. Otherwise `requirements` say what is missing. */
  status: 'ready' | 'needs_clarification';
  workflow: CommandWorkflow;
  /** The instruction's terms as the server has normalised them. */
  command: Command;
  /** The records that were meant, of which the person may choose others. */
  entities: readonly ReviewEntity[];
  requirements: readonly string[];
  date: string;
  /** The sentence names no day: this is the server's proposal. */
  date_suggested: boolean;
  currency: string;
  impact?: { debit: string; credit: string };
  /** The total of a sale or purchase. It can't be read from the entry, which also has the cost of the goods and the payment. */
  total?: string;
  /** The open documents of the party of a receipt or payment. */
  open_documents?: readonly OpenDocument[];
  party_outstanding?: string;
  /** A sentence that says which of them are settled, or what else stands in the book already. */
  settlement?: Phrase;
  suggested_entry?: SuggestedEntry;
  /** The command, if the sentence means the refund of a customer. */
  alternative?: Command;
  narration?: string;
  draft?: AnyDraft;
  /** The server's record of this preparation, in lower case. What is posted goes under it. */
  command_review_id?: string;
}

export interface CommandWorkflow {
  adapter: Adapter;
  /** The heading of the review. */
  label: string;
  /** The address of the page without its hash, such as `/sales/new`. */
  route: string;
}

export interface ReviewEntity {
  /** Where something leaves one place for another: which of the two it is. */
  side?: 'from' | 'to';
  /** Where one sum is paid in parts: the one that it takes. */
  amount?: string;
  key: string;
  /** The kind of record, such as `customer`. */
  name: string;
  /** The id that the person chose, or else the one that the server proposes: none of several that fit equally. */
  default?: string | null;
  candidates: readonly EntityCandidate[];
}

export interface EntityCandidate {
  id: string;
  label?: string;
  name?: string;
  /** Tells those of the same name apart, such as a phone number. */
  secondary?: string | null;
}

export interface OpenDocument {
  id: string;
  reference: string;
  date: string;
  outstanding: string;
}

export interface SuggestedEntry {
  lines?: readonly SuggestedLine[];
  total_debit?: string;
  total_credit?: string;
  warnings?: readonly string[];
}

export interface SuggestedLine {
  code?: string;
  name?: string;
  party?: string;
  /** What the sentence calls the account, while none is found for it. */
  account?: string;
  /** Null while it isn't known. */
  debit: string | null;
  credit: string | null;
  state?: 'verified' | 'suggested' | 'unresolved';
}

/** GET /ai-entry/commands/reviews/:id: what became of a review. For other pages and the phone application. */
export interface CommandReviewOutcome {
  id: string;
  operation: string;
  posting_allowed: false;
  state: 'prepared' | 'confirmed' | 'committed' | 'saved';
  /** The state of the saved record, such as `pending_approval` or `draft`. */
  status?: string | null;
  record_ids: Readonly<Record<string, string>>;
  /** The form of the instruction may still be opened. */
  can_resume: boolean;
}
