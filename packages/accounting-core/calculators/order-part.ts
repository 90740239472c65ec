import { sum } from '../../shared/decimal.ts';
import { allocateProportionalMinor } from './allocation.ts';
import { divRoundHalfAwayFromZero, QTY_SCALE } from './exact-units.ts';

/** A part of a quantity or amount, from where it begins to where it ends. */
export type Span = readonly [from: bigint, to: bigint];

/** A line of an order of which some is invoiced. Quantities are scaled, amounts minor units. */
export interface OrderPartLine {
  readonly ordered: bigint;
  readonly invoiced: bigint;
  /** The parts of the line that are invoiced, where an invoice in the middle may have been taken back. */
  readonly taken?: readonly Span[] | undefined;
  readonly now: bigint;
  readonly price: bigint;
  /** Off the whole line as it was ordered, and its tax. */
  readonly discount: bigint;
  readonly tax: bigint;
  /** How it was ordered, if the invoice has other terms. By that it bears its share of what is agreed for the whole order. */
  readonly agreed?: { readonly price: bigint; readonly discount: bigint } | undefined;
}

export interface OrderTerms {
  /** All lines after their discounts, without tax; and what earlier invoices took of that. */
  readonly net: bigint;
  readonly invoicedNet: bigint;
  readonly taken?: readonly Span[] | undefined;
  /** Agreed for the order as a whole. */
  readonly discount: bigint;
  readonly tax: bigint;
}

export interface OrderPart {
  /** What each line comes to as it was ordered, without tax and before what is taken off the whole. */
  readonly nets: bigint[];
  /** Which part of each line it takes, and of the order's net. */
  readonly spans: { readonly lines: readonly (readonly Span[])[]; readonly order: readonly Span[] };
  /**
   * What each line comes to after everything that is taken off, and the tax on it: what comes back for its goods. `taxed` is
   * what that tax was worked out on: lines are taxed before the discount on the whole order.
   */
  readonly charged: readonly { readonly net: bigint; readonly tax: bigint; readonly taxed: bigint }[];
  readonly discount: bigint;
  readonly tax: bigint;
  readonly total: bigint;
}

/**
 * What an invoice for a part of an order comes to. It bears its share of the discounts and taxes that were agreed, so that all
 * parts together come to the order's total. What is taken off on top of that isn't taxed.
 */
export function orderPart(lines: readonly OrderPartLine[], order: OrderTerms, further: bigint): OrderPart {
  const parts = lines.map(({ ordered, invoiced, taken, now, tax, agreed, ...terms }) => {
    const spans = nextSpans(taken ?? [[0n, invoiced]], now);
    const share = shareOf(ordered, spans);
    const priced = ({ price, discount }: typeof terms) => {
      const gross = divRoundHalfAwayFromZero(price * now, QTY_SCALE);
      const off = share(discount);
      const net = gross > off ? gross - off : 0n;
      return { net, off: gross - net };
    };
    return { ...priced(terms), spans, tax: share(tax), agreedNet: priced(agreed ?? terms).net };
  });
  const net = sum(parts.map((part) => part.net));
  const agreedNets = parts.map((part) => part.agreedNet);
  const spans = nextSpans(order.taken ?? [[0n, order.invoicedNet]], sum(agreedNets));
  const ofOrder = shareOf(order.net, spans);
  const taxable = net - ofOrder(order.discount);
  if (further < 0n || further > taxable) throw new Error('The discount exceeds what is invoiced.');
  const nets = parts.map((part) => part.net);
  const taxOfOrder = allocateProportionalMinor(ofOrder(order.tax), nets);
  const taxes = parts.map((part, at) => part.tax + (taxOfOrder[at] ?? 0n));
  const agreedTax = sum(taxes);
  const tax = taxable > 0n ? divRoundHalfAwayFromZero(agreedTax * (taxable - further), taxable) : agreedTax;
  const offs = allocateProportionalMinor(net - taxable + further, nets);
  const taxOf = allocateProportionalMinor(tax, taxes);
  const beforeOrder = taxable > 0n ? divRoundHalfAwayFromZero(net * (taxable - further), taxable) : net;
  // A tax on the whole order is agreed on what the order comes to.
  const taxed = order.tax > 0n ? undefined : allocateProportionalMinor(beforeOrder, nets);
  return {
    nets: agreedNets,
    spans: { lines: parts.map((part) => part.spans), order: spans },
    charged: nets.map((one, at) => {
      const left = one - (offs[at] ?? 0n);
      const ownTax = taxOf[at] ?? 0n;
      return { net: left, tax: ownTax, taxed: (ownTax > 0n && taxed?.[at]) || left };
    }),
    discount: sum(parts.map((part) => part.off)) + net - taxable + further,
    tax,
    total: taxable - further + tax,
  };
}

/** The part of a figure that falls on what comes now: all parts add up to the whole. */
function shareOf(whole: bigint, spans: readonly Span[]): (figure: bigint) => bigint {
  const until = (figure: bigint, reached: bigint) =>
    reached >= whole ? figure : divRoundHalfAwayFromZero(figure * reached, whole);
  return (figure) => sum(spans.map(([from, to]) => until(figure, to) - until(figure, from)));
}

/** What comes next: first what was taken before and is free again. */
export function nextSpans(taken: readonly Span[], size: bigint): Span[] {
  const next: Span[] = [];
  let [at, left] = [0n, size];
  const take = (end: bigint) => {
    const to = end < at + left ? end : at + left;
    if (to <= at) return;
    next.push([at, to]);
    left -= to - at;
  };
  for (const [from, to] of [...taken].sort(([one], [other]) => (one < other ? -1 : 1))) {
    take(from);
    if (to > at) at = to;
  }
  take(at + left);
  return next;
}
