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
  if (!name.startsWith('#')) return named(name);
  const element = document.getElementById(name.slice(1));
  return element ? [element] : [];
}

interface Known {
  readonly lists: Map<string, readonly Element[]>;
  readonly watcher: MutationObserver;
}

/** What was found, by document. A page has one, but tests replace it. */
const known = new WeakMap<Document, Known>();

/**
 * All elements of the page with this tag, class or attribute, which they must have when they come. They are looked for again
 * only once one has come or gone: a page has thousands of others. One that has lost its class since may be among them.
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
