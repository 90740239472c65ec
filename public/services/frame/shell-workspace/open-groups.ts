import { isRecord } from '../../../../packages/shared/record.ts';
import type { Platform } from '../../../platform/platform.ts';
import { MENU_GROUPS, pageOf } from '../../../shared/pages.ts';
import { localKeys } from '../../../shared/storage-keys.ts';
import type { MenuEntries } from './entries.ts';

/** A group of the menu on the page, with its entries in their order. */
export interface OpenableGroup {
  readonly element: HTMLDetailsElement;
  /** English. */
  readonly name: string;
  readonly entries: readonly (readonly [id: string, entry: HTMLButtonElement])[];
  /** Shows what is rarely needed, which stands below it. */
  readonly more: HTMLButtonElement;
}

export const isRare = (id: string): boolean => pageOf(id)?.rare === true;

/**
 * Puts the entries into their groups. Which groups are open, and which show their rare pages, this device remembers from what
 * the person does.
 */
export function fillGroups(
  { storage: { local } }: Platform,
  side: Element,
  entries: MenuEntries,
  onMore: () => void,
): OpenableGroup[] {
  function remembered(): Record<string, unknown> {
    const kept = local.readJson(localKeys.openMenuGroups);
    return isRecord(kept) ? kept : {};
  }
  const remember = (key: string, isOpen: boolean) =>
    local.write(localKeys.openMenuGroups, JSON.stringify({ ...remembered(), [key]: isOpen }));
  const listed = new Set<string>(MENU_GROUPS.flatMap(({ pages }) => pages));
  const others = [...entries.keys()].filter((id) => !listed.has(id));
  const atStart = remembered();

  return MENU_GROUPS.flatMap(({ key, name, pages }) => {
    const element = side.querySelector<HTMLDetailsElement>(`[data-group="${key}"]`);
    const more = element?.querySelector<HTMLButtonElement>('.workspace-rest');
    if (!element || !more) return [];
    const ids = [...pages, ...(key === 'system' ? others : [])];
    const own = ids
      .sort((one, other) => Number(isRare(one)) - Number(isRare(other)))
      .flatMap((id) => {
        const entry = entries.get(id);
        return entry ? [[id, entry] as const] : [];
      });
    for (const [id, entry] of own) {
      if (isRare(id)) element.append(entry);
      else more.before(entry);
    }
    element.open = !Object.hasOwn(atStart, key) || atStart[key] === true;
    // The press itself turns the group afterwards. What a search or a change of page opens comes by no press.
    element.querySelector('summary')?.addEventListener('click', () => {
      remember(key, !element.open);
    });
    more.setAttribute('aria-expanded', String(atStart[`${key}-more`] === true));
    more.addEventListener('click', () => {
      const showsAll = more.getAttribute('aria-expanded') !== 'true';
      more.setAttribute('aria-expanded', String(showsAll));
      remember(`${key}-more`, showsAll);
      onMore();
    });
    return [{ element, name, entries: own, more }];
  });
}
