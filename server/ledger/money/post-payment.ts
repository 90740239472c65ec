import { type OfflinePayment, writeOfflinePayment } from '../../../packages/database/offline/payment.ts';
import { findDocument, type Posted, postDocument, repeated } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { findMaster } from '../masters.ts';
import { needBookCurrency } from './money-source.ts';
import { partsOf } from './payments.ts';
import { allocateTo, oldestFirst } from './settlements.ts';
import { payWriteOffs, reopenGivenUp } from './write-offs.ts';

/** Posts money from a customer or to a supplier. `tender` is how it was paid where that is more than cash or bank. */
export function postPayment(call: LedgerCall, payment: OfflinePayment, hlc?: string, tender?: string): Posted {
  const known = findDocument(call, 'payment', payment.id);
  if (known) return repeated(known, { amount_minor: payment.amountMinor, direction: payment.direction ?? 'receipt' });
  if (payment.cashAccountId) needBookCurrency(call, findMaster(call, 'account', payment.cashAccountId) ?? {});
  const { id: paymentId, saleId, amountMinor } = payment;
  const date = payment.paymentDate || call.today;
  if (paymentId && saleId && payment.isFromDevice) reopenGivenUp(call, saleId, { paymentId, date, amountMinor });
  const posted = postDocument(
    call,
    'payment',
    payment.paymentDate,
    (book) => {
      const written = writeOfflinePayment(book, payment, book.write);
      const { entity_id: id } = written;
      if (tender) call.book.run('UPDATE payments SET method = ? WHERE id = ?', [tender, id]);
      const isForAll = !payment.saleId && !payment.purchaseId && payment.allocationPolicy !== 'none';
      if (isForAll) settleFurther(call, id);
      return written;
    },
    hlc,
  );
  payWriteOffs(call, posted.id);
  return posted;
}

/**
 * The engine settles sales and purchases, the only documents that devices write. What they leave settles the party's invoices
 * and bills, the oldest first: nobody is asked for that money again.
 */
function settleFurther(call: LedgerCall, id: string): void {
  const payment = findDocument(call, 'payment', id);
  const [partyId, isCustomer] = [String(payment?.party_id), payment?.direction === 'receipt'];
  const left = partsOf(call, id).reduce((rest, part) => rest - part.amountMinor, Number(payment?.amount_minor));
  if (left <= 0) return;
  for (const part of oldestFirst(call, { partyId, isCustomer }, left, { posted: left })) {
    allocateTo(call, { id, partyId }, part);
  }
}
