import { fmt, withCode } from '../../core/fmt.ts';
import type { AccountingDocumentModel } from '../../shared/accounting-document.ts';

// Documents hold exact amounts and days such as 2026-03-10. So people read them, the same on the screen and on paper.

type Scope = Pick<AccountingDocumentModel, 'currency' | 'date' | 'amountColumns'>;

export const isDay = (text: string) => /^\d{4}-\d{2}-\d{2}$/.test(text);

/** With its hour where it has one, as in 2026-03-10T19:27. A document may be of a period, which is said in words already. */
export function writtenDay(date = ''): string {
  const [day = '', time] = date.split('T');
  if (!isDay(day)) return date;
  return time ? `${fmt.date(day)} ${time}` : fmt.date(day);
}

/** With its thousands apart. Where nobody can say how many decimals its currency has, an amount stays as it is. */
export function writtenAmount(amount: string, { currency, date = '' }: Omit<Scope, 'amountColumns'>): string {
  const written = fmt.amount(amount, currency, isDay(date) ? date : undefined);
  return /\d/.test(written) ? written : amount;
}

export function writtenCell(cell: unknown, at: number, document: Scope): string {
  const text = String(cell ?? '');
  return document.amountColumns.includes(at) ? writtenAmount(text, document) : writtenDay(text);
}

const STANDS_OUT = ['Total', 'Saved purchase total', 'Net pay'];

/** What the document comes to stands out: the total, or else the last of its sums. */
export function writtenTotals(document: Scope & Pick<AccountingDocumentModel, 'totals'>) {
  const { totals, currency } = document;
  const named = totals.findIndex(([label]) => STANDS_OUT.includes(label));
  const total = named < 0 ? totals.length - 1 : named;
  return totals.map(([label, exact], at) => {
    const amount = writtenAmount(exact, document);
    const isTotal = at === total;
    return { label, amount: isTotal ? withCode(currency, amount) : amount, isTotal };
  });
}
