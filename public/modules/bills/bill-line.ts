/*
 * Makes bill lines for the editor from nothing, a saved bill or an instruction, and turns them
 * back into items for sending. `billColumns` lays out the shared trade columns with those that
 * only bills have. Values stay text as typed; amounts are worked out when a column is checked or
 * shown.
 */
import type { LineColumn } from '../../components/line-editor.ts';
import { say } from '../../core/phrases.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import { type BillDetail, type BillItem, billDraftSourceBody } from '../../services/bill-values.ts';
import type { SearchedChoice } from '../../services/dialogs/narrow-choices.ts';
import { amountMinor } from '../../services/financial-summary.ts';
import { pageMoney } from '../../shared/money.ts';
import { type Pricing, priceLine, type TradeLine, tradeColumns } from '../trade/trade-line.ts';

/** The supplier's own tax is only held against the calculated one. */
export interface BillLine extends TradeLine {
  /**
   * Empty means that no supplier tax was given, and then nothing is compared.
   */
  tax_amount: string;
}

/** With the tax that suppliers usually charge, where the business has a rate of it. */
export const blankLine = ({ tax_code = 'STD', tax_percent = '0' }: Partial<BillLine> = {}): BillLine => ({
  description: '',
  quantity: '1',
  unit_price: '',
  discount_percent: '0',
  tax_percent,
  tax_code,
  price_mode: 'exclusive',
  tax_amount: '',
  account_id: '',
});

/**
 * The supplier's amount begins empty again, so a reopened draft is compared only once it has been
 * entered anew.
 */
export const savedLines = (bill: BillDetail): BillLine[] =>
  billDraftSourceBody(bill).items.map((line) => ({ ...line, tax_amount: '' }));

/** What an instruction says of a line. A tax that it doesn't name is left for the person to fill in. */
export function instructedLine(line: Fields): BillLine {
  // Only null and undefined give way to the default; an empty text stays empty.
  const text = (value: unknown, missing = '') => String(value ?? missing);
  // A missing price stays empty and not 0, which keeps the editor from showing a total before
  // somebody fills it in.
  return {
    description: text(line.description),
    quantity: text(line.quantity, '1'),
    unit_price: text(line.unit_price),
    discount_percent: text(line.discount_percent, '0'),
    tax_percent: text(line.tax_percent),
    tax_code: text(line.tax_code, 'STD'),
    price_mode: 'exclusive',
    tax_amount: '',
    account_id: text(line.account_id),
  };
}

export const billItem = (line: BillLine): BillItem & { tax_amount?: string } => {
  // Taken out so that it is sent only when filled in; spreading an empty text adds no field.
  const { tax_amount, ...item } = line;
  return { ...item, unit_price: item.unit_price.trim(), ...(tax_amount && { tax_amount }) };
};

export interface BillChoices {
  readonly accounts: readonly SearchedChoice[];
  readonly taxCodes: readonly SearchedChoice[];
}

export function billColumns(pricing: () => Pricing, { accounts, taxCodes }: BillChoices): LineColumn<BillLine>[] {
  // Taken apart because the bill's own tax columns go between the shared ones.
  const { description, quantity, price, discount, holdsTax, tax, account } = tradeColumns(pricing, accounts);
  return [
    description,
    quantity,
    price,
    discount,
    holdsTax,
    {
      label: 'Tax code',
      field: 'tax_code',
      // Worked out for each line, since an outdated code is offered only where it is used.
      choices: ({ tax_code }) => withCode(taxCodes, tax_code),
      isBrief: true,
      isTax: true,
    },
    tax,
    {
      label: 'Supplier tax amount (optional)',
      field: 'tax_amount',
      isTax: true,
      check({ tax_amount }) {
        const { money, currency, day } = pricing();
        // Called only for the error that it raises on an unreadable amount; the result isn't
        // needed.
        if (tax_amount) money(tax_amount, currency, day);
      },
    },
    { ...account, label: 'Expense / asset account' },
    { label: 'Tax preview', isText: true, isTax: true, show: (line) => previewOf(line, pricing()) },
  ];
}

/** A code that the business no longer has stays with its line. */
const withCode = (codes: readonly SearchedChoice[], code: string): readonly SearchedChoice[] =>
  codes.some(([one]) => one === code) ? codes : [[code, `${code} · ${code}`], ...codes];

function previewOf(line: BillLine, pricing: Pricing): string {
  const { currency, day } = pricing;
  const { taxableMinor, taxMinor, totalMinor } = priceLine(line, pricing);
  const plain = (minor: bigint) => pageMoney().format(minor, currency, day);
  const values = { subtotal: plain(taxableMinor), tax: plain(taxMinor), total: plain(totalMinor) };
  // Compared in minor units, so with two decimals "5.1" and "5.10" are both 510. This looks at one
  // line, while the question before saving compares whole bills.
  const isOther = line.tax_amount !== '' && amountMinor(line.tax_amount, currency, day) !== taxMinor;
  return say([isOther ? OTHER_TAX : 'Before tax {subtotal} · Tax {tax} · Payable {total}', values]);
}

const OTHER_TAX =
  'Before tax {subtotal} · Tax {tax} · Payable {total} · Supplier tax differs; check the amount and rate.';
