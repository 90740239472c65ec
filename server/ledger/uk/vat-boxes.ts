import type { Side } from './vat-posted-source.ts';
import type { VatLine } from './vat-sources.ts';

export type Box = 'box1' | 'box4' | 'box6' | 'box7';

/** A line of the working. Its VAT adds to the boxes 1 and 4, its price to 6 and 7. */
export interface Counted {
  readonly entryId: string;
  readonly treatment: string;
  /** When it counts, which may be when it is paid. */
  readonly taxPoint: string;
  /** When it was supplied, where that is another day. */
  readonly suppliedOn?: string;
  readonly net: bigint;
  readonly tax: bigint;
  readonly boxes: readonly Box[];
  readonly side: Side;
  readonly isCapital?: boolean;
  /** The entry that this one takes back, where that follows from its evidence. */
  readonly reversalOf?: string;
}

/** Where the price of a line goes; its VAT goes with that of its side. */
const BOXES: Readonly<Record<Side, Readonly<Record<string, readonly Box[]>>>> = {
  output: {
    standard_20: ['box1', 'box6'],
    reduced_5: ['box1', 'box6'],
    zero_rated: ['box6'],
    exempt: ['box6'],
    domestic_reverse_charge: ['box6'],
    outside_scope: ['box6'],
  },
  input: {
    standard_20: ['box4', 'box7'],
    reduced_5: ['box4', 'box7'],
    zero_rated: ['box7'],
    exempt: ['box7'],
    domestic_reverse_charge: ['box7'],
    import_postponed: ['box7'],
    // Services from abroad count as supplied by their buyer too.
    reverse_charge: ['box6', 'box7'],
    outside_scope: ['box7'],
  },
};

/** A reviewed line as it counts on a day. */
export function countLine(entryId: string, taxPoint: string, line: VatLine): Counted {
  const { side, treatment, base_policy, net_minor, tax_minor, posted_row } = line;
  return {
    entryId,
    taxPoint,
    treatment,
    side,
    net: BigInt(net_minor),
    tax: BigInt(tax_minor),
    boxes: base_policy === 'exclude_non_supply' ? [] : (BOXES[side][treatment] ?? []),
    isCapital: posted_row?.is_capital === true,
  };
}

/** The side of VAT whose boxes a policy moves. Those of the flat rate move none: they only adjust the books to the scheme. */
const MOVED_BOXES: Readonly<Record<string, Side>> = {
  partial_exemption: 'input',
  capital_goods_adjustment: 'input',
  import_vat: 'input',
  stock_at_registration: 'input',
  bad_debt_relief: 'input',
  bad_debt_relief_repayment: 'output',
  unpaid_supplier_repayment: 'input',
  unpaid_supplier_reclaim: 'input',
};

/** What a journal under this policy adds to the boxes by the VAT that it moved. */
export function adjusted(
  entryId: string,
  policy: string,
  taxPoint: string,
  moved: Readonly<Record<Side, bigint>>,
): Counted[] {
  const line = { entryId, treatment: policy, taxPoint, net: 0n };
  if (policy === 'reverse_charge') {
    return [{ ...line, side: 'input', tax: moved.input, boxes: ['box1', 'box4'] }];
  }
  // Fuel for private use counts as sold at the standard rate.
  if (policy === 'fuel_scale_charge') {
    return [{ ...line, side: 'output', net: moved.output * 5n, tax: moved.output, boxes: ['box1', 'box6'] }];
  }
  const side = MOVED_BOXES[policy];
  return side ? [{ ...line, side, tax: moved[side], boxes: [side === 'output' ? 'box1' : 'box4'] }] : [];
}
