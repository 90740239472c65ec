/**
 * The elements with these classes, ids, tags or attributes that `selector` describes closer, for whoever asks at each change
 * of the page. The browser keeps elements by such names; `querySelectorAll` with several conditions would try each of them on
 * the whole page.
 */
export function byName(names: string, selector: string): HTMLElement[] {
  const found: HTMLElement[] = [];
  for (const name of names.split(' ')) {
    for (const element of listOf(name)) {
      if (element instanceof HTMLElement && element.matches(selector)) found.push(element);
    }
  }
  return found;
}

function listOf(name: string): Iterable<Element> {
  if (name.startsWith('[')) return document.querySelectorAll(name);
  if (name.startsWith('.')) return document.getElementsByClassName(name.slice(1));
  if (!name.startsWith('#')) return document.getElementsByTagName(name);
  const element = document.getElementById(name.slice(1));
  return element ? [element] : [];
}
