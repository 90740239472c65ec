import { type Account, isUnder, readAccount } from './accounts.ts';
import { accountByCode, type Book, type Posting, toldMainBank } from './posting.ts';

/** The accounts of the chart for cash in hand and the bank; all others that hold money stand under one of them. */
export const MONEY_HEADS = { cash: '1000', bank: '1010' } as const;

type Method = keyof typeof MONEY_HEADS;
type MoneyBook = Book & Pick<Posting, 'mainBank'>;

/**
 * Where money goes of which nobody says more than "cash" or "bank": to the account that is named, where it can take the money, by
 * bank to the one that the business made its main one, and else to that of the chart.
 */
export function usualAccount(book: MoneyBook, method: Method, named?: string | null): Account | undefined {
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
 * What a device tells the server of it, which may have another main bank by then: nothing where the device knew of none and took
 * the account of the chart.
 */
export function toldAccount(book: MoneyBook, account: Account | undefined): string | undefined {
  const isOfChart = account?.code === MONEY_HEADS.cash || account?.code === MONEY_HEADS.bank;
  return isOfChart && account.id !== book.mainBank?.() ? undefined : account?.id;
}

export const usualAccountId = (book: MoneyBook, method: Method, named?: string | null): string =>
  usualAccount(book, method, named)?.id ?? accountByCode(book.raw(), book.identity.tenantId, MONEY_HEADS[method]);

/** The same on this device, before there is anything to post. */
export const usualHere = (book: Book, method: Method, named?: string | null): Account | undefined =>
  usualAccount({ identity: book.identity, raw: () => book.raw(), mainBank: () => toldMainBank(book) }, method, named);

/** Where a payment of this book went: its repeat goes there too, whichever bank is the main one by then. */
export function accountOfPayment(book: Book, id: string): string | undefined {
  const sql = 'SELECT cash_account_id AS id FROM payments WHERE id = ? AND tenant_id = ?';
  const payment = book.raw().get(sql, [id, book.identity.tenantId]);
  return payment && String(payment.id);
}
