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
  /** Of a sale or purchase only the roles are known: its items decide the rest. */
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
  /** Its balance is the sum of what parties owe or are owed. */
  isControl: boolean;
  /** It holds cash or stands for a bank. */
  money: boolean;
  moneyKind: 'cash' | 'bank';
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
