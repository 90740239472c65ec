/** The widths of a table's columns, kept while its rows come and go. */
export interface ColumnWidths {
  /** Keeps them as they are, unless the table or a new row needs others. */
  keep(): void;
  /** Lets the browser find them again. */
  release(): void;
}

/**
 * Keeps the columns at the width that they had with the first rows, until a row needs more. Otherwise they would move as rows
 * come and go, and the browser would measure every cell.
 */
export function keepColumns(host: Element): ColumnWidths {
  let keptAt = 0;
  let looked = new WeakSet<Element>();
  const headingsOf = (table: HTMLTableElement) => [...(table.tHead?.rows[0]?.cells ?? [])];

  function release(): void {
    const table = host.closest('table');
    if (!table || keptAt === 0) return;
    for (const heading of headingsOf(table)) heading.style.width = '';
    table.style.tableLayout = '';
    keptAt = 0;
    looked = new WeakSet();
  }

  /** Whether a row that came since the last look needs a wider column. */
  function isTooNarrow(): boolean {
    const rows = [...host.children].filter((row) => !looked.has(row));
    for (const row of rows) looked.add(row);
    return rows.some((row) => [...row.children].some((cell) => cell.scrollWidth > cell.clientWidth + 1));
  }

  function keep(): void {
    const table = host.closest('table');
    if (!table || (table.offsetWidth === keptAt && !isTooNarrow())) return;
    release();
    const { display, minWidth } = getComputedStyle(table);
    // Without room for columns the rows may stand below each other.
    if (display !== 'table') return;
    const { offsetWidth: width } = table;
    const headings = headingsOf(table);
    const widths = headings.map(({ offsetWidth }) => offsetWidth);
    for (const [at, heading] of headings.entries()) heading.style.width = `${((widths[at] ?? 0) / width) * 100}%`;
    // A table that may be wider than the phone grows with its texts.
    if (minWidth !== 'max-content') table.style.tableLayout = 'fixed';
    keptAt = width;
  }

  return { keep, release };
}
