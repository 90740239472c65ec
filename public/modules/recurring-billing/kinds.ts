import type { Rows, TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import type { ScheduleState } from '../../components/schedule-state.ts';
import type { Phrase } from '../../core/phrases.ts';
import { moneyString } from '../../services/exact-input.ts';
import { taxRatePercent } from '../../services/pos-cart-values.ts';
import {
  isOver,
  type RecurringKind,
  type RecurringLine,
  type RecurringSchedule,
} from '../../services/recurring-billing-values.ts';
import { FREQUENCIES, smallFrequency } from '../../shared/recurrence.ts';
import { priceLines, taxRateOn } from '../trade/trade-line.ts';

/** What follows from the kind of document that a schedule makes. */
export interface KindNames {
  readonly kind: RecurringKind;
  readonly path: `/recurring-${RecurringKind}`;
  readonly template: 'invoice_number_template' | 'bill_number_template';
  readonly label: string;
  readonly party: 'Customer' | 'Supplier';
  readonly parties: 'customers' | 'suppliers';
  /** The type of the accounts that its lines are written against. */
  readonly accounts: 'Income' | 'Expense';
  /** The codes of the tax that its lines begin with: the first that has a rate. What is billed again and again is a service. */
  readonly taxCodes: readonly string[];
  readonly view: string;
  readonly create: string;
  /** Where a draft is read, and where people find it. */
  readonly document: '/invoices' | '/bills';
  readonly register: '#/invoicing' | '#/bills';
  readonly made: 'invoice_id' | 'bill_id';
}

export const KINDS: readonly KindNames[] = [
  {
    kind: 'invoices',
    path: '/recurring-invoices',
    template: 'invoice_number_template',
    label: 'Invoice schedules',
    party: 'Customer',
    parties: 'customers',
    accounts: 'Income',
    taxCodes: ['SVC', 'STD'],
    view: 'invoice.view',
    create: 'invoice.create',
    document: '/invoices',
    register: '#/invoicing',
    made: 'invoice_id',
  },
  {
    kind: 'bills',
    path: '/recurring-bills',
    template: 'bill_number_template',
    label: 'Supplier bill schedules',
    party: 'Supplier',
    parties: 'suppliers',
    accounts: 'Expense',
    taxCodes: ['STDP'],
    view: 'bill.view',
    create: 'bill.create',
    document: '/bills',
    register: '#/bills',
    made: 'bill_id',
  },
];

/** The tax that a new line begins with, and whether prices hold it. */
export function usualTax({ taxCodes }: KindNames, rates: Rows<TaxRateRow>, day: string) {
  const rule = taxCodes.map((code) => taxRateOn(rates, code, day)).find((one) => one !== undefined);
  return { tax_percent: rule ? taxRatePercent(rule.rate_ppm) : '0', price_mode: rule?.mode ?? 'exclusive' } as const;
}

/** What each document of a schedule comes to. */
export function comesTo(lines: readonly RecurringLine[], currency: string, day: string): Phrase {
  const money = (text: string) => moneyString(text, { currency });
  const { taxMinor, totalMinor } = priceLines(lines, { currency, day, money });
  const [total, tax] = [totalMinor, taxMinor].map((minor) => minorMoney(minor, currency, day));
  return taxMinor === 0n
    ? ['Each comes to {total}', { total: String(total) }]
    : ['Each comes to {total}, with {tax} tax in it', { total: String(total), tax: String(tax) }];
}

/** How often a schedule makes a document, and how each is called. */
export const RECURRENCES = FREQUENCIES.map((word) => [smallFrequency(word), word] as const);

export const recurrenceWord = (type: string): string => RECURRENCES.find(([value]) => value === type)?.[1] ?? type;

export const stateOf = (schedule: RecurringSchedule): ScheduleState =>
  schedule.status !== 'cancelled' && isOver(schedule) ? 'completed' : schedule.status;
