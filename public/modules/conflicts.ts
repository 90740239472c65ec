import { definePage } from '../components/page.ts';
import { busy } from '../core/busy-button.ts';
import { say } from '../core/phrases.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import type { ConflictAPI, Resolution, SyncConflict } from '../services/api/conflict-api.ts';
import { businessOwner, type OwnerSnapshot } from '../shared/owner-snapshot.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { detailMarkup, failureMarkup, listMarkup } from './conflicts/markup.ts';

const RESOLVED: Readonly<Record<Resolution, string>> = {
  accepted: 'Conflict resolved: accepting server version',
  ignored: 'Conflict resolved: ignoring local changes',
  retry: 'Conflict resolved: operation will be retried',
};

/** What was open when the person left the page, and for whom. */
let selected: { readonly conflict: SyncConflict; readonly owner: OwnerSnapshot } | undefined;

/** What devices sent and the server refused: a person sees why, and settles each one. */
export const conflictsPage = definePage(async ({ root, active, toast, redraw }) => {
  const on = (selector: string, act: (button: HTMLButtonElement) => void) => {
    for (const button of root.querySelectorAll<HTMLButtonElement>(selector)) {
      button.addEventListener('click', () => act(button));
    }
  };

  /** What was asked for last: a list that arrives after a conflict was opened doesn't close it. */
  let turn = 0;

  async function showList(): Promise<void> {
    const left = selected?.conflict.id;
    selected = undefined;
    turn += 1;
    const own = turn;
    const isWanted = () => active() && own === turn;
    try {
      const list = await service().listConflicts();
      const stats = await service().getStats();
      if (!isWanted()) return;
      root.innerHTML = listMarkup(list, stats, browserPlatform().clock.now());
      on('[data-conflict]', ({ dataset }) => {
        const conflict = list.conflicts.find(({ id }) => id === dataset.conflict);
        if (conflict) showDetail(conflict);
      });
      const rows = [...root.querySelectorAll<HTMLElement>('[data-conflict]')];
      if (left) (rows.find(({ dataset }) => dataset.conflict === left) ?? rows[0])?.focus();
    } catch (error) {
      if (!isWanted()) return;
      root.innerHTML = failureMarkup(reasonOf(error));
      on('[data-reload]', () => location.reload());
    }
  }

  function showDetail(conflict: SyncConflict): void {
    selected = { conflict, owner: businessOwner() };
    turn += 1;
    root.innerHTML = detailMarkup(conflict);
    on('[data-back]', () => void showList());
    on('[data-resolution]', (button) => void resolve(conflict, button.dataset.resolution as Resolution, button));
    root.querySelector<HTMLElement>('[data-back]')?.focus();
  }

  async function resolve({ id }: SyncConflict, resolution: Resolution, button: HTMLButtonElement): Promise<void> {
    const release = busy(button);
    try {
      await service().resolveConflict(id, resolution);
    } catch (error) {
      release();
      const reason = error instanceof TypeError ? say('Changes need a connection') : reasonOf(error);
      return toast(['Error: {reason}', { reason }], 'error');
    }
    toast(RESOLVED[resolution]);
    // The device that sent it learns of the decision with its next upload.
    globalThis.ZarlenOpeningBooks?.autoUpload?.();
    globalThis.ZarlenDB?.sync?.triggerManualSync().catch((error) => console.warn('[conflicts] not synced yet:', error));
    // Another one may have been opened meanwhile.
    if (selected && selected.conflict.id !== id) return;
    await (active() ? showList() : redraw());
  }

  if (selected?.owner.holds()) showDetail(selected.conflict);
  else await showList();
});

function service(): ConflictAPI {
  if (!globalThis.conflictAPI) throw new Error('The sync module did not load.');
  return globalThis.conflictAPI;
}
