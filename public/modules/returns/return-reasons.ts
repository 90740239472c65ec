import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import type { EntryNote } from '../../shared/entry-notes.ts';

/** Why goods come back, to choose from. */
export const REASONS: readonly string[] = [
  'Defective / damaged',
  'Wrong item sent',
  'Customer changed mind',
  'Expired',
  'Other',
] satisfies readonly EntryNote[];

/** Goods that come back for these may be worth nothing any more: whoever takes them back says so. */
export const MAY_BE_SPOILT: readonly string[] = ['Defective / damaged', 'Expired'];

export const SPOILT = 'No, it goes out as a loss';

/** A reason as it was saved: what was chosen is told in the reader's language, what was written stays as it is. */
export const reasonMarkup = (reason: string): TrustedMarkup =>
  REASONS.includes(reason) ? inMarkup(reason) : ownText(reason);
