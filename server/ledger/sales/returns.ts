import { allocateProportionalMinor } from '../../../packages/accounting-core/calculators/allocation.ts';
import { divRoundHalfAwayFromZero, QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import type { WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import { exactToNumber, qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { localStockOnHandScaled } from '../../../packages/database/posting/stock-on-hand.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import { id, oneOf } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { type NewLine, postJournalEntry } from '../accounts/journal.ts';
import { checkPeriod } from '../accounts/periods.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { moneyWriter } from '../amounts.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import { nextNumber } from '../document-numbers.ts';
import { findDocument, type Posted } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { type MoneyAccount, moneyAccountsEver } from '../money/bank-accounts.ts';
import { findPayable, onAccount, settle } from '../money/settlements.ts';
import { againstWriteOffs, needLastReturn, type WrittenOffPart } from '../money/write-offs.ts';
import {
  followersOf,
  keepDocument,
  type OwnDocument,
  ownList,
  readOwn,
  repeatedOwn,
  voidOwn,
} from '../own-documents.ts';
import type { Reversal } from '../reversals.ts';
import { brought, type Entered, postEntered, taken } from '../stock/late-moves.ts';
import { mainPlace } from '../stock/stock.ts';
import { postStockAdjustment, reverseStockAdjustment } from '../stock/stock-adjustments.ts';
import { costNow, unitCostOf } from '../stock/stock-cost.ts';
import { moveStock, needPlace, readGoods } from '../stock/stock-moves.ts';
import { earlier } from '../stock/timeline.ts';
import type { Voided } from '../voids.ts';
import { fromKept, gather, type KeptGoods, returnedTo, sendHome, toKeep } from './delivered-goods.ts';
import {
  byLine,
  entryLines,
  linesOfPurchase,
  linesOfSale,
  paidLine,
  partOf,
  type ReturnableLine,
  returnedBefore,
} from './returnable.ts';

/** Goods that come back from a customer, or go back to a supplier. */
export interface GoodsReturn extends Pick<Entered, 'keepsCount' | 'enteredAt'> {
  readonly id: string;
  readonly source: { readonly kind: 'sale' | 'purchase'; readonly id: string };
  readonly date: string;
  readonly reason?: string | null | undefined;
  readonly items: readonly { readonly productId: string; readonly qty: string | number }[];
  /** From which till or bank a customer gets the money whom the sale doesn't name; as it came, unless something else is said. */
  readonly paidFrom?: MoneyAccount | undefined;
  /** Nobody can buy them any more: they leave the stock again at once, as a loss. */
  readonly isSpoilt?: boolean | undefined;
  /** Where the goods lie that go back to a supplier, if somebody has said so: a recalled lot may be in a branch. */
  readonly placeId?: string | undefined;
}

interface Content {
  readonly direction: 'sales_return' | 'purchase_return';
  readonly sale_id: string | null;
  readonly purchase_id: string | null;
  readonly reason: string | null;
  /** Returns of earlier releases went to the main place, and don't name it. */
  readonly warehouse_id?: string;
  readonly settlement_id: string | null;
  /** Where the money goes: back over the counter, through the bank, or off the party's account. */
  readonly given_back?: WayToPay | 'account';
  /** The goods left the stock again at once. */
  readonly is_spoilt?: boolean;
  /** What of it was never paid, and had been given up. */
  readonly written_off?: readonly WrittenOffPart[];
  /** The lines by their tax rates, where a product stands on several. */
  readonly taxed?: readonly object[];
  readonly items: readonly {
    readonly product_id: string;
    readonly product_name: string;
    readonly qty: string;
    readonly unit_price_minor: number;
    readonly line_total_minor: number;
    /** Older returns don't say it. */
    readonly tax_minor?: number;
    /** What that was worked out on, where it isn't the price. */
    readonly taxed_minor?: number;
    /** What of the tax had been claimed back, where that isn't all of it. */
    readonly claimed_minor?: number;
  }[];
}

/** Posts a return. The stock may have been counted since the goods came, or went. */
export function postReturn(call: LedgerCall, goods: GoodsReturn): Posted {
  const { id, source, date: day, isSpoilt, keepsCount, enteredAt, items } = goods;
  const post = () => postGoods(call, goods);
  const document = findDocument(call, source.kind, source.id);
  // Damaged goods weren't counted with the others.
  if (!document || isSpoilt) return post();
  const leaving = items.map(({ productId, qty }) => ({ productId, qty: qtyToScaled(qty) }));
  const placeId = goods.placeId ?? placeOfReturn(call, document, source.kind === 'sale' ? [] : leaving);
  if (source.kind === 'sale') {
    const moves = brought(call, placeId, items);
    return postEntered(call, { id, day, moves, keepsCount, enteredAt, isDated: true }, post);
  }
  // They may have left when this was entered, or wait for its approval: only people know.
  return postEntered(call, { id, day, moves: taken(call, placeId, items), keepsCount }, post);
}

/**
 * Posts a return at what was paid for the goods and at what they had cost. The money goes where the sale or purchase had
 * it: back over the counter, or off the party's account, where it settles the document first.
 */
function postGoods(call: LedgerCall, goods: GoodsReturn): Posted {
  const { id, source, date, reason = null, paidFrom, isSpoilt = false } = goods;
  const items = goods.items.map(({ productId, qty }) => ({ productId, qty: qtyToScaled(qty) }));
  const asked = {
    source,
    date,
    items: items.map(({ productId, qty }) => [productId, String(qty)]),
    ...(paidFrom && { paidFrom: paidFrom.id }),
    ...(isSpoilt && { isSpoilt }),
    ...(goods.placeId && { placeId: goods.placeId }),
  };
  if (repeatedOwn(call, 'return', id, asked)) return { id, replayed: true };
  checkPeriod(call, date);

  const isSale = source.kind === 'sale';
  const document = findDocument(call, source.kind, source.id);
  if (!document) refuse(404, 'DOCUMENT_NOT_FOUND', ['There is no such {kind}.', { kind: [source.kind] }]);
  if (document.status === 'void')
    refuse(409, 'DOCUMENT_VOID', ['This {kind} was taken back already.', { kind: [source.kind] }]);
  if (date < String(isSale ? document.sale_date : document.purchase_date)) {
    refuse(422, 'RETURN_DATE', ["A return can't be earlier than its {kind}.", { kind: [source.kind] }]);
  }
  const placeId = goods.placeId ? needPlace(call, goods.placeId) : placeOfReturn(call, document, isSale ? [] : items);
  const goodsThen = isSale ? linesOfSale(call, document) : linesOfPurchase(call, document);
  const lines = returnedLines(call, { source, placeId }, items, goodsThen);
  const returned = returnedBefore(call, source.id);
  const home =
    isSale && !isSpoilt
      ? returnedTo(
          call,
          source.id,
          items.map((item) => ({ ...item, before: returned.get(item.productId) ?? 0n })),
        )
      : [];
  const total = Number(sum(lines.map((line) => line.netMinor + line.taxMinor)));
  const number = nextNumber(call, isSale ? 'SRN' : 'PRN');
  const line = paidLine(call, source);
  const paid = isSale && line && !line.party_id && paidFrom ? { ...line, account_id: paidFrom.id } : line;
  const sign = isSale ? 1n : -1n;
  const { totalMinor, paidMinor } = findPayable(call, source.kind, source.id);
  // Money on account has paid of it, too, though it was set against no document.
  const owed = Math.min(total, totalMinor - paidMinor, Math.max(0, onAccount(call, String(document.customer_id))));
  const writtenOff = isSale ? againstWriteOffs(call, source.id, total - owed) : [];
  moveStock(
    call,
    { type: 'return', id, date, movementType: isSale ? 'sales_return' : 'purchase_return' },
    // What isn't counted moves no stock, but keeps its place among the lines.
    lines.map((line) => ({
      productId: line.productId,
      placeId,
      qty: line.isCounted ? sign * line.qty : 0n,
      valueMinor: exactToNumber(sign * line.movedMinor, 'A cost'),
      unitCostMinor: unitCostOf(line.movedMinor, line.qty),
    })),
  );
  keepDocument<Content>(call, {
    id,
    kind: 'return',
    number,
    date,
    partyId: textOf(isSale ? document.customer_id : document.supplier_id),
    sourceId: source.id,
    totalMinor: total,
    asked,
    content: {
      direction: isSale ? 'sales_return' : 'purchase_return',
      sale_id: isSale ? source.id : null,
      purchase_id: isSale ? null : source.id,
      reason,
      warehouse_id: placeId,
      settlement_id: settle(call, source, { amountMinor: total, date, number }),
      // Nothing goes back for what was free.
      ...(paid && total !== 0 && { given_back: paid.party_id ? 'account' : methodOf(call, paid) }),
      ...(isSpoilt && { is_spoilt: isSpoilt }),
      ...(writtenOff.length > 0 && { written_off: writtenOff }),
      ...(lines.some(({ joined }) => joined) &&
        (isSale || lines.every((line) => claimedOf(line) === line.taxMinor)) && { taxed: lines.flatMap(taxedParts) }),
      items: lines.map((line) => ({
        product_id: line.productId,
        product_name: line.name,
        qty: quantityText(line.qty),
        unit_price_minor: Number(divRoundHalfAwayFromZero(line.netMinor * QTY_SCALE, line.qty)),
        line_total_minor: Number(line.netMinor),
        tax_minor: Number(line.taxMinor),
        ...(line.taxedMinor !== undefined && { taxed_minor: Number(line.taxedMinor) }),
        ...(!isSale && claimedOf(line) !== line.taxMinor && { claimed_minor: Number(claimedOf(line)) }),
      })),
    },
  });
  const figures = {
    net: sum(lines.map((line) => line.netMinor)),
    tax: sum(lines.map((line) => line.taxMinor)),
    cost: sum(lines.map((line) => line.costMinor)),
    moved: sum(lines.map((line) => line.movedMinor)),
    taxOfAll: sum(goodsThen.map((line) => line.taxMinor)),
  };
  // What was given away comes back without an entry.
  if (total !== 0 || figures.moved !== 0n) {
    postJournalEntry(call, {
      date,
      reference: number,
      memo: reason,
      source: { type: 'return', id },
      settles: source,
      lines: isSale ? saleLines(call, source.id, { paid, writtenOff }, figures) : purchaseLines(paid, figures),
    });
  }
  sendHome(call, home, { date, placeId, reason: number });
  if (home.length > 0) keepDetails(call, id, { home: home.map(toKeep) } satisfies SentHome);
  const spoilt = isSpoilt ? lines.filter(({ isCounted }) => isCounted) : [];
  if (spoilt.length > 0) {
    postStockAdjustment(call, {
      id: uuidv7(),
      date,
      reason: entryNote('Came back damaged: {number}', { number }),
      placeId,
      returnId: id,
      items: spoilt.map(({ productId, qty }) => ({ productId, delta: quantityText(-qty) })),
    });
  }
  return { id, replayed: false };
}

/** Where the goods of an order went that it had been delivered from elsewhere. */
interface SentHome {
  readonly home: readonly KeptGoods[];
}

/** Takes a return back: the goods and the money are again where they were. */
export function reverseReturn(call: LedgerCall, id: string, reversal: Reversal = {}): Voided {
  const document = readOwn<Content>(call, 'return', id);
  const { warehouse_id: placeId, settlement_id: settlementId } = document.content;
  const { home = [] } = readDetails<SentHome>(call, id);
  if (document.status !== 'void') needLastReturn(call, document);
  // What was spoilt is there again first, for it goes back to the customer.
  for (const { id: loss } of followersOf(call, 'stock_adjustment', id))
    reverseStockAdjustment(call, loss, { memo: reversal.memo });
  if (placeId && document.status !== 'void') {
    const date = reversalDay(call, document.date);
    gather(call, home.map(fromKept), { date, placeId, reason: document.number });
  }
  return voidOwn(call, document, { ...reversal, settlementId });
}

/** What a customer's return took off the sales, by product. */
export const returnedGoods = (call: LedgerCall, id: string) =>
  readOwn<Content>(call, 'return', id).content.items.map((item) => ({
    productId: item.product_id,
    name: item.product_name,
    qty: qtyToScaled(item.qty),
    netMinor: BigInt(item.line_total_minor),
  }));

/**
 * Goods come back to the shop that sold them. They go back to a supplier from where he had brought them, unless that place
 * has gone since, or has too little left of what `leaving` names.
 */
function placeOfReturn(
  call: LedgerCall,
  document: SqlRow,
  leaving: readonly { readonly productId: string; readonly qty: bigint }[],
): string {
  const { book } = call;
  const own = book.get("SELECT id FROM warehouses WHERE id = ? AND active = 1 AND sync_state <> 'deleted'", [
    document.warehouse_id ?? null,
  ]);
  const lieIn = (placeId: string) =>
    leaving.every(
      ({ productId, qty }) =>
        !readGoods(call, productId).isCounted || localStockOnHandScaled(book, productId, placeId) >= qty,
    );
  const main = mainPlace(call);
  return own && (lieIn(String(own.id)) || !lieIn(main)) ? String(own.id) : main;
}

interface ReturnedLine extends ReturnableLine {
  readonly isCounted: boolean;
  /** What the goods take into the stock or out of it. */
  readonly movedMinor: bigint;
}

function returnedLines(
  call: LedgerCall,
  { source, placeId }: Pick<GoodsReturn, 'source'> & { readonly placeId: string },
  items: readonly { productId: string; qty: bigint }[],
  sold: readonly ReturnableLine[],
): ReturnedLine[] {
  if (new Set(items.map(({ productId }) => productId)).size !== items.length) {
    refuse(422, 'REPEATED_PRODUCT', 'Name each product once.');
  }
  const returned = returnedBefore(call, source.id);
  return items.map(({ productId, qty }) => {
    const line = sold.find((one) => one.productId === productId);
    if (!line)
      refuse(422, 'NOT_ON_DOCUMENT', ['One of these products is not on this {kind}.', { kind: [source.kind] }]);
    const before = returned.get(productId) ?? 0n;
    if (qty <= 0n) refuse(422, 'BAD_QTY', 'Enter a quantity above zero.');
    if (before === line.qty)
      refuse(409, 'RETURN_EXCEEDS_SOURCE', ['All of {name} was returned already.', { name: line.name }]);
    if (before + qty > line.qty) {
      const left = quantityText(line.qty - before);
      refuse(409, 'RETURN_EXCEEDS_SOURCE', [
        'Of {name} no more than {count} can still be returned.',
        { name: line.name, count: left },
      ]);
    }
    const part = (whole: bigint) => partOf(whole, line, before, qty);
    const costMinor = part(line.costMinor);
    // Rounded apart, price and tax would give back a coin more than was paid.
    const paidMinor = part(line.netMinor + line.taxMinor);
    const taxMinor = paidMinor === 0n ? 0n : part(line.taxMinor);
    const of = earlier(call.book, productId, source.id);
    return {
      ...line,
      qty,
      netMinor: paidMinor - taxMinor,
      taxMinor,
      taxedMinor: line.taxedMinor && part(line.taxedMinor),
      costMinor,
      movedMinor: costNow(call, { productId, placeId }, { kind: 'sold', qty: source.kind === 'sale' ? qty : -qty, of }),
      isCounted: readGoods(call, productId).isCounted,
    };
  });
}

/** The parts of a returned product that were taxed each at a rate of its own: the tax report adds up by rates. */
const taxedParts = (line: ReturnedLine) =>
  byLine(line).map(({ netMinor, taxMinor, taxedMinor = netMinor }) => ({
    product_id: line.productId,
    line_total_minor: Number(netMinor),
    tax_minor: Number(taxMinor),
    taxed_minor: Number(taxedMinor),
  }));

/** How the money of a sale came in, by its account. That of a walk-in customer may be any till or bank, also one closed since. */
const methodOf = (call: LedgerCall, { account_id: id }: SqlRow) =>
  moneyAccountsEver(call).find((account) => account.id === id)?.method ?? 'bank';

/** Tax that can't be claimed back stands in the cost of what was bought. */
const claimedOf = ({ netMinor, taxMinor, costMinor }: ReturnedLine): bigint => netMinor + taxMinor - costMinor;

interface Figures {
  readonly net: bigint;
  readonly tax: bigint;
  readonly cost: bigint;
  readonly moved: bigint;
  /** The tax on all goods of the document, whether or not they come back. */
  readonly taxOfAll: bigint;
}

function saleLines(
  call: LedgerCall,
  saleId: string,
  { paid, writtenOff }: { readonly paid: SqlRow | undefined; readonly writtenOff: readonly WrittenOffPart[] },
  { net, tax, moved, taxOfAll }: Figures,
): NewLine[] {
  const taxes = entryLines(call, 'sale', saleId).filter(
    ({ type, credit_minor }) => type === 'Liability' && Number(credit_minor) > 0,
  );
  // The tax of the goods was posted first. That of services may be owed to another authority, which gives nothing back.
  let left = taxOfAll;
  const weights = taxes.map((line) => {
    const credit = BigInt(Number(line.credit_minor));
    const part = credit < left ? credit : left;
    left -= part;
    return part;
  });
  const shares = tax === 0n ? [] : allocateProportionalMinor(tax, weights);
  const owed = { account: String(paid?.account_id), party: textOf(paid?.party_id) };
  return [
    { account: AccountCode.SalesReturns, debit: net },
    ...shares.map((part, at) => ({ account: String(taxes[at]?.account_id), debit: part })),
    { ...owed, credit: net + tax },
    // The statement says both: what came back, and that it had been given up.
    ...writtenOff.flatMap(({ account_id, amount_minor }) => [
      { ...owed, debit: amount_minor, memo: entryNote('Had been written off') },
      { account: account_id, credit: amount_minor },
    ]),
    { account: AccountCode.Inventory, debit: moved },
    { account: AccountCode.CostOfGoodsSold, credit: moved },
  ];
}

/**
 * The entry of goods that go back to a supplier. Tax that can't be claimed back stands in their cost. Where they were sold
 * already, others go back.
 */
function purchaseLines(paid: SqlRow | undefined, { net, tax, cost, moved }: Figures): NewLine[] {
  const claimedBack = net + tax - cost;
  return [
    { account: String(paid?.account_id), party: textOf(paid?.party_id), debit: net + tax },
    { account: AccountCode.Inventory, credit: moved },
    { account: AccountCode.CostOfGoodsSold, ...(cost >= moved ? { credit: cost - moved } : { debit: moved - cost }) },
    { account: AccountCode.TaxReceivable, ...(claimedBack >= 0n ? { credit: claimedBack } : { debit: -claimedBack }) },
  ];
}

const textOf = (value: unknown): string | null => (value == null ? null : String(value));

export const RETURNS = ownList('return', (call) => (document: OwnDocument<Content>) => tellReturn(call, document), {
  search: ['r.number', 'p.display_name', "r.content ->> 'reason'"],
  filters: {
    type: [
      oneOf('all', 'customer', 'supplier'),
      "? IN ('all', iif(r.content ->> 'direction' = 'sales_return', 'customer', 'supplier'))",
    ],
    party_id: [id, 'r.party_id = ?'],
  },
  totals: {
    value: "COALESCE(SUM(iif(r.status = 'posted', r.total_minor, 0)), 0)",
    customers: "COALESCE(SUM(r.status = 'posted' AND r.content ->> 'direction' = 'sales_return'), 0)",
  },
});

export function listReturns(call: Call, asked: Parameters<typeof RETURNS.page>[1]) {
  const { totals, ...page } = RETURNS.page(call, asked);
  return { ...page, posted_value: moneyWriter(call)(totals?.value), customer_returns: totals?.customers };
}

export const readReturn = (call: LedgerCall, id: string) => tellReturn(call, readOwn<Content>(call, 'return', id));

function tellReturn(call: LedgerCall, document: OwnDocument<Content>) {
  const { id, number, date, partyId, partyName, totalMinor, status, content } = document;
  const money = moneyWriter(call);
  return {
    id,
    type: content.direction === 'sales_return' ? ('customer' as const) : ('supplier' as const),
    return_no: number,
    status,
    date,
    return_date: date,
    currency: call.tenant.currency,
    party_id: partyId,
    customer_id: content.sale_id ? partyId : null,
    supplier_id: content.purchase_id ? partyId : null,
    party_name: partyName,
    sale_id: content.sale_id,
    purchase_id: content.purchase_id,
    reason: content.reason,
    credit_note_no: null,
    given_back: content.written_off ? 'write_off' : (content.given_back ?? null),
    is_spoilt: content.is_spoilt === true,
    tax: money(totalMinor - content.items.reduce((sum, item) => sum + item.line_total_minor, 0)),
    total: money(totalMinor),
    items: content.items.map((item) => ({
      product_id: item.product_id,
      product_name: item.product_name,
      qty: item.qty,
      unit_price: money(item.unit_price_minor),
      line_total: money(item.line_total_minor),
    })),
  };
}
