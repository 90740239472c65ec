import { isRecord } from '../../../../packages/shared/record.ts';
import type { Platform } from '../../../platform/platform.ts';
import { MENU_GROUPS } from '../../../shared/pages.ts';
import { localKeys } from '../../../shared/storage-keys.ts';
import type { MenuEntries } from './entries.ts';

/** A group of the menu on the page, with its entries in their order. */
export interface OpenableGroup {
  readonly element: HTMLDetailsElement;
  /** English. */
  readonly name: string;
  readonly entries: readonly (readonly [id: string, entry: HTMLButtonElement])[];
}

/** Puts the entries into their groups. Which groups are open, this device remembers from what the person does. */
export function fillGroups({ storage: { local } }: Platform, side: Element, entries: MenuEntries): OpenableGroup[] {
  function remembered(): Record<string, unknown> {
    const kept = local.readJson(localKeys.openMenuGroups);
    return isRecord(kept) ? kept : {};
  }
  const listed = new Set<string>(MENU_GROUPS.flatMap(({ pages }) => pages));
  const others = [...entries.keys()].filter((id) => !listed.has(id));
  const atStart = remembered();

  return MENU_GROUPS.flatMap(({ key, name, pages }) => {
    const element = side.querySelector<HTMLDetailsElement>(`[data-group="${key}"]`);
    if (!element) return [];
    const ids = [...pages, ...(key === 'system' ? others : [])];
    const own = ids.flatMap((id) => {
      const entry = entries.get(id);
      return entry ? [[id, entry] as const] : [];
    });
    element.append(...own.map(([, entry]) => entry));
    element.open = !Object.hasOwn(atStart, key) || atStart[key] === true;
    // The press itself turns the group afterwards. What a search or a change of page opens comes by no press.
    element.querySelector('summary')?.addEventListener('click', () => {
      local.write(localKeys.openMenuGroups, JSON.stringify({ ...remembered(), [key]: !element.open }));
    });
    return [{ element, name, entries: own }];
  });
}
