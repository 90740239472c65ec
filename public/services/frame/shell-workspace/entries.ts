import { element } from '../../../core/element.ts';
import { MENU_GROUPS, PAGES, type PageId } from '../../../shared/pages.ts';
import type { WorkspaceNeeds } from '../../../shared/workspace.ts';
import { glyph, iconOf } from './icons.ts';

/** The buttons of the menu by their page or action. */
export type MenuEntries = ReadonlyMap<string, HTMLButtonElement>;

/** Entries that say how much waits behind them. */
const BADGES = { lowstock: 'warning', sync: 'warning', actions: 'info' } as const;

/** Entries that open no page. */
const ACTIONS: Readonly<Partial<Record<PageId, (root: Element, shell: WorkspaceNeeds) => void>>> = {
  'workspace-ai': (_, { openForm }) => openForm('aientry'),
  'workspace-voice': (root) => root.querySelector<HTMLElement>('#zarlenMic')?.click(),
};

export type BadgedPage = keyof typeof BADGES;
export type BadgeTone = 'info' | 'warning' | 'danger';

/** What the menu offers: the entries of the markup, and one for every other page of its groups that the shell has. */
export function collectEntries(root: Element, side: Element, shell: WorkspaceNeeds): MenuEntries {
  const entries = new Map<string, HTMLButtonElement>();
  for (const old of side.querySelectorAll<HTMLElement>('.nav')) entries.set(old.dataset.go ?? '', asButton(old));

  for (const id of MENU_GROUPS.flatMap(({ pages }) => pages)) {
    const entry = entries.has(id) ? undefined : newEntry(root, id, shell);
    if (entry) entries.set(id, entry);
  }
  for (const [id, entry] of entries) shape(entry, id);
  for (const [id, tone] of Object.entries(BADGES)) {
    const badge = element('span', { class: 'workspace-badge', 'data-tone': tone, hidden: '' });
    const entry = entries.get(id);
    const tag = entry?.querySelector('.tag');
    if (tag) tag.before(badge);
    else entry?.append(badge);
  }
  return entries;
}

function asButton(old: HTMLElement): HTMLButtonElement {
  const attributes = Object.fromEntries([...old.attributes].map(({ name, value }) => [name, value]));
  return element('button', { ...attributes, type: 'button' }, ...old.childNodes);
}

function newEntry(root: Element, id: PageId, shell: WorkspaceNeeds): HTMLButtonElement | undefined {
  const { label, module } = PAGES[id];
  const action = ACTIONS[id];
  if (action) {
    const entry = element('button', { type: 'button', class: 'nav', 'data-workspace-action': id }, label);
    entry.addEventListener('click', () => {
      shell.drawers(false, false);
      action(root, shell);
    });
    return entry;
  }
  if (!root.querySelector(`#p-${id}`)) return undefined;
  return element(
    'button',
    { type: 'button', class: 'nav', 'data-go': id, ...(module && { 'data-module': module }) },
    label,
  );
}

/** Icon, name, then what there is to say about the page. */
function shape(entry: HTMLElement, id: string): void {
  const texts = [...entry.childNodes].filter((node) => node.nodeType === Node.TEXT_NODE);
  if (!entry.querySelector('.nl')) {
    const name = entry.dataset.i18n ?? texts.map((text) => text.textContent?.trim()).find(Boolean) ?? '';
    entry.prepend(element('span', { class: 'nl', 'data-i18n': name }, name));
  }
  for (const text of texts) text.remove();
  delete entry.dataset.i18n;

  let icon = entry.querySelector('.ico');
  if (!icon) {
    icon = element('span', { class: 'ico' });
    entry.prepend(icon);
  }
  icon.innerHTML = glyph(iconOf(id));
  for (const tag of entry.querySelectorAll('.tag:not(.mod-tag)')) tag.classList.add('workspace-count');
}

/** Taken away by the shell or by the modules of the business, not by the menu. */
export const isWithheld = (entry: HTMLElement): boolean =>
  entry.classList.contains('hide') || entry.style.display === 'none';

export const isShown = (entry: HTMLButtonElement): boolean =>
  !entry.hidden && !entry.dataset.interfaceHidden && !entry.disabled && !isWithheld(entry);

/** Shows a number of things, and nothing when there are none or nobody knows. */
export function showBadge(entries: MenuEntries, page: BadgedPage, value: number | null, tone?: BadgeTone): void {
  const badge = entries.get(page)?.querySelector<HTMLElement>('.workspace-badge');
  if (!badge) return;
  const isCount = Number.isSafeInteger(value) && Number(value) > 0;
  badge.hidden = !isCount;
  badge.textContent = isCount ? String(value) : '';
  if (tone) badge.dataset.tone = tone;
}

export function clearBadges(entries: MenuEntries): void {
  for (const page of Object.keys(BADGES)) showBadge(entries, page as BadgedPage, null);
}
