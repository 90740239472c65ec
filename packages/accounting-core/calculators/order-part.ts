import { sum } from '../../shared/decimal.ts';
import { allocateProportionalMinor } from './allocation.ts';
import { divRoundHalfAwayFromZero, QTY_SCALE } from './exact-units.ts';

/** A line of an order of which some is invoiced. Quantities are scaled, amounts minor units. */
export interface OrderPartLine {
  readonly ordered: bigint;
  readonly invoiced: bigint;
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
  /** Agreed for the order as a whole. */
  readonly discount: bigint;
  readonly tax: bigint;
}

export interface OrderPart {
  /** What each line comes to as it was ordered, without tax and before what is taken off the whole. */
  readonly nets: bigint[];
  /**
   * The same after everything that is taken off, and the tax that lies on each line: what comes back for its goods. `taxed` is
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
  const parts = lines.map(({ ordered, invoiced, now, tax, agreed, ...terms }) => {
    const share = shareOf(ordered, invoiced, now);
    const priced = ({ price, discount }: typeof terms) => {
      const gross = divRoundHalfAwayFromZero(price * now, QTY_SCALE);
      const off = share(discount);
      const net = gross > off ? gross - off : 0n;
      return { net, off: gross - net };
    };
    return { ...priced(terms), tax: share(tax), agreedNet: priced(agreed ?? terms).net };
  });
  const net = sum(parts.map((part) => part.net));
  const agreedNets = parts.map((part) => part.agreedNet);
  const ofOrder = shareOf(order.net, order.invoicedNet, sum(agreedNets));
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
function shareOf(whole: bigint, before: bigint, now: bigint): (figure: bigint) => bigint {
  const until = (figure: bigint, reached: bigint) =>
    reached >= whole ? figure : divRoundHalfAwayFromZero(figure * reached, whole);
  return (figure) => until(figure, before + now) - until(figure, before);
}
