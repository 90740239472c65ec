import type { SyncMarks } from '../../../shared/shell-records.ts';

/**
 * Gives the records of a list that were added or changed on this device since it was last drawn: each is pointed out once.
 * Their own marks stay, for without them a download would replace what was entered.
 */
export function newRows(): <Row extends SyncMarks>(rows: readonly Row[]) => ReadonlySet<Row> {
  /** With the edit that was shown. */
  const seen = new WeakMap<object, SyncMarks['ed']>();
  return (rows) => {
    const found = new Set(rows.filter((row) => row.fresh && !(seen.has(row) && seen.get(row) === row.ed)));
    for (const row of found) seen.set(row, row.ed);
    return found;
  };
}
