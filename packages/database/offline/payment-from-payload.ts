import type { OfflinePayment } from './payment.ts';
import { readPayload } from './read-payload.ts';

/**
 * The terms of a payment that a device pushed: that money has changed hands, whatever others have taken meanwhile. One that names no
 * document is spread again by the same rule, beginning with what it settled there: the customer's other payments from that device
 * count on the rest.
 */
export function paymentFromPayload(payload: unknown): OfflinePayment {
  const payment = readPayload(payload);
  const policy = payment.oneOf('allocation_policy', 'named', 'oldest-first', 'none');
  const settled = payment.list('allocations');
  const [named] = policy === 'named' ? settled : [];
  return {
    id: payment.text('id'),
    direction: payment.oneOf('direction', 'receipt', 'disbursement'),
    partyId: payment.text('party_id'),
    saleId: named?.text('sale_id'),
    purchaseId: named?.text('purchase_id') ?? named?.text('bill_id'),
    amountMinor: payment.whole('amount_minor') ?? 0,
    method: payment.oneOf('method', 'cash', 'bank'),
    cashAccountId: payment.text('cash_account_id'),
    currency: payment.text('currency'),
    paymentDate: payment.day('payment_date'),
    reference: payment.text('reference'),
    allocationPolicy: policy === 'none' ? 'none' : 'oldest-first',
    isTaken: true,
    spreadBefore: new Map(
      settled.map((one) => [
        one.text('sale_id') ?? one.text('purchase_id') ?? one.text('bill_id') ?? '',
        one.whole('amount_minor') ?? 0,
      ]),
    ),
  };
}
