/*
 * Lists what the server refused, fifty to a page, opens one conflict at a time and sends the
 * person's decision. showList and showDetail each replace the whole content of the root, and both
 * set the shared variable selected, from which resolve learns what is being settled. That variable
 * outlives the page, so coming back leads to the same conflict as long as its owner snapshot still
 * holds. Once a conflict is settled, resolve sets off the device's own syncing and returns to the
 * list.
 */
import { serveActions } from '../components/actions.ts';
import { definePage } from '../components/page.ts';
import { openRegister, type Register } from '../components/register.ts';
import { part } from '../core/part.ts';
import { personsPlace } from '../core/persons-place.ts';
import { type Phrase, say } from '../core/phrases.ts';
import { isAway } from '../core.ts';
import type { ConflictAPI, Resolution, SyncConflict } from '../services/api/conflict-api.ts';
import { confirmReviewedAction } from '../services/owned-confirmation.ts';
import { settleFailure } from '../shared/api-error.ts';
import { listen, type SyncPresentation } from '../shared/events.ts';
import { businessOwner, type OwnerSnapshot } from '../shared/owner-snapshot.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { detailMarkup, drawConflicts, drawFailure, listMarkup } from './conflicts/markup.ts';

const PAGE_SIZE = 50;

const RESOLVED: Readonly<Record<Resolution, string>> = {
  accepted: 'Conflict resolved: accepting server version',
  ignored: 'Conflict resolved: ignoring local changes',
  retry: 'Conflict resolved: operation will be retried',
  today: 'Conflict resolved: posted today',
};
const ON_ITS_DAY = 'Conflict resolved: posted on its own day, whose period is open again';

const MAY_BE_SETTLED =
  'The server gave no clear answer, and may have settled this all the same. Press the same button again: it is settled only once.';

/** What was open when the person left the page, and for whom. */
let selected: { readonly conflict: SyncConflict; readonly owner: OwnerSnapshot } | undefined;

