import { type Choice, findNamed } from '../../components/choices.ts';
import type { Dialog } from '../../components/page.ts';
import type { Phrase } from '../../core/phrases.ts';
import { type Fields, fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { quantityAfter } from '../../services/inventory-values.ts';
import { needPosted, reversalDay } from '../../services/reviews/reversal-day.ts';
import { adjustedLine } from './adjusted-line.ts';

/** What was changed or moved wrongly, as its form begins with it. What is saved takes its place. */
export interface ReplacedStock extends Fields {
  /** Each with its `product_id`, `name` and quantity. */
  readonly items: readonly Fields[];
  /** Where it was changed, or from where it was moved. */
  readonly location: string;
  readonly reason: string;
  readonly date: string;
  readonly told: Phrase;
}

const TOLD = 'In place of {number} of {date}. It is taken back when you save this one.';

export async function readReplaced(
  dialog: Dialog,
  path: '/stock-adjustments' | '/stock-transfers',
  id: string,
): Promise<ReplacedStock> {
  const wrong = fieldsOf(await dialog.get(`${path}/${encodeURIComponent(id)}`));
  needPosted(wrong);
  const { items, reason, adjustment_date, transfer_date = adjustment_date, adjustment_no } = wrong;
  const day = String(transfer_date);
  return {
    ...wrong,
    items: (isList(items) ? items : []).map(fieldsOf).map((item) => ({ ...item, name: item.product_name })),
    location: String(wrong.warehouse_id ?? wrong.from_warehouse_id),
    reason: String(reason ?? ''),
    date: await reversalDay(dialog, { day, id }),
    told: [TOLD, { number: String(adjustment_no ?? wrong.transfer_no), date: day }],
  };
}

/** The goods of a place as they are once the wrong change is taken back: from there people see where the right one leads. */
export async function goodsWithout(
  { items, location }: ReplacedStock,
  dialog: Dialog,
  goods: Choice[],
  place: string,
): Promise<Choice[]> {
  await findNamed(dialog, items, goods, place);
  if (place && place !== location) return goods;
  const moved = new Map(items.map(({ product_id, qty_delta }) => [product_id, String(qty_delta)]));
  return goods.map((product) => {
    const change = moved.get(product.id);
    if (!change) return product;
    const back = change.startsWith('-') ? change.slice(1) : `-${change}`;
    return { ...product, sellable_qty_exact: quantityAfter(adjustedLine(product).on_hand, back) };
  });
}
