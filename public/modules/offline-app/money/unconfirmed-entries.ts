import { say } from '../../../core/phrases.ts';
import type { LocalEntry, LocalEntryKind } from '../../../services/ledger/local-journal-recovery.ts';
import { listen } from '../../../shared/events.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import type { Shell } from '../context.ts';
import { showOnDashboard } from '../frame/dashboard-note.ts';

/** Reminds people of entries made without the server that were never known to be stored: the page may have gone before. */
export interface UnconfirmedEntryFunctions {
  /** Says on the dashboard which entries wait for a decision, and forgets those that are safe in the device book. */
  remindOfEntries(): Promise<void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends UnconfirmedEntryFunctions {}
}

interface Reminder {
  id: string;
  text: string;
  label: string;
  /** The form that offers the entry. */
  form(entry: LocalEntry): string;
}

const REMINDERS: Readonly<Record<LocalEntryKind, Reminder>> = {
  payment: {
    id: 'pendingPayment',
    text: 'A payment was entered, and nobody knows whether this device has saved it. Review it before you enter it again.',
    label: 'Review payment',
    form: ({ direction }) => (direction === 'receipt' ? 'rcpt' : 'pay'),
  },
  journal: {
    id: 'pendingEntry',
    text: 'An entry was made, and nobody knows whether this device has saved it. Review it before you enter it again.',
    label: 'Review entry',
    form: () => 'jv',
  },
};
const KINDS = Object.keys(REMINDERS) as LocalEntryKind[];

export function installUnconfirmedEntries(shell: Shell): UnconfirmedEntryFunctions {
  const { $, platform } = shell;
  const takeAway = (kind: LocalEntryKind) => $(`#${REMINDERS[kind].id}`)?.remove();

  async function remind(kind: LocalEntryKind): Promise<void> {
    const owner = businessOwner(() => [globalThis.__ZARLEN_V6_LOCAL__]);
    const intent = await globalThis.ZarlenLocalJournalRecovery?.settleLocalJournal({
      kind,
      current: owner.holds,
      exists: (id) => isEntryInBook(kind, id),
      flush: async () => (await globalThis.ZarlenDB?.db?.flush()) === true,
    });
    if (!owner.holds()) return;
    if (!intent) return takeAway(kind);
    const { id, text, label, form } = REMINDERS[kind];
    showOnDashboard(shell, { id, text, action: { label, run: () => shell.openForm(form(intent.spec)) } });
  }

  async function remindOfEntries(): Promise<void> {
    // One after the other: each may store the book.
    for (const kind of KINDS) {
      await remind(kind).catch((error: unknown) =>
        console.warn(`[drafts] the waiting ${kind} could not be read:`, error),
      );
    }
  }
  for (const event of ['zarlen:book-ready', 'zarlen:sync:complete'] as const) {
    listen(platform.page, event, () => void remindOfEntries());
  }
  listen(platform.page, 'zarlen:tenant-reset', () => KINDS.forEach(takeAway));
  return { remindOfEntries };
}

const TABLES: Readonly<Record<LocalEntryKind, string>> = { payment: 'payments', journal: 'journal_entries' };

/** Whether the device book holds the entry. Fails while no book is open. */
export function isEntryInBook(kind: LocalEntryKind, id: string): boolean {
  const book = globalThis.__ZARLEN_V6_LOCAL__;
  if (!book) throw new Error(say('Open and unlock the current business book before discarding this entry.'));
  const sql = `SELECT 1 FROM ${TABLES[kind]} WHERE id = ? AND tenant_id = ?`;
  return book.raw().get(sql, [id, book.identity.tenantId]) !== undefined;
}
