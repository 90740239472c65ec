import { type Phrase, say } from '../../core/phrases.ts';
import { fmt } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { ApiError } from '../../shared/api-error.ts';
import { codeOf } from '../../shared/reason-of.ts';
import type { TillPage } from './page.ts';

/** What an earlier sending of the same bill became, after the person had given it up and changed the bill. */
export interface SoldBefore {
  readonly isReversed: boolean;
  readonly told: Phrase;
  /** Said to whoever finds the till empty. */
  readonly saved: Phrase;
}

/** For whoever wasn't there when it was saved. */
export function tellSaved(sale: unknown): readonly [string, { number: string; total: string }] {
  const { invoice_no, total, currency, sale_date: day = fiscalToday() } = fieldsOf(sale);
  return [SAVED, { number: String(invoice_no), total: fmt.money(String(total), String(currency), String(day)) }];
}

/** The books have this very sale with other content. Under another id it would be sold a second time. */
export const isSoldBefore = (failure: unknown): boolean => codeOf(failure) === SOLD_BEFORE;

/** Reads what became of the sale with this id. Nothing when that can't be read now. */
export async function readSoldBefore({ get }: TillPage, id: string): Promise<SoldBefore | undefined> {
  try {
    const sale = fieldsOf(await get(`/sales/${encodeURIComponent(id)}`));
    const isReversed = sale.status === 'void';
    const [saved, named] = tellSaved(sale);
    return { isReversed, saved: [saved, named], told: [isReversed ? REVERSED : IN_BOOKS, named] };
  } catch {
    return undefined;
  }
}

/** The server repeats its first answer also for a sale that was taken back since: nothing of this one is in the books. */
export async function needUnreversed(page: TillPage, id: string): Promise<void> {
  const before = await readSoldBefore(page, id);
  if (before?.isReversed) throw new ApiError(say(before.told), { status: 409, code: SOLD_BEFORE, settled: true });
}

/** True when the person goes on with the next sale; otherwise the bill stays as it is. */
export const leavesSoldBill = ({ active }: TillPage, { told }: SoldBefore): Promise<boolean> =>
  confirmReviewedAction(active, {
    title: 'This sale is already saved',
    message: told,
    confirmText: 'Start the next sale',
  });

const SOLD_BEFORE = 'IDEMPOTENCY_CONFLICT';
const SAVED = 'The sale was saved as {number}, for {total}.';
const IN_BOOKS =
  'The first try was saved as {number}, for {total}. Changes made since then were not saved, and nothing was sold twice. To correct that invoice, open it under Invoices.';
const REVERSED =
  '{number} was saved from this bill before, and has been reversed. Nothing was saved now. Save again to sell what is on the bill.';
