/*
 * Lists the items whose opening stock has no cost and lets the person enter either the unit cost
 * or the value of the lot. `body` has to run first: it fills `unvalued`, from which `init` ties
 * the boxes together and `save` takes its items. Typing in one box works out the other and then
 * the total. Only the unit cost is written back to the item; the value serves to find it and to
 * show the total.
 */
import { QTY_SCALE } from '../../../../packages/accounting-core/calculators/exact-units.ts';
import { divRound } from '../../../../packages/shared/decimal.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, say } from '../../../core/phrases.ts';
import { fieldId, moneyField, type SaveAnswer } from '../../../services/forms/shell-form-runtime.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { finishSave } from './finish-save.ts';

/** An item whose opening stock can't be sent, and how much of it there is, in ten-thousandths. */
interface Unvalued {
  readonly item: StockItem;
  /**
   * Above zero in whatever `findUnvalued` gives, which the division in `toCost` relies on.
   */
  readonly quantity: bigint;
  /** Names of its two fields: either works out the other. */
  readonly cost: string;
  readonly value: string;
}

const LEAD = {
  one: '{count} item has stock but no cost. Write what one cost you, or all of it: the other is worked out. Write what you PAID, not the selling price.',
  many: '{count} items have stock but no cost. Write what one cost you, or all of it: the other is worked out. Write what you PAID, not the selling price.',
};

/** Gives opening stock the cost without which it can't be sent. */
export function installItemValuation(shell: Shell): object {
  const { $, D, S, FORMS_STATE: FORMS } = shell;
  // Set anew each time the form is drawn. It holds the very objects of `D.items`, so `save` can
  // write the cost straight into them.
  let unvalued: readonly Unvalued[] = [];

  const box = (name: string) => $<HTMLInputElement>(`#${fieldId(name)}`);
  const typed = (name: string) => box(name)?.value.trim() ?? '';

  /** How much opening stock of an item waits for its cost. The upload waits for the same quantities. */
  function waitingQuantity({ so, oq, s }: StockItem): bigint {
    try {
      return so ? 0n : documentMoney.signedQuantity(oq ?? s);
    } catch {
      // A quantity that can't be read counts as nothing waiting: that item is left out and the
      // others are still listed.
      return 0n;
    }
  }

  function findUnvalued(): Unvalued[] {
    // A cost that is missing or gives no amount counts as 0, so its item is listed. The numbers in
    // the field names are given after both filters and so run without gaps.
    return D.items
      .filter(({ k }) => (shell.toMinor(k) ?? 0) <= 0)
      .map((item) => ({ item, quantity: waitingQuantity(item) }))
      .filter(({ quantity }) => quantity > 0n)
      .map((found, at) => ({ ...found, cost: `cost-${at}`, value: `value-${at}` }));
  }

  /** The amount in a box; null, and the box is marked, when there is none. */
  function read(name: string, positive = false): bigint | null {
    const minor = shell.exactMoneyText(typed(name), { positive });
    const isRight = typeof minor === 'bigint';
    if (isRight) box(name)?.removeAttribute('aria-invalid');
    else box(name)?.setAttribute('aria-invalid', 'true');
    return isRight ? minor : null;
  }

  // Setting `value` from code fires no `input` event, so the two boxes don't set each other off in
  // a circle. An empty or unreadable source empties the other box, so that no outdated figure
  // stays there.
  function derive(from: string, to: string, convert: (minor: bigint) => bigint): void {
    const minor = read(from);
    const derived = box(to);
    derived?.removeAttribute('aria-invalid');
    if (derived) derived.value = minor === null || typed(from) === '' ? '' : shell.majorOf(convert(minor));
    showTotal();
  }

  // Adds up the value boxes alone, which is enough because a typed cost has filled its value box
  // by then. Empty ones are passed over, but a single unreadable one turns the total into a dash
  // instead of a partial sum.
  function showTotal(): void {
    const values = unvalued.filter(({ value }) => typed(value) !== '').map(({ value }) => read(value));
    const total = values.includes(null)
      ? '—'
      : shell.majorOf(values.reduce<bigint>((sum, minor) => sum + (minor ?? 0n), 0n));
    const line = $(`#${fieldId('total')}`);
    if (line) line.textContent = documentMoney.amount(total);
  }

  const itemMarkup = ({ item, quantity, cost, value }: Unvalued) => {
    const onHand = ['On hand: {quantity}', { quantity: documentMoney.quantityText(quantity) }] as const;
    const costField = moneyField('Unit cost', { example: say('cost per unit') });
    const valueField = moneyField('Total opening stock value', { example: say('total value of stock') });
    return html`<fieldset class="unvalued">
      <legend><bdi data-no-i18n>${item.n}</bdi> · ${inMarkup(onHand)}</legend>
      <div class="grid2">${safeHtml(costField.draw(fieldId(cost), shell) + valueField.draw(fieldId(value), shell))}</div>
    </fieldset>`;
  };

  FORMS.itemcost = {
    t: 'What your stock cost',
    s: 'Enter the cost per unit, or the value of the whole lot — either one.',

    body() {
      unvalued = findUnvalued();
      const count = unvalued.length;
      if (count === 0) {
        return html`<p>${inMarkup('Every item with stock already has a unit cost. Nothing to set.')}</p>`;
      }
      return html`<p>${inMarkup([count === 1 ? LEAD.one : LEAD.many, { count }])}</p>
        ${safeHtml(unvalued.map(itemMarkup).join(''))}
        <p class="two-ends">${inMarkup('Total opening stock value')}
          <output class="num" id="${fieldId('total')}">${shell.majorOf(0)}</output></p>`;
    },

    init() {
      for (const { quantity, cost, value } of unvalued) {
        const toValue = (minor: bigint) => shell.extendMinor(quantity, minor);
        // Multiplies before dividing, so that it rounds only once. Three pieces are 30000
        // ten-thousandths: a lot worth 1000 minor units gives 1000 × 10000 / 30000, so 333 each.
        const toCost = (minor: bigint) => divRound(minor * QTY_SCALE, quantity);
        box(cost)?.addEventListener('input', () => derive(cost, value, toValue));
        box(value)?.addEventListener('input', () => derive(value, cost, toCost));
      }
      return save;
    },
  };

  function save(): SaveAnswer {
    if (unvalued.length === 0) return true;
    // Looking at the cost is enough, for a typed value has filled it in. Items left blank stay as
    // they are and are listed again next time.
    const filled = unvalued.filter(({ cost }) => typed(cost) !== '');
    // Reads every filled box before judging, so all wrong ones are marked at once. Zero is refused
    // here, also when it was worked out: 1 minor unit for three pieces rounds to 0.
    const costs = filled.map(({ item, cost }) => ({ item, minor: read(cost, true) }));
    // One wrong cost stops the whole save before any item has changed.
    if (costs.some(({ minor }) => minor === null)) {
      shell.toast(['A cost must be an exact amount greater than zero in {currency}', { currency: S.cur }]);
      return false;
    }
    const count = costs.length;
    if (count === 0) {
      shell.toast('Enter a cost or a stock value for at least one item');
      return false;
    }
    // Not an edit of the item: the server may have it already, and only waits for its opening stock.
    for (const { item, minor } of costs) item.k = shell.majorOf(minor ?? 0n);
    return finishSave(shell, {
      message: [
        count === 1 ? 'Saved for {count} item. Sync to upload it' : 'Saved for {count} items. Sync to upload them',
        { count },
      ],
    });
  }

  return {};
}
