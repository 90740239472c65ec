import type { WayToPay } from '../../packages/accounting-core/ways-to-pay.ts';
import type { Phrase } from './fill-message.ts';
import type { VoiceEntry } from './voice-entry.ts';

/** The units that hear, write down and understand what somebody says. Each may be missing on a device. */

/** What a recording tells while it runs. One of the last four ends it. */
export type VoiceReport = (
  kind:
    | 'checking'
    | 'requesting'
    | 'listening'
    | 'level'
    | 'text'
    | 'processing'
    | 'heard'
    | 'nothing'
    | 'error'
    | 'unavailable'
    | 'unsupported',
  /** Words, or a sentence for the person; for `level` a number from 0 to 1. */
  value?: string | number,
  detail?: { code?: string; engine?: string },
) => void;

/** Why nothing was heard, for the person and for the program. */
export interface VoiceFailure {
  code: string;
  message: string;
  /** False where trying again can't help. */
  retry: boolean;
}

/** Speech that the device or the browser understands by itself. It fills fields for review and never sends a form. */
export interface VoiceInput {
  /** Has the person speak and review what goes into that field. Nothing is written before "Apply". */
  open(field: TypedField, label: string, options?: VoiceReviewOptions): void;
  capture(language: string, report: VoiceReport): StopCapture;
  /** Opens the microphone after the person has read why. The caller has to close it. */
  microphone(): Promise<MediaStream>;
  /** The locales to try, best first. Roman Urdu is written, never spoken: it has none. */
  localesFor(language: string): readonly string[];
  failure(code: string, environment?: 'android' | 'browser'): VoiceFailure;
  /** What an error of the microphone or of the recogniser means. */
  permissionFailure(error: unknown, isPhone: boolean): Promise<VoiceFailure>;
}

export type TypedField = HTMLInputElement | HTMLTextAreaElement;

export interface VoiceReviewOptions {
  title?: string;
  /** What the button says that takes the words over. */
  apply?: string;
}

/** Ends the recording without a report. */
export interface StopCapture {
  (): void;
  /** Ends it with what was heard. */
  finish?(): void;
}

/** Speech that the server writes down, and the box in which a whole entry is described. */
export interface AiEntry {
  capture(language: string, report: VoiceReport): { stop(): void; cancel(): void };
  /** Gives what ends it; it also ends with its sheet. */
  mount(host: HTMLElement, options: AiEntryOptions): () => void;
}

/** Without `manual`, the server interprets the words, and the person reviews its draft. */
export interface AiEntryOptions {
  /** Draws into the area what the words would come to. */
  suggest?(area: HTMLElement, words: string): void;
  /** Keeps the words over a reload. */
  draftStore?: { save(words: string): Promise<void>; load(): Promise<string> };
  /** Has the words reviewed. `current` is false once the box holds others. */
  manual?(words: string, current: () => boolean): Promise<void>;
  /** Draws a form of its own for the draft. What it gives back records the entry. */
  prepare?(draft: AiEntryDraft, area: HTMLElement): { confirm(): unknown } | undefined;
  /** Gets the draft once the person has checked it. */
  review?(draft: ReviewedAiEntryDraft): unknown;
}

/** What the server understood. */
export interface AiEntryDraft {
  kind: string;
  party_name: string;
  currency: string;
  /** Decimal text. */
  amount: string;
  payment_method: string;
  purpose: string;
  reference?: string | null;
  /** Whose names resemble the one that was said. */
  party_candidates?: readonly { id: string; name: string }[];
}

export interface ReviewedAiEntryDraft extends AiEntryDraft {
  party_id: string | null;
  amount_verified: true;
  party_verified: true;
}

/** What the device book makes of an instruction. It only proposes. */
export interface VoiceRecommendations {
  build(words: string, directory: VoiceDirectory): VoiceRecommendation;
  /** Fails with a sentence when the book isn't open to the person. */
  read(words: string): VoiceRecommendation;
  /** Draws the proposal; empty words only empty the area. */
  render(area: HTMLElement, words: string): VoiceRecommendation | null;
  /** The cash and bank accounts of the open book, by code. Fails as `read` does. */
  sources(): ProposedAccount[];
}

export interface VoiceDirectory {
  accounts: readonly ProposedAccount[];
  parties: readonly NamedParty[];
  currency: string;
  parse: VoiceEntry['parse'];
}

export interface VoiceRecommendation {
  text: string;
  kind: 'sale' | 'purchase' | 'transfer' | 'expense' | 'income' | 'receipt' | 'payment';
  amount: string | null;
  currency: string;
  /** The one party that the words name. `id` is the server's. */
  party: NamedParty | null;
  /** All that they may mean. */
  matches: readonly NamedParty[];
  debit: ProposedAccount | null;
  credit: ProposedAccount | null;
  /** What the line has to be, while its account is open. */
  debitRole: string;
  creditRole: string;
  /** What is to be settled first. */
  problems: readonly Phrase[];
  narration: string;
  /** Set for a sale or purchase, of which only the roles are known: its items decide the rest. */
  provisional: boolean;
  requiresOnline: boolean;
  /** The open documents of the party, oldest first. */
  documents: readonly PartyDocument[];
  /** The one open document that the words name. */
  selectedDocument: PartyDocument | null;
  /** Integer text: what the party owes, or is owed. */
  outstandingMinor?: string;
  settlementVerified?: boolean;
  clarificationRequired?: boolean;
  blockingReason?: string;
}

/** A row of the device book's chart. */
export interface ProposedAccount {
  id: string;
  code: string;
  name: string;
  type: string;
  active: boolean;
  /** The account's balance is the sum of what parties owe or are owed. */
  isControl: boolean;
  /** The account holds cash or stands for a bank. */
  money: boolean;
  moneyKind: WayToPay;
  /** "Cash" or "bank" alone means it. */
  isUsual?: boolean;
}

export interface NamedParty {
  id: string;
  name: string;
  type: 'customer' | 'supplier';
}

export interface PartyDocument {
  id: string;
  number: string;
  date: string;
  /** Integer text. */
  due_minor: string;
}

/** A dictated command that moves money. */
export interface VoiceFinancialDraft {
  kind: string;
  currency: string;
  /** The words as they were said or typed. */
  transcript: string;
}

/** How words that were said or typed elsewhere become an entry of the shell. Nothing is posted before the person saves. */
export interface VoiceDraftReview {
  /** `current` is false once the words no longer count. */
  reviewText(words: string, current?: () => boolean): Promise<void>;
  /** Fails with a sentence that says what to do instead. */
  review(draft: VoiceFinancialDraft): void;
}

/** The review in which the server says how it understood an instruction. */
export interface CommandReview {
  openAccountingCommandReview(words: string): Promise<unknown>;
}

declare global {
  var ZarlenVoiceInput: VoiceInput | undefined;
  var ZarlenAiEntry: AiEntry | undefined;
  var ZarlenVoiceRecommendations: VoiceRecommendations | undefined;
  var DodevaVhellVoiceDraft: VoiceDraftReview | undefined;
}
