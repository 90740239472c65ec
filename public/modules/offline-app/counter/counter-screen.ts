import { paintWhole } from '../../../core/paint-whole.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { isNarrow } from '../../../core/widths.ts';
import { write, writeText } from '../../../core/write-list.ts';
import { onceShown } from '../../../platform/once-shown.ts';
import { attempt } from '../../../services/till/shell-pos/values.ts';
import { posScreen } from '../../../services/till/shell-pos.ts';
import { showSaleKind } from '../../../services/till/till-parts.ts';
import { nextBill } from '../../../shared/counter-state.ts';
import { isEmptyList } from '../../../shared/put-off.ts';
import { usesCashierSessions } from '../../pos/cashier-session.ts';
import type { Shell } from '../context.ts';
import { keepingCounterFocus } from './counter-focus.ts';
import { createCounterGoods } from './counter-goods.ts';
import { bindCounterInput } from './counter-input.ts';
import { counterValues } from './counter-values.ts';
import { showWarnings, tellsOtherTotal } from './counter-warnings.ts';

/** Draws the counter page. */
export interface CounterScreenFunctions {
  /** The whole counter. */
  posAll(): void;
  /**
   * What changes with the lines of the bill. `changed` are the only items that have another line: the other goods stay as
   * they are.
   */
  posBill(...changed: readonly string[]): void;
  /**
   * The counter after a sale. `version` is that of the book before it: if it was drawn as such, only what was sold has
   * changed.
   */
  posSold(codes: readonly string[], version: number): void;
  /** What the bill comes to, the ways to pay, the warnings, Complete Sale and the credit panel. */
  posPay(): void;
  /** Writes the warnings beside Complete Sale, each as markup, and dims the button while there are any. */
  showCounterWarnings(warnings: readonly string[]): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends CounterScreenFunctions {}
}

export function installCounterScreen(shell: Shell): CounterScreenFunctions {
  const { $, $$, D, COUNTER_STATE: bill, callIfThere } = shell;
  const page = $('#p-pos');
  const grid = $('#posGrid');
  const values = counterValues(shell);
  const goods = createCounterGoods(shell, values);
  const tellOtherTotal = tellsOtherTotal(shell);
  const keepingFocus = (draw: () => void) => keepingCounterFocus(page, draw);
  let isBillDrawn = false;
  /** Since the page was loaded. To draw it takes twice as long as any after it. */
  let isFirstLine = true;
  /** The version of the book that the counter shows, whole. */
  let shownVersion: number | undefined;
  let sold: readonly string[] = [];

  function posAll(): void {
    const isShown = page?.classList.contains('on') ?? false;
    if (isShown) callIfThere('preloadCounterReceipt');
    $('#posSession')?.toggleAttribute('hidden', !usesCashierSessions());
    $('#posServices')?.toggleAttribute('hidden', !callIfThere('merchantHasModule', 'services'));
    shownVersion = isShown ? shell.bookVersion() : undefined;
    const isIdle = !isShown && !isEmptyList(D, 'items') && bill.cart.length === 0 && !bill.saleReview;
    grid?.setAttribute('aria-busy', String(isIdle));
    if (isIdle) {
      write(grid, '');
      write($('#posCats'), '');
    } else {
      keepingFocus(() => {
        if (sold.length === 0) posScreen.posCats(values);
        posBill(...sold);
      });
      writeText($('#posHoldN'), String(bill.held.length));
      showSaleKind($$('[data-cmode]'), bill.cmode);
      const search = $<HTMLInputElement>('#posQ');
      if (search && search.value !== bill.q) search.value = bill.q;
    }
    callIfThere('renderCounterSaleReview');
    callIfThere('keepOpenBill');
  }

  function posSold(codes: readonly string[], version: number): void {
    sold = version === shownVersion ? codes : [];
    shell.redrawPage('pos');
    sold = [];
  }

  function posBill(...changed: readonly string[]): void {
    const isOpening = !goods.areDrawn() && bill.cart.length === 0;
    // A phone has enough to do with the goods, which somebody is about to tap or has just tapped: the bill below them follows at once.
    const isFirstTap = isFirstLine && changed.length > 0 && isNarrow();
    if (changed.length > 0) isFirstLine = false;
    const isBillLater = isOpening || isFirstTap;
    shell.withReadCache(() =>
      keepingFocus(() => {
        goods.draw(changed);
        if (!isBillLater) drawBill();
      }),
    );
    if (!isBillLater) return;
    isBillDrawn = false;
    onceShown(shell.platform.timers, () => isBillDrawn || shell.withReadCache(drawBill));
  }

  function drawBill(): void {
    isBillDrawn = true;
    // With its lines it would push down what lies below them.
    $('#posNew')?.toggleAttribute('data-coming', bill.cart.length === 0 && callIfThere('areBillsComing') === true);
    keepingFocus(() => posScreen.posCart(values));
    posPay();
  }

  function posPay(): void {
    shell.withReadCache(drawPay);
    callIfThere('keepOpenBill');
  }

  function drawPay(): void {
    tellOtherTotal();
    keepingFocus(() => {
      // Together: what one says the other must say too.
      posScreen.posTotals(values);
      const warnings = posScreen.posPay(values);
      const refusal = callIfThere('counterDiscountRefusal') || callIfThere('counterPaymentRefusal');
      const tax = callIfThere('counterTaxWarnHtml');
      showWarnings(shell, [tax ?? '', ...warnings, refusal ? inMarkup(refusal).markup : '']);
      const complete = $<HTMLButtonElement>('#posComplete');
      if (complete) complete.disabled = Boolean(refusal || bill.saleReview || !attempt(values.calc));
      paintWhole(complete?.parentElement, $('#posPay')?.parentElement);
    });
  }

  bindCounterInput(shell, values, goods);
  if (page) {
    globalThis.ZarlenDismissal?.register(page, {
      close() {},
      uncertain: () => bill.saleReview !== null,
      isEmpty: () => bill.cart.length === 0,
      retainDraft() {
        if (!callIfThere('bookLocked') && globalThis.ZarlenTenantSession?.context()) return;
        throw new Error('Unlock the current business book before leaving this draft.');
      },
      discard() {
        if (bill.saleReview) return;
        Object.assign(bill, nextBill());
        posAll();
      },
    });
  }

  return {
    posAll,
    posBill,
    posSold,
    posPay,
    showCounterWarnings: (warnings) => showWarnings(shell, warnings),
  };
}
