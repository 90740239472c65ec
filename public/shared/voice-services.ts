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

/** Speech that the device or the browser understands by itself. */
export interface VoiceInput {
  capture(language: string, report: VoiceReport): StopCapture;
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

export interface AiEntryOptions {
  suggest(area: HTMLElement, words: string): void;
  draftStore: { save(words: string): Promise<void>; load(): Promise<string> };
  /** Has the words reviewed. `current` is false once the box holds others. */
  manual(words: string, current: () => boolean): Promise<void>;
}

/** What the device book makes of an instruction. It only proposes. */
export interface VoiceRecommendations {
  /** Fails with a sentence when the book isn't open to the person. */
  read(words: string): VoiceRecommendation;
  /** Draws the proposal; empty words only empty the area. */
  render(area: HTMLElement, words: string): VoiceRecommendation | null;
}

export interface VoiceRecommendation {
  kind: 'sale' | 'purchase' | 'transfer' | 'expense' | 'income' | 'receipt' | 'payment';
  amount: string | null;
  /** `id` is the server's. */
  party: { id: string } | null;
  debit: ProposedAccount | null;
  credit: ProposedAccount | null;
  requiresOnline: boolean;
  blockingReason?: string;
  /** The one open document that the words name. */
  selectedDocument?: { id: string } | null;
}

export interface ProposedAccount {
  code: string;
  name: string;
  /** It holds cash or stands for a bank. */
  money: boolean;
}

/** A dictated command that moves money. */
export interface VoiceFinancialDraft {
  kind: string;
  currency: string;
  /** As it was said or typed. */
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
