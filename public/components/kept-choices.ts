/**
 * A page that is drawn again begins with the filters and the tab that its person left there, as if it had only been hidden.
 * `filters.ts` and `tabs.ts` see to that; a page does nothing for it. The choices stay in this window, and are gone once
 * another person or business is signed in. A reload keeps those of the page that staff have on the screen.
 */
import { isRecord } from '../../packages/shared/record.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { isHostedAccess } from '../shared/offline-access.ts';
import { type OwnerSnapshot, ownerSnapshot, signedIn } from '../shared/owner-snapshot.ts';
import { sessionKeys } from '../shared/storage-keys.ts';

/** By the names of the filters; the tab's is `tab`, as in addresses. */
type Choices = Map<string, string>;

/** Of each page, by the tab that its address names: each of these is an entry of its own in the menu. */
const pages = new Map<unknown, Map<string | null, Choices>>();
let owner: OwnerSnapshot | undefined;

const addresses = new WeakMap<Choices, string>();
/** The first page that is drawn after a reload is the one that was there before. */
let isReload = true;

/** What a visit to the page begins with, and then keeps. */
export function choicesAt(page: unknown, address: URLSearchParams): Choices {
  const choices = choicesInWindow(page, address);
  addresses.set(choices, location.hash);
  const key = keyOfReload();
  if (!isReload || !key) return choices;
  isReload = false;
  const left = browserPlatform().storage.session.readJson(key);
  if (isRecord(left) && left.address === location.hash && isRecord(left.choices)) {
    for (const [name, value] of Object.entries(left.choices)) choices.set(name, String(value));
  }
  return choices;
}

/** The shell has its own way back to a page. */
function keyOfReload(): string | undefined {
  const person = globalThis.ZarlenTenantSession?.context();
  return person && isHostedAccess() ? sessionKeys.pageChoices(person) : undefined;
}

function choicesInWindow(page: unknown, address: URLSearchParams): Choices {
  // A link to what is overdue shows all of it, whatever somebody searched there before.
  if ([...address.keys()].some((name) => name !== 'tab')) return new Map();
  if (!owner?.holds()) pages.clear();
  owner = ownerSnapshot(signedIn);
  const tab = address.get('tab');
  const visits = pages.get(page) ?? new Map<string | null, Choices>();
  const choices = visits.get(tab) ?? new Map<string, string>();
  pages.set(page, visits.set(tab, choices));
  if (tab) choices.delete('tab');
  return choices;
}

interface Drawing {
  readonly choices: Choices;
  /** What no part has taken up yet: a search in one tab is none in the next. */
  readonly before: Choices;
}

const drawings = new WeakMap<Element, Drawing>();

export function beginWith(choices: Choices, root: Element): void {
  drawings.set(root, { choices, before: new Map(choices) });
}

/** For a part of a page: `take` gives once what was chosen before, `keep` notes what is chosen now. */
export function keptChoices(part: Element) {
  let root: Element | null = part;
  while (root && !drawings.has(root)) root = root.parentElement;
  const drawing = root && drawings.get(root);
  return {
    take(name: string): string | undefined {
      const value = drawing?.before.get(name);
      drawing?.before.delete(name);
      return value;
    },
    keep(name: string, value: string): void {
      if (!drawing) return;
      const { choices } = drawing;
      choices.set(name, value);
      const [key, address] = [keyOfReload(), addresses.get(choices)];
      // A page that was left goes on reading for a while.
      if (!key || address !== location.hash) return;
      const left = { address, choices: Object.fromEntries(choices) };
      browserPlatform().storage.session.write(key, JSON.stringify(left));
    },
  };
}
