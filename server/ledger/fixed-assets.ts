import { AccountCode } from '../../packages/accounting-core/chart.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { divRound } from '../../packages/shared/decimal.ts';
import type { FixedAssetRow } from '../../public/modules/ledger/asset-rows.ts';
import type { ReadAs } from '../../public/services/answers/answer-reading.ts';
import { FIXED_ASSETS } from '../../public/shared/account-classes.ts';
import { refuse } from '../http/refusal.ts';
import { moneyWriter } from './amounts.ts';
import type { LedgerCall } from './feed.ts';
import { createMaster } from './masters.ts';
import { nextCode } from './next-code.ts';

/** A thing that the business uses for years. Entering it posts nothing: what it cost was posted when it was bought. */
export interface NewAsset {
  readonly name: string;
  readonly category?: string | undefined;
  readonly acquiredOn: string;
  readonly inServiceOn?: string | undefined;
  readonly costMinor: number;
  /** Worth at the end of its life. */
  readonly residualMinor: number;
  readonly lifeMonths: number;
  /** What of its cost was written down before these books began: it came in with the opening balances. */
  readonly writtenDownMinor?: number | undefined;
  /** The journal entry with which it was bought. */
  readonly acquisitionEntryId?: string | undefined;
}

/** Takes the asset up under the next code of the register. */
export function registerAsset(call: LedgerCall, id: string, asset: NewAsset): void {
  const { book, tenant } = call;
  const { name, category, acquiredOn, inServiceOn = acquiredOn, acquisitionEntryId = null } = asset;
  const { writtenDownMinor = 0 } = asset;
  if (asset.costMinor < 0 || asset.residualMinor < 0) refuse(422, 'INVALID_AMOUNT', 'Enter an amount of zero or more.');
  if (asset.residualMinor > asset.costMinor) {
    refuse(422, 'RESIDUAL_ABOVE_COST', 'What an asset is worth at the end cannot exceed its cost.');
  }
  if (writtenDownMinor < 0 || writtenDownMinor > asset.costMinor - asset.residualMinor) {
    refuse(422, 'WRITTEN_DOWN', 'An asset can’t have been written down below what it is worth at the end.');
  }
  if (inServiceOn < acquiredOn) refuse(422, 'IN_SERVICE_DATE', 'An asset is in use from its purchase on, not before.');
  if (
    acquisitionEntryId &&
    !book.get("SELECT 1 FROM journal_entries WHERE id = ? AND state = 'final'", [acquisitionEntryId])
  ) {
    refuse(404, 'JOURNAL_ENTRY_NOT_FOUND', 'There is no such journal entry.');
  }
  const account = (code: string) =>
    String(book.get('SELECT id FROM accounts WHERE tenant_id = ? AND code = ?', [tenant.id, code])?.id);
  const codes = book.all('SELECT asset_code FROM fixed_assets WHERE tenant_id = ?', [tenant.id]);
  createMaster(call, 'fixed_asset', id, {
    asset_code: nextCode(
      codes.map(({ asset_code }) => String(asset_code)),
      'FA-',
    ),
    name: name.trim(),
    category: category?.trim() || null,
    acquisition_date: acquiredOn,
    in_service_date: inServiceOn,
    cost_minor: asset.costMinor,
    residual_minor: asset.residualMinor,
    useful_life_months: asset.lifeMonths,
    currency: tenant.currency,
    written_down_minor: writtenDownMinor,
    asset_account_id: accountOfCost(call, asset) ?? account(AccountCode.FixedAssets),
    accumulated_depreciation_account_id: account(AccountCode.AccumulatedDepreciation),
    depreciation_expense_account_id: account(AccountCode.DepreciationExpense),
    acquisition_entry_id: acquisitionEntryId,
  });
}

/**
 * Where its cost stands: a business may keep its vehicles on an account of their own. Without the entry of its purchase, it is the account
 * for fixed assets on which that very amount was entered. What is older than the books came in with others like it: there it is the only
 * one that holds as much.
 */
