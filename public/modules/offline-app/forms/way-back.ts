import { isOffered } from '../../../services/dialogs/narrow-choices.ts';
import { sellTo } from '../../../shared/counter-state.ts';
import type { Shell } from '../context.ts';
import type { EntryDraft } from './entry-draft.ts';

/** Who needs a supplier in the middle of a form, or an item at the counter, adds it and goes on where it was needed. */
export interface WayBackFunctions {
  /** Opens the form that this control asks for: `data-record` names what is chosen in it from the start. */
  openFormFrom(control: HTMLElement, kind: string): void;
  /** Goes back with the record that was saved, and chooses it there. False when nobody waits for one of this kind. */
  goBackWith(kind: string, code: string): boolean;
}

declare module '../context.ts' {
  interface ShellFunctions extends WayBackFunctions {}
}

/** How somebody came to the form that is open. */
interface Way {
  /** The form that was opened, by its key. */
  readonly kind: string;
  readonly record: string | undefined;
  /** The form from which it was opened; undefined: the counter. */
  readonly from: EntryDraft | undefined;
  /** The first element of the opened form. Once another one stands there, the person has gone on, and isn't led back. */
  mark: Element | null;
}

export function installWayBack(shell: Shell): WayBackFunctions {
  const { $, $$, COUNTER_STATE: bill, callIfThere } = shell;
  let ways: Way[] = [];
  const mark = () => $('#formBody > *');
  /** The way that led to the open form. */
  const last = () => (ways.at(-1)?.mark === mark() ? ways.at(-1) : undefined);

  /** Chooses a record in the first list that offers it, as a person would: figures that depend on it follow. */
  function choose(code: string | undefined): void {
    const field = code && $$<HTMLSelectElement>('#formBody select').find((select) => isOffered(select, code));
    if (!field) return;
    field.value = code;
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
  }

  return {
    openFormFrom(control, kind) {
      // Goods that come in are nothing that another form would choose.
      const from = kind !== 'grn' && control.closest('#formBody') ? callIfThere('entryNow') : undefined;
      const isWanted = from !== undefined || control.closest('#p-pos') !== null;
      const { record } = control.dataset;
      if (!from || !last()) ways = [];
      shell.closeSheets();
      callIfThere('openForm', kind, undefined, () => {
        choose(record);
        if (isWanted) ways.push({ kind, record, from, mark: mark() });
      });
    },

    goBackWith(kind, code) {
      const way = last();
      if (way?.kind !== kind) return false;
      ways.pop();
      const before = ways.at(-1);
      if (way.from) {
        callIfThere('resumeEntry', way.from);
        choose(before?.record);
        choose(code);
        if (before) before.mark = mark();
      } else if (kind === 'customer') {
        sellTo(bill, code);
        callIfThere('posPay');
      }
      return true;
    },
  };
}
