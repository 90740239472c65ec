/*
 * Checks a drafted opening stock against what the server now has, lets a person correct it, and
 * posts it as one balanced entry to `/opening-balances`. `prepare` loads locations, accounts and
 * products first and fails before any form is drawn if one no longer fits. From then on the
 * preview, the request and the last question all take their value from `openingStockValue`,
 * through `valueOn`. They share the variable `items`, which points at the draft until the line
 * editor is ready and at the edited lines afterwards.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { lineEditor } from '../../components/line-editor.ts';
import type { Modal } from '../../core/modal.ts';
import { part } from '../../core/part.ts';
import { inMarkup, tell } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import { amountMinor, financialDate, summaryCurrency } from '../../services/financial-summary.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { validators } from '../../services/response-validators.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import { openReviewedSubmission, type ReviewDraft } from '../../services/reviews/reviewed-submission.ts';
import { pageMoney } from '../../shared/money.ts';
import { reasonOf } from '../../shared/reason-of.ts';

/** What an instruction to bring in the first stock came to. */
export interface OpeningStockDraft extends ReviewDraft {
  currency: string;
  date: string;
  warehouse_id: string;
  /**
   * Debited with the whole value. The account must be active and have the role `inventory`.
   */
  inventory_account_id: string;
  /**
   * Credited with the same value. The account must be active and have the role
   * `opening_balance_equity`.
   */
  equity_account_id: string;
  /**
   * At least one, and no product twice; `prepare` refuses the draft otherwise.
   */
  items: readonly OpeningItem[];
  reference?: string | null;
  /**
   * Has no field in the form: it goes into the request just as the draft has it, or not at all
   * when empty.
   */
  memo?: string | null;
}

/**
 * Quantity and cost stay text until `openingStockValue` reads them, so no decimal passes through a
 * floating-point number.
 */
interface OpeningItem {
  product_id: string;
  qty: string;
  unit_cost: string;
}

