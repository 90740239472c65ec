import type { WayToPay } from '../../packages/accounting-core/ways-to-pay.ts';
import type { Phrase } from './fill-message.ts';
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
  m?: WayToPay | 'unverified';
  /** Whether "cash" or "bank" alone means it. */
  u?: boolean;
}

export interface SpokenSide {
  /** Empty where no account fits, or several do. */
  code: string;
  name?: string;
  /** The account that the words name and the chart lacks. */
  missing?: { name: string; kind: AccountClass; sub: string };
  /** The accounts that the words fit equally. */
  ambiguous?: readonly string[];
}

export interface SpokenEntry {
  kind?: 'payment' | 'receipt' | 'transfer' | null;
  amount?: string | null;
  /** The amount was said in words: `heard` has them. */
  amountFromWords?: boolean;
  heard?: string;
  debit?: SpokenSide | null;
  credit?: SpokenSide | null;
  payee?: string | null;
  /** The payee, where the sentence says no more than that money went between them and the business. */
  person?: string;
  narration?: string | null;
  /** What the person has to settle first. */
  problems: readonly Phrase[];
}

declare global {
  var ZarlenVoiceEntry: VoiceEntry | undefined;
}
