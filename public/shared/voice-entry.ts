import type { AccountClass } from './shell-records.ts';

/** Reads a sentence about money, such as "Paid Ahmed 1000 from petty cash", into a proposal. Nothing is posted. */
export interface VoiceEntry {
  parse(sentence: string, accounts: readonly SpokenAccount[], currency: string): SpokenEntry;
}

export interface SpokenAccount {
  c: string;
  n: string;
  k: AccountClass;
  s: string;
  /** "unverified" is never taken for the cash or bank that somebody named. */
  m?: 'cash' | 'bank' | 'unverified';
}

export interface SpokenSide {
  /** Empty where no account fits, or several do. */
  code: string;
  name?: string;
  /** The account that the words name and the chart lacks. */
  missing?: { name: string; kind: AccountClass; sub: string };
}

export interface SpokenEntry {
  kind?: 'payment' | 'receipt' | 'transfer' | null;
  amount?: string | null;
  debit?: SpokenSide | null;
  credit?: SpokenSide | null;
  payee?: string | null;
  narration?: string | null;
  /** Sentences for the person. */
  problems: readonly string[];
}

declare global {
  var ZarlenVoiceEntry: VoiceEntry | undefined;
}