function accountOfCost(
  { book, tenant }: LedgerCall,
  { acquisitionEntryId, costMinor, writtenDownMinor }: NewAsset,
): string | undefined {
  const posted = book.get(
    `SELECT l.account_id AS id FROM journal_lines l JOIN accounts a ON a.id = l.account_id
     JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state = 'final'
     LEFT JOIN server_accounts s ON s.id = a.id
     WHERE l.tenant_id = ?1 AND l.debit_minor = ?3 AND a.type = 'Asset' AND a.is_control = 0
       AND CASE WHEN ?2 IS NULL THEN s.sub_classification = '${FIXED_ASSETS}' ELSE e.id = ?2 END
     ORDER BY e.entry_date DESC LIMIT 1`,
    [tenant.id, acquisitionEntryId ?? null, costMinor],
  );
  if (posted || !writtenDownMinor) return posted && String(posted.id);
  const holding = book.all(
    `SELECT a.id FROM accounts a JOIN server_accounts s ON s.id = a.id AND s.sub_classification = '${FIXED_ASSETS}'
     WHERE a.tenant_id = ? AND a.type = 'Asset'
       AND (SELECT SUM(net_minor) FROM server_account_months WHERE account_id = a.id) >= ?`,
    [tenant.id, costMinor],
  );
  return holding.length === 1 ? String(holding[0]?.id) : undefined;
}

/** Assets with what their use has cost so far. */
const SELECT = `
  SELECT a.*, s.category, s.acquisition_entry_id, s.written_down_minor, s.written_down_minor + COALESCE(SUM(r.depreciation_minor), 0) AS accumulated,
    COUNT(r.id) AS runs, MAX(r.period_id) AS last_run
  FROM fixed_assets a
  JOIN server_fixed_assets s ON s.id = a.id
  LEFT JOIN depreciation_runs r ON r.asset_id = a.id
  WHERE a.tenant_id = ?1`;

export const findAsset = ({ book, tenant }: LedgerCall, id: string): SqlRow =>
  book.get(`${SELECT} AND a.id = ?2 GROUP BY a.id`, [tenant.id, id]) ??
  refuse(404, 'ASSET_NOT_FOUND', 'There is no such asset.');

export function needActive(asset: SqlRow): SqlRow {
  if (asset.status !== 'active')
    refuse(409, 'ASSET_DISPOSED', [
      '{name} was disposed of. If it wasn’t, take the disposal back in the journal first.',
      { name: String(asset.name) },
    ]);
  return asset;
}

export const needActiveAsset = (call: LedgerCall, id: string): SqlRow => needActive(findAsset(call, id));

/** What the next month of use costs: the same each month, and in the last one what is left. */
export function nextCharge(asset: SqlRow): number {
  const { cost_minor, residual_minor, accumulated, useful_life_months, runs, written_down_minor } = asset;
  const worn = Number(cost_minor) - Number(residual_minor);
  const left = worn - Number(accumulated);
  const life = Number(useful_life_months);
  // What was written down before these books began were months of use, too.
  const before = Math.round((Number(written_down_minor) * life) / worn);
  if (before + Number(runs) + 1 >= life) return left;
  return Math.min(left, Math.max(1, Number(divRound(BigInt(worn), BigInt(life)))));
}

/** The register, with what each asset is still worth in the books. */
export function listAssets(call: LedgerCall, { status, id }: { status?: string | undefined; id?: string } = {}) {
  const money = moneyWriter(call);
  const rows = call.book.all(
    `${SELECT} AND (?2 IS NULL OR a.status = ?2) AND (?3 IS NULL OR a.id = ?3) GROUP BY a.id ORDER BY a.asset_code`,
    [call.tenant.id, status ?? null, id ?? null],
  );
  return rows.map((row) => {
    const isActive = row.status === 'active';
    return {
      id: String(row.id),
      asset_code: row.asset_code,
      name: row.name,
      category: row.category,
      purchase_date: row.acquisition_date,
      in_service_date: row.in_service_date,
      useful_life_months: row.useful_life_months,
      currency: row.currency,
      cost: money(row.cost_minor),
      salvage_value: money(row.residual_minor),
      accumulated_depreciation: money(row.accumulated),
      written_down: money(row.written_down_minor),
      // What has gone is worth nothing in the books any more.
      book_value: money(isActive ? Number(row.cost_minor) - Number(row.accumulated) : 0),
      monthly_depreciation: money(isActive ? nextCharge(row) : 0),
      status: row.status,
      disposal_date: row.disposed_date,
      disposal_entry_id: row.disposal_entry_id,
      acquisition_entry_id: row.acquisition_entry_id,
    } satisfies ReadAs<FixedAssetRow>;
  });
}
