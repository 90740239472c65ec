/*
 * Fills a host element with one row each for camera, microphone and files, and draws them anew
 * when permissions or the language change. Each drawing asks for all states again and replaces the
 * whole list. Pressing a button only starts the request; the row changes with the next such event.
 */
import { element } from '../../core/element.ts';
import { keepingFocus } from '../../core/keep-focus.ts';
import { say } from '../../core/phrases.ts';
import { listen, type PageTargets } from '../../shared/events.ts';
import { onLanguageChange } from '../i18n/merchant-i18n-redraw.ts';
import type { PermissionState, Permissions, PermissionType } from '../permissions.ts';
import { STRINGS } from './permissions-texts.ts';

type Asked = Pick<Permissions, 'checkAll' | 'ensurePermission' | 'openAppSettings'> & { readonly isPhone: boolean };

/** Keeps a list of all permissions in a settings screen, each with what the person can do about it. */
export function keepPermissionRows(page: PageTargets, host: HTMLElement, permissions: Asked): () => void {
  // Number of the latest drawing. If drawings 1 and 2 overlap and 1 gets its states last, it finds
  // 2 here and leaves the newer rows alone.
  let drawing = 0;
  // A host may be filled before it is put into the document, so its absence means it is gone only
  // after it was seen there once.
  let wasShown = false;
  const stops = [listen(page, 'zarlen:permissions-changed', draw), onLanguageChange(page, draw)];
  const stop = () => {
    for (const end of stops) end();
  };
  void draw();
  return stop;

  async function draw(): Promise<void> {
    drawing += 1;
    const mine = drawing;
    const states = await permissions.checkAll();
    if (mine !== drawing) return;
    if (wasShown && !host.isConnected) {
      stop();
      return;
    }
    wasShown ||= host.isConnected;
    const rows = (['camera', 'microphone', 'files'] as const).map((type) => rowOf(type, states[type]));
    keepingFocus(host, () => host.replaceChildren(element('div', { class: 'perm-rows' }, ...rows)));
  }

  function rowOf(type: PermissionType, state: PermissionState): HTMLElement {
    const { name } = STRINGS[type];
    const row = element(
      'div',
      { class: 'perm-row', 'data-permission': type, 'data-state': state },
      element(
        'div',
        {},
        element('b', { 'data-i18n-auto': '' }, name),
        element('p', { 'data-i18n-auto': '' }, STRINGS.status[state]),
      ),
    );
    // A denied permission can still be asked for, a blocked one only changed in the settings,
    // which are offered on a phone alone. The other states get no button.
    if (state === 'prompt' || state === 'denied') {
      row.append(button(STRINGS.allow, name, () => permissions.ensurePermission(type)));
    } else if (state === 'blocked' && permissions.isPhone) {
      row.append(button(STRINGS.openSettings, name, () => permissions.openAppSettings()));
    }
    return row;
  }
}

function button(text: string, name: string, press: () => unknown): HTMLButtonElement {
  // Several rows may show the same button text, so the label adds the permission, as in "Allow:
  // Camera".
  const attributes = { type: 'button', class: 'btn btn--ghost btn--sm', 'aria-label': `${say(text)}: ${say(name)}` };
  const made = element('button', attributes, text);
  made.addEventListener('click', press);
  return made;
}
