import { type Phrase, say, tell } from '../../../core/phrases.ts';
import { useOf } from '../../../platform/page-use.ts';
import { reasonsOf } from '../../../services/session/shell-ask-reconnect.ts';
import { openingOr } from '../../../shared/device-book.ts';
import { listen, type SyncStatus } from '../../../shared/events.ts';
import type { QueueFacts } from '../../../shared/shell-queue.ts';
import type { Shell } from '../context.ts';

/** What is saved, what waits and how the sync stands. */
export interface SyncScreenFunctions {
  /** Shows all of that, wherever it stands on the screen. Call it after whatever changes it. */
  syncUI(): void;
  /** As `syncUI`, once the page has been painted: what waits is counted in the whole book, and a change often says so more than once. */
  syncUISoon(): void;
  pendingBreakdown(facts?: QueueFacts): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends SyncScreenFunctions {}
}

/** The kinds of waiting records, as one and as many of them are called. */
const KINDS: Readonly<Record<string, readonly [one: string, many: string]>> = {
  account: ['1 account', '{count} accounts'],
  acctdel: ['1 account deletion', '{count} account deletions'],
  party: ['1 customer or supplier', '{count} customers and suppliers'],
  product: ['1 item', '{count} items'],
  opening: ['1 opening stock', '{count} opening stocks'],
  sale: ['1 invoice', '{count} invoices'],
  purchase: ['1 purchase', '{count} purchases'],
  payment: ['1 payment', '{count} payments'],
  expense: ['1 expense', '{count} expenses'],
  journal: ['1 journal', '{count} journals'],
  journal_entry: ['1 journal', '{count} journals'],
};
const REASONS_SHOWN = 5;
/**
 * A sync tells of each of its steps, and who sells is at the next bill by then. So many times as long as the last look took,
 * the next one waits.
 */
const REST = 100;
/** The longest time between two looks at what waits, also after one that something else held up. */
const LONGEST_REST_MS = 2_000;
/** Who sells without a moment between two keys isn't told sooner what waits by now. */
const LONGEST_BEHIND_MS = 8_000;
const LOOK_AGAIN_MS = 500;
const OTHER = ['1 other entry', '{count} other entries'] as const;

const ROLES: Readonly<Record<string, string>> = { owner: 'Owner', accountant: 'Accountant' };

export function installSyncScreen(shell: Shell): SyncScreenFunctions {
  const { $, S, PULL_STATE, platform } = shell;
  const { page } = platform;

  /** How the download stands. There are two books: when either of them failed, the device doesn't have everything. */
  function status(): Pick<SyncStatus, 'status' | 'retryAt' | 'error'> {
    const { status = 'idle', retryAt = null, error = null } = globalThis.ZarlenDB?.sync?.getStatus() ?? {};
    return { status, retryAt, error: error ?? PULL_STATE.pullError ?? null };
  }

  function pendingBreakdown(facts = shell.queueSnapshot()): void {
    const line = $('#pendBreak');
    const parts = partsOf(facts);
    const { blocked = [] } = (facts.held && shell.callIfThere('syncBuckets')) || {};
    if (blocked.length > 0) parts.push(reasonsOf(blocked, REASONS_SHOWN));
    const phrases = parts.flatMap((part, at): Phrase[] => (at === 0 ? [part] : ['·', part]));
    if (line && line.textContent !== phrases.map(say).join(' ')) tell(line, ...phrases);
  }

  const screen = globalThis.DodevaVhellSyncScreen?.create({
    $,
    state: S,
    queueFacts: shell.queueSnapshot,
    pendingBreakdown,
    refreshSyncBadges: () => shell.refreshSyncBadges(shell.root),
    uploader: () => globalThis.ZarlenUploader,
    status,
    describe: (facts) => globalThis.DodevaVyncPresentation?.describe(facts) ?? { state: 'unavailable', label: '' },
    roleLabel: () => say(ROLES[globalThis.ZarlenTenantSession?.context()?.role ?? ''] ?? 'Signed in'),
  });
  const syncUI = () => screen?.refresh();

  const { clock, timers } = platform;
  let isDue = false;
  let restsUntil = 0;
  function syncUISoon(): void {
    // Nobody sees it at the sign-in or behind the PIN, and who comes in has it shown then.
    if (isDue || !(S.authed || S.offlineSession)) return;
    isDue = true;
    const behindKeys = useOf(platform).behindKeys(LONGEST_BEHIND_MS);
    const show = async () => {
      if (isAtTill()) await behindKeys();
      if (isSaleEnding() || shell.callIfThere('areDocumentsComing')) return void timers.after(LOOK_AGAIN_MS, show);
      const began = clock.elapsed();
      isDue = false;
      syncUI();
      const ended = clock.elapsed();
      restsUntil = ended + Math.min(REST * (ended - began), LONGEST_REST_MS);
    };
    timers.nextFrame(() => timers.after(Math.max(0, restsUntil - clock.elapsed()), show));
  }

  const isAtTill = () => shell.callIfThere('shownPage') === 'pos';
  /** Somebody waits for the receipt, and nobody for the count. */
  const isSaleEnding = () => isAtTill() && shell.COUNTER_STATE.saleReview !== null;

  globalThis.DodevaVyncPresentation?.bindRefresh(syncUISoon);
  listen(page, 'zarlen:sync-epoch-changed', () => {
    syncUI();
    shell.toast('Server books changed. Sync paused; keep local pending records for recovery.');
  });
  listen(page, 'zarlen:sync-epoch-restored', syncUI);

  return { syncUI, syncUISoon, pendingBreakdown };
}

function partsOf({ pending, held, retrying, byType }: QueueFacts): Phrase[] {
  if (pending === null || held === null || !byType) {
    return [openingOr('It isn’t known what waits for upload.')];
  }
  const parts: Phrase[] = Object.keys(byType)
    .sort()
    .flatMap((kind) => {
      const count = byType[kind] ?? 0;
      const [one, many] = (Object.hasOwn(KINDS, kind) && KINDS[kind]) || OTHER;
      if (count === 0) return [];
      return [count === 1 ? one : ([many, { count }] as const)];
    });
  if (retrying) parts.push(['{count} retrying', { count: retrying }]);
  if (held > 0) parts.push(['{count} held on device', { count: held }]);
  return parts.length > 0 ? parts : ['nothing waiting'];
}
