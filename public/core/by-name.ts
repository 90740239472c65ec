/**
 * The elements with one of these classes, ids, tags or attributes that also match `selector`. For code that searches at each
 * change of the page: `querySelectorAll` would try each part of `selector` on the whole page.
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
  if (!name.startsWith('#')) return named(name);
  const element = document.getElementById(name.slice(1));
  return element ? [element] : [];
}

interface Known {
  readonly lists: Map<string, readonly Element[]>;
  readonly watcher: MutationObserver;
}

/** The lists of found elements, by document. A page has only one document, but tests replace it. */
const known = new WeakMap<Document, Known>();

/**
 * All elements of the page with this tag, class or attribute. They are searched again only after one was added or removed, or
 * has got the class: one that gets the attribute later is missed, and one that has lost its class may still be among them.
 */
export function named<Found extends Element>(name: string): readonly Found[] {
  const { lists, watcher } = known.get(document) ?? watch(document);
  forgetChanged(lists, watcher.takeRecords());
  const list = lists.get(name) ?? [...document.querySelectorAll(name)];
  lists.set(name, list);
  return list as readonly Found[];
}

function watch(page: Document): Known {
  const lists: Known['lists'] = new Map();
  const watcher = new MutationObserver((changes) => forgetChanged(lists, changes));
  watcher.observe(page, { subtree: true, childList: true, attributeFilter: ['class'] });
  const watched = { lists, watcher };
  known.set(page, watched);
  return watched;
}

function forgetChanged(lists: Known['lists'], changes: readonly MutationRecord[]): void {
  const any = [...lists.keys()].join();
  if (!any) return;
  for (const { type, target, addedNodes, removedNodes } of changes) {
    const isList = type === 'childList';
    for (const node of isList ? [...addedNodes, ...removedNodes] : [target]) {
      if (!(node instanceof Element)) continue;
      const has = (name: string) => node.matches(name) || (isList && node.querySelector(name) !== null);
      if (has(any)) for (const name of lists.keys()) if (has(name)) lists.delete(name);
    }
  }
}
