import { anyPlace } from '../../../components/page.ts';
import { icons } from '../../../core/icons.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { oneStop } from '../../../core/one-stop.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { isNarrow } from '../../../core/widths.ts';
import { write, writeText } from '../../../core/write-list.ts';
import { afterQuiet } from '../../../platform/after-quiet.ts';
import { onceShown } from '../../../platform/once-shown.ts';
import type { SearchedChoice } from '../../../services/dialogs/narrow-choices.ts';
import { customerChoices, TOO_LITTLE_CASH } from '../../../services/till/shell-pos/payment.ts';
import { attempt, type CounterValues } from '../../../services/till/shell-pos/values.ts';
import { posScreen } from '../../../services/till/shell-pos.ts';
import { HOW_MUCH, showSaleKind } from '../../../services/till/till-parts.ts';
import { mostDiscount } from '../../../services/values/shell-calc.ts';
import { nextBill, sellTo } from '../../../shared/counter-state.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { openCashierSession, usesCashierSessions } from '../../pos/cashier-session.ts';
import type { Shell } from '../context.ts';

/** The counter page: it draws the bill and turns taps and typing into changes of it. */
export interface CounterScreenFunctions {
  /** The whole counter. */
  posAll(): void;
  /** What changes with the lines of the bill. `changed` are the only items that have another line: the other goods stay as they are. */
  posBill(...changed: readonly string[]): void;
  /** The counter after a sale. `version` is that of the book before it: if it was drawn as such, only what was sold has changed. */
  posSold(codes: readonly string[], version: number): void;
  /** What the bill comes to, the ways to pay, the warnings, Complete Sale and the credit panel. */
  posPay(): void;
  /** Writes the warnings beside Complete Sale, each as markup, and dims the button while there are any. */
  showCounterWarnings(warnings: readonly string[]): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends CounterScreenFunctions {}
}

/** A scanner types a dozen characters in this time, and nobody looks at the goods between two of them. */
const TYPING_PAUSE_MS = 80;

const OTHER_TOTAL = 'The total is {total} now. Tell the customer, then complete the sale.';

/** What marks a control, with its item, category, way to pay or amount. */
const MARKS = ['data-add', 'data-inc', 'data-dec', 'data-quantity', 'data-pcat', 'data-pay', 'data-tender'] as const;

