import { isCalendarDay } from '../../packages/shared/calendar-day.ts';
import { isSignedDigits } from '../../packages/shared/exact-text.ts';
import { isRecord } from '../../packages/shared/record.ts';
import {
  amountIn,
  type Check,
  type Fields,
  isBoolean,
  isCount,
  isIdentityText,
  isList,
  isText,
  must,
  readFields,
  readRows,
  refuse,
} from './answers/answer-reading.ts';
import { amountMinor } from './financial-summary.ts';
import { readCertificateRows, type WithholdingCertificate } from './papers/withholding-certificate.ts';

/** The first and the last day of a report. */
export interface Period {
  from: string;
  to: string;
}

/** The tax of a period. Amounts are texts as sent. */
export interface TaxSummary extends Period {
  currency: string;
  output: TaxSide;
  input: TaxSide;
  net_tax: string;
  /** How far the ledger is from the documents. */
  output_difference: string;
  input_difference: string;
  /** True when both differences are zero. */
  reconciled: boolean;
  /** Two capital letters, or null. */
  tax_country: string | null;
  ledger: { output_tax: string; input_tax: string; paid_and_adjusted: string };
  /** On which accounts the tax on sales stands, where it is more than one. */
  output_accounts?: readonly OutputAccount[] | undefined;
  /** Tax that was kept back from payments to suppliers. Absent where there never was any. */
  withheld?: WithheldTax | undefined;
}

export interface OutputAccount {
  readonly name: string;
  readonly tax: string;
}

export interface WithheldTax {
  readonly certificates: readonly WithholdingCertificate[];
  /** By these certificates. */
  readonly withheld: string;
  /** By how much the accounts differ from that: a correction is posted on its own day. */
  readonly corrections: string;
  /** At the end of the period. */
  readonly owed: string;
}

export interface TaxSide {
  rates: TaxRate[];
  taxable: string;
  tax: string;
}

export interface TaxRate {
  /** For display. */
  rate: string;
  /** Hundredths of a per cent as whole text. */
  rate_bps: string;
  key: string;
  /** Why there is no tax, as with sales: "zero", "exempt" and the like. */
  classification?: string | undefined;
  taxable: string;
  tax: string;
  documents: number;
}

/** Where the cash of a period came from and went. Amounts are texts as sent. */
export interface CashFlowStatement extends Period {
  currency: string;
  opening_cash: string;
  operating: CashFlowBand;
  investing: CashFlowBand;
  financing: CashFlowBand;
  net_change: string;
  closing_cash: string;
  /** True when the change leads from the opening to the closing cash. */
  reconciled: boolean;
}

export interface CashFlowBand {
  inflow: string;
  outflow: string;
  net: string;
}

const MONTH = /^\d{4}-(?:0[1-9]|1[0-2])$/;
const COUNTRY = /^[A-Z]{2}$/;

const record = must(isRecord, 'Report data is unavailable');
const text = must(isIdentityText, 'Report text is unavailable');
const count = must(isCount, 'Report count is unavailable');

/** The days of a "YYYY-MM" month. */
export function taxCashMonth(month: string): Period {
  const last = ['31', '30', '29', '28'].map((day) => `${month}-${day}`).find(isCalendarDay);
  return last && MONTH.test(month) ? { from: `${month}-01`, to: last } : refuse('Choose a valid month');
}

export function readTaxCashTax(answer: unknown, currency: string, { from, to }: Period): TaxSummary {
  const { report, reconciled } = readHead(answer, currency, { from, to });
  const amount = amountIn(currency, to);
  const ledger = record(report.ledger);
  const side: Check<TaxSide> = (value) => readSide(record(value), amount);
  const { output, input } = readFields(report, { output: side, input: side });
  const differences = readFields(report, { net_tax: amount, output_difference: amount, input_difference: amount });
  const { output_difference, input_difference } = differences;
  const isEven = [output_difference, input_difference].every((text) => amountMinor(text, currency, to) === 0n);
  if (reconciled !== isEven) refuse('Tax reconciliation status is inconsistent');
  const { tax_country: country } = report;
  return {
    from,
    to,
    currency,
    output,
    input,
    ...differences,
    reconciled,
    tax_country: isText(country) && COUNTRY.test(country) ? country : null,
    ledger: readFields(ledger, { output_tax: amount, input_tax: amount, paid_and_adjusted: amount }),
    output_accounts: isList(report.output_accounts)
      ? readRows(report.output_accounts, (row) => readFields(record(row), { name: text, tax: amount }))
      : undefined,
    withheld: readWithheld(report.withheld, amount),
  };
}

function readWithheld(withheld: unknown, amount: Check<string>): TaxSummary['withheld'] {
  if (!isRecord(withheld)) return undefined;
  const sums = readFields(withheld, { owed: amount, withheld: amount, corrections: amount });
  const certificates = readCertificateRows(withheld.certificates);
  const isThere = certificates.length > 0 || Object.values(sums).some((sum) => /[1-9]/.test(sum));
  return isThere ? { ...sums, certificates } : undefined;
}

export function readTaxCashFlow(answer: unknown, currency: string, { from, to }: Period): CashFlowStatement {
  const { report, reconciled } = readHead(answer, currency, { from, to });
  const amount = amountIn(currency, to);
  const cash = readFields(report, { opening_cash: amount, net_change: amount, closing_cash: amount });
  const minor = (name: keyof typeof cash) => amountMinor(cash[name], currency, to);
  if (reconciled !== (minor('opening_cash') + minor('net_change') === minor('closing_cash'))) {
    refuse('Cash flow reconciliation status is inconsistent');
  }
  const band: Check<CashFlowBand> = (value) =>
    readFields(record(value), { inflow: amount, outflow: amount, net: amount });
  const { opening_cash, net_change, closing_cash } = cash;
  const bands = readFields(report, { operating: band, investing: band, financing: band });
  return { from, to, currency, opening_cash, ...bands, net_change, closing_cash, reconciled };
}

/** Refuses the report of another business currency or of other days. */
function readHead(answer: unknown, currency: string, period: Period): { report: Fields; reconciled: boolean } {
  const report = record(answer);
  const { from, to, reconciled } = report;
  if (report.currency !== currency || from !== period.from || to !== period.to || !isBoolean(reconciled)) {
    return refuse('Report currency, dates or reconciliation status do not match');
  }
  return { report, reconciled };
}

function readSide(side: Fields, amount: Check<string>): TaxSide {
  const rates = readRows(
    must(isList, 'Tax rate rows are unavailable')(side.rates),
    (row, isNew) => {
      const source = record(row);
      const { key, rate_bps } = readFields(source, { key: text, rate_bps: text });
      if (!isNew(key) || !isSignedDigits(rate_bps)) refuse('Tax rate identity is unavailable');
      const { rate, ...figures } = readFields(source, { rate: text, taxable: amount, tax: amount, documents: count });
      const { classification } = source;
      return { rate, rate_bps, key, ...(isText(classification) && { classification }), ...figures };
    },
    'rates',
  );
  return { rates, ...readFields(side, { taxable: amount, tax: amount }) };
}
