import { element } from '../../../core/element.ts';
import { html } from '../../../core/markup.ts';
import { say, tell } from '../../../core/phrases.ts';
import { writeList } from '../../../core/write-list.ts';
import { publish } from '../../../shared/publish.ts';
import { leads } from '../../../shared/roles.ts';
import type { Warehouse } from '../../../shared/shell-records.ts';
import { ownedKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';

/** From which of the business's locations this device sells. */
export interface TillLocationFunctions {
  /** The server's id of the location; null for the main one. */
  tillLocation(): string | null;
  /** Sells from this location; null is the main one. False when the device couldn't keep the choice. */
  setTillLocation(id: string | null): boolean;
  /** Draws the choice into the settings page, for a business with several locations. */
  tillUI(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends TillLocationFunctions {}
}

export function installTillLocation(shell: Shell): TillLocationFunctions {
  const { $, D, S, PULL_STATE, platform } = shell;
  const { local } = platform.storage;

  const locations = () => (D.warehouses ?? []).filter(({ arch }) => !arch);

  function keyOfChoice(): string | null {
    const business = globalThis.ZarlenTenantSession?.context()?.tenantId ?? S.tenant;
    return business ? ownedKeys.tillLocation(business) : null;
  }

  /** A location that has gone, or has become the main one since, is no choice any more. */
  function tillLocation(): string | null {
    const key = keyOfChoice();
    const chosen = key && local.read(key);
    const place = D.warehouses?.find(({ c }) => c === chosen);
    // The first download may not have come to it yet, but brings its stock.
    if (!place) return PULL_STATE.pullInFlight ? chosen || null : null;
    return place.arch || place.def ? null : place.c;
  }

  function setTillLocation(id: string | null): boolean {
    const key = keyOfChoice();
    if (!key) return false;
    return id ? local.write(key, id) : local.remove(key);
  }

  publish('ZarlenTill', { location: tillLocation, set: (id) => void setTillLocation(id) });

  // The card on the settings page

  const select = element('select', { id: 'tillLocation' });
  const note = element('p', { class: 'sub' });
  const title = 'This till sells from';
  const label = element('label', { for: 'tillLocation', 'data-i18n': title }, say(title));
  const card = element(
    'section',
    { class: 'set', id: 'tillLocationCard' },
    element('div', { class: 'set-h' }, element('h2', {}, label), note),
    element('div', { class: 'set-b' }, element('div', { class: 'fld' }, select)),
  );
  select.addEventListener('change', () => {
    const isKept = setTillLocation(select.value || null);
    const problem = 'The place could not be saved on this device. Make room on it and choose the place again.';
    shell.toast(isKept ? 'Till location saved' : problem);
    select.value = tillLocation() ?? '';
    shell.callIfThere('refreshCounterStock');
  });

  const optionOf = ({ c, n, def }: Warehouse): string =>
    html`<option value="${def ? '' : c}" data-no-i18n>${def ? say(['{name} (main)', { name: n }]) : n}</option>`;

  return {
    tillLocation,
    setTillLocation,

    tillUI() {
      const screen = $('#p-settings');
      const choices = locations();
      if (!screen || choices.length < 2) {
        card.remove();
        return;
      }
      const mayChoose = leads(globalThis.ZarlenTenantSession?.context()?.role);
      writeList(select, choices.map(optionOf));
      select.value = tillLocation() ?? '';
      select.disabled = !mayChoose;
      const meaning = 'The counter shows and sells this location’s stock. Goods elsewhere are transferred here first.';
      tell(note, meaning, ...(mayChoose ? [] : ['Only an owner or manager can change it.']));
      if (card.isConnected) return;
      const head = $('.phead', screen);
      if (head) head.after(card);
      else screen.append(card);
    },
  };
}
