import type { ItemTax, TaxRules } from '../../../packages/accounting-core/item-tax.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import type { CounterLine, CounterState } from '../../shared/counter-state.ts';
import { publish } from '../../shared/publish.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { StockItem } from '../../shared/shell-records.ts';

/** What a bill comes to. Amounts are minor units; the texts beside them are the same amounts in plain decimals. */
export interface Quote {
  /** 2: priced by the reviewed tax rules. */
  calculationVersion?: 2;
  subtotalMinor: bigint;
  discountMinor: bigint;
  taxableMinor: bigint;
  taxMinor: bigint;
  roundingMinor: bigint;
  totalMinor: bigint;
  sub: string;
  disc: string;
  taxable: string;
  tax: string;
  round: string;
  total: string;
  /** One for each line of the bill, in its order. */
  lines: QuoteLine[];
}

export interface QuoteLine {
  /** Price times quantity, before discount and tax. */
  subtotal: string;
  subtotalMinor: bigint;
  discountMinor: bigint;
  taxMinor: bigint;
  totalMinor: bigint;
}

/** The goods at their prices. With tax inside these, that is more than the subtotal, and all of it can be given away. */
export const mostDiscount = ({ lines }: Pick<Quote, 'lines'>): bigint =>
  sum(lines.map(({ subtotalMinor }) => subtotalMinor));

export interface CalcNeeds {
  P: CounterState;
  exactMoneyText(text: unknown): bigint | Error;
  item(code: string): StockItem | undefined;
  majorOf(minor: bigint): string;
  rateFor(item: StockItem): number;
  ratePpm(percent: unknown): number | null;
  taxOf(item: StockItem): ItemTax;
  taxRules(): TaxRules;
  toMinor(value: unknown): number | null;
}

type Calc = (cart?: readonly CounterLine[], discount?: string | 0) => Quote;

declare global {
  var DodevaVhellCalc: ShellFunctionModule<CalcNeeds, Calc> | undefined;
}

/** Prices a bill to the last unit, or fails with the sentence that says why it can't. Nothing is guessed. */
export const installCalc = () =>
  publish(
    'DodevaVhellCalc',
    shellFunctionModule<CalcNeeds, Calc>(
      {
        P: true,
        exactMoneyText: true,
        item: true,
        majorOf: true,
        rateFor: true,
        ratePpm: true,
        taxOf: true,
        taxRules: true,
        toMinor: true,
      },
      (needs) =>
        (cart = needs.P.cart, discount = needs.P.disc) =>
          calculate(needs, cart, discount),
    ),
  );

interface Amounts {
  subtotalMinor: bigint;
  discountMinor: bigint;
  taxableMinor: bigint;
  taxMinor: bigint;
  totalMinor: bigint;
  lines: readonly Omit<QuoteLine, 'subtotal'>[];
}

const NOTHING: Amounts = {
  subtotalMinor: 0n,
  discountMinor: 0n,
  taxableMinor: 0n,
  taxMinor: 0n,
  totalMinor: 0n,
  lines: [],
};

function calculate(needs: CalcNeeds, cart: readonly CounterLine[], typedDiscount: string | 0): Quote {
  const { majorOf } = needs;
  if (cart.length === 0) return quote(NOTHING, majorOf);
  const engine = globalThis.ZarlenV6OfflineEngine;
  if (!engine?.calculateSale) throw new Error('Canonical sale calculator is unavailable');
  const rates = new Map<boolean, number | null>();
  const lines = cart.map((line) => readLine(needs, line, rates));
  const discountMinor = needs.exactMoneyText(typedDiscount);
  if (discountMinor instanceof Error) throw new Error(`The bill discount ${discountMinor.message}`);

  if (!engine.calculateSaleDocument || !needs.taxRules().rates?.length) {
    const priced = lines.map(({ item: _, ...line }) => line);
    return quote(engine.calculateSale({ lines: priced, discountMinor }), majorOf);
  }
  const rules = reviewedRules(needs, lines);
  const [first] = rules;
  const isOneRule = rules.every(({ code }) => code === first?.code);
  const priced = engine.calculateSaleDocument({
    discountMinor,
    ...(isOneRule && first?.rule),
    lines: lines.map(({ quantity, unitPriceMinor }, at) => ({
      quantity,
      unitPriceMinor,
      ...(!isOneRule && rules[at]?.rule),
    })),
  });
  return { calculationVersion: 2, ...quote({ ...priced, taxableMinor: priced.netMinor }, majorOf) };
}

/** `rates` holds those that are known already: items differ only in whether they are zero-rated. */
function readLine(needs: CalcNeeds, { c, q }: CounterLine, rates: Map<boolean, number | null>) {
  const item = needs.item(c);
  const price = item ? needs.toMinor(item.p) : null;
  const isZero = item?.t === 0;
  if (item && !rates.has(isZero)) rates.set(isZero, needs.ratePpm(needs.rateFor(item)));
  const taxRatePpm = rates.get(isZero) ?? null;
  if (!item || price === null || taxRatePpm === null) throw new Error('A POS line has an invalid price or tax rate');
  return { item, quantity: q, unitPriceMinor: BigInt(price), taxRatePpm };
}

/** The one rule that covers each line today. Whether it has been reviewed is tested when the sale is posted. */
function reviewedRules({ taxOf }: CalcNeeds, lines: readonly { item: StockItem }[]) {
  const known = new Map<boolean, ItemTax>();
  return lines.map(({ item }) => {
    const isZero = item.t === 0;
    const tax = known.get(isZero) ?? taxOf(item);
    known.set(isZero, tax);
    if (tax.ppm === null) {
      throw new Error(`Synchronize a unique reviewed ${tax.code} tax rule and its price mode before selling`);
    }
    return { code: tax.code, rule: { taxRatePpm: BigInt(tax.ppm), priceMode: tax.mode } };
  });
}

function quote(amounts: Amounts, majorOf: CalcNeeds['majorOf']): Quote {
  const { subtotalMinor, discountMinor, taxableMinor, taxMinor, totalMinor } = amounts;
  return {
    subtotalMinor,
    discountMinor,
    taxableMinor,
    taxMinor,
    roundingMinor: 0n,
    totalMinor,
    sub: majorOf(subtotalMinor),
    disc: majorOf(discountMinor),
    taxable: majorOf(taxableMinor),
    tax: majorOf(taxMinor),
    round: majorOf(0n),
    total: majorOf(totalMinor),
    lines: amounts.lines.map((line) => ({
      subtotal: majorOf(line.subtotalMinor),
      subtotalMinor: line.subtotalMinor,
      discountMinor: line.discountMinor,
      taxMinor: line.taxMinor,
      totalMinor: line.totalMinor,
    })),
  };
}
