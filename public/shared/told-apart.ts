import { repeated } from './repeated.ts';

export const BESIDE = ' · ';

/**
 * The text of each row, with as much of what else is known of it as tells it from the others: of two people of one name their
 * telephones, and so on.
 */
export function toldApart<Row>(
  rows: readonly Row[],
  textOf: (row: Row) => string,
  ...marks: readonly ((row: Row) => unknown)[]
): string[] {
  let texts = rows.map(textOf);
  for (const markOf of marks) {
    const alike = repeated(texts);
    if (alike.size === 0) break;
    texts = rows.map((row, at) => {
      const text = texts[at] ?? '';
      const mark = alike.has(text) && markOf(row);
      return mark ? `${text}${BESIDE}${mark}` : text;
    });
  }
  return texts;
}
