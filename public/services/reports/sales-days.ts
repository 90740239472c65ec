import type { SalesDay } from '../../../packages/database/reads/trade.ts';
import type { SalesInvoice } from '../../shared/shell-records.ts';
import { documentAmounts, isLive } from './device-documents.ts';
import { NONE, type ReportNeeds } from './report.ts';

/**
 * The few sales that are no sales of the device book, that the server doesn't have yet, or that were taken back. A phone takes its
 * time to find them.
 */
export const salesApart = ({ D }: Pick<ReportNeeds, 'D'>): readonly SalesInvoice[] =>
  D.invoices.filter(({ sy, res, st }) => !sy || res === 'invoice' || st === 'void');

/**
 * What was sold on each day, with tax and before returns, the first day first. The device book keeps the sums of its sales: to add up
 * those of years takes a phone half a second. What it doesn't hold stands `apart`.
 */
export function salesDays({ read, currency }: ReportNeeds, apart: readonly SalesInvoice[]): readonly SalesDay[] {
  const amounts = documentAmounts(currency);
  // The list hears at once that a sale was taken back, and the book with its next download.
  const takenBack = apart.filter((invoice) => isInBook(invoice) && !isLive(invoice));
  const days = new Map(
    read()
      .salesByDay(takenBack.flatMap(({ uid }) => uid ?? []))
      .map((sums) => [sums.day, sums]),
  );
  const [first] = days.keys();
  // Fails where the currency had other decimals then.
  if (first) amounts.dayOf({ no: '', dt: first });
  const others = apart.filter((invoice) => !isInBook(invoice));
  const add = (day: string, invoice: SalesInvoice, times: 1 | -1) => {
    const { count, gross, tax } = days.get(day) ?? { count: 0, gross: 0n, tax: 0n };
    const [total, ofIt] = [amounts.total(invoice), amounts.tax(invoice)].map((minor) => minor * BigInt(times));
    days.set(day, { day, count: count + times, gross: gross + (total ?? 0n), tax: tax + (ofIt ?? 0n) });
  };
  const gone = others.filter(({ st }) => st?.toLowerCase() === 'void');
  // An invoice of a closed month was taken back on a later day, and comes off there.
  const takenBackOn = gone.length > 0 ? read().invoicesTakenBackOn(gone.flatMap(({ uid }) => uid ?? [])) : undefined;
  for (const invoice of others) {
    const day = amounts.dayOf(invoice) ?? NONE;
    const later = takenBackOn?.get(invoice.uid ?? '') ?? '';
    if (isLive(invoice) || later > day) add(day, invoice, 1);
    if (!isLive(invoice) && later > day) add(later, invoice, -1);
  }
  const all = [...days.values()];
  return others.length === 0 ? all : all.sort((one, other) => (one.day < other.day ? -1 : 1));
}

/** What neither the engine nor the server holds stands in the list alone. */
const isInBook = ({ res, sy, v6 }: SalesInvoice): boolean => res !== 'invoice' && Boolean(sy || v6);
