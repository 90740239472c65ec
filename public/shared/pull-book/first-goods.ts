import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { ShellBook, StockItem } from '../shell-records.ts';
import type { Payload } from './amounts.ts';
import { linesOf, membersIn } from './lines-of.ts';
import { MASTER_DATA, newItem } from './master-data.ts';
import { PulledBook } from './pulled-book.ts';
import { onHand } from './stock.ts';

/** All goods as the server has them, before a first download comes to them. */
export interface FirstGoods {
  /** The epoch of the server's books, which changes when they are restored or reset. */
  readonly epoch: number;
  /** The latest change of the server that is in them. */
  readonly upto: number;
  /** Of the whole answer, in bytes. */
  readonly size: number;
  readonly categories: readonly Payload[];
  /** The names of a product's values, in their order. */
  readonly fields: readonly string[];
  /**
   * The products, some hundred at a time, so that taps needn't wait and the first ones reach the till early. They can be read
   * only once. Fails if the end of the file is missing.
   */
  readonly portions: AsyncIterable<readonly Values[]>;
}

type Values = readonly unknown[];

/** Undefined where the server gives none, as earlier ones do, or those of another business. */
export async function readFirstGoods(file: unknown, tenantId: string | undefined): Promise<FirstGoods | undefined> {
  if (!(file instanceof Blob) || !tenantId) return undefined;
  const lines = linesOf(file);
  const { value: head } = await lines.next();
  const answer: unknown = head?.endsWith('[') ? JSON.parse(`${head}]}`) : undefined;
  if (!isRecord(answer) || answer.tenant_id !== tenantId) return undefined;
  const { data_epoch, upto, categories, fields } = answer;
  if (!Number.isSafeInteger(upto) || !Array.isArray(fields) || !isListOf(categories, isRecord)) return undefined;
  const portions = portionsOf(lines);
  return {
    epoch: Number(data_epoch ?? 0),
    upto: Number(upto),
    size: file.size,
    categories,
    fields: fields.map(String),
    portions,
  };
}

async function* portionsOf(lines: AsyncIterable<string>): AsyncIterable<readonly Values[]> {
  for await (const line of lines) {
    const products = membersIn(line);
    if (!isListOf(products, Array.isArray)) throw new Error('The goods are not written as lists');
    yield products;
  }
}

const isListOf = <Row>(list: unknown, isRow: (row: unknown) => row is Row): list is Row[] =>
  Array.isArray(list) && list.every(isRow);

/**
 * Merges a portion into the shell's book, which has already `taken` that many products. The feed begins with the oldest
 * changes: those up to `upto` change nothing in these products. `touched` gets the rows that were there before and changed.
 */
export function applyFirstGoods(
  goods: FirstGoods,
  products: readonly Values[],
  D: ShellBook,
  taken: number,
  touched?: Set<unknown>,
): void {
  const { upto, categories, fields } = goods;
  const book = new PulledBook(Object.assign(D, { categories: D.categories ?? [] }), () => true, undefined, touched);
  book.seq = upto;
  book.operation = 'product:CREATE';
  if (taken === 0) for (const category of categories) MASTER_DATA.category.merge(category, book);
  const portion = products.map((values) => recordOf(fields, values));
  // Usually the book has no other items. Then none has to be looked for.
  if (D.items.length === taken) {
    for (const product of portion) D.items.push(Object.assign(newItem(product, book), stockOf(product, upto)));
    return;
  }
  const items = book.rows('items');
  for (const product of portion) {
    const [held] = items.find('uid', product.id);
    // If somebody has sold or counted here, the item keeps its stock. The counter reads the server's once that work is sent.
    const keepsStock = held && onHand(held.s) !== onHand(held.fed);
    // The server's goods are the latest state, even if its data was restored and its changes have lower numbers again.
    if (held) held.asOf = 0;
    MASTER_DATA.product.merge(product, book);
    const item = held ?? items.find('uid', product.id)[0];
    const { k } = newItem(product, book);
    if (item) items.update(item, { k, ...stockOf(product, upto), ...(keepsStock && { s: item.s }) });
  }
}

/**
 * Makes a record of its fields and values. There are tens of thousands: to make them of pairs would take four times as long.
 */
function recordOf(fields: readonly string[], values: readonly unknown[]): Payload {
  const record: Record<string, unknown> = {};
  for (const [at, field] of fields.entries()) record[field] = values[at];
  return record;
}

function stockOf({ on_hand_scaled, track_stock }: Payload, upto: number): Partial<StockItem> {
  const s = quantityText(BigInt(String(on_hand_scaled)));
  return { s, upto, asOf: upto, ...(track_stock !== false && { fed: s }) };
}
