import type { PriceMode } from '../../../../packages/accounting-core/calculators/purchase-line.ts';
import { isUntaxed, supplierTaxCode, taxLocationOn } from '../../../../packages/accounting-core/tax-review.ts';
import { cachedPurchaseTaxRule } from '../../../../packages/database/offline/purchase-tax-rules.ts';
import { percentUnits } from '../../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup, type Phrase, say, tell } from '../../../core/phrases.ts';
import { otherPriceMode, otherTaxRate } from '../../../services/answers/purchase-values.ts';
import { typedNumber } from '../../../services/forms/exact-input.ts';
import {
  type Choice,
  choiceField,
  type EntryForm,
  type ExactAmount,
  type Field,
  fieldForm,
  fieldId,
  itemField,
  labelled,
  markupField,
  moneyField,
  noteField,
  partyField,
  quantityField,
  REFUSED,
  refuseField,
} from '../../../services/forms/shell-form-runtime.ts';
import { afterReceipt, quoteReceipt, type ReceiptQuote } from '../../../services/stock/stock-receipt.ts';
import { NO_ZERO_RATE, percentOf } from '../../../services/taxes/shell-tax-state.ts';
import { problemPhrase } from '../../../services/taxes/tax-review-policy.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { PurchaseDraft } from '../../../shared/document-posting.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { onRelease } from '../../../shared/release-events.ts';
import type { Party, StockItem } from '../../../shared/shell-records.ts';
import { newBusinessSettings } from '../book/records.ts';
import type { Shell } from '../context.ts';
import { finishSave } from './finish-save.ts';

/** Goods as the person entered them. */
interface Receipt {
  supplier: Party;
  item: StockItem;
  quantity: { scaled: bigint; text: string };
  price: ExactAmount;
  priceMode: PriceMode;
  ratePpm: number;
  /** Undefined: as the rate makes it. */
  claimedTax: bigint | undefined;
}

/** The id under which a purchase is posted, and its terms. */
interface Ticket {
  readonly id: string;
  readonly terms: string;
}

const PRICE_MODES: readonly Choice[] = [
  ['exclusive', 'No · add tax'],
  ['inclusive', 'Yes · tax included'],
];
const TAX_IN_PRICE =
  'No tax registration is recorded for this business, so it claims no tax back. Enter the price with the supplier’s tax in it, and a tax rate of 0.';

const BY_LOT = '{name} is a medicine: receive it as a lot, under Pharmacy lots.';

const NO_SUPPLIER = {
  note: 'Add a supplier first — stock has to be received from someone.',
  kind: 'supplier',
  button: 'Add supplier',
};
const NO_ITEM = {
  note: 'Add the item first, or bring in your price list under Settings.',
  kind: 'item',
  button: 'Add item',
};

