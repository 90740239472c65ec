import { say } from '../../../core/phrases.ts';
import { type CounterLine, type HeldBill, nextBill } from '../../../shared/counter-state.ts';
import { listen } from '../../../shared/events.ts';
import type { Shell } from '../context.ts';
import { createFormUndo } from '../forms/form-undo.ts';
import { addUndoBars } from './undo-bars.ts';

/** Undo and redo of what isn't posted yet: the buttons, the steps of the bill and those of the money forms. */
export interface UndoFunctions {
  counterUndoState(): CounterUndoState;
  /** Empties the bill for whoever comes next. */
  clearBill(): void;
  /** Records the change of the bill since `before`, if there was one. */
  recordCounterUndo(label: string, before: CounterUndoState): void;
  /** Call it for every entry form that opens; only some have undo. */
  startFormUndo(kind: string): void;
  /** Call it at every Save: what was saved can't be undone. */
  restartFormUndo(): void;
  stopFormUndo(): void;
}

/** What an undo of the bill puts back. */
export interface CounterUndoState {
  cart: CounterLine[];
  disc: string | 0;
  tender: string | 0;
  /** Who bought, and how, where the step began or ended a bill. */
  customer?: Pick<HeldBill, 'cmode' | 'cust' | 'pay' | 'draft'>;
}

declare module '../context.ts' {
  interface ShellFunctions extends UndoFunctions {}
}

export function installUnpostedUndo(shell: Shell): UndoFunctions {
  const { COUNTER_STATE: bill, callIfThere, platform } = shell;
  const history = () => globalThis.ZarlenUndo;

  const counterUndoState = (): CounterUndoState => ({
    cart: bill.cart.map((line) => ({ ...line })),
    disc: bill.disc,
    tender: bill.tender,
  });

  function clearBill(): void {
    const wholeBill = (): CounterUndoState => {
      const { cmode, cust, pay, draft = null } = bill;
      return { ...counterUndoState(), customer: { cmode, cust, pay, draft } };
    };
    const before = wholeBill();
    Object.assign(bill, nextBill(), { q: bill.q });
    shell.posAll();
    recordStep(say('Clear bill'), before, wholeBill());
  }

  const recordStep = (label: string, before: CounterUndoState, after: CounterUndoState) =>
    history()?.record({ scope: 'pos', label, before, after, apply: restoreBill });

  function restoreBill({ cart, disc, tender, customer }: CounterUndoState): string | undefined {
    if (bill.saleReview) return say('Finish or cancel the sale being completed first.');
    const present = bill.disc;
    bill.disc = disc;
    const refusal = cart.length > 0 && shell.counterCartChangeRefusal(cart);
    if (refusal) {
      bill.disc = present;
      return say(refusal);
    }
    Object.assign(bill, { cart, tender, ...customer });
    callIfThere('hideCounterSaleDone');
    shell.posAll();
    return undefined;
  }

  listen(platform.page, 'zarlen:counter-sale-saved', () => history()?.clear('pos'));

  const form = createFormUndo(shell, () => refreshBars());
  const refreshBars = addUndoBars(shell, form.isOn);

  return {
    counterUndoState,
    clearBill,
    recordCounterUndo: (label, before) => recordStep(label, before, counterUndoState()),
    startFormUndo: form.start,
    restartFormUndo: form.restart,
    stopFormUndo: form.stop,
  };
}
