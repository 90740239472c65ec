/*
 * Turns a profit status, or a phrase that stands in for one, into the colour and words of a chip.
 */
import type { BadgeTone } from '../../core/badge.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import type { ProfitPreview } from '../../services/inventory-values.ts';

/**
 * Keyed by the status type, so a new status doesn't compile until it has words and a tone here.
 */
const STATES: Readonly<Record<ProfitPreview['status'], readonly [word: string, tone: BadgeTone]>> = {
  loss: ['Loss Warning', 'danger'],
  unavailable: ['Margin unavailable', 'warn'],
  warn: ['Low Margin', 'warn'],
  healthy: ['Healthy Margin', 'ok'],
};

/** Says in a chip what a price is worth, or why that can't be told. */
export function showProfitStatus(chip: HTMLElement, preview: Pick<ProfitPreview, 'status' | 'margin'> | Phrase): void {
  // A phrase written as a list is an object too, hence the second test for `status`.
  const isKnown = typeof preview === 'object' && 'status' in preview;
  const [word, tone] = isKnown ? STATES[preview.status] : [preview, 'warn'];
  chip.className = `badge badge--${tone}`;
  tell(chip, word);
  if (isKnown && preview.margin) chip.append(` (${preview.margin})`);
}
