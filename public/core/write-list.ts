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
  // Markup is read by where it stands: a row is one only in a table.
  const reader = host.cloneNode() as Element;
  const read = (markup = '') => {
    reader.innerHTML = markup;
    return reader.childNodes;
  };
  elements.forEach((element, at) => {
    if (entries[at] !== before[at]) element.replaceWith(...read(entries[at]));
  });
  host.append(...read(entries.slice(elements.length).join('')));
}

/** The same for what is one element, or nothing. */
export const write = (host: Element | null, markup: string): void => writeList(host, markup ? [markup] : []);

/** Writes a text. What stands there already needn't be laid out and painted anew, nor read out again. */
export function writeText(host: Element | null | undefined, text: string): void {
  if (host && host.textContent !== text) host.textContent = text;
}
