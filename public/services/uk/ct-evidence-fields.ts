import { keptChoice, savedRows } from './accounts-fields.ts';
import type { Fields, PreparationTools } from './preparation-tools.ts';

/** What the reliefs and the allocation of a tax draft have in common. */
export interface CTEvidenceOptions {
  /** The last draft. */
  readonly saved: Fields;
  /** The answer of `/compliance/uk-ct/context`. */
  readonly context: Fields;
  readonly helpers: PreparationTools;
}

/** A record as its form gives it: the server judges what its members hold. */
export type Unchecked<Saved> = Saved extends unknown ? { [Name in keyof Saved]: unknown } : never;

/** One of the periods that the company has declared. */
export const periodField = (
  helpers: PreparationTools,
  parent: Element,
  label: string,
  periods: readonly Fields[],
  saved: unknown,
): HTMLSelectElement =>
  keptChoice(
    helpers,
    parent,
    label,
    periods.map((period) => [String(period.id), periodText(period)] as const),
    saved,
  );

/** "Year to March 2026 · 2025-04-01 to 2026-03-31" */
export const periodText = ({ id, label, start, end }: Fields): string => `${label || id} · ${start} to ${end}`;

export const taxPeriods = (context: Fields): Fields[] => savedRows(context, 'periods');

export const reviewField = (helpers: PreparationTools, parent: Element, saved: unknown): HTMLSelectElement =>
  helpers.select(parent, 'Review state', REVIEWS, saved);

const REVIEWS = [
  ['unreviewed', 'Not looked at yet'],
  ['reviewed', 'Explicitly reviewed'],
] as const;
