const written = new WeakMap<Element, readonly string[]>();

/**
 * Writes a list, each entry the markup of one element. What didn't change stays where it is, with its focus, under the finger
 * and in an open choice:
 *
 *   writeList(body, bills.map(rowMarkup));
 */
export function writeList(host: Element | null, entries: readonly string[]): void {
  if (!host) return;
  const elements = [...host.children];
  const before = written.get(host) ?? [];
  written.set(host, entries);
  if (elements.length !== before.length) {
    host.innerHTML = entries.join('');
    return;
  }
  // Reads markup in a copy of its host, because the browser drops a `<tr>` outside a table.
  const read = (markup = '') => {
    const reader = host.cloneNode() as Element;
    reader.innerHTML = markup;
    return reader.childNodes;
  };
  elements.forEach((element, at) => {
    if (entries[at] === before[at]) return;
    const next = read(entries[at]);
    const isRenewed = hasParts(element) && renewRow(element, read(before[at])[0], next[0]);
    if (!isRenewed) element.replaceWith(...next);
  });
  if (entries.length > elements.length) host.append(...read(entries.slice(elements.length).join('')));
}

/**
 * In a row of the same record, or an element with `data-parts`, changes only the cells or parts that differ: a press that has
 * begun on another one still reaches its button. False for everything else. The old markup is compared, because the text on the
 * page may be translated.
 */
function renewRow(row: Element, old: Node | undefined, next: Node | undefined): boolean {
  if (!hasParts(old) || !hasParts(next)) return false;
  const cells = [...row.children];
  const isSameRecord = frameOf(old).isEqualNode(frameOf(next));
  if (!isSameRecord || old.children.length !== cells.length || next.children.length !== cells.length) return false;
  row.className = next.className;
  const [before, after] = [[...old.children], [...next.children]];
  cells.forEach((cell, at) => {
    if (after[at] && !before[at]?.isEqualNode(after[at])) cell.replaceWith(after[at]);
  });
  return true;
}

/** The row without its cells, and without the class, which only marks new or chosen rows. */
function frameOf(row: Element): Node {
  const frame = row.cloneNode() as Element;
  frame.removeAttribute('class');
  return frame;
}

const hasParts = (node: Node | undefined): node is Element =>
  node instanceof Element && node.matches('tr, [data-parts]');

/** Writes what is one element, or nothing, as `writeList` writes many. */
export const write = (host: Element | null, markup: string): void => writeList(host, markup ? [markup] : []);

/**
 * Writes a text, unless it is there already: then nothing is laid out, painted or read out again. The text node is kept,
 * because the browser checks all that is around a node that is replaced.
 */
export function writeText(host: Element | null | undefined, text: string): void {
  if (!host || host.textContent === text) return;
  const isText = host.childElementCount === 0 && host.childNodes.length === 1;
  if (text && isText && host.firstChild) host.firstChild.nodeValue = text;
  else host.textContent = text;
}

/**
 * Writes into a field that holds another text. `defaultValue` is enough for a field in which nobody has written yet, and saves
 * the browser from styling the page again.
 */
export function writeValue(field: HTMLInputElement, text: string): void {
  if (field.value !== text) field.defaultValue = text;
  if (field.value !== text) field.value = text;
}
