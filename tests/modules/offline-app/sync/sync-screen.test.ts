// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installSheets } from '../../../../public/modules/offline-app/frame/sheets.ts';
import { installSyncScreen } from '../../../../public/modules/offline-app/sync/sync-screen.ts';
import { shellMarkup } from '../../../../public/services/shell-assets/markup.ts';
import { installSyncScreenService } from '../../../../public/services/sync/shell-sync-screen.ts';
import { createSyncPresentation } from '../../../../public/services/sync/sync-presentation.ts';
import { listen, type SyncPresentation, send } from '../../../../public/shared/events.ts';
import type { QueueFacts } from '../../../../public/shared/shell-queue.ts';
import type { ShellSettings } from '../../../../public/shared/shell-records.ts';
import { fakePlatform } from '../../../fakes/platform.ts';
import { openShell } from '../shell.ts';

afterEach(() => void vi.unstubAllGlobals());

/**
 * What a case sets apart from a quiet, signed-in shell. A null pending means that the device's
 * queue can't be read, which is not the same as 0, where nothing waits. Settings of the shell may
 * stand beside these facts, since openScreen copies the whole object into shell.S.
 */
interface Standing extends Partial<ShellSettings> {
  pending?: number | null;
  held?: number;
  byType?: QueueFacts['byType'];
  retrying?: number;
  signedIn?: boolean;
  stale?: boolean;
  /** What the last pull of the shell's own book ended with. */
  pullError?: string;
  syncError?: string;
}

/**
 * Builds the shell on fake globals, lets syncUI draw it once and returns what it then said. The
 * fields sheet, panel and button are texts taken at that moment; after a change to now, a test has
 * to call text, which reads the page again.
 */
function openScreen(standing: Standing = {}) {
  const now = { pending: 0, held: 0, byType: {}, retrying: 0, signedIn: true, stale: false, ...standing };
  const platform = fakePlatform();
  // The afterEach above takes back what vi.stubGlobal set. These two names aren't set that way
  // here, so they are deleted by hand before the service is installed again.
  for (const name of ['DodevaVhellSyncScreen', 'DodevaVhellDismissal']) Reflect.deleteProperty(globalThis, name);
  vi.stubGlobal('DodevaVyncPresentation', createSyncPresentation(platform));
  installSyncScreenService(platform);
  // These fakes read now when they are called, so a test can turn signedIn or stale after the
  // shell is open.
  vi.stubGlobal('ZarlenUploader', {
    isAuthenticated: () => now.signedIn,
    isEpochBlocked: () => now.stale,
    isRebuilding: () => false,
  });
  vi.stubGlobal('ZarlenTenantSession', { context: () => ({ role: 'accountant' }) });
  vi.stubGlobal('ZarlenDB', { sync: { getStatus: () => ({ status: 'idle', error: now.syncError ?? null }) } });
  const queueSnapshot = (): QueueFacts => {
    const { pending, held, retrying, byType } = now;
    // An unreadable queue leaves the other facts unknown too. They become null and don't keep
    // their zeros, which would read as nothing held.
    return pending === null
      ? { pending, held: null, retrying: null, byType: null }
      : { pending, held, retrying, byType };
  };
  // An h2 can't take the focus from code without a tabindex, and a test below expects the focus on
  // this one.
  const markup = `${shellMarkup()}<section id="recoveryGuard" hidden><h2 id="recoveryTitle" tabindex="-1"></h2></section>`;
  const own = () => ({ queueSnapshot, refreshSyncBadges: () => {} });
  const shell = openShell(markup, [installSheets, installSyncScreen, own], platform);
  // The case comes last and so wins over the settings before it: { online: false } takes the shell
  // offline and leaves autoUp on.
  Object.assign(shell.S, { tenant: 'Karim General Store', online: true, autoUp: true }, standing);
  shell.PULL_STATE.pullError = standing.pullError ?? null;
  const presented: SyncPresentation[] = [];
  // Has to listen before syncUI runs, or the first presentation would be missed.
  listen(platform.page, 'zarlen:sync-presented', (facts) => presented.push(facts));
  shell.syncUI();
  const text = (id: string) => shell.$(`#${id}`)?.textContent;
  // A class hides this button while it stays in the page, so its text alone wouldn't tell that
  // nobody sees it. The result gives an empty string for hidden.
  const upload = shell.$('#rPush');
  return {
    shell,
    platform,
    now,
    presented,
    text,
    sheet: text('connP'),
    panel: text('rstatS'),
    button: upload?.classList.contains('hide') ? '' : upload?.textContent,
  };
}

