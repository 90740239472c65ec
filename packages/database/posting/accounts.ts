import { AccountCode } from '../../accounting-core/chart.ts';
import type { SqliteLike } from '../sqlite-like.ts';

/** An account of the chart, as far as writers test it. */
export interface Account {
  id: string;
  code: string;
  /** The code of the account that it stands under. */
  parentCode: string | null;
  /** In lower case: "asset", "income" … */
  type: string;
  isActive: boolean;
  isControl: boolean;
  currency: string | null;
}

export function readAccount(
  db: SqliteLike,
  tenantId: string,
  by: { id: string } | { code: string },
): Account | undefined {
  const [column, value] = 'id' in by ? ['a.id', by.id] : ['a.code', by.code];
  const row = db.get(
    `SELECT a.id, a.code, a.type, a.active = 1 AND a.sync_state <> 'deleted' AS is_active, a.is_control, a.currency,
       p.code AS parent_code
     FROM accounts a LEFT JOIN accounts p ON p.id = a.parent_id AND p.tenant_id = a.tenant_id
     WHERE ${column} = ? AND a.tenant_id = ?`,
    [value, tenantId],
  );
  return (
    row && {
      id: String(row.id),
      code: String(row.code),
      parentCode: row.parent_code ? String(row.parent_code) : null,
      type: String(row.type).toLowerCase(),
      isActive: row.is_active === 1,
      isControl: row.is_control === 1,
      currency: row.currency ? String(row.currency) : null,
    }
  );
}

/**
 * The id of the account that a document names, if the book has it. The id counts before the code: two devices may have given
 * the same code to different accounts, and codes may change.
 */
export const idOfNamed = (
  db: SqliteLike,
  tenantId: string,
  { id, code }: { id: string | null | undefined; code: string },
): string | undefined => ((id && readAccount(db, tenantId, { id })) || readAccount(db, tenantId, { code }))?.id;

/** The code of the account for an expense that names nothing but its category. */
export function codeOfCategory(db: SqliteLike, tenantId: string, category: string | null | undefined): string {
  if (category?.trim().toLowerCase() !== 'rent') return AccountCode.OtherExpenses;
  const rent = readAccount(db, tenantId, { code: AccountCode.Rent });
  return rent?.isActive && rent.type === 'expense' ? AccountCode.Rent : AccountCode.OtherExpenses;
}

/** True for the accounts of these codes and for those directly under them. */
export const isUnder = ({ code, parentCode }: Account, ...codes: string[]) =>
  codes.includes(code) || (parentCode !== null && codes.includes(parentCode));
