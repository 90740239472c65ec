/**
 * The elements with these classes, ids, tags or attributes that `selector` describes closer, for whoever asks at each change
 * of the page. Asked for in one go, the browser would try each part of `selector` on the whole page.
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
  // With one condition this is the fastest: a live list would be counted anew after each change.
  if (!name.startsWith('#')) return document.querySelectorAll(name);
  const element = document.getElementById(name.slice(1));
  return element ? [element] : [];
}
