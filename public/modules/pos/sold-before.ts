import { type Phrase, say } from '../../core/phrases.ts';
import { fmt } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { ApiError } from '../../shared/api-error.ts';
import { codeOf } from '../../shared/reason-of.ts';
import type { TillPage } from './page.ts';

/** What an earlier sending of the same bill became, after the person had given it up and changed the bill. */
export interface SoldBefore {
  readonly isReversed: boolean;
  readonly told: Phrase;
}

/** The books have this very sale with other content. Under another id it would be sold a second time. */
export const isSoldBefore = (failure: unknown): boolean => codeOf(failure) === SOLD_BEFORE;

/** Reads what became of the sale with this id. Nothing when that can't be read now. */
export async function readSoldBefore({ get }: TillPage, id: string): Promise<SoldBefore | undefined> {
  try {
    const { invoice_no, status, total, currency, sale_date } = fieldsOf(await get(`/sales/${encodeURIComponent(id)}`));
    const isReversed = status === 'void';
    const number = String(invoice_no);
    const amount = fmt.money(String(total), String(currency), String(sale_date));
    return { isReversed, told: isReversed ? [REVERSED, { number }] : [IN_BOOKS, { number, total: amount }] };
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
const IN_BOOKS =
  'The first try was saved as {number}, for {total}. Changes made since then were not saved, and nothing was sold twice. To correct that invoice, open it under Invoices.';
const REVERSED =
  '{number} was saved from this bill before, and has been reversed. Nothing was saved now. Save again to sell what is on the bill.';
