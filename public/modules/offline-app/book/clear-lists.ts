import { say, tell } from '../../../core/phrases.ts';
import { confirm } from '../../../core/questions.ts';
import { TEMPLATES } from '../../../services/imports/shell-import/kinds.ts';
import type { BookDocument, BookListName, Party } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/** Emptying lists on this device, and taking lists out to edit them. */
export interface ClearListFunctions {
  /** Null for what can't be cleared. */
  clearPreview(kind: string): ClearPreview | null;
  /** Gives what was there before. Touches neither the server nor the device book. */
  clearCategory(kind: string): ClearPreview | null;
  /** The customers or suppliers in the form in which they can be imported again. */
  downloadCurrent(kind: string): Promise<void>;
}

export interface ClearPreview {
  readonly label: string;
  readonly note: string;
  readonly total: number;
  /** So many are on the server, and come back with the next sync. */
  readonly synced: number;
  /** So many stand nowhere else. */
  readonly unsent: number;
}

declare module '../context.ts' {
  interface ShellFunctions extends ClearListFunctions {}
}

/** What a person can empty on this device, by the key of its button. */
const CLEARABLE: Readonly<
  Record<string, { readonly label: string; readonly lists: readonly BookListName[]; readonly note: string }>
> = {
  debtors: {
    label: 'Debtors',
    lists: ['customers', 'invoices'],
    note: 'customers and the invoices raised on them',
  },
  creditors: {
    label: 'Creditors',
    lists: ['suppliers', 'bills'],
    note: 'suppliers and the bills received from them',
  },
  stock: { label: 'Stock', lists: ['items'], note: 'the item list and its opening quantities' },
};

export function installClearLists(shell: Shell): ClearListFunctions {
  const { $, $$, D, PULL_STATE, tap, toast } = shell;
  const listsOf = (kind: string) => (Object.hasOwn(CLEARABLE, kind) ? CLEARABLE[kind] : undefined);

  function clearPreview(kind: string): ClearPreview | null {
    const category = listsOf(kind);
    if (!category) return null;
    const { label, note, lists } = category;
    const records = lists.flatMap((list) => (D[list] ?? []) as readonly Partial<BookDocument>[]);
    const synced = records.filter(({ sy, srv }) => sy || srv).length;
    // The device book still holds what the offline engine posted.
    const unsent = records.filter(({ sy, srv, v6 }) => !sy && !srv && !v6).length;
    return { label, note, total: records.length, synced, unsent };
  }

  function clearCategory(kind: string): ClearPreview | null {
    const before = clearPreview(kind);
    for (const list of listsOf(kind)?.lists ?? []) Object.assign(D, { [list]: [] });
    // Or the next pull takes the book for a lost one.
    if (shell.bookIsEmpty()) shell.markCleared();
    if (before?.synced) {
      // What the server has comes back only when it is asked for everything again, and items with all that moved them.
      if (kind === 'stock') Object.assign(D, { adjustments: [], openingStock: [], stockMoves: [] });
      PULL_STATE.bookCursor = 0;
      shell.setPullCursor(0);
    }
    return before;
  }

  async function clear(kind: string): Promise<void> {
    const preview = clearPreview(kind);
    if (!preview) return;
    const { label, note, total, synced, unsent } = preview;
    const name = say(label);
    if (total === 0) return toast(['No {name} on this device', { name: name.toLowerCase() }]);
    const message = [
      say(['Remove {total} {note} from this device?', { total, note: say(note) }]),
      synced > 0 && say(['{synced} of them are on the server and come back with the next sync.', { synced }]),
      unsent > 0 && say(['{unsent} of them were never uploaded and would be lost for good.', { unsent }]),
    ];
    const isSure = await confirm({
      title: say(label),
      message: message.filter(Boolean).join(' '),
      confirmText: say('Remove'),
    });
    if (!isSure) return;
    clearCategory(kind);
    shell.persist();
    const removed = ['Removed {total} {name}', { total, name: name.toLowerCase() }] as const;
    tell(
      $('#clearNote'),
      removed,
      ...(synced > 0 ? [['· {synced} will return on the next sync', { synced }] as const] : []),
    );
    toast(['{name} cleared on this device', { name }]);
  }

  /** A limit of zero is none. */
  const limitOf = ({ clm, lim }: Party): string => {
    const minor = Number(clm ?? shell.toMinor(lim));
    return minor ? shell.majorOf(minor) : '';
  };

  async function downloadCurrent(kind: string): Promise<void> {
    if (kind !== 'customers' && kind !== 'suppliers') return;
    const parties = D[kind].filter(({ arch }) => !arch);
    if (parties.length === 0) {
      return toast(`No ${kind} on this device to download`);
    }
    const rows = parties.map((party) => [
      party.n,
      party.c,
      party.p === '—' ? '' : party.p,
      // Blank says nothing on import, so a posted balance stays as it is.
      '',
      ...(kind === 'customers' ? [limitOf(party)] : []),
    ]);
    const text = shell.toCSV(TEMPLATES[kind]?.columns ?? [], rows);
    if (!(await shell.saveFile(`${kind}-${shell.stamp()}.csv`, text, 'text/csv;charset=utf-8'))) return;
    toast([
      `{count} ${kind} downloaded. Opening balances are left blank, so importing the file back changes details only.`,
      { count: rows.length },
    ]);
  }

  for (const button of $$('[data-cur]')) {
    button.addEventListener('click', () => {
      tap();
      void downloadCurrent(button.dataset.cur ?? '');
    });
  }
  for (const button of $$('[data-clear]')) {
    button.addEventListener('click', () => {
      tap();
      void clear(button.dataset.clear ?? '');
    });
  }
  return { clearPreview, clearCategory, downloadCurrent };
}
