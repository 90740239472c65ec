import { haveSameNames } from './keep-focus.ts';

/** Rows that stand on the page, and the markup that they were written by. */
export interface WrittenRows {
  readonly rows: readonly HTMLElement[];
  readonly written: readonly string[];
}

/** Reads markup in a copy of its host, because the browser drops a `<tr>` outside a table. */
export function readRows(host: Element, markup: string): HTMLElement[] {
  const reader = host.cloneNode() as Element;
  reader.innerHTML = markup;
  return [...reader.children] as HTMLElement[];
}

/** Writes rows anew, as many as there are. Those that didn't change stay on the page. */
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
 * Changes only the cells that differ in a row that is otherwise the same. A tile stays, with its focus, only if it is still for
 * the same goods: a finger that is on it would otherwise press others.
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
