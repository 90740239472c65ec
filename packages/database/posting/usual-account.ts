import { MONEY_HEADS, type WayToPay } from '../../accounting-core/ways-to-pay.ts';
import { type Account, isUnder, readAccount } from './accounts.ts';
import { accountByCode, type Book, type Posting, toldMainBank } from './posting.ts';

type MoneyBook = Book & Pick<Posting, 'mainBank'>;

/**
 * The account for money in cash or by bank: the `named` one if it fits, then for the bank the main account of the business,
 * and otherwise the one of the chart.
 */
export function usualAccount(book: MoneyBook, method: WayToPay, named?: string | null): Account | undefined {
  const { tenantId, functionalCurrency } = book.identity;
  const read = (by: { id: string } | { code: string }) => readAccount(book.raw(), tenantId, by);
  for (const id of [named, method === 'bank' && book.mainBank?.()]) {
    const account = id ? read({ id }) : undefined;
    const isFitting = account?.currency === functionalCurrency && account.type === 'asset' && !account.isControl;
    if (isFitting && account.isActive && isUnder(account, MONEY_HEADS[method])) return account;
  }
  return read({ code: MONEY_HEADS[method] });
}

/**
 * The account id that a device sends to the server. Undefined for the account of the chart, unless that is the main bank: then
 * the server takes the usual account itself, which may be another one by then.
 */
export function toldAccount(book: MoneyBook, account: Account | undefined): string | undefined {
  const isOfChart = account?.code === MONEY_HEADS.cash || account?.code === MONEY_HEADS.bank;
  return isOfChart && account.id !== book.mainBank?.() ? undefined : account?.id;
}

export const usualAccountId = (book: MoneyBook, method: WayToPay, named?: string | null): string =>
  usualAccount(book, method, named)?.id ?? accountByCode(book.raw(), book.identity.tenantId, MONEY_HEADS[method]);

/** As `usualAccount`, on this device and without a `Posting`. */
export const usualHere = (book: Book, method: WayToPay, named?: string | null): Account | undefined =>
  usualAccount({ identity: book.identity, raw: () => book.raw(), mainBank: () => toldMainBank(book) }, method, named);

/** The account of a payment in this book. A repeat uses it, too, even if the main bank has changed since. */
export function accountOfPayment(book: Book, id: string): string | undefined {
  const sql = 'SELECT cash_account_id AS id FROM payments WHERE id = ? AND tenant_id = ?';
  const payment = book.raw().get(sql, [id, book.identity.tenantId]);
  return payment && String(payment.id);
}
