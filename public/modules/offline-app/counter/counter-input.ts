import { anyPlace } from '../../../components/page.ts';
import { PAYS } from '../../../services/till/shell-pos/payment.ts';
import { attempt, type CounterValues } from '../../../services/till/shell-pos/values.ts';
import { posScreen } from '../../../services/till/shell-pos.ts';
import { showBuyer, showSaleKind } from '../../../services/till/till-parts.ts';
import { mostDiscount } from '../../../services/values/shell-calc.ts';
import { sellTo } from '../../../shared/counter-state.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { openCashierSession } from '../../pos/cashier-session.ts';
import type { Shell } from '../context.ts';
import { keepingCounterFocus } from './counter-focus.ts';
import type { CounterGoods } from './counter-goods.ts';

/** Turns taps and typing on the counter into changes of the bill, and of what is looked for. */
export function bindCounterInput(shell: Shell, values: CounterValues, goods: CounterGoods): void {
  const counter = shell.$('#p-pos');
  if (!counter) return;
  bindTaps(shell, counter, values, goods);
  bindButtons(shell, counter);
  bindTyping(shell, counter, values, goods);
  bindQuantities(shell, counter);
}

/** Makes the change. Leaving the counter asks first once the bill is another one. */
function changeBill({ COUNTER_STATE: bill }: Shell, counter: HTMLElement, change: () => void): void {
  const state = () => JSON.stringify([bill.cart, bill.pay, bill.bank, bill.tender]);
  const before = state();
  change();
  if (state() !== before) globalThis.ZarlenDismissal?.markDirty(counter);
}

/**
 * Ends the typing of a discount. On some phones a tap leaves the focus in its field, and what is being typed is not drawn
 * over.
 */
function leaveDiscount({ $ }: Shell): void {
  const field = $('#posDisc');
  if (field && field === document.activeElement) field.blur();
}

function bindTaps(shell: Shell, counter: HTMLElement, values: CounterValues, goods: CounterGoods): void {
  const { $, $$, COUNTER_STATE: bill } = shell;
  /** What a tap does, by the mark of the control. `value` is what stands in the mark. */
  const taps: Readonly<Record<string, (value: string) => void>> = {
    'data-add': shell.addLine,
    'data-inc': (code) => shell.chgLine(code, 1),
    'data-dec': (code) => shell.chgLine(code, -1),
    'data-pcat'(category) {
      bill.cat = category;
      keepingCounterFocus(counter, () => {
        posScreen.posCats(values);
        goods.drawOthers();
      });
    },
    'data-pay'(key) {
      bill.pay = PAYS.find((way) => way.key === key)?.key ?? 'cash';
      shell.posPay();
    },
    'data-tender'(amount) {
      bill.tender = amount;
      shell.posPay();
    },
    'data-cmode'(mode) {
      bill.cmode = mode === 'credit' ? 'credit' : 'walkin';
      if (bill.cmode === 'walkin') bill.pay = 'cash';
      showSaleKind($$('[data-cmode]'), bill.cmode);
      shell.posPay();
      if (bill.cmode === 'credit') showBuyer($('#posCustPick'));
    },
  };

  counter.addEventListener('click', ({ target }) => {
    if (!(target instanceof Element)) return;
    for (const [mark, tap] of Object.entries(taps)) {
      const control = target.closest(`[${mark}]`);
      if (!control) continue;
      shell.tap();
      leaveDiscount(shell);
      changeBill(shell, counter, () => tap(control.getAttribute(mark) ?? ''));
      return;
    }
  });
}

function bindButtons(shell: Shell, counter: HTMLElement): void {
  const { $, COUNTER_STATE: bill } = shell;
  $('#posSession')?.addEventListener('click', () => {
    shell.tap();
    openCashierSession(anyPlace().dialog()).catch((error: unknown) => shell.toast(reasonOf(error)));
  });
  $('#posToBill')?.addEventListener('click', () => {
    shell.tap();
    $('#posNew + .sec')?.scrollIntoView({ block: 'start' });
  });
  $('#posClear')?.addEventListener('click', () => {
    shell.tap();
    leaveDiscount(shell);
    shell.afterNewItem(() => {
      shell.clearBill();
      if (!bill.saleReview) globalThis.ZarlenDismissal?.markClean(counter);
      shell.toast('Bill cleared');
    });
  });
}

function bindTyping(shell: Shell, counter: HTMLElement, values: CounterValues, goods: CounterGoods): void {
  const { $, COUNTER_STATE: bill } = shell;
  /** What typing does, by the id of the field. */
  const typed: Readonly<Record<string, (field: HTMLInputElement) => void>> = {
    posQ({ value }) {
      bill.q = value;
      goods.drawOthersSoon();
    },
    posTender({ value }) {
      bill.tender = value.trim() || 0;
      shell.posPay();
    },
    posDisc(field) {
      const text = field.value.trim();
      const discount = shell.exactMoneyText(text);
      const quote = attempt(values.calc) ?? attempt(() => shell.calc(bill.cart, 0));
      const isBad = discount instanceof Error || (quote !== undefined && discount > mostDiscount(quote));
      field.setAttribute('aria-invalid', String(isBad));
      if (!isBad) bill.disc = text || 0;
      shell.posPay();
    },
  };
  // Who goes on to the goods by a key must find those that were looked for. Enter looks in the book itself.
  const toTheGoods = ({ key }: KeyboardEvent) => {
    if (!goods.isBehind()) return;
    if (key === 'Tab' || key.startsWith('Arrow')) goods.drawOthers();
    else goods.drawOthersSoon();
  };
  counter.addEventListener('keydown', toTheGoods, { capture: true });
  counter.addEventListener('input', ({ target }) => {
    if (target instanceof HTMLInputElement) typed[target.id]?.(target);
  });
  $('#posCust')?.addEventListener('change', ({ target }) => {
    sellTo(bill, (target as HTMLSelectElement).value || null);
    shell.posPay();
    showBuyer($('#posCustPick'));
  });
}

/** Takes quantities that are typed into their lines, such as weights. */
function bindQuantities(shell: Shell, counter: HTMLElement): void {
  counter.addEventListener('input', ({ target }) => {
    const code = target instanceof HTMLInputElement && target.dataset.quantity;
    if (code) changeBill(shell, counter, () => shell.typeLine(code, target.value, { isTyping: true }));
  });
  counter.addEventListener('change', ({ target }) => {
    const code = target instanceof HTMLInputElement && target.dataset.quantity;
    if (!code) return;
    changeBill(shell, counter, () => shell.typeLine(code, target.value));
    // What was refused isn't on the bill.
    target.value = shell.inCart(code)?.q ?? '';
  });
}