/** Shows the stock that a business begins with, item by item, and posts it once against the owner's opening balance. */
export const openOpeningStockReview = (given: OpeningStockDraft): Promise<Modal> =>
  openReviewedSubmission<OpeningStockDraft>({
    draft: given,
    kind: `opening-stock:${given.command_review_id ?? ''}`,
    operation: 'inventory.opening',
    async prepare({ draft, sent, get }) {
      const { currency, memo } = draft;
      // The costs are bare figures in the draft's currency. Under another business currency the
      // same figures would mean other amounts, so this is settled before anything is loaded.
      if (currency !== summaryCurrency()) throw new Error('Review the opening in the current business currency.');
      // All answers are awaited together, and one failure fails the whole preparation.
      // `Promise.all` keeps the order of its list, so `products[at]` further down belongs to
      // `draft.items[at]`.
      const [places, accounts, ...products] = await Promise.all([
        get('/warehouses').then((answer) => validators.array(answer, 'Opening locations').filter(isRecord)),
        get('/accounts').then((answer) => validators.array(answer, 'Opening accounts').filter(isRecord)),
        ...draft.items.map(({ product_id: id }) => get(`/products/${encodeURIComponent(id)}`)),
      ]);
      // The id alone isn't enough: an account that was closed or given another role since the
      // draft was made no longer passes.
      const hasRole = (wanted: string, role: string) =>
        accounts.some((account) => account.id === wanted && account.role === role && isActive(account));
      if (
        !places.some(({ id }) => id === draft.warehouse_id) ||
        !hasRole(draft.inventory_account_id, 'inventory') ||
        !hasRole(draft.equity_account_id, 'opening_balance_equity')
      ) {
        throw new Error('Something has changed meanwhile. Look at it again.');
      }
      const lines = draft.items.map((item, at) => ({ ...item, name: nameOf(products[at], item, currency) }));
      // Two lines for one product make a set smaller than the list, for example 2 ids for 3 lines.
      // Lines are matched to what was sent by product id, so a second line would get the figures
      // of the first.
      if (new Set(lines.map(({ product_id: id }) => id)).size < lines.length) throw new Error(NOT_STOCK);
      // The result is dropped on purpose. The call is here for its errors: a draft that can't be
      // valued stops now, not in the open form.
      openingStockValue(draft.items, currency, draft.date);

      // A function, not a list, because `ready` replaces it with the editor's own reader.
      // `valueOn` and the request call it afresh and so see what is typed by then.
      let items = (): readonly OpeningItem[] => draft.items;
      // Throws where a line or the day can't be valued; `preview` catches that, while `request`
      // lets it through and so builds no body.
      const valueOn = (day: string) => pageMoney().format(openingStockValue(items(), currency, day), currency, day);
      const placeOf = (id: unknown) => String(places.find((place) => place.id === id)?.name ?? '');

      return {
        title: 'Review opening stock',
        fields: html`<div class="fields">
            <label class="f">${inMarkup('Opening date')}<input type="date" name="date" required value="${draft.date}"></label>
            <label class="f">${inMarkup('Where the goods are')}<select name="place" data-no-i18n>
              ${safeHtml(
                places
                  .map(({ id, name }) =>
                    id === draft.warehouse_id
                      ? html`<option value="${id}" selected>${name}</option>`
                      : html`<option value="${id}">${name}</option>`,
                  )
                  .join(''),
              )}
            </select></label>
          </div>
          <div data-lines aria-label="Opening stock items"></div>
          <p role="status"><span data-value-label></span> <b class="num" data-value data-no-i18n></b></p>
          <p class="report-error" role="alert" data-value-problem></p>
          <label class="f">${inMarkup('Reference')}<input name="reference" maxlength="120" value="${draft.reference ?? ''}"></label>`,
        note: html`<p class="muted">This is what you had when you began, at what it cost you. Enter it once. What you buy later is a purchase.</p>`,
        texts: {
          send: 'Next',
          retry: 'Retry same opening',
          unconfirmed: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
        },
        endsWithRefusal: false,
        // What was sent before is laid over the draft's line, so a retry shows the quantity and
        // cost that went out. A product without a sent line keeps the draft's figures.
        ready(form) {
          const editor = lineEditor(part(form, '[data-lines]'), {
            columns: [
              { label: 'Product', isText: true, show: ({ name }) => name },
              { label: 'Opening quantity', field: 'qty', check: ({ qty }) => saleQuantity(qty) },
              { label: 'Cost of one', field: 'unit_cost' },
            ],
            lines: lines.map((line) => ({ ...line, ...sentLine(sent, line.product_id) })),
          });
          items = editor.all;
        },
        // Values the lines anew and shows either the sum or the reason why there is none. Returns
        // false as long as there is no value.
        preview(form) {
          const day = part<HTMLInputElement>(form, '[name=date]').value;
          // Both begin empty. A failure leaves `value` empty, and that alone decides the label and
          // the result below.
          let [value, problem] = ['', ''];
          try {
            value = `${currency} ${valueOn(day)}`;
          } catch (error) {
            problem = reasonOf(error);
          }
          tell(
            form.querySelector('[data-value-label]'),
            value ? 'Value in your books:' : 'The value can’t be worked out',
          );
          part(form, '[data-value]').textContent = value;
          const remark = part(form, '[data-value-problem]');
          tell(remark, problem);
          remark.hidden = problem === '';
          return value !== '';
        },
        request(fields) {
          const [day, place, reference] = ['date', 'place', 'reference'].map((name) =>
            String(fields.get(name) ?? '').trim(),
          );
          // `placeOf` gives an empty text for an id that isn't among the loaded locations, so it
          // serves as the test here and as the name in the question.
          if (!placeOf(place)) throw new Error('Choose where the goods are.');
          // Worked out again from the lines as they stand, not taken from the text on the page.
          // The one `value` goes to both sides, so debit and credit can't differ: 3 at 2.50 and 2
          // at 4.00, with two decimals, make 750 + 800 = 1550 minor units on each.
          const value = valueOn(day ?? '');
          return {
            path: '/opening-balances',
            body: {
              id: newRequestId(),
              entry_date: day,
              warehouse_id: place,
              ...(reference && { reference }),
              ...(memo && { memo }),
              lines: [
                {
                  account_id: draft.inventory_account_id,
                  debit: value,
                  credit: '0',
                  items: items().map(({ product_id, qty, unit_cost }) => ({
                    product_id,
                    qty: saleQuantity(qty),
                    unit_cost,
                  })),
                },
                { account_id: draft.equity_account_id, debit: '0', credit: value },
              ],
            },
          };
        },
        // The day and the place are read from the body that is to be sent, so the question names
        // those and not later changes in the fields.
        question: ({ body }) => ({
          title: 'Save this stock?',
          message: [
            lines.length === 1
              ? '{date} · {value} · {count} product, in {place}.'
              : '{date} · {value} · {count} products, in {place}.',
            {
              date: String(body.entry_date),
              value: `${currency} ${valueOn(String(body.entry_date))}`,
              count: lines.length,
              place: placeOf(body.warehouse_id),
            },
          ],
          confirmText: 'Save stock',
        }),
        // The answer must carry the id that was sent. `replayed` may be true or false, so a
        // repeated request that the server already knew is accepted like a first one.
        accepts: (answer, { body }) =>
          isRecord(answer) && answer.id === body.id && typeof answer.replayed === 'boolean',
        saved: () => ({
          notice: 'Stock saved',
          after() {
            location.hash = '#/inventory';
          },
        }),
      };
    },
  });

