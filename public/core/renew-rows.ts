import { haveSameNames } from './keep-focus.ts';

/** Rows that stand on the page, and the markup that they were written by. */
export interface WrittenRows {
  readonly rows: readonly HTMLElement[];
  readonly written: readonly string[];
}

/** Markup is read by where it stands: a row is one only in a table. */
export function readRows(host: Element, markup: string): HTMLElement[] {
  const reader = host.cloneNode() as Element;
  reader.innerHTML = markup;
  return [...reader.children] as HTMLElement[];
}

/** Writes as many rows anew. What didn't change stays on the page. */
export function renewRows(host: Element, { rows, written }: WrittenRows, entries: readonly string[]): HTMLElement[] {
  const isOther = (at: number) => entries[at] !== written[at];
  const others = readRows(host, entries.filter((_, at) => isOther(at)).join(''));
  return rows.map((row, at) => {
    const [next] = isOther(at) ? others.splice(0, 1) : [];
    return next ? renewed(row, next, tagOf(written[at]) === tagOf(entries[at])) : row;
  });
}

const tagOf = (markup = '') => markup.slice(0, markup.indexOf('>'));

/**
 * Changes only the cells that differ in a row that is the same otherwise: the browser has to draw nothing else. A tile of the same goods
 * stays, with the focus that a tap has given it; for others it never does: the finger may still be on it.
 */
function renewed(row: HTMLElement, next: HTMLElement, hasSameTag: boolean): HTMLElement {
  const [cells, others] = [[...row.children], [...next.children]];
  const isSameRow = row.localName === 'tr' && hasSameTag && cells.length === others.length;
  if (!isSameRow && !(isTile(row) && isTile(next) && haveSameNames(row, next))) {
    row.replaceWith(next);
    return next;
  }
  if (!hasSameTag) takeAttributes(row, next);
  for (const cell of cells.slice(others.length)) cell.remove();
  for (const [at, other] of others.entries()) {
    const cell = cells[at];
    if (!cell) row.append(other);
    else if (!cell.isEqualNode(other)) cell.replaceWith(other);
  }
  return row;
}

const isTile = ({ localName }: Element) => localName === 'button';

function takeAttributes(element: Element, from: Element): void {
  for (const name of element.getAttributeNames()) if (!from.hasAttribute(name)) element.removeAttribute(name);
  for (const { name, value } of from.attributes) {
    if (element.getAttribute(name) !== value) element.setAttribute(name, value);
  }
}
