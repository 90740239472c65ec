import { WAYS_TO_PAY } from '../../accounting-core/ways-to-pay.ts';
import type { Whole } from '../../shared/whole.ts';
import type { PaymentToPost } from './payment.ts';
import { readPayload } from './read-payload.ts';

/**
 * The terms of a payment that a device pushed. The money has already changed hands, so it is never refused for being too much.
 * A payment that names no document is spread over the open ones again, first over those that it settled on the device: the next
 * payments from there settle the others.
 */
export function paymentFromPayload(payload: unknown): PaymentToPost {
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
    method: payment.oneOf('method', ...WAYS_TO_PAY),
    cashAccountId: payment.text('cash_account_id'),
    currency: payment.text('currency'),
    paymentDate: payment.day('payment_date'),
    reference: payment.text('reference'),
    allocationPolicy: policy === 'none' ? 'none' : 'oldest-first',
    isFromDevice: true,
    settledOnDevice: new Map(
      settled.map((one) => [
        one.text('sale_id') ?? one.text('purchase_id') ?? one.text('bill_id') ?? '',
        one.whole('amount_minor') ?? 0,
      ]),
    ),
  } satisfies Whole<PaymentToPost>;
}
