import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';

/** Why goods come back, to choose from. */
export const REASONS = ['Defective / damaged', 'Wrong item sent', 'Customer changed mind', 'Expired', 'Other'];

/** A reason as it was saved: what was chosen is told in the reader's language, what was written stays as it is. */
export const reasonMarkup = (reason: string): TrustedMarkup =>
  REASONS.includes(reason) ? inMarkup(reason) : ownText(reason);
