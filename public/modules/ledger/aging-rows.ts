/*
 * Reads the answer for an aging report, for customers or suppliers, into rows with a party and its
 * amounts. The kind chooses both the names of the fields and the labels, and each row is checked
 * against its own total before it is let through.
 */
import { AGEING_BANDS } from '../../../packages/shared/ageing-bands.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { fieldsOf, isText, refuse } from '../../services/answers/answer-reading.ts';
import { amountMinor } from '../../services/financial-summary.ts';
import { validators } from '../../services/response-validators.ts';

export const AGING = {
  customer: {
    label: 'Customer receivables',
    title: 'Customer receivables aging',
  },
  supplier: {
    label: 'Supplier payables',
    title: 'Supplier payables aging',
  },
} as const;

export type AgingKind = keyof typeof AGING;

/**
 * Looks at own keys only, so a word like "toString" doesn't pass as a kind.
 */
export const isAgingKind = (kind: string): kind is AgingKind => Object.hasOwn(AGING, kind);

export interface AgingRow {
  readonly id: string;
  readonly party: string;
  /** The four bands and the total, as they came. */
  readonly amounts: readonly string[];
}

interface Asked {
  readonly kind: AgingKind;
  readonly day: string;
  readonly currency: string | undefined;
}

/** One party whose bands don't add up stops the whole report. */
export function readAging(answer: unknown, { kind, day, currency }: Asked): AgingRow[] {
  const { rows } = validators.object(answer, 'Aging report', { rows: [] });
  return validators.requiredArray(rows, 'Aging rows').map((value, at) => {
    const row = fieldsOf(value);
    const party = row[`${kind}_name`];
    if (!isText(party)) refuse('The actual party label is unavailable.');
    // The total goes last in the list, because pop() takes it off again below.
    const amounts = [...AGEING_BANDS.map((band) => band[kind]), 'total'].map((name) => row[name]);
    const bands = amounts.map((amount) => amountMinor(amount, currency, day));
    const total = bands.pop();
    // Compared in minor units: bands of 100, 200, 0 and 50 need a total of 350, and 351 refuses
    // the report.
    if (sum(bands) !== total) refuse('Aging buckets do not match the actual total.');
    // Without an id of its own a party gets its position in the list.
    return { id: String(row[`${kind}_id`] ?? at), party, amounts: amounts.map(String) };
  });
}
