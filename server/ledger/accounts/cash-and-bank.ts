import { randomUUID } from 'node:crypto';
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { Migration } from '../../store/migrations.ts';
import { accountsAbove } from './accounts-above.ts';

export const MONEY_GROUP = 'Bank & Cash';

/**
 * Puts an account that the chart groups under "Bank & Cash" right below one of those two: by that every list, form and
 * report knows it as money, also on devices. One that has left the group leaves its place there, too, unless people know it
 * as a bank account. Says whether it moved.
 */
export function standWithMoney(book: SqliteLike, id: string, groupBefore?: unknown): boolean {
  const account = book.get(
    `SELECT a.*, s.sub_classification AS sub, p.code AS parent, b.id AS bank_id FROM accounts a
     JOIN server_accounts s ON s.id = a.id LEFT JOIN accounts p ON p.id = a.parent_id
     LEFT JOIN server_bank_accounts b ON b.account_id = a.id WHERE a.id = ?`,
    [id],
  );
  if (account?.type !== 'Asset' || account.is_control === 1 || isParent(account.code)) return false;
  const isMoney = account.sub === MONEY_GROUP;
  if (isMoney === isParent(account.parent)) return false;
  if (!isMoney && (groupBefore !== MONEY_GROUP || account.bank_id !== null)) return false;
  const parentId = isMoney ? parentFor(book, account) : undefined;
  if (isMoney && !parentId) return false;
  book.run('UPDATE accounts SET parent_id = ? WHERE id = ?', [parentId ?? null, id]);
  return true;
}

const isParent = (code: unknown) => code === AccountCode.Cash || code === AccountCode.Bank;

/** What isn't called cash in some way is at a bank. People may put it under the other one. */
function parentFor(book: SqliteLike, { id, tenant_id, name }: SqlRow): string | undefined {
  const called = String(name);
  const code = CASH_WORDS.test(called) && !BANK_WORDS.test(called) ? AccountCode.Cash : AccountCode.Bank;
  const parent = book.get("SELECT id FROM accounts WHERE tenant_id = ? AND code = ? AND sync_state <> 'deleted'", [
    tenant_id ?? null,
    code,
  ]);
  // The account may itself be above that one, and no account may stand under itself.
  return parent && !accountsAbove(book, String(parent.id)).includes(id) ? String(parent.id) : undefined;
}

const CASH_WORDS = /(?<!\p{L})(?:cash|petty|till|drawer|gall[ae]h?|naqdi?|نقدی?|کیش|گلہ|غلہ)(?!\p{L})/iu;
const BANK_WORDS = /bank|jazz|بینک/i;

/** Puts accounts there that were opened before `standWithMoney` did so. Devices hear of it as of any other change. */
export const moneyUnderParents: Migration = {
  id: '2026-12-29 money under its heads',
  run(book) {
    for (const { id } of book.all('SELECT id FROM server_accounts WHERE sub_classification = ?', [MONEY_GROUP])) {
      if (!standWithMoney(book, String(id))) continue;
      const told = book.get(
        `INSERT INTO server_feed (kind, operation, entity_id, op_id, hlc, payload, received_at)
         SELECT kind, 'UPDATE', entity_id, ?, (SELECT hlc FROM server_feed ORDER BY seq DESC LIMIT 1),
           json_set(payload, '$.parent_id', (SELECT parent_id FROM accounts WHERE id = entity_id)), ?
         FROM server_feed WHERE kind = 'account' AND entity_id = ? AND operation <> 'DELETE' ORDER BY seq DESC LIMIT 1
         RETURNING seq`,
        [randomUUID(), new Date().toISOString(), String(id)],
      );
      if (told) book.run('UPDATE accounts SET server_seq = ? WHERE id = ?', [Number(told.seq), String(id)]);
    }
  },
};
