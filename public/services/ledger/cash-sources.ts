import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { type WayToPay, wayOrCash } from '../../../packages/accounting-core/ways-to-pay.ts';
import { usualHere } from '../../../packages/database/posting/usual-account.ts';
import { offlineSalesBook } from '../offline/offline-sales-book.ts';

/** An account that holds money: cash in hand, the bank, or one under them. */
export interface CashSource {
  id: string;
  code: string;
  name: string;
  moneyKind: WayToPay;
  /** It is meant where somebody says only "cash" or "bank". */
  isUsual: boolean;
}

/** Those of the device book that may be paid from and into. Fails when the book isn't open to whoever is signed in. */
export const cashSources = (): CashSource[] => moneyAccounts('a.active = 1');

/** Those that were made inactive. What is left in them is still the business's money. */
export const closedCashSources = (): CashSource[] => moneyAccounts('a.active = 0');

function moneyAccounts(which: 'a.active = 1' | 'a.active = 0'): CashSource[] {
  const book = offlineSalesBook();
  const rows = book.raw().all(
    `SELECT a.id, a.code, a.name, CASE WHEN '${AccountCode.Bank}' IN (a.code, p.code) THEN 'bank' ELSE 'cash' END AS kind
     FROM accounts a LEFT JOIN accounts p ON p.id = a.parent_id AND p.tenant_id = a.tenant_id
     WHERE a.tenant_id = ? AND a.sync_state <> 'deleted' AND ${which} AND a.is_control = 0
       AND lower(a.type) = 'asset' AND (a.code IN ('${AccountCode.Cash}', '${AccountCode.Bank}')
         OR p.code IN ('${AccountCode.Cash}', '${AccountCode.Bank}'))
     ORDER BY a.code`,
    [book.identity.tenantId],
  );
  const usual = [usualHere(book, 'cash')?.id, usualHere(book, 'bank')?.id];
  return rows.map(({ id, code, name, kind }) => ({
    id: String(id),
    code: String(code),
    name: String(name),
    moneyKind: wayOrCash(kind),
    isUsual: usual.includes(String(id)),
  }));
}

/** The one that got the money for a sale; undefined where the device book doesn't say it. */
export function paidInto(saleId: string): CashSource | undefined {
  const book = offlineSalesBook();
  const paid = book.raw().all(
    `SELECT l.account_id FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id AND l.debit_minor > 0
     WHERE e.tenant_id = ? AND e.source_type = 'sale' AND e.source_id = ? AND +e.state <> 'superseded'`,
    [book.identity.tenantId, saleId],
  );
  return cashSources().find(({ id }) => paid.some(({ account_id }) => account_id === id));
}
