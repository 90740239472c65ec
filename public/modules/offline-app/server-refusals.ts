import { REFUSED } from '../../../packages/database/held-operations.ts';
import { say } from '../../core/phrases.ts';
import { listen } from '../../shared/events.ts';
import type { Shell } from './context.ts';

const ONE = '{number} was refused by the server: {reason} It stays under Sync & Backup.';
const MANY = '{count} records were refused by the server: {reason} They stay under Sync & Backup.';

/** Says at once that the server refused what this device had called complete: a sale whose customer has left, for instance. */
export function installServerRefusals(shell: Shell): Record<string, never> {
  const { page } = shell.platform;
  /** Undefined until the queue was read: what was refused on an earlier visit stands under Sync & Backup. */
  let known: ReadonlySet<string> | undefined;

  listen(page, 'zarlen:tenant-reset', () => {
    known = undefined;
  });
  listen(page, 'zarlen:sync-presented', ({ held }) => {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    if (held === null || !book) return;
    const waiting = held > 0 ? Object.entries(book.syncStatus().waiting) : [];
    const refused = waiting.filter(([, { lastError }]) => lastError?.startsWith(REFUSED));
    const before = known;
    known = new Set(refused.map(([id]) => id));
    const fresh = refused.filter(([id]) => before?.has(id) === false);
    const [id, operation] = fresh[0] ?? [];
    if (!id) return;
    const reason = say(operation?.lastError?.slice(REFUSED.length) ?? '');
    const sale = shell.invByUid(id);
    const number = sale?.ref ?? sale?.no ?? say('A record');
    const count = fresh.length;
    shell.toast(say([count === 1 ? ONE : MANY, { number, count, reason }]));
    // The next sale should know what was decided on another device.
    void shell.callIfThere('learnServerTaxRate');
  });
  return {};
}