/** Goods that come in from a supplier: stock rises, and what is owed. Posted on this device. */
export function installReceiveStock(shell: Shell): object {
  const { $, D, S, FORMS_STATE: FORMS, platform } = shell;
  /** Kept while the form is open: pressed again, Save reaches the same purchase. */
  let ticket: string | undefined;
  /** A purchase that the book holds although its saving failed. Entered again, it must not be bought again. */
  let unconfirmed: Ticket | undefined;
  onRelease(platform.page, 'session', () => {
    unconfirmed = undefined;
  });

  const typed = (name: string) => $<HTMLInputElement | HTMLSelectElement>(`#${fieldId(name)}`)?.value.trim() ?? '';
  function write(name: string, value: string): void {
    const control = $<HTMLInputElement | HTMLSelectElement>(`#${fieldId(name)}`);
    if (control) control.value = value;
  }

  function readRate(text: string): number | null {
    const ppm = percentUnits(typedNumber(text), 4);
    return ppm === undefined ? null : Number(ppm);
  }

  /** Under which suppliers charge the item. */
  function codeOf(item: StockItem | undefined): string {
    const own = item ? shell.taxOf(item).code : 'STD';
    return own === 'STD' ? supplierTaxCode(S.taxReviewedRates, shell.isoToday()) : own;
  }

  /** How purchases of the item are taxed today. Fails with a sentence where the rules leave it open. */
  function ruleFor(item: StockItem | undefined) {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    return book ? cachedPurchaseTaxRule(book, codeOf(item), shell.isoToday()) : undefined;
  }

  /** What a person has to settle before the item can be bought; null when nothing. */
  function taxProblem(item: StockItem | undefined) {
    try {
      ruleFor(item);
      return null;
    } catch {
      return shell.taxProblemOf([codeOf(item)]);
    }
  }

  /** Nothing is claimed back then: the supplier's tax is part of what the goods cost. */
  function isTaxInPrice(item: StockItem | undefined, ratePpm: number): boolean {
    const location = taxLocationOn(S.taxLocationPolicy, shell.isoToday());
    const ruled = ruleFor(item)?.rate_ppm ?? shell.taxOf(item ?? { t: 1 }).ppm;
    return isUntaxed(location) && ruled === 0 && ratePpm > 0;
  }

  // The preview

  /** Until the taxes of the business were read, the shell's first rate is nobody's choice. */
  const isRateSet = () => Boolean(S.taxReviewedRates) || S.gst !== newBusinessSettings().gst;

  function applyTaxRule(): void {
    const item = shell.item(typed('item'));
    write('rate', isRateSet() ? String(item ? shell.rateFor(item) : S.gst) : '');
    try {
      const rule = ruleFor(item);
      if (!rule) return;
      write('rate', String(percentOf(rule.rate_ppm)));
      write('priceMode', rule.mode);
    } catch {
      // The preview says why.
    }
  }

  function goodsValue(): bigint | null {
    const price = shell.exactMoneyText(typed('price'));
    try {
      const quantity = documentMoney.quantity(typedNumber(typed('quantity')));
      return typeof price === 'bigint' ? shell.extendMinor(quantity, price) : null;
    } catch {
      return null;
    }
  }

  function preview(): void {
    const goods = goodsValue();
    const figure = $(`#${fieldId('value')}`);
    const show = (minor: bigint | null) => {
      if (figure) figure.textContent = minor === null ? '—' : grouped(minor);
    };
    show(goods);
    const remark = $(`#${fieldId('posts')}`);
    const ratePpm = readRate(typed('rate'));
    if (ratePpm === null) {
      tell(remark, 'Enter a tax rate from 0 to 100% (up to four decimal places)');
      return;
    }
    const item = shell.item(typed('item'));
    const problem = taxProblem(item);
    if (problem) {
      tell(remark, problemPhrase(problem));
      remark?.insertAdjacentHTML('beforeend', ` ${shell.counterTaxAction(problem)}`);
      $('[data-open-tax-reviews]', remark ?? undefined)?.addEventListener('click', settleTaxes);
      return;
    }
    if (isTaxInPrice(item, ratePpm)) {
      tell(remark, TAX_IN_PRICE);
      return;
    }
    try {
      const rule = ruleFor(item);
      const priceMode = typed('priceMode') as PriceMode;
      const quote = quoteReceipt({ goods: goods ?? 0n, ratePpm, priceMode, rule });
      if (goods !== null) show(quote.owed);
      tell(remark, remarkOn(quote));
    } catch (error) {
      tell(remark, reasonOf(error, String(error)));
    }
  }

  /** The form waits out of sight with all that was typed. */
  function settleTaxes(event: Event): void {
    event.stopPropagation();
    const sheet = $('#formSheet');
    const item = $(`#${fieldId('item')}`);
    if (sheet) globalThis.ZarlenDismissal?.markClean(sheet);
    shell.sheet('#formSheet', false);
    shell.openTaxReviews(() => {
      // Another form may have taken its place.
      if (!item?.isConnected) return;
      shell.sheet('#formSheet', true);
      shell.callIfThere('watchEntryForm', 'grn');
      applyTaxRule();
      preview();
    });
  }

  const grouped = (minor: bigint) => documentMoney.amount(shell.majorOf(minor));

  function remarkOn({ tax, stockValue }: ReceiptQuote): Phrase {
    const claimed = typed('claimedTax');
    if (claimed && shell.exactMoneyText(claimed) !== tax) {
      return [
        'At this rate the tax is {currency} {tax}, but you entered another amount. Check both.',
        { currency: S.cur, tax: grouped(tax) },
      ];
    }
    const values = { rate: typed('rate'), tax: grouped(tax), value: grouped(stockValue) };
    return ['Tax at {rate}%: {tax}. The goods are in your stock at {value}.', values];
  }

  // Posting

  function termsOf({ supplier, item, quantity, price, priceMode, ratePpm, claimedTax }: Receipt): string {
    const goods = [supplier.uid, item.uid, quantity.text, price.major];
    return JSON.stringify([shell.isoToday(), goods, priceMode, ratePpm, String(claimedTax ?? '')]);
  }

  function recordOf(receipt: Receipt, uid: string): PurchaseDraft & { uid: string } {
    const { supplier, item, quantity, price, priceMode, ratePpm, claimedTax } = receipt;
    const taxCode = codeOf(item);
    return {
      no: shell.nextNo('grn', 'GRN'),
      party: supplier.n,
      sup: supplier.c,
      dt: shell.isoToday(),
      due: shell.today(),
      st: 'Open',
      res: 'purchase',
      priceMode,
      taxRatePpm: ratePpm,
      ...(taxCode !== 'ZERO' && { taxCode }),
      ...(claimedTax !== undefined && { taxMinor: String(claimedTax) }),
      ln: [{ c: item.c, n: item.n, q: quantity.text, r: price.major }],
      src: 'grn',
      fresh: true,
      uid,
      durable: true,
    };
  }

  /** Medicines come in by their lots, with the server. Of goods that are new it is asked once more. */
  async function isMedicineNow({ uid = '' }: StockItem): Promise<boolean> {
    const sales = globalThis.__ZarlenOfflineSales;
    if (!S.online || !sales?.needsServer([uid])) return false;
    const isAnswered = await sales.refreshStockPolicy().then(
      () => true,
      () => false,
    );
    return isAnswered && sales.needsServer([uid]);
  }

  async function post(receipt: Receipt): Promise<boolean> {
    const owner = businessOwner();
    await shell.sendFirst(receipt.supplier, receipt.item);
    const isMedicine = await isMedicineNow(receipt.item);
    if (!owner.holds()) return false;
    if (isMedicine) {
      shell.toast([BY_LOT, { name: receipt.item.n }]);
      return false;
    }
    const terms = termsOf(receipt);
    ticket ??= unconfirmed?.terms === terms ? unconfirmed.id : shell.newUid();
    const id = ticket;
    const bill = recordOf(receipt, id);
    const answer = await shell.writeThroughPurchase(bill, receipt.supplier);
    if (!answer.ok) await answer.draftSave;
    if (!owner.holds()) return false;
    if (!answer.ok) {
      if (isInBook(id)) unconfirmed = { id, terms };
      shell.toast(['The purchase was not saved: {reason}', { reason: shell.refusalText(answer.reason) }]);
      return false;
    }
    if (unconfirmed?.id === id) unconfirmed = undefined;
    const posted = isRecord(answer.result) ? answer.result : {};
    const owed = postedAmount(posted.total);
    Object.assign(
      bill,
      { v6: true, uid: answer.id ?? id },
      owed !== null && { amt: shell.majorOf(owed), amtm: String(owed) },
    );
    takeIn(receipt, postedAmount(posted.inventory_cost));
    D.bills.unshift(bill);
    finishSave(shell, { page: 'grn', added: ['grn', receipt.item.c] });
    shell.toast(say(savedMessage(bill.no, receipt, owed)) + shell.keptByPage());
    return true;
  }

  /** Null when the book doesn't say it exactly. */
  function postedAmount(value: unknown): bigint | null {
    try {
      const minor = globalThis.Money ? documentMoney.major(value, globalThis.Money, S.cur) : -1n;
      return minor < 0n ? null : minor;
    } catch {
      return null;
    }
  }

  /** For the lists of this device, until the server tells what it has. */
  function takeIn({ item, quantity }: Receipt, cost: bigint | null): void {
    try {
      if (cost === null) throw new Error('The cost of the goods is unavailable');
      const unitCost = () => postedAmount(item.k ?? 0) ?? unreadable();
      const after = afterReceipt(item, unitCost, { quantity: quantity.scaled, cost });
      item.s = documentMoney.quantityText(after.stock);
      item.k = shell.majorOf(after.unitCost);
    } catch {
      delete item.k;
      try {
        item.s = documentMoney.quantityText(documentMoney.signedQuantity(item.s ?? 0) + quantity.scaled);
      } catch {
        delete item.s;
      }
    }
  }

  function savedMessage(no: string, { item, quantity, price }: Receipt, owed: bigint | null): Phrase {
    if (owed === null) return 'The purchase is saved. Sync to see its amount.';
    const value = shell.extendMinor(quantity.scaled, price.minor);
    const goods = { no, quantity: quantity.text, name: item.n, price: price.major, value: grouped(value) };
    const message = '{no} · {quantity} × {name} at {price} = {value} · owed {owed}';
    return [owed === value ? message : `${message} with tax`, { ...goods, owed: grouped(owed) }];
  }

  // The form

  const goodsField = itemField('Product', {
    text: ({ n, s }) => say(['{name} — {quantity} on hand', { name: n, quantity: String(s ?? 0) }]),
  });

  const rateField: Field<number> = {
    draw: (id) =>
      labelled(id, 'Tax rate (%)', html`<input id="${id}" inputmode="decimal" autocomplete="off" dir="ltr">`),
    read(id) {
      const ppm = readRate(typed('rate'));
      if (ppm !== null) return ppm;
      refuseField(shell, id.slice(fieldId('').length), 'Enter a valid tax rate from 0 to 100%');
      return REFUSED;
    },
  };

  const form = fieldForm(shell, {
    t: 'New Purchase',
    s: 'Books goods in from a supplier: raises stock and the amount you owe.',
    fields: () => ({
      supplier: partyField('Supplier', 'suppliers'),
      item: goodsField,
      quantity: {
        draw: quantityField('Qty').draw,
        read: (id) => shell.readQtyField(id, 'Qty') ?? REFUSED,
      } satisfies Field<Receipt['quantity']>,
      price: {
        draw: moneyField('Unit Cost').draw,
        read: (id) => shell.readMoneyField(id, 'Unit Cost', { required: true, positive: true }) ?? REFUSED,
      } satisfies Field<ExactAmount>,
      priceMode: choiceField('Price includes tax', PRICE_MODES),
      rate: rateField,
      claimedTax: {
        draw: moneyField('Supplier tax amount (optional)', { example: say('Calculated from the rate when blank') })
          .draw,
        read: (id) =>
          typed('claimedTax') ? (shell.readMoneyField(id, 'Supplier tax amount')?.minor ?? REFUSED) : undefined,
      } satisfies Field<bigint | undefined>,
      note: noteField('Say whether the supplier’s price has the tax in it, as on the bill.'),
      preview: markupField(html`<div role="status">
        <p class="other-road">${inMarkup('Total to pay')} <b class="num" id="${fieldId('value')}"></b></p>
        <p class="hint" id="${fieldId('posts')}"></p>
      </div>`),
    }),
    live() {
      ticket = undefined;
      applyTaxRule();
      const rate = $<HTMLInputElement>(`#${fieldId('rate')}`);
      if (!isRateSet()) {
        void shell.learnServerTaxRate()?.then(() => {
          if (!rate?.isConnected || rate.value) return;
          applyTaxRule();
          preview();
        });
      }
      for (const name of ['quantity', 'price', 'rate', 'claimedTax', 'priceMode']) {
        $(`#${fieldId(name)}`)?.addEventListener('input', preview);
      }
      $(`#${fieldId('item')}`)?.addEventListener('change', () => {
        applyTaxRule();
        preview();
      });
      preview();
    },
    save({ supplier, item, quantity, price, priceMode, rate, claimedTax }) {
      const problem = taxProblem(item);
      if (problem) {
        shell.toast(problemPhrase(problem));
        return false;
      }
      if (isTaxInPrice(item, rate)) return refuseField(shell, 'rate', TAX_IN_PRICE);
      const isUntaxed = rate === 0 && (shell.serverStdRate() ?? 0) > 0;
      if (isUntaxed && globalThis.__zarlenZeroTaxCode !== true) {
        const reason = say([NO_ZERO_RATE, { name: item.n }]);
        return refuseField(shell, 'rate', ['The purchase was not saved: {reason}', { reason }]);
      }
      const rule = ruleFor(item);
      if (rule && rule.rate_ppm !== rate) return refuseField(shell, 'rate', otherTaxRate(rule.rate_ppm));
      if (rule && rate > 0 && rule.mode !== priceMode) {
        return refuseField(shell, 'priceMode', otherPriceMode(rule.mode));
      }
      return post({ supplier, item, quantity, price, priceMode: priceMode as PriceMode, ratePpm: rate, claimedTax });
    },
  });

  /** What has to be there before goods can come in, and the form that makes it. */
  const missing = (): { note: Phrase; kind?: string; button?: string } | undefined => {
    // The server would refuse what this device has posted.
    if (!shell.moduleIsEnabled('purchasing')) return { note: shell.moduleGateText(null, 'grn', 'purchasing') };
    if (!D.suppliers.some(({ arch }) => !arch)) return NO_SUPPLIER;
    return shell.liveItems().length > 0 ? undefined : NO_ITEM;
  };

  FORMS.grn = {
    ...form,
    body() {
      const problem = missing();
      if (!problem) return form.body();
      const { note, kind, button } = problem;
      const way = button && html`<button type="button" class="btn" data-sheet="${kind}">${inMarkup(button)}</button>`;
      return noteField(note).draw('', shell) + (way ?? '');
    },
    init() {
      if (!missing()) return form.init();
      const button = $<HTMLButtonElement>('#formSave');
      if (button) button.disabled = true;
      return () => false;
    },
  } satisfies EntryForm;

  return {};
}

function unreadable(): never {
  throw new Error('The cost of the item is unavailable');
}

/** Also a purchase whose saving failed may be there. */
function isInBook(id: string): boolean {
  const book = globalThis.__ZARLEN_V6_LOCAL__;
  return book?.raw().get('SELECT 1 FROM purchases WHERE id = ?', [id]) !== undefined;
}
