/*
 * Posts one payment through the engine and, where it names no sale or purchase, has `payOldest`
 * spread it over open documents. A payment whose id is known already is answered by `repeated`
 * before anything is written.
 */
import { type PaymentToPost, writeOfflinePayment } from '../../../packages/database/posting/payment.ts';
import { findDocument, type Posted, postDocument, repeated } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { findMaster } from '../masters.ts';
import { paysFor } from '../replacements.ts';
import { needBookCurrency } from './money-source.ts';
import { payOldest } from './settlements.ts';
import { noteNamed } from './write-offs.ts';

/** Posts money from a customer or to a supplier. `tender` is how it was paid where that is more than cash or bank. */
export function postPayment(call: LedgerCall, asked: PaymentToPost, hlc?: string, tender?: string): Posted {
  // The ids from `paysFor` replace the asked ones, so the check for a named document below goes by
  // them too.
  const [saleId, purchaseId] = [paysFor(call, asked.saleId), paysFor(call, asked.purchaseId)];
  const payment = { ...asked, saleId, purchaseId };
  const known = findDocument(call, 'payment', payment.id);
  // A missing direction is compared as a receipt.
  if (known) return repeated(known, { amount_minor: payment.amountMinor, direction: payment.direction ?? 'receipt' });
  if (payment.cashAccountId) needBookCurrency(call, findMaster(call, 'account', payment.cashAccountId) ?? {});
  const posted = postDocument(
    call,
    'payment',
    payment.paymentDate,
    (book) => {
      const written = writeOfflinePayment(book, payment, book.write);
      const { entity_id: id } = written;
      if (tender) call.book.run('UPDATE payments SET method = ? WHERE id = ?', [tender, id]);
      // `payOldest` looks the payment up by its id, so it has to follow the write. The policy
      // 'none' leaves the money unspread.
      const isForAll = !payment.saleId && !payment.purchaseId && payment.allocationPolicy !== 'none';
      if (isForAll) payOldest(call, id, payment);
      return written;
    },
    hlc,
  );
  // `noteNamed` counts what the payment's parts leave over, so it must run after posting: of 100
  // with 60 allocated and 50 given up, it keeps 40.
  if (saleId && payment.isFromDevice) noteNamed(call, posted.id, saleId);
  return posted;
}
