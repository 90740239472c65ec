import { expect } from 'vitest';
import type { DrawnReport } from '../../../public/shared/drawn-report.ts';

/** The rows of a report with their kind. Each has a cell for every column, unless it is a sentence. */
export const cellsOf = ({ cols, rows }: Pick<DrawnReport, 'cols' | 'rows'>) =>
  rows.map(({ c, k }) => {
    if (c.length > 1) expect(c, `a row of ${cols.map(({ h }) => h).join(', ')}`).toHaveLength(cols.length);
    return [k ?? 'row', ...c];
  });
