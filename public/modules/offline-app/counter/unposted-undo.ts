import { element } from '../../../core/element.ts';
import { say } from '../../../core/phrases.ts';
import { onLanguageChange } from '../../../services/i18n/merchant-i18n-redraw.ts';
import { type CounterLine, type HeldBill, nextBill } from '../../../shared/counter-state.ts';
import { listen } from '../../../shared/events.ts';
import type { Shell } from '../context.ts';

/** Undo and redo of what isn't posted yet: the buttons, the steps of the bill and those of the money forms. */
export interface UndoFunctions {
  counterUndoState(): CounterUndoState;
  /** Empties the bill for whoever comes next. */
  clearBill(): void;
  /** Records the change of the bill since `before`, if there was one. */
  recordCounterUndo(label: string, before: CounterUndoState): void;
  /** Belongs to every entry form that opens; only some have undo. */
  startFormUndo(kind: string): void;
  /** Belongs to every Save: what was saved can't be undone. */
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

/** Money out, money in, transfer, payment and receipt. */
const FORM_UNDO_KINDS = ['payout', 'payin', 'xfer', 'pay', 'rcpt'];

/** What stands in the fields of a form, by their ids. */
type FormSnapshot = Record<string, string | boolean>;
type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

type Scope = 'pos' | 'form';

const WAYS = {
  undo: { name: 'Undo', done: 'Undone', none: 'Nothing to undo.' },
  redo: { name: 'Redo', done: 'Redone', none: 'Nothing to redo.' },
} as const;

export function installUnpostedUndo(shell: Shell): UndoFunctions {
  const { $, COUNTER_STATE: bill, callIfThere, platform } = shell;
  const history = () => globalThis.ZarlenUndo;

  // The bill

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

  // Entry forms

  const form = $('#formBody');
  let isOn = false;
  let last: FormSnapshot | null = null;
  let isRestoring = false;

  const fields = () => (form ? typedFields(form) : []);
  const snapshot = (): FormSnapshot => Object.fromEntries(fields().map((field) => [field.id, contentOf(field)]));

  function restoreForm(wanted: FormSnapshot): string | undefined {
    const present = new Map(fields().map((field) => [field.id, field]));
    if (Object.keys(wanted).some((id) => !present.has(id))) {
      return say('This form has changed since; nothing was undone.');
    }
    isRestoring = true;
    try {
      for (const [id, value] of Object.entries(wanted)) {
        const field = present.get(id);
        if (field) enter(field, value);
      }
    } finally {
      isRestoring = false;
      last = snapshot();
    }
    return undefined;
  }

  form?.addEventListener('change', ({ target }) => {
    if (!isOn || isRestoring || !$('#formSheet')?.classList.contains('on')) return;
    const before = last;
    last = snapshot();
    if (!before) return;
    const [label] = (target as Partial<Field>).labels ?? [];
    const name = label?.textContent?.trim() || say('Change');
    history()?.record({ scope: 'form', label: name, before, after: last, apply: restoreForm });
  });

  // Buttons

  function undoBar(scope: Scope): HTMLElement {
    const buttons = (['undo', 'redo'] as const).map((way) => {
      const control = element('button', { type: 'button', class: 'link', 'data-undo': way });
      control.addEventListener('click', () => {
        const result = control.getAttribute('aria-disabled') !== 'true' && history()?.[way]();
        if (!result) return;
        shell.toast(result.ok ? `${say(WAYS[way].done)}: ${result.label}` : result.reason);
        refreshUndoBars();
      });
      return control;
    });
    return element(
      'span',
      { class: 'undo-bar', role: 'group', 'data-undo-scope': scope, 'data-no-i18n': '' },
      ...buttons,
    );
  }

  function refreshUndoBars(): void {
    for (const bar of bars) {
      const state = history()?.stateFor(bar.dataset.undoScope ?? '');
      bar.hidden = bar.dataset.undoScope === 'form' && !isOn;
      bar.setAttribute('aria-label', say('Undo and redo'));
      for (const control of bar.querySelectorAll('button')) {
        const way = control.dataset.undo === 'redo' ? 'redo' : 'undo';
        const label = state?.[way];
        const name = say(WAYS[way].name);
        if (control.textContent !== name) control.textContent = name;
        control.setAttribute('aria-disabled', String(!label));
        control.title = label ? `${name}: ${label}` : say(WAYS[way].none);
      }
    }
  }

  const bars = [undoBar('pos'), undoBar('form')] as const;
  const clear = $('#posClear');
  if (clear) {
    const group = element('span', { class: 'undo-group' });
    clear.replaceWith(group);
    group.append(bars[0], clear);
  }
  $('#formS')?.after(bars[1]);
  listen(platform.page, 'zarlen:undo-changed', refreshUndoBars);
  onLanguageChange(platform.page, refreshUndoBars);
  refreshUndoBars();

  function restartFormUndo(): void {
    history()?.clear('form');
    last = isOn ? snapshot() : null;
    refreshUndoBars();
  }

  return {
    counterUndoState,
    clearBill,
    recordCounterUndo: (label, before) => recordStep(label, before, counterUndoState()),
    startFormUndo(kind) {
      isOn = FORM_UNDO_KINDS.includes(kind);
      restartFormUndo();
    },
    restartFormUndo,
    stopFormUndo() {
      if (!isOn && !last) return;
      isOn = false;
      restartFormUndo();
    },
  };
}

/** The fields of a form in their order, but for those that nobody types twice. */
export const typedFields = (form: Element): Field[] =>
  [...form.querySelectorAll<Field>('input[id], select[id], textarea[id]')].filter(
    ({ type }) => !['file', 'password', 'hidden'].includes(type),
  );

/** Enters a value as a person would. */
export function enter(field: Field, value: string | boolean): void {
  // An event of a field that didn't change could redraw the whole form.
  if (contentOf(field) === value) return;
  if (typeof value === 'string') field.value = value;
  else (field as HTMLInputElement).checked = value;
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
}

const isSwitch = (field: Field): field is HTMLInputElement => field.type === 'checkbox' || field.type === 'radio';
export const contentOf = (field: Field): string | boolean => (isSwitch(field) ? field.checked : field.value);
