import { element } from '../../core/element.ts';
import { tell } from '../../core/phrases.ts';
import { listen, type SettingsSaveNotice } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import { notifySettingsSave } from '../api/settings-save-notice.ts';
import { mountAdministrationLinks } from './settings-hub/administration-links.ts';
import { developerToolsArea } from './settings-hub/developer-tools.ts';
import { followEdits } from './settings-hub/edits.ts';
import { type Areas, groupAreas, groupCards } from './settings-hub/groups.ts';
import { maintenanceArea } from './settings-hub/maintenance.ts';
import { findSettings } from './settings-hub/search.ts';

/** A settings screen in sections that open, with a search and a line that says what is saved. */
export interface SettingsHub {
  /** The search and the line. */
  readonly bar: HTMLElement;
  readonly areas: Areas;
}

declare global {
  /** Present once a settings screen has been opened. */
  var DodevaVettingsHub: { mount: typeof mountSettingsHub; notifySave: typeof notifySave } | undefined;
}

const hubs = new WeakMap<HTMLElement, SettingsHub>();

/** Call it after every drawing of the screen: cards that have come since go into their sections. */
export function mountSettingsHub(host: HTMLElement | null | undefined): SettingsHub | undefined {
  if (!host) return undefined;
  if (!globalThis.DodevaVettingsHub) {
    publish('DodevaVettingsHub', { mount: mountSettingsHub, notifySave });
  }
  const known = hubs.get(host);
  const hub = known && host.contains(known.bar) ? known : build(host);
  groupCards(host, hub.areas);
  return hub;
}

function build(host: HTMLElement): SettingsHub {
  const lifetime = new AbortController();
  const { signal } = lifetime;
  const field = element('input', {
    type: 'search',
    autocomplete: 'off',
    placeholder: 'Registration, tax rules, invoice prefix, backups…',
  });
  const results = element('div', { class: 'settings-results' });
  const status = element('p', { class: 'muted', role: 'status' });
  const label = element('label', { class: 'f' }, element('span', {}, 'Find a setting'), field);
  const bar = element('section', { class: 'settings-bar' }, label, results, status);
  const head = host.querySelector('.page-head, .phead');
  if (head) head.after(bar);
  else host.prepend(bar);

  const areas = groupAreas();
  const hub: SettingsHub = { bar, areas };
  hubs.set(host, hub);
  const tools = developerToolsArea(signal);
  if (tools) areas.set('advanced', tools);
  areas.set('maintenance', maintenanceArea(signal));
  host.append(...areas.values());
  mountAdministrationLinks(host, bar, signal);

  const markClean = () => {
    const page = host.closest('.page');
    if (page) globalThis.ZarlenDismissal?.markClean(page);
  };
  const edits = followEdits(host, (text) => tell(status, text), markClean, signal);
  /** A screen that was drawn anew has thrown its hub out, and gets another. */
  const isShown = () => host.isConnected && host.contains(bar);
  listen(window, 'zarlen:settings-save', (notice) => isShown() && edits.follow(notice), { signal });
  listen(window, 'zarlen:route-change', edits.rest, { signal });
  field.addEventListener('input', () => findSettings(field.value, areas, results));
  listen(
    window,
    'zarlen:tenant-reset',
    () => {
      edits.forget();
      field.value = '';
      results.replaceChildren();
    },
    { signal },
  );
  const ask = (event: Event) => {
    if (isShown() && edits.unsaved()) event.preventDefault();
  };
  window.addEventListener('beforeunload', ask, { signal });

  const watcher = new MutationObserver((changes) => {
    if (!isShown()) lifetime.abort();
    else if (changes.some(({ target }) => holdsCards(host, target))) groupCards(host, areas);
  });
  watcher.observe(document.body, { subtree: true, childList: true });
  signal.addEventListener('abort', () => watcher.disconnect());

  // A section of which no card concerns this business or this person.
  const cards = new MutationObserver(() => {
    for (const area of areas.values()) {
      area.toggleAttribute('data-idle', !area.querySelector(':scope > :not(summary, .hide, [hidden])'));
    }
    // Cards come one by one, also while somebody searches.
    if (field.value && !results.contains(document.activeElement)) findSettings(field.value, areas, results);
  });
  for (const area of areas.values()) {
    cards.observe(area, { subtree: true, childList: true, attributeFilter: ['class', 'hidden'] });
  }
  signal.addEventListener('abort', () => cards.disconnect());

  const section = new URLSearchParams(location.hash.split('?')[1]).get('section');
  const asked = section && areas.get(section);
  if (asked) {
    asked.open = true;
    // Its cards are put in first, and the shell begins each page at its top.
    requestAnimationFrame(() => requestAnimationFrame(() => asked.scrollIntoView({ block: 'start' })));
  }
  return hub;
}

const notifySave = (phase: SettingsSaveNotice['phase'], fields?: object, id?: string): string =>
  notifySettingsSave(window, phase, fields, id);

const holdsCards = (host: HTMLElement, changed: Node) =>
  changed === host || (changed instanceof Element && changed.matches('.settings-grid') && host.contains(changed));
