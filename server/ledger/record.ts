import { quantityText } from '../../packages/database/posting/exact-amounts.ts';
import type { SqlRow, SqlValue } from '../../packages/database/sqlite-like.ts';

/** A record as it leaves the server: exact amounts as text. */
export type Told = Record<string, unknown>;

const FLAGS = new Set(['active', 'is_control', 'is_default', 'track_stock']);

/**
 * The named fields of a row, `tell(row, 'id name price_minor')`: minor units as text of digits, quantities (columns that end in `_scaled`) as decimal text
 * under their plain name, flags as true or false.
 */
export function tell<Fields extends string>(row: SqlRow, fields: Fields): Record<Words<Fields>, SqlValue | boolean> {
  const told = fields.split(' ').map((field) => [field, toldValue(row, field)]);
  return Object.fromEntries(told) as Record<Words<Fields>, SqlValue | boolean>;
}

type Words<Text extends string> = Text extends `${infer First} ${infer Rest}` ? First | Words<Rest> : Text;

function toldValue(row: SqlRow, field: string): SqlValue | boolean {
  const scaled = row[`${field}_scaled`];
  if (scaled !== undefined) return scaled === null ? null : quantityText(BigInt(scaled as number));
  const value = row[field] ?? null;
  if (value === null) return null;
  if (field.endsWith('_minor')) return String(value);
  return FLAGS.has(field) ? value !== 0 : value;
}