export function installCounterScreen(shell: Shell): CounterScreenFunctions {
  const { $, $$, D, S, COUNTER_STATE: bill, callIfThere } = shell;
  const page = $('#p-pos');
  const grid = $('#posGrid');
  let isScrolled = false;
  let shownFor: string | undefined;
  let isBillDrawn = false;
  /** Since the page was loaded. To draw it takes twice as long as any after it. */
  let isFirstLine = true;
  /** The version of the book that the counter shows, whole. */
  let shownVersion: number | undefined;
  let sold: readonly string[] = [];
  /** The customers of this book, among whom an archived one stands only while he is chosen. */
  let offered: { version: number; archived: string | null; choices: readonly SearchedChoice[] } | undefined;
  /** Other goods wait for a pause in the typing. */
  const typing = afterQuiet(shell.platform, TYPING_PAUSE_MS, drawOtherGoods);

  const values: CounterValues = {
    $,
    COUNTER_STATE: bill,
    D,
    S,
    item: shell.item,
    cust: shell.cust,
    inCart: shell.inCart,
    partyLabel: shell.partyLabel,
    customerChoices() {
      const archived = shell.cust(bill.cust)?.arch ? bill.cust : null;
      const version = shell.bookVersion();
      if (offered?.version !== version || offered.archived !== archived)
        offered = { version, archived, choices: customerChoices(values) };
      return offered.choices;
    },
    rateFor: shell.rateFor,
    asksForTax: shell.asksForTax,
    taxOf: shell.taxOf,
    calc: () => shell.calc(),
    posMoney: shell.posMoney,
    posPrice: shell.posPrice,
    posTenderMinor: shell.posTenderMinor,
    posCreditState: shell.posCreditState,
    isCustomerComing() {
      const customer = shell.cust(bill.cust);
      return customer !== undefined && shell.isOnItsWay(customer);
    },
    bookExtent: shell.bookExtent,
    isCounterRole: () => callIfThere('isCounterRole') ?? false,
    mayReceive: () => (S.biz === 'retail' || S.grn === true) && callIfThere('dailyMayCreate', 'purchase') === true,
    offerNewItem: (isWanted) => callIfThere('offerNewItem', isWanted),
  };

  // Drawing

  /** What is looked for: it says which goods are on the screen. */
  const wanted = () => JSON.stringify([bill.cat, bill.q.trim().toLowerCase()]);

  function drawGoods(changed: readonly string[]): void {
    // What a scanner typed is gone again, and the same goods stand there.
    if (shownFor !== wanted()) {
      drawOtherGoods();
      return;
    }
    typing.stop();
    const isDrawn = changed.length > 0 && changed.every((code) => posScreen.posTile(values, code));
    if (!isDrawn) posScreen.posGrid(values);
  }

  /** Other goods: from their beginning. */
  function drawOtherGoods(): void {
    typing.stop();
    shownFor = wanted();
    posScreen.posGrid(values);
    // Asking where it stands would lay out the page with every letter.
    if (isScrolled) grid?.scrollTo({ top: 0 });
    isScrolled = false;
  }

  function posBill(...changed: readonly string[]): void {
    const isOpening = shownFor === undefined && bill.cart.length === 0;
    // A phone has enough to do with the goods, which somebody is about to tap or has just tapped: the bill below them follows at once.
    const isFirstTap = isFirstLine && changed.length > 0 && isNarrow();
    if (changed.length > 0) isFirstLine = false;
    const isBillLater = isOpening || isFirstTap;
    shell.withReadCache(() =>
      keepingFocus(() => {
        drawGoods(changed);
        if (!isBillLater) drawBill();
      }),
    );
    if (!isBillLater) return;
    isBillDrawn = false;
    onceShown(shell.platform.timers, () => isBillDrawn || shell.withReadCache(drawBill));
  }

  function drawBill(): void {
    isBillDrawn = true;
    keepingFocus(() => posScreen.posCart(values));
    posPay();
  }

  /** What the customer was told, and for which bill. */
  let told: { readonly bill: string; readonly total: bigint } | undefined;

  /** A price or a tax rate came from elsewhere while the bill was open. */
  function sayOtherTotal(): void {
    if (!page?.classList.contains('on') || bill.saleReview) return;
    const total = attempt(() => shell.calc().totalMinor);
    const key = callIfThere('posCartKey');
    if (total === undefined || !key) return;
    const isOther = bill.cart.length > 0 && told?.bill === key && told.total !== total;
    told = { bill: key, total };
    if (isOther) shell.toast([OTHER_TOTAL, { total: shell.posMoney(total) }]);
  }

  function posPay(): void {
    shell.withReadCache(drawPay);
    callIfThere('keepOpenBill');
  }

  function drawPay(): void {
    sayOtherTotal();
    keepingFocus(() => {
      // Together: what one says the other must say too.
      posScreen.posTotals(values);
      const warnings = posScreen.posPay(values);
      const refusal = callIfThere('counterDiscountRefusal') || callIfThere('counterPaymentRefusal');
      const tax = callIfThere('counterTaxWarnHtml');
      showCounterWarnings([tax ?? '', ...warnings, refusal ? inMarkup(refusal).markup : '']);
      const complete = $<HTMLButtonElement>('#posComplete');
      if (complete) complete.disabled = Boolean(refusal || bill.saleReview || !attempt(values.calc));
    });
  }

  function showCounterWarnings(warnings: readonly string[]): void {
    // Nobody hands over cash before the last item: until then that is no warning, and who only listens hears of the goods.
    const isTooEarly = (warning: string) => !bill.tender && warning === inMarkup(TOO_LITTLE_CASH).markup;
    const lines = warnings
      .map((warning) => warning && !isTooEarly(warning) && html`<div>${safeHtml(warning)}</div>`)
      .filter(Boolean)
      .join('');
    const box = html`<div class="warnbox">${safeHtml(icons.alert)}<span>${safeHtml(lines)}</span></div>`;
    const isAsked = warnings.some(isTooEarly);
    // Its line stays once the cash is there: whoever taps again must find the same buttons in the same places.
    const isOver = safeHtml(isAsked ? '' : 'aria-hidden="true"');
    const question = html`<p class="hint" ${isOver}>${inMarkup(HOW_MUCH)}</p>`;
    const place = $('#posPayWarn');
    place?.setAttribute('aria-live', lines ? 'assertive' : 'off');
    place?.classList.toggle('err', lines !== '');
    write(place, lines ? box : bill.pay === 'cash' && bill.cart.length > 0 ? question : '');
    $('#posComplete')?.classList.toggle('dim', lines !== '');
  }

  function posAll(): void {
    const isShown = page?.classList.contains('on') ?? false;
    if (isShown) callIfThere('preloadCounterReceipt');
    $('#posSession')?.toggleAttribute('hidden', !usesCashierSessions());
    $('#posServices')?.toggleAttribute('hidden', !callIfThere('merchantHasModule', 'services'));
    shownVersion = isShown ? shell.bookVersion() : undefined;
    const isIdle = !isShown && D.items.length > 0 && bill.cart.length === 0 && !bill.saleReview;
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

  /** The control that has the focus may be drawn anew; somebody who works with the keyboard must not notice. */
  function keepingFocus(draw: () => void): void {
    const had = page?.contains(document.activeElement) ? document.activeElement : null;
    const mark = MARKS.find((name) => had?.hasAttribute(name));
    draw();
    if (!had || !mark || had.isConnected) return;
    const name = CSS.escape(had.getAttribute(mark) ?? '');
    const places = [`[${mark}="${name}"]`, `[data-add="${name}"]:not([aria-disabled])`, '#posQ'];
    for (const place of places) {
      const control = $(place);
      control?.focus({ preventScroll: true });
      if (control && document.activeElement === control) return;
    }
  }

  // Taps

  const state = () => JSON.stringify([bill.cart, bill.pay, bill.bank, bill.tender]);

  /** Leaving the counter asks first once the bill was changed. */
  function act(action: () => void): void {
    const before = state();
    action();
    if (page && state() !== before) globalThis.ZarlenDismissal?.markDirty(page);
  }

  const TAPS: Readonly<Record<string, (value: string) => void>> = {
    'data-add': shell.addLine,
    'data-inc': (code) => shell.chgLine(code, 1),
    'data-dec': (code) => shell.chgLine(code, -1),
    'data-pcat'(category) {
      bill.cat = category;
      keepingFocus(() => {
        posScreen.posCats(values);
        drawOtherGoods();
      });
    },
    'data-pay'(key) {
      bill.pay = key === 'account' ? 'account' : 'cash';
      posPay();
    },
    'data-tender'(amount) {
      bill.tender = amount;
      posPay();
    },
    'data-cmode'(mode) {
      bill.cmode = mode === 'credit' ? 'credit' : 'walkin';
      if (bill.cmode === 'walkin') bill.pay = 'cash';
      showSaleKind($$('[data-cmode]'), bill.cmode);
      posPay();
    },
  };

  page?.addEventListener('click', ({ target }) => {
    if (!(target instanceof Element)) return;
    for (const [mark, action] of Object.entries(TAPS)) {
      const control = target.closest(`[${mark}]`);
      if (!control) continue;
      shell.tap();
      leaveDiscount();
      act(() => action(control.getAttribute(mark) ?? ''));
      return;
    }
  });

  /** On some phones a tap leaves the focus in the field, and what is being typed is not drawn over. */
  function leaveDiscount(): void {
    const field = $('#posDisc');
    if (field && field === document.activeElement) field.blur();
  }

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
    leaveDiscount();
    shell.clearBill();
    if (page && !bill.saleReview) globalThis.ZarlenDismissal?.markClean(page);
    shell.toast('Bill cleared');
  });

  if (grid) oneStop(grid);
  grid?.addEventListener('scroll', () => {
    isScrolled = true;
  });

  // Typing

  const TYPED: Readonly<Record<string, (field: HTMLInputElement) => void>> = {
    posQ({ value }) {
      bill.q = value;
      typing.wait();
    },
    posTender({ value }) {
      bill.tender = value.trim() || 0;
      posPay();
    },
    posDisc(field) {
      const text = field.value.trim();
      const discount = shell.exactMoneyText(text);
      const quote = attempt(values.calc) ?? attempt(() => shell.calc(bill.cart, 0));
      const isBad = discount instanceof Error || (quote !== undefined && discount > mostDiscount(quote));
      field.setAttribute('aria-invalid', String(isBad));
      if (!isBad) bill.disc = text || 0;
      posPay();
    },
  };
  // Who goes on to the goods by a key must find those that were looked for. Enter looks in the book itself.
  const toTheGoods = ({ key }: KeyboardEvent) => {
    if (!typing.isWaiting()) return;
    if (key === 'Tab' || key.startsWith('Arrow')) drawOtherGoods();
    else typing.wait();
  };
  page?.addEventListener('keydown', toTheGoods, { capture: true });
  page?.addEventListener('input', ({ target }) => {
    if (target instanceof HTMLInputElement) TYPED[target.id]?.(target);
  });
  page?.addEventListener('input', ({ target }) => {
    const code = target instanceof HTMLInputElement && target.dataset.quantity;
    if (code) act(() => shell.typeLine(code, target.value, { isTyping: true }));
  });
  page?.addEventListener('change', ({ target }) => {
    const code = target instanceof HTMLInputElement && target.dataset.quantity;
    if (!code) return;
    act(() => shell.typeLine(code, target.value));
    // What was refused isn't on the bill.
    target.value = shell.inCart(code)?.q ?? '';
  });
  $('#posCust')?.addEventListener('change', ({ target }) => {
    sellTo(bill, (target as HTMLSelectElement).value || null);
    posPay();
  });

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

  return { posAll, posBill, posSold, posPay, showCounterWarnings };
}