test.each<[Standing, { sheet: string; panel: string; button: string }]>([
  [
    {},
    {
      sheet: 'No pending uploads. Downloaded records may still need checking.',
      panel: 'No pending uploads',
      button: '',
    },
  ],
  [
    { pending: 3 },
    { sheet: '3 records pending upload.', panel: '3 pending upload · No held records', button: 'Upload now' },
  ],
  [
    { pending: 1, held: 2, signedIn: false },
    {
      sheet: '1 record pending upload — sign in to send them. 2 held records need review.',
      panel: '1 pending upload · 2 held for review',
      button: 'Upload now',
    },
  ],
  [
    { held: 2 },
    {
      sheet: 'No pending uploads. Downloaded records may still need checking. 2 held records need review.',
      panel: '2 held for review',
      button: 'Review held',
    },
  ],
  [
    { online: false, autoUp: false },
    { sheet: 'Auto-upload is off — push manually.', panel: 'Working offline', button: '' },
  ],
  [
    { pending: null },
    {
      sheet: 'It isn’t known what waits for upload: this device can’t read its list. Reload the page.',
      panel: 'Device queue unavailable',
      button: '',
    },
  ],
])('%j is told everywhere alike', (standing, told) => {
  const { sheet, panel, button, text } = openScreen(standing);
  expect({ sheet, panel, button }).toEqual(told);
  // A case without pending has the default 0, whereas null must show as a question mark: a 0 there
  // would claim that nothing waits.
  const count = standing.pending === null ? '?' : String(standing.pending ?? 0);
  expect(['pendCount', 'pendCount2', 'rPend'].map(text)).toEqual([count, count, count]);
});

// The error may come from the shell's own pull or from the sync status of ZarlenDB. Either one is
// enough, though the queue is empty and the other source reports nothing.
test.each([{ pullError: 'The server did not answer' }, { syncError: 'The server did not answer' }])(
  'after a download that failed nobody is told that all is well: %j',
  (standing) => {
    const { text, presented } = openScreen(standing);
    expect(['brandSub', 'connH', 'rstatT', 'rstatS'].map(text)).toEqual(Array(4).fill('Sync failed'));
    expect(presented.at(-1)?.label).toBe('Sync failed');
  },
);

// The line has an order of its own: sale, party and opening go in, and opening stock, customer and
// invoices come out. The kind tax_rate is told under other entries. Held and retrying stand at the
// end, and are left out when they are 0.
test.each<[Standing, string]>([
  [{}, 'nothing waiting'],
  [
    { pending: 4, held: 1, byType: { sale: 2, party: 1, opening: 1 } },
    '1 opening stock · 1 customer or supplier · 2 invoices · 1 held on device',
  ],
  [{ pending: 3, retrying: 2, byType: { tax_rate: 3 } }, '3 other entries · 2 retrying'],
  [{ pending: null }, 'It isn’t known what waits for upload.'],
])('what waits, by kind: %j', (standing, line) => {
  expect(openScreen(standing).text('pendBreak')).toBe(line);
});

// Three words still give two initials, so ayesha khan bibi becomes AK. Without a name the email
// takes its place and gives A; with neither, the button shows U.
test.each<[Standing, [name: string, line: string, initials: string]]>([
  [{ user: { name: 'ayesha khan bibi', email: '' } }, ['ayesha khan bibi', 'Accountant · Karim General Store', 'AK']],
  [{ user: { name: '', email: 'ali@shop.pk' } }, ['ali@shop.pk', 'Accountant · Karim General Store', 'A']],
  [
    { user: { name: '', email: '' }, offlineSession: true },
    ['Offline session', 'Not signed in · entries are kept on this device', 'U'],
  ],
])('who works here: %j', (standing, told) => {
  const { text } = openScreen(standing);
  expect(['ruName', 'ruSub', 'rmenuBtn'].map(text)).toEqual(told);
});

test('books that changed on the server cover the shell until they are rebuilt', () => {
  // The queue is unreadable as well, which shows what goes first: the panel tells of the older
  // books and not of the unavailable queue.
  const { shell, platform, now, text } = openScreen({ pending: null });
  const guard = shell.$('#recoveryGuard');
  now.stale = true;
  send(platform.page, 'zarlen:sync-epoch-changed');
  expect([guard?.hidden, document.activeElement?.id, text('rstatS')]).toEqual([
    false,
    'recoveryTitle',
    'These books are older than the server’s',
  ]);
  expect(text('connP')).toMatch(/^The books on the server were restored\./);
  expect(text('toast')).toMatch(/^Server books changed\. Sync paused/);
  // The event carries no facts, so stale is turned before it goes out, for whoever asks the
  // uploader on hearing it.
  now.stale = false;
  send(platform.page, 'zarlen:sync-epoch-restored');
  expect(guard?.hidden).toBe(true);
});