/** What the lines of an opening are worth, in minor units. Fails with the sentence that says what is wrong with one. */
export function openingStockValue(items: readonly OpeningItem[], currency: string, date: string): bigint {
  // An empty list has no line that could fail, so it is refused here before the sum.
  const day = financialDate(date);
  if (!day || items.length === 0) throw new Error('Choose an opening date and products.');
  return sum(
    items.map(({ qty, unit_cost }) => {
      // For a quantity of 3 at 2.50, in a currency with two decimals, the cost is 250 minor units
      // and the line is worth 750.
      const quantity = saleQuantity(qty);
      const cost = amountMinor(unit_cost, currency, day);
      if (cost <= 0n) throw new Error('Write what one cost, more than 0.');
      const value = pageMoney().timesQtyExact(cost, quantity);
      // Tested apart from the cost, so that only values above zero enter the sum.
      if (value <= 0n) throw new Error('The value is too small to count.');
      return value;
    }),
  );
}

/**
 * Takes both forms of a flag, `true` and `1`. A record without the field counts as inactive.
 */
const isActive = ({ active }: Fields) => active === true || active === 1;

const NOT_STOCK = 'Choose each product once.';

function nameOf(product: unknown, { product_id: id }: OpeningItem, currency: string): string {
  // The answer must be the very product asked for, active, tracked in stock and kept in the
  // draft's currency. Anything else, an answer that is no record included, ends the preparation.
  const isStock =
    isRecord(product) &&
    product.id === id &&
    isActive(product) &&
    product.track_stock === true &&
    product.currency === currency;
  if (!isStock) throw new Error(NOT_STOCK);
  return String(product.name);
}

/** What was sent of a product, as its line shows it again. */
function sentLine(sent: Readonly<Record<string, unknown>> | undefined, product: string): Partial<OpeningItem> {
  // The request puts the inventory line first, and only that one has `items`; the equity line
  // after it has none. With nothing sent the list is empty, and the result is an empty object that
  // changes nothing.
  const [stock] = (sent?.lines ?? []) as readonly { items?: readonly OpeningItem[] }[];
  return stock?.items?.find(({ product_id: id }) => id === product) ?? {};
}