/** What devices sent and the server refused: a person sees why, and settles each one. */
export const conflictsPage = definePage(async (page) => {
  const { root } = page;
  let list: Register | undefined;

  async function showList(): Promise<void> {
    // Taken while the old content still stands, and the id below is read before selected is
    // cleared: both are needed at the end to lead the person back.
    const atHand = personsPlace();
    const left = selected?.conflict.id;
    selected = undefined;
    root.innerHTML = listMarkup();
    const place = part(root, '[data-conflicts]');
    list = openRegister(page, place, {
      async read(number) {
        // Pages count from 1, the offset from 0: page 3 starts at 100.
        const { conflicts: rows, total } = await service().listConflicts(PAGE_SIZE, (number - 1) * PAGE_SIZE);
        const { by_reason } = await service().getStats();
        return { rows, total, pageSize: PAGE_SIZE, by_reason };
      },
      draw: drawConflicts,
      empty: () => ({ icon: 'check', title: 'All Conflicts Resolved', hint: standing() }),
      failure: drawFailure,
      actions: { open: showDetail },
    });
    await list.load();
    const rows = [...place.querySelectorAll<HTMLElement>('[data-record]')];
    // Back from a conflict, the person lands on its row, or on the first one if it was settled and
    // is gone. On a first visit nothing was left, and nothing is moved.
    if (left) atHand.leadTo(rows.find(({ dataset }) => dataset.record === left) ?? rows[0]);
  }

  function showDetail(conflict: SyncConflict): void {
    // The owner is noted together with the conflict, so that a later visit for another business
    // doesn't open it.
    selected = { conflict, owner: businessOwner() };
    root.innerHTML = detailMarkup(conflict);
    part(root, '[data-act="back"]').focus();
  }

  async function resolve(resolution: Resolution, answer?: { readonly keeps_count: boolean }): Promise<void> {
    // Kept in a constant from here on, because selected can change during each of the waits below.
    const { conflict } = selected ?? {};
    if (!conflict) return;
    const { id } = conflict;
    if (await isAway()) return page.toast('Changes need a connection', 'error');
    // Asked only for what would be lost, and only after the connection was found, so nobody
    // confirms a step that can't be sent.
    if (drops(resolution, conflict) && !(await confirmReviewedAction(page.active, dropping()))) return;
    let settled: SyncConflict;
    try {
      settled = await service().resolveConflict(id, resolution, answer);
    } catch (error) {
      // A held failure leaves the outcome unknown, so the person is told to press the same button
      // again. Any other is shown with its reason, and the conflict is fetched anew in case the
      // server now objects to something else.
      const isOpen = settleFailure(error, false) === 'held';
      if (!isOpen) void tellReason(conflict);
      return page.toast(['Error: {reason}', { reason: isOpen ? say(MAY_BE_SETTLED) : reasonOf(error) }], 'error');
    }
    // Posting today was asked for, but an answer without a closed day means that the period is
    // open again and the entry went to its own day. The notice has to say which of the two
    // happened.
    page.toast(resolution === 'today' && !settled.closed_day ? ON_ITS_DAY : RESOLVED[resolution]);
    // The device that sent it learns of the decision with its next upload.
    globalThis.ZarlenOpeningBooks?.autoUpload?.();
    // The decision already stands on the server, so a failed sync is only logged and doesn't undo
    // the success that was shown.
    globalThis.ZarlenDB?.sync?.triggerManualSync().catch((error) => console.warn('[conflicts] not synced yet:', error));
    // Another one may have been opened meanwhile.
    if (selected && selected.conflict.id !== id) return;
    // showList draws into the root of this visit, which is right only while the page is still the
    // active one.
    await (page.active() ? showList() : page.redraw());
  }

  /** What was settled may be refused for something else by now, such as a question. */
  async function tellReason({ id, code }: SyncConflict): Promise<void> {
    // The person is told of the first failure anyway, so one in this lookup is dropped.
    const now = await service()
      .getConflict(id)
      .catch(() => undefined);
    // Redrawn only if the code is another one and the same conflict is still open; otherwise a
    // late answer would replace what the person is looking at.
    if (now && now.code !== code && page.active() && selected?.conflict.id === id) showDetail(now);
  }

  /** It is posted as it was to be before the question came. */
  const answer = (keeps_count: boolean) =>
    resolve(selected?.conflict.is_today_open ? 'today' : 'retry', { keeps_count });

  serveActions(page, root, {
    back: showList,
    'seen-by-count': () => answer(true),
    'since-count': () => answer(false),
    accepted: () => resolve('accepted'),
    ignored: () => resolve('ignored'),
    retry: () => resolve('retry'),
    today: () => resolve('today'),
  });
  // No pair of counts equals the empty text, so the first event reloads a list that is there.
  // After that only a change does: 2 pending and 0 held, told twice, reloads once.
  let known = '';
  const follow = ({ pending, held }: SyncPresentation) => {
    const queue = `${pending} ${held}`;
    if (queue !== known) void list?.reload();
    known = queue;
  };
  // The listener ends with the page's signal; without it each visit would leave one more behind.
  listen(window, 'zarlen:sync-presented', follow, { signal: page.signal });
  if (selected?.owner.holds()) showDetail(selected.conflict);
  else await showList();
});

/** How many entries this device has still to send; nothing where nobody can tell. */
const unsent = () => globalThis.ZarlenOpeningBooks?.pendingCount?.();

function standing(): Phrase {
  // Zero and unknown must stay apart: only a real 0 may claim that the device is in sync, while an
  // unknown count says nothing.
  const count = unsent();
  if (count === 0) return 'No unresolved sync conflicts. Device is in sync with server.';
  return count ? [STILL_TO_SEND, { count }] : '';
}
const STILL_TO_SEND = 'Still to be sent from this device: {count}. What the server refuses of that appears here.';

/** What was refused has happened all the same, and is nowhere else once it is dropped. These say only what there is. */
const RECORDS = ['account', 'employee', 'opening_stock', 'party', 'product'];
/**
 * Accepting or ignoring a refused sale asks first. A refused product doesn't, nor does a version
 * mismatch, whatever its kind.
 */
const drops = (resolution: Resolution, { reason, entity_type: kind }: SyncConflict) =>
  (resolution === 'accepted' || resolution === 'ignored') && reason === 'rejected' && !RECORDS.includes(kind);

const dropping = () => ({
  title: say('Leave this out of the books?'),
  message: say(
    'It disappears from the device that sent it, too. If the goods or the money changed hands, settle what the server says and use Retry. Where nothing can be settled, leave it out and enter it again.',
  ),
  confirmText: say('Leave it out'),
  danger: true,
});

/**
 * Looked up at each call, so this module can load before the sync module has set it. If it is
 * still missing, the error names the cause.
 */
function service(): ConflictAPI {
  if (!globalThis.conflictAPI) throw new Error('The sync module did not load.');
  return globalThis.conflictAPI;
}
