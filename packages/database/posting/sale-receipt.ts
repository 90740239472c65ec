/*
 * Decides which accounts may take the money of a sale. A walk-in's tender leads to one account,
 * while a customer's receipt may be split over several sources, each with its own account. Both
 * paths look the accounts up in the local books, compare currencies and throw an `OutboxError`
 * when something doesn't fit.
 */
import { isWayToPay, MONEY_HEADS } from '../../accounting-core/ways-to-pay.ts';
import { isUuid } from '../../shared/uuid.ts';
import { OutboxError } from '../outbox-error.ts';
import { type Account, isUnder, readAccount } from './accounts.ts';
import type { Book, Posting } from './posting.ts';
import type { ReceiptSource, SaleToPost } from './sale-terms.ts';
import { usualAccount } from './usual-account.ts';

/**
 * The message in `readReceipt` spells this limit out in words, so the two must change together.
 */
const MAX_SOURCES = 20;

/** The account that takes a walk-in customer's money. Refuses a tender that the sale can't be paid with here. */
export function tenderAccount(book: Posting, sale: SaleToPost, currency: string): Account | undefined {
  const method = sale.paymentMethod ?? 'cash';
  if (!isWayToPay(method)) {
    throw new OutboxError('BAD_PAYMENT_SOURCE', 'Unsupported offline sale tender');
  }
  const account = usualAccount(book, method, sale.cashAccountId);
  // Cash may come back undefined; `postSaleEntries` then uses the usual cash head. The other
  // methods must have an account that passes the checks below.
  if (method === 'cash') return account;
  if (!account?.isActive || account.isControl || account.type !== 'asset' || !account.currency) {
    throw new OutboxError(
      'OFFLINE_BANK_UNAVAILABLE',
      'Synchronize the active bank account and its currency before selling offline. Your draft is kept.',
    );
  }
  if (account.currency !== currency) {
    throw new OutboxError(
      'CURRENCY_MISMATCH',
      'The bank currency differs from this sale. Reconnect for a reviewed foreign-currency settlement.',
    );
  }
  return account;
}

/** Gives the sources of the money that came with a sale, once they are sure to add up. */
export function readReceipt(
  book: Book,
  { receipt, customerId }: SaleToPost,
  sale: { id: string; currency: string; totalMinor: number },
): readonly ReceiptSource[] {
  if (!receipt) return [];
  const { id, amountMinor, splits } = receipt;
  // Anything but an array counts as no sources and is refused, before the loop relies on it.
  const count = Array.isArray(splits) ? splits.length : 0;
  if (!customerId || !isUuid(id) || count < 1 || count > MAX_SOURCES) {
    throw badSplits('Split receipts require a selected customer and one to twenty sources');
  }
  // Starting with the sale's id keeps a source from reusing it. The first source must carry the
  // receipt's own id: for receipt A, the sources A, B pass, while B, A and A, A fail.
  const taken = new Set([sale.id]);
  for (const [at, source] of splits.entries()) {
    if (!isSource(source) || taken.has(source.id) || (at === 0 && source.id !== id)) {
      throw badSplits('Each receipt needs a distinct stable identity, exact amount and cash/bank method');
    }
    taken.add(source.id);
    const account = readAccount(book.raw(), book.identity.tenantId, { id: source.cashAccountId });
    // An account that isn't found has no currency and fails the first comparison, so `isUnder` is
    // reached only with a real one.
    if (account?.currency !== sale.currency || !isUnder(account, MONEY_HEADS[source.method])) {
      throw new OutboxError(
        'BAD_PAYMENT_SOURCE',
        'Synchronize the selected receipt source, method and currency before selling offline',
      );
    }
  }
  // Must follow the loop: `isSource` has by then ruled out fractions, on which `BigInt` would
  // throw.
  const received = splits.reduce((total, source) => total + BigInt(source.amountMinor), 0n);
  // Sources of 300 and 200 need a stated amount of 500. It may be less than the sale's total, but
  // not more.
  if (!Number.isSafeInteger(amountMinor) || BigInt(amountMinor) !== received || amountMinor > sale.totalMinor) {
    throw badSplits('Receipt sources must equal the received amount and cannot exceed the invoice');
  }
  return splits;
}

const isSource = ({ id, method, amountMinor }: ReceiptSource) =>
  isUuid(id) && isWayToPay(method) && Number.isSafeInteger(amountMinor) && amountMinor > 0;

const badSplits = (message: string) => new OutboxError('BAD_SPLITS', message);
