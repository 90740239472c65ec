import { type RowsOptions, writeRows } from '../core/long-list.ts';

/** A record that can be told from the others of its list. */
export interface Identified {
  readonly id: string;
}

/** Draws records one after the other. What a long list puts on the page is decided here, and nowhere else. */
export function drawRows<Row>(
  host: Element,
  rows: readonly Row[],
  markupOf: (row: Row) => string,
  options?: RowsOptions<Row>,
): void {
  writeRows(host, rows, markupOf, options);
}
