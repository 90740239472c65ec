/**
 * Makes the report tables below `root` readable on a phone: each cell gets the heading of its column, which
 * only narrow tables show. A table marked `data-keep-table` stays a table.
 */
export function adaptReportTables(root: ParentNode): void {
  for (const table of root.querySelectorAll<HTMLTableElement>('table:not([data-keep-table])')) {
    const headings = headingsOf(table);
    if (!headings.some(Boolean)) continue;
    table.classList.add('mobile-report-table');
    table.closest('.table-wrap')?.setAttribute('data-columns', String(headings.length));
    for (const body of table.tBodies) for (const row of body.rows) labelCells(row, headings);
  }
}

/** The heading above each column: nothing above an empty corner, the same one above all columns that it spans. */
function headingsOf({ tHead }: HTMLTableElement): (string | null)[] {
  const cells = tHead?.rows.item(tHead.rows.length - 1)?.cells ?? [];
  return [...cells].flatMap((cell) =>
    Array<string | null>(cell.colSpan).fill(isHeading(cell) ? cell.textContent.trim() : null),
  );
}

function labelCells(row: HTMLTableRowElement, headings: readonly (string | null)[]): void {
  let column = 0;
  for (const cell of row.cells) {
    const heading = headings[column];
    column += cell.colSpan;
    const isRowTitle = isHeading(cell) && cell.scope === 'row';
    if (!heading || isRowTitle || cell.colSpan > 1 || cell.querySelector('.report-cell-label')) continue;
    const label = document.createElement('span');
    label.className = 'report-cell-label';
    label.setAttribute('aria-hidden', 'true');
    label.textContent = heading;
    cell.prepend(label, ' ');
  }
}

function isHeading(cell: HTMLTableCellElement): boolean {
  return cell.tagName === 'TH';
}
