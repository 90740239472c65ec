import { type Phrase, tell } from '../../../core/phrases.ts';
import { writeList } from '../../../core/write-list.ts';
import { type LedgerSummary, ledgerSummary } from '../../../services/ledger-summary-contract.ts';
import { panelRead } from '../../../services/reports/panel-read.ts';
import { listen } from '../../../shared/events.ts';
import type { OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { onRelease } from '../../../shared/release-events.ts';
import type { Shell } from '../context.ts';
import { type DeviceFigures, type LedgerWarning, ledgerWarnings, warningsMarkup } from './ledger-warnings.ts';

/**
 * The dashboard's figures come from the device's book at once. Then the server's ledger says whether it agrees: where it
 * holds all that this device knows, its figures take their place, and where they differ, the person reads why.
 */
export interface LedgerSourceFunctions {
  /** Whether the server's ledger can be asked. */
  ledgerAvailable(): boolean;
  /** Something has changed: asks the ledger again, while the dashboard is in sight. */
  refreshFromLedger(): void;
  /** Somebody opens the dashboard: asks at once. */
  refreshFromLedgerNow(): void;
  /** Says on the dashboard where its figures come from, or why there are none. */
  showSource(kind: 'device' | 'loading' | 'ledger' | 'error', detail?: Phrase): void;
  /** What the ledger last said, as long as nothing has changed since. */
  ledgerFigures(): LedgerSummary | { readonly failure: Phrase } | undefined;
  showLedgerWarnings(device: DeviceFigures | undefined): void;
  /** Where this summary disagrees with itself, or with the figures of this device that were shown last. */
  ledgerWarnings(summary: LedgerSummary): LedgerWarning[];
}

declare module '../context.ts' {
  interface ShellFunctions extends LedgerSourceFunctions {}
}

const UNREADABLE = 'The ledger answered with figures this app could not read — showing this device';
const SIGNED_OUT = 'Your session has ended — sign in again to see ledger figures';

const isSignedIn = () => globalThis.ZarlenUploader?.isAuthenticated() === true;

/**
 * Whether somebody is at work in the shell with the server behind it. The sign-in is a write, too, and the dashboard lies open behind it:
 * it may be that of a cashier, who has no figures.
 */
export const worksWithServer = ({ online, authed }: Pick<Shell['S'], 'online' | 'authed'>): boolean =>
  online && authed && isSignedIn();

export function installLedgerSource(shell: Shell): LedgerSourceFunctions {
  const { $, S, platform } = shell;
  let answer: { owner: OwnerSnapshot; said: LedgerSummary | { readonly failure: Phrase } } | undefined;
  let shown: DeviceFigures | undefined;
  onRelease(platform.page, 'identity', () => {
    answer = shown = undefined;
  });

  const ledgerAvailable = () => worksWithServer(S);

  const summary = panelRead<unknown>(platform, {
    isShown: () => shell.dashboardShown() && ledgerAvailable(),
    owner: shell.stockOwner,
    endsWithChanges: true,
    ask: async () => {
      // All of time, as the device's own figures.
      const query = new URLSearchParams({ from: '0001-01-01', to: shell.isoToday() });
      try {
        return await globalThis.ZarlenUploader?.get(`/reports/ledger-summary?${query}`);
      } catch (error) {
        return { failure: isSignedIn() ? failureOf(error) : SIGNED_OUT };
      }
    },
    tell(outcome) {
      const told = outcome.ok ? outcome.value : undefined;
      const isFailure = told instanceof Object && 'failure' in told;
      const said = ledgerSummary.readable(told, S.cur)
        ? told
        : { failure: isFailure ? (told.failure as Phrase) : UNREADABLE };
      answer = { owner: shell.stockOwner(), said };
      shell.drawFigures();
    },
  });

  // What this device has sent, the ledger holds from now on. All that hear of it know first that what was told is outdated.
  listen(platform.page, 'zarlen:server-write', () => void platform.timers.after(0, summary.soon));

  return {
    ledgerAvailable,
    refreshFromLedger: summary.soon,
    refreshFromLedgerNow() {
      if (ledgerAvailable()) void summary.now();
      else shell.drawFigures();
    },
    ledgerFigures: () => (ledgerAvailable() && answer?.owner.holds() ? answer.said : undefined),

    showSource(kind, detail) {
      const line = $('#dashSource');
      line?.classList.toggle('is-ledger', kind === 'ledger');
      line?.classList.toggle('is-stale', kind === 'error');
      if (kind === 'ledger') tell(line, 'Figures from the ledger', ...(detail ? [detail] : []));
      else if (kind === 'device') tell(line, detail ?? deviceLine());
      else if (kind === 'loading') tell(line, detail || 'Loading the figures…');
      else tell(line, detail || 'Could not reach the ledger — showing this device');
    },

    showLedgerWarnings(device) {
      shown = device;
      const box = $('#dashLedgerWarn');
      const said = shell.ledgerFigures();
      const warnings = said && !('failure' in said) ? ledgerWarnings(said, device) : [];
      if (box) box.hidden = warnings.length === 0;
      writeList(box, warningsMarkup(warnings));
    },

    ledgerWarnings: (summary) => ledgerWarnings(summary, shown),
  };

  function deviceLine(): Phrase {
    const { partial, pending }: { partial?: boolean; pending?: number | null } = readiness();
    // On a phone a longer text would push the figures down.
    if (partial) return 'Your books are still downloading.';
    if (pending) {
      return [
        pending === 1
          ? 'Figures from this device — with {count} entry that isn’t uploaded yet'
          : 'Figures from this device — with {count} entries that aren’t uploaded yet',
        { count: pending },
      ];
    }
    return S.online ? 'Figures from this device — asking the server…' : 'Figures from this device — working offline';
  }
}

function readiness() {
  try {
    return globalThis.__ZarlenCanonicalRead?.snapshotStatus() ?? {};
  } catch {
    return {};
  }
}

function failureOf(error: unknown): Phrase {
  const status = error instanceof Object && 'status' in error ? Number(error.status) : 0;
  if (status === 401) return SIGNED_OUT;
  if (status === 403) return 'This account cannot read the ledger — showing this device';
  if (status === 501 || status === 404) return 'This server has no ledger report yet — showing this device';
  if (status >= 500) return 'The ledger report failed on the server — showing this device';
  if (status > 0) return ['The ledger refused the request ({status}) — showing this device', { status }];
  return 'Could not reach the ledger — showing this device';
}
