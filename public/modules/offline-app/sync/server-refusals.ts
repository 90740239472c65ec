import { REFUSED } from '../../../../packages/database/held-operations.ts';
import { type Phrase, say } from '../../../core/phrases.ts';
import { wasLeftOut } from '../../../local/outbox-upload.ts';
import { refusedByServer } from '../../../services/sync/shell-upload-run.ts';
import { lacksDocuments } from '../../../shared/device-book.ts';
import { listen } from '../../../shared/events.ts';
import type { Shell } from '../context.ts';
import { showOnDashboard } from '../frame/dashboard-note.ts';

export interface ServerRefusalFunctions {
  /** Why the server didn't take what this device had called complete; none while it is still on its way. */
  serverRefusalOf(documentId: string): Phrase | undefined;
}

declare module '../context.ts' {
  interface ShellFunctions extends ServerRefusalFunctions {}
}

const NOTE = 'refusedByServer';
/** In the words of the server, which says it to whoever settles the same thing too late. */
const LEFT_OUT =
  'This was dropped already, and is not in the books. Before you enter it again, see whether somebody else has.';

/**
 * Says at once that the server refused what this device had called complete: a sale whose customer has left, for instance. The
 * way to settle it stands on the dashboard.
 */
export function installServerRefusals(shell: Shell): ServerRefusalFunctions {
  const { page } = shell.platform;
  /**
   * By their ids, with the numbers of sales. Undefined until the queue was read: what was refused on an earlier visit stands under
   * Sync & Backup.
   */
  let known: ReadonlyMap<string, string | undefined> | undefined;

  listen(page, 'zarlen:tenant-reset', () => {
    known = undefined;
    shell.$(`#${NOTE}`)?.remove();
  });
  listen(page, 'zarlen:sync-presented', ({ held }) => {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    if (held === null || !book) return;
    const waiting = held > 0 ? Object.entries(book.syncStatus().waiting) : [];
    const refused = waiting.filter(([, { lastError }]) => lastError?.startsWith(REFUSED));
    const before = known;
    if (refused.length === 0) shell.$(`#${NOTE}`)?.remove();
    else if (refused.some(([id]) => !before?.has(id))) {
      showOnDashboard(shell, {
        id: NOTE,
        text: 'The server refused something that was done on this device. It is not in the books until you settle it.',
        action: { label: 'Sync Conflicts', run: () => void shell.go('conflicts') },
      });
    }
    const now = new Map(refused.map(([id]) => [id, before?.get(id) ?? numberOf(id)]));
    known = now;
    const left = [...(before ?? [])].filter(([id]) => wasLeftOut(id) && !now.has(id));
    const gone = left.map(([, number]) => number ?? say('A record'));
    // Whoever has just left it out knows it.
    if (gone.length > 0 && shell.callIfThere('shownPage') !== 'conflicts')
      shell.toast(`${gone.join(', ')} · ${say(LEFT_OUT)}`);
    const fresh = refused.filter(([id]) => before?.has(id) === false);
    const [id, operation] = fresh[0] ?? [];
    if (!id) return;
    shell.toast(refusalFor(id, operation?.lastError, fresh.length));
    // The next sale should know what was decided on another device.
    void shell.callIfThere('learnServerTaxRate');
  });

  function numberOf(id: string): string | undefined {
    const sale = lacksDocuments(shell.D) ? undefined : shell.invByUid(id);
    return sale?.ref ?? sale?.no;
  }

  function refusalFor(id: string, error: string | null | undefined, count = 1): Phrase {
    return refusedByServer(count, numberOf(id), error?.slice(REFUSED.length));
  }

  return {
    serverRefusalOf(id) {
      const error = globalThis.__ZARLEN_V6_LOCAL__?.syncStatus().waiting[id]?.lastError;
      return error?.startsWith(REFUSED) ? refusalFor(id, error) : undefined;
    },
  };
}
