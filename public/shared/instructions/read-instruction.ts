import type { Command } from './command.ts';

/**
 * What a typed or spoken sentence asks for, in English, Urdu or Roman Urdu. The command names records only in the person's
 * words: whoever prepares it finds the actual ones, and asks where several fit. A sentence that can be read in two ways, or
 * not at all, gives a question for the person instead.
 */
export type InstructionReading = { command: Command; question?: never } | { question: string; command?: never };

export interface ReadingDay {
  /** YYYY-MM-DD, in the business's time zone. */
  today: string;
  /** The book's, in capitals. */
  currency: string;
}

const UNKNOWN =
  'This instruction is not understood. Say who, what and how much, for example "received 5000 from Bilal", or use the screen for it.';

export function readInstruction(text: string, _day: ReadingDay): InstructionReading {
  if (!text.trim()) return { question: 'Say or type the entry first.' };
  return { question: UNKNOWN };
}
