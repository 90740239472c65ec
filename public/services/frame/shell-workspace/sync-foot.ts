/*
 * Writes each sync report into the menu's foot, the tone of the shell's status line and the badge
 * of the sync entry. The foot's elements are looked up once, so the menu's markup must stand
 * before the foot is created. Parts that are missing are passed over.
 */
import { isKeptByPageOnly } from '../../../shared/device-book.ts';
import type { SyncPresentation } from '../../../shared/events.ts';
import { type MenuEntries, showBadge } from './entries.ts';
import { rephrase, word } from './words.ts';

/** The foot of the menu: whether there is a connection and what of this device's work is on its way. */
export interface SyncFoot {
  show(facts: SyncPresentation): void;
}

export function createSyncFoot(root: Element, side: Element, entries: MenuEntries, closeMenu: () => void): SyncFoot {
  const foot = side.querySelector<HTMLElement>('.workspace-foot');
  const [state, separator, detail] = foot?.querySelectorAll<HTMLElement>('p:first-of-type > *') ?? [];
  const syncNow = foot?.querySelector('#workspaceSyncNow');

  const release = foot?.querySelector('.workspace-version');
  // The version goes into innerHTML, so only characters that can't form markup are kept.
  const version = globalThis.ZarlenProductIdentity?.version.replace(/[^A-Za-z0-9.+-]/g, '');
  if (release && version) release.innerHTML = `<bdi>v${version}</bdi> · ${word('offline-first')}`;

  syncNow?.addEventListener('click', () => {
    const upload = root.querySelector<HTMLElement>('#pushNow');
    if (!upload) return;
    closeMenu();
    upload.click();
  });

  return {
    show(facts) {
      const { label, pending, held, active } = facts;
      // A connection that is not reported counts as online.
      const isOnline = facts.online !== false;
      const tone = toneOf(facts);
      const status = root.querySelector<HTMLElement>('#brandSub');
      if (foot) foot.dataset.state = tone;
      if (status) status.dataset.tone = tone;
      rephrase(state ?? null, isOnline ? 'Online' : 'Offline');
      if (detail) say(detail, isOnline ? label : null);
      // Read after the detail is written: an empty label hides the separator too.
      if (separator) separator.hidden = !detail?.textContent;
      syncNow?.setAttribute('aria-busy', String(active));
      // Held work outranks pending: with 2 held and 5 pending the badge shows 2, as danger.
      const isHeld = Number(held) > 0;
      showBadge(entries, 'sync', isHeld ? held : pending, isHeld ? 'danger' : 'warning');
    },
  };
}

/**
 * The first match wins: stale facts give 'warning' even when offline.
 */
function toneOf({ stale, online, active, held }: SyncPresentation): string {
  if (stale) return 'warning';
  if (online === false) return 'offline';
  if (active) return 'syncing';
  return Number(held) > 0 ? 'warning' : 'online';
}

/** The sync screen's words are in the person's language already. Null: there is no connection. */
function say(detail: HTMLElement, label: string | null): void {
  if (label === null) {
    delete detail.dataset.noI18n;
    rephrase(detail, isKeptByPageOnly() ? 'changes kept only while this page is open' : 'changes saved on device');
    return;
  }
  // Without this mark the translator leaves the label alone, and the next offline phrase is
  // written even if it is the same as the last.
  delete detail.dataset.i18n;
  detail.dataset.noI18n = '';
  detail.textContent = label;
}
