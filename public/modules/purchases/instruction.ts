/*
 * Checks a dictated purchase against what the business has now, and handles the payment that may
 * go with it. `instructedLines` turns the draft into form lines or throws when something it names
 * is gone. `paymentTerms` builds the payment from the typed fields, and `isPaymentPosted` later
 * compares the server's answer with the terms that were sent. Amounts are compared in minor units
 * as bigint, by the currency and the day of the purchase.
 */
import type { Choice } from '../../components/choices.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import type { CommandDraft } from '../../services/command-draft-handoff.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { amountMinor } from '../../services/financial-summary.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import type { MoneySource } from '../sales/new-sale/receipts.ts';
import { type PurchaseLine, productLine, purchaseAmount, serviceLine } from './purchase-line.ts';

/** What somebody has dictated or typed as one sentence, and read through: a purchase for the form to finish. */
export type PurchaseInstruction = CommandDraft & { readonly operation: string };

interface Known {
  readonly currency: string;
  readonly suppliers: readonly Choice[];
  readonly products: readonly Choice[];
  readonly services: readonly Choice[];
  readonly sources: readonly MoneySource[];
}

const CHANGED = 'Look at this purchase again.';

/** Its lines, once the business still has all that it names. */
export function instructedLines(draft: PurchaseInstruction, known: Known): PurchaseLine[] {
  const { currency, date, party_id, payment_method, paid = '0', initial_payment: payment } = draft;
  const day = String(date);
  // A credit purchase may come without a payment only if nothing was paid: `paid` of '0' gives 0n
  // and passes, '5' doesn't. The default above covers a missing field; `||` also covers null and
  // empty text.
  const isCredit = payment_method === 'credit' && amountMinor(String(paid || '0'), known.currency, day) === 0n;
  const isSettled = draft.operation === 'purchase.order' || payment || isCredit;
  if (currency !== known.currency || !known.suppliers.some(({ id }) => id === party_id) || !isSettled) {
    throw new Error(CHANGED);
  }
  const { cash_account_id, payment_method: method } = fieldsOf(payment);
  // Account and method must match in one source, so the same account under another method is
  // refused too.
  if (payment && !known.sources.some((source) => source.id === cash_account_id && source.method === method)) {
    throw new Error('That cash or bank account isn’t there any more.');
  }
  const lines = Array.isArray(draft.lines) ? draft.lines.map(fieldsOf) : [];
  return lines.map(({ service_id, product_id, quantity, unit_price }) => {
    const price = purchaseAmount(unit_price, known.currency, day);
    // Spread last below, so the dictated quantity and price replace whatever `productLine` or
    // `serviceLine` put there.
    const terms = { qty: saleQuantity(quantity), unit_price: price, unit_cost: price };
    if (service_id) {
      // A service must also carry the business's currency; a product is looked up by id alone.
      const service = known.services.find(({ id, currency: own }) => id === service_id && own === known.currency);
      if (!service) throw new Error('A service that you named isn’t sold in this currency any more.');
      return { ...serviceLine(service, known.currency, day), ...terms };
    }
    const product = known.products.find(({ id }) => id === product_id);
    if (!product) throw new Error('An item that you named isn’t sold any more.');
    return { ...productLine(product, known.currency, day), ...terms };
  });
}

/** What is paid together with the purchase, as its fields have it. */
export function paymentTerms(
  typed: (name: string) => string,
  sources: readonly MoneySource[],
  { currency, day, reference }: { readonly currency: string; readonly day: string; readonly reference: unknown },
): Fields {
  const source = sources.find(({ id }) => id === typed('payment_source'));
  const amount = purchaseAmount(typed('payment_amount'), currency, day);
  if (!source || amountMinor(amount, currency, day) <= 0n) {
    throw new WrongField('payment_amount', 'Choose from which account it is paid, and write the amount.');
  }
  // Each call makes a new id, and `isPaymentPosted` looks for that very id. A retry has to send
  // the terms already built, not build them again.
  return {
    id: newRequestId(),
    amount,
    cash_account_id: source.id,
    payment_method: source.method,
    settlement_mode: typed('payment_mode'),
    ...(reference ? { reference: String(reference) } : {}),
  };
}

/** Refuses an answer that doesn't say what became of this very payment. Gives whether the money has moved. */
export function isPaymentPosted(answer: Fields, sent: Fields, currency: string, day: string): boolean {
  const {
    id,
    currency: own,
    cash_account_id,
    status,
    amount,
    posted_entry_id: entry,
  } = fieldsOf(answer.initial_payment);
  const isSame = id === sent.id && own === currency && cash_account_id === sent.cash_account_id;
  // Posted needs an entry id, and waiting for approval needs an entry of exactly null; a missing
  // entry or another status counts as not told.
  const isTold = status === 'posted' ? isDocumentId(entry) : status === 'pending_approval' && entry === null;
  const minor = (value: unknown) => amountMinor(value, currency, day);
  if (!isSame || !isTold || minor(amount) !== minor(sent.amount)) {
    throw new Error('It isn’t known whether this was saved. Tap Retry; don’t enter it again.');
  }
  // These two amounts are read only to see that they can be; the results are dropped.
  for (const told of [answer.paid, answer.outstanding]) minor(told);
  return status === 'posted';
}
