import type { SyncMarks } from '../../../shared/shell-records.ts';

/**
 * Gives for each drawing of a list what tells whether a record was added or changed on this device since an earlier one showed
 * it: each is pointed out once. Their own marks stay, for without them a download would replace what was entered.
 */
export function newRows(): () => (row: SyncMarks) => boolean {
  /** With the edit that was shown. */
  const seen = new WeakMap<SyncMarks, SyncMarks['ed']>();
  return () => {
    const found = new WeakSet<SyncMarks>();
    return (row) => {
      if (found.has(row)) return true;
      if (!row.fresh || (seen.has(row) && seen.get(row) === row.ed)) return false;
      seen.set(row, row.ed);
      found.add(row);
      return true;
    };
  };
}
